import type { SyncReport } from '#core-model/account/sync-records'
import type { EngineContext } from './context.ts'
import { requeueWithheldCredentials } from './credentials.ts'
import { uniteJoined } from './joined-records.ts'
import { withLocalIds } from './original-ids.ts'
import { pull, retryQuarantine } from './pull.ts'
import { push, resumePush } from './push.ts'

/** One exchange with the server or the shared folder. Returns whether more changes are waiting to be pushed. */
export async function syncItems(outer: EngineContext, report: SyncReport): Promise<boolean> {
  const context = { ...outer, api: withLocalIds(outer) }
  await requeueWithheldCredentials(context)
  await resumePush(context, report)
  await retryQuarantine(context, report)
  await pull(context, report)
  await uniteJoined(context)
  return push(context, report)
}
