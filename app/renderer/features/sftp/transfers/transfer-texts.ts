import { errorText } from '../../../format/connect.ts'
import { errorLine } from '../../../format/error-detail.ts'
import { shownName } from '#core-model/text/shown-name'
import { i18n } from '../../../i18n/i18n.ts'
import { basename } from '../../../workspace/files/paths.ts'
import type { TransferItem } from '../../../workspace/files/transfers.ts'

export function directionOf({ src, dst }: TransferItem): 'upload' | 'download' | 'copy' {
  if (src.target.kind === dst.target.kind) return 'copy'
  return src.target.kind === 'local' ? 'upload' : 'download'
}

export const firstName = ([first = '']: string[]): string => shownName(basename(first))

/** "notes.txt and 2 more" */
export function transferName(paths: string[]): string {
  const name = firstName(paths)
  return paths.length > 1 ? i18n.t('sftp:transfers.nameMore', { name, count: paths.length - 1 }) : name
}

export const wasSkipped = ({ status, skipped, totalFiles }: TransferItem): boolean =>
  status === 'ok' && skipped > 0 && skipped >= totalFiles

/** What a person has to know about a successful transfer. */
export function successNote(item: TransferItem): string | undefined {
  if (item.status === 'ok' && item.mixed)
    return i18n.t('sftp:transfers.mixed', { names: item.mixed.map(basename).join(', ') })
  if (wasSkipped(item)) return i18n.t('sftp:transfers.skipped')
  return item.status === 'ok' && item.skipped > 0
    ? i18n.t('sftp:transfers.someSkipped', { count: item.skipped })
    : undefined
}

export function failureText({ error }: TransferItem): string {
  if (!error) return i18n.t('sftp:transfers.failedNoDetail')
  const variant = error.details?.variant
  if (variant === 'leftOut') return errorText(error)
  const text = shownName(errorLine(error))
  return variant === 'ENOSPC' || variant === 'EDQUOT' ? i18n.t('sftp:transfers.failedFull', { error: text }) : text
}
