import type { XferStatus, XferView } from '#contract/ipc/views/transfers'
import type { NotificationTextParams } from '#core-model/notifications/notify-text'
import { keepNewest } from '../keep-newest.ts'
import type { SftpChannels } from '../sftp/channels.ts'
import { isLive, type TransferService } from '../transfers/service.ts'
import type { Attention, NotificationInput, Notify } from './service.ts'

/**
 * A transfer that took longer is reported even if the transfers are visible, because the person may be doing something
 * else by then.
 */
const LONG_TRANSFER_MS = 10_000
const REMEMBERED_MAX = 512

/** Reports transfers when they end. Returns the unsubscribe function. */
export function watchTransfers(
  transfers: Pick<TransferService, 'onChange'>,
  channels: Pick<SftpChannels, 'labelOf'>,
  notify: Notify,
  attention: () => Pick<Attention, 'focused'>,
): () => void {
  const statuses = new Map<string, XferStatus>()

  /** A file that is copied to many hosts has the same name on each. */
  function namesOf({ totalFiles, src, dst }: XferView): Pick<NotificationTextParams, 'name' | 'files' | 'host'> {
    const hosts = [src, dst].flatMap(({ target }) =>
      target.kind === 'local' ? [] : (channels.labelOf(target.sftpId) ?? []),
    )
    return { name: lastName(src.paths[0] ?? ''), files: totalFiles, host: [...new Set(hosts)].join(' → ') }
  }

  return transfers.onChange((view) => {
    const { xferId, status } = view
    const before = statuses.get(xferId)
    if (status === before) return
    keepNewest(statuses.set(xferId, status), REMEMBERED_MAX)
    if (!before || !isLive({ status: before })) return
    if (status === 'failed') notify(failureOf(view, namesOf(view)))
    else if (status === 'ok' && !(attention().focused && durationOf(view) <= LONG_TRANSFER_MS))
      notify({
        kind: 'transfer.finished',
        params: namesOf(view),
        source: { transferId: xferId },
        actions: ['show-transfers'],
        coalesceKey: 'transfer.finished',
      })
  })
}

/** The last part of a path, with separators of any platform. */
export function lastName(path: string): string {
  const [name = ''] = /[^/\\]*$/.exec(path.replace(/[/\\]+$/, '')) ?? []
  return name
}

function failureOf({ xferId, error }: XferView, params: NotificationTextParams): NotificationInput {
  return {
    kind: 'transfer.failed',
    params,
    error,
    source: { transferId: xferId },
    actions: ['retry-transfer', 'show-transfers'],
    dedupeKey: `xfer:${xferId}:failed`,
  }
}

function durationOf({ startedAt, finishedAt = startedAt }: XferView): number {
  return finishedAt - startedAt
}
