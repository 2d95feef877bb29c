import { HOUR_MS } from '#core-model/expiry'
import { createLogger } from '#core-model/logger'
import { purgeAccounts } from './accounts/deletion.ts'
import type { ServerContext } from './handler.ts'
import { forgetDeletions } from './sync/forget-deletions.ts'
import { TEAM_SWEEPS } from './teams/sweeps.ts'

const logger = createLogger('server.sweep')

/** Deletes data that has expired. */
type Sweep = (context: ServerContext) => void
const SWEEPS: readonly Sweep[] = [({ limits }) => limits.sweep(), forgetDeletions, purgeAccounts, ...TEAM_SWEEPS]

/** `others` are cleanups of data in memory. */
export function startSweeps(context: ServerContext, others: readonly Sweep[]) {
  const run = () => {
    for (const sweep of [...SWEEPS, ...others])
      try {
        context.database.transaction(() => sweep(context))
      } catch (error) {
        logger.error('a sweep failed', { error })
      }
  }
  const timer = setInterval(run, HOUR_MS).unref()
  return { run, stop: () => clearInterval(timer) }
}
