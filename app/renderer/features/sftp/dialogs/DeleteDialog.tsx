/*
 * Asks before entries are deleted, and leaves the deleting itself to callbacks. Whether onTrash is
 * given decides the form: without it there is a plain confirmation of permanent deletion, with it
 * a choice between the trash and permanent deletion. A second dialog takes over after a failed
 * move to the trash. Both read the first entry unchecked, so the list must not be empty.
 */
import { useTranslation } from 'react-i18next'
import type { FsEntry } from '#core-model/files/fs-entry'
import { shownName } from '../../../format/file-name.ts'
import { joinSentences } from '../../../format/sentences.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { hasFolder, isDirLike } from '../pane/entries.ts'

interface DeletingProps {
  entries: FsEntry[]
  /** Deletes permanently. */
  onConfirm: () => void
  onClose: () => void
}

export function DeleteDialog(props: DeletingProps & { isLocal: boolean; onTrash?: () => void }) {
  const { entries, isLocal, onConfirm, onTrash, onClose } = props
  const { t } = useTranslation(['sftp', 'common'])
  const named = { name: shownName(entries[0]!.name), count: entries.length }
  // Completes the translation key: one entry gives delete.titleOne, three give delete.titleMany.
  const number = entries.length === 1 ? 'One' : 'Many'
  const links = entries.filter(({ type }) => type === 'symlink')
  // Adds a note for links to folders and one for other links, or both for a mixed selection.
  // Without links neither applies, because some is false and every is true on an empty list.
  const withLinkNotes = (body: string) =>
    joinSentences(
      body,
      links.some(isDirLike) && t('delete.linkFolder'),
      !links.every(isDirLike) && t('delete.linkOther'),
    )

  // The body key is put together from two facts: local entries with a folder among them give
  // delete.bodyLocalFolders, remote ones without give delete.bodyRemote.
  if (!onTrash)
    return (
      <ConfirmDialog
        open
        destructive
        title={t(`delete.title${number}`, named)}
        description={withLinkNotes(
          t(`delete.body${isLocal ? 'Local' : 'Remote'}${hasFolder(entries) ? 'Folders' : ''}`),
        )}
        confirmLabel={t('common:actions.delete')}
        onConfirm={onConfirm}
        onCancel={onClose}
      />
    )
  return (
    <Dialog
      open
      title={t(`delete.trashTitle${number}`, named)}
      description={withLinkNotes(t('delete.trashBody'))}
      onOpenChange={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('common:actions.cancel')}</Button>
          <Button variant="danger" onClick={onConfirm}>
            {t('delete.permanently')}
          </Button>
          <Button autoFocus variant="primary" onClick={onTrash}>
            {t('delete.toTrash')}
          </Button>
        </>
      }
    />
  )
}

/** Offers to delete the entry that could not be moved to the trash, and those after it. */
export function TrashFailedDialog({ entries, reason: given, onConfirm, onClose }: DeletingProps & { reason: string }) {
  const { t } = useTranslation('sftp')
  // The count leaves out the failed entry itself, which the title names: three entries give 2, a
  // single one gives 0 and the shorter text.
  const [reason, count] = [shownName(given), entries.length - 1]
  return (
    <ConfirmDialog
      open
      destructive
      title={t('delete.trashFailedTitle', { name: shownName(entries[0]!.name) })}
      description={
        count > 0 ? t('delete.trashFailedBodyMany', { reason, count }) : t('delete.trashFailedBody', { reason })
      }
      confirmLabel={t('delete.permanently')}
      onConfirm={onConfirm}
      onCancel={onClose}
    />
  )
}
