import type { RequestMethod } from '#rpc/methods'
import type { RequestHandler } from '#rpc/peer'
import type { Capability } from '#rpc/types'

/** What one part of the core answers. `program.ts` lists them all. */
export interface Area {
  methods: { [Method in RequestMethod]?: RequestHandler<Method> }
  /** Only what this computer really has. */
  capabilities?: readonly Capability[]
  /** Ends all that the area keeps open. */
  dispose?: () => void | Promise<void>
}
