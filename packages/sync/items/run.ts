import type { SyncReport } from '#core-model/account/sync-records'
import { createLogger } from '#core-model/logger'
import type { EngineContext } from './context.ts'
import { requeueWithheldCredentials } from './credentials.ts'
import { uniteJoined } from './joined-records.ts'
import { withLocalIds } from './original-ids.ts'
import { pull, retryQuarantine } from './pull.ts'
import { push, resumePush } from './push.ts'

const logger = createLogger('core-sync')

/** One exchange with the server or the shared folder. Returns whether more changes are waiting to be pushed. */
export async function syncItems(outer: EngineContext, report: SyncReport): Promise<boolean> {
  const context = { ...outer, api: withLocalIds(outer) }
  await requeueWithheldCredentials(context)
  await resumePush(context, report)
  await retryQuarantine(context, report)
  const arrived = await pull(context, report)
  // Two records where one would do are no reason to sync nothing.
  await uniteJoined(context, report.pulled > 0, arrived).catch((error: unknown) =>
    logger.error('equal records stay two', { error }),
  )
  return push(context, report)
}
