import { HOUR_MS } from '#core-model/expiry'
import { createLogger } from '#core-model/logger'
import type { ServerContext } from './handler.ts'
import { forgetDeletions } from './sync/forget-deletions.ts'

const logger = createLogger('server.sweep')

/** Removes what has had its time. */
type Sweep = (context: ServerContext) => void
const SWEEPS: readonly Sweep[] = [({ limits }) => limits.sweep(), forgetDeletions]

export function startSweeps(context: ServerContext) {
  const run = () => {
    for (const sweep of SWEEPS)
      try {
        context.database.transaction(() => sweep(context))
      } catch (error) {
        logger.error('a sweep failed', { error })
      }
  }
  const timer = setInterval(run, HOUR_MS).unref()
  return { run, stop: () => clearInterval(timer) }
}
