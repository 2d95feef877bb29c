import { i18n } from '../../../i18n/i18n.ts'
import { toast } from '../../../kit/layers/toast.ts'
import { type TransferItem, useTransfersSync } from '../../../workspace/files/transfers.ts'
import { directionOf, failureText, skippedNote, transferName, wasSkipped } from './present.ts'

export function TransferSync(): null {
  useTransfersSync(notifyTransferDone)
  return null
}

function notifyTransferDone(item: TransferItem): void {
  const name = transferName(item.src.paths)
  const direction = directionOf(item)
  if (wasSkipped(item)) toast({ title: i18n.t('sftp:transfers.skipped'), description: name })
  else if (item.status === 'ok')
    toast({
      title: i18n.t(`sftp:transfers.done.${direction}`, { name }),
      description: skippedNote(item),
      variant: 'success',
    })
  else if (item.status === 'failed')
    toast({
      title: i18n.t(`sftp:transfers.failed.${direction}`, { name }),
      description: failureText(item),
      variant: 'error',
    })
  else toast({ title: i18n.t(`sftp:transfers.cancelled.${direction}`, { name }) })
}
