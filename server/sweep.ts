import { HOUR_MS } from '#core-model/expiry'
import { createLogger } from '#core-model/logger'
import { purgeAccounts } from './accounts/deletion.ts'
import type { ServerContext } from './handler.ts'
import { forgetDeletions } from './sync/forget-deletions.ts'
import { TEAM_SWEEPS } from './teams/sweeps.ts'

const logger = createLogger('server.sweep')

/** A part takes some 20 ms, and a server under load needs most of its time for requests. */
const PAUSE_MS = 100

/** Deletes data that has expired. Returns true if it has deleted only a part, so that others are served in between. */
type Sweep = (context: ServerContext) => boolean | void
const SWEEPS: readonly Sweep[] = [({ limits }) => limits.sweep(), forgetDeletions, purgeAccounts, ...TEAM_SWEEPS]

/** `others` are cleanups of data in memory. */
export function startSweeps(context: ServerContext, others: readonly Sweep[]) {
  let isStopped = false
  const carryOut = (sweep: Sweep) => {
    if (isStopped) return
    try {
      if (context.database.transaction(() => sweep(context))) setTimeout(carryOut, PAUSE_MS, sweep).unref()
    } catch (error) {
      logger.error('a sweep failed', { error })
    }
  }
  const run = () => {
    for (const sweep of [...SWEEPS, ...others]) carryOut(sweep)
  }
  const timer = setInterval(run, HOUR_MS).unref()
  const stop = () => {
    isStopped = true
    clearInterval(timer)
  }
  return { run, stop }
}
