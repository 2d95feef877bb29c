import type { RequestMethod } from '#rpc/methods'
import type { RequestHandler } from '#rpc/peer'
import type { Capability } from '#rpc/types'

/** The requests that one part of the core handles. `program.ts` lists all areas. */
export interface Area {
  methods: { [Method in RequestMethod]?: RequestHandler<Method> }
  /** Only those that work on this computer. */
  capabilities?: readonly Capability[]
  /** Ends whatever the area keeps open. */
  dispose?: () => void | Promise<void>
}
