import type { SyncState } from '#core-model/account/sync-records'
import { cutText } from '#core-model/text/cut-text'
import type { NotificationInput, Notify, Resolve } from './service.ts'

const SYNC_FAILED_KEY = 'sync.failed'
const SYNC_FAILED_MS = 600_000
/** With the sentence before them, they fit into a notification. */
const NAMES_LENGTH = 120

/**
 * Returns a function that takes every state of sync. It reports each error once until sync works again, and items that
 * cannot be sent.
 */
export function syncReporter(notify: Notify, resolve: Resolve): (state: SyncState) => void {
  let told: string | undefined
  let toldTooLarge: string | undefined
  return ({ status, error = '', tooLarge }) => {
    if (status === 'idle') {
      told = undefined
      resolve(SYNC_FAILED_KEY)
      if (tooLarge !== undefined && tooLarge !== toldTooLarge)
        notify({ kind: 'sync.failed', params: { code: 'SYNC_ITEM_TOO_LARGE', name: tooLarge }, actions: ['open-sync'] })
      toldTooLarge = tooLarge
    }
    if (status !== 'error' || error === told) return
    told = error
    notify({
      kind: 'sync.failed',
      // Only some codes have a translated text. An error that is not a code is shown as it is.
      params: /^[A-Z][A-Z\d_]+$/.test(error) ? { code: error } : { detail: error || null },
      actions: ['open-sync'],
      dedupeKey: SYNC_FAILED_KEY,
      dedupeMs: SYNC_FAILED_MS,
    })
  }
}

interface RejectedEdits {
  vaultName: string
  names: readonly string[]
  areKept: boolean
}

/** Names every record: somebody may have to write it again. */
export function rejectedEdits({ vaultName, names, areKept }: RejectedEdits): NotificationInput[] {
  const lines: string[] = []
  for (const name of names.map((each) => cutText(each, NAMES_LENGTH))) {
    const line = lines.at(-1)
    if (line !== undefined && line.length + name.length < NAMES_LENGTH) lines[lines.length - 1] = `${line}, ${name}`
    else lines.push(name)
  }
  const detailKey = areKept ? 'sync.rejected.kept' : 'sync.rejected.lost'
  return lines.map((detailName) => ({ kind: 'sync.rejected', params: { name: vaultName, detailKey, detailName } }))
}
