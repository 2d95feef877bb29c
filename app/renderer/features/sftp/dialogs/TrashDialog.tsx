/*
 * Lists the items in the trash of the folder's target and lets the person restore one, delete one
 * for good or empty the trash. Each operation is built as a TrashAction and run through one shared
 * mutation, which shows the toast and then reloads both the trash and the pane. Restoring starts
 * at once, while deleting and emptying first set `asked`, and the mutation starts only when the
 * person confirms.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TrashItemView } from '#contract/ipc/views/files'
import { invoke } from '../../../bridge.ts'
import { formatBytes, formatMtime } from '../../../format/bytes.ts'
import { errorLine } from '../../../format/error-detail.ts'
import { shownName } from '#core-model/text/shown-name'
import { Button } from '../../../kit/controls/Button.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { TrashIcon, WarningIcon } from '../../../kit/icons.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { VirtualList } from '../../../kit/screens/VirtualList.tsx'
import { sftpIdOf } from '../../../workspace/files/targets.ts'
import { reportFailure } from '../failures.ts'
import { removeAll } from '../pane/file-operations.ts'
import type { PaneModel } from '../pane/pane-model.ts'
import { Removing } from '../pane/Removing.tsx'
import { joinPath } from '../../../workspace/files/paths.ts'
import type { Folder } from '../pane/pane-state.ts'

/**
 * Keeps the work together with the title for its failure, because restore and delete share one
 * mutation and its error handler has no other way to tell them apart.
 */
interface TrashAction {
  /** Resolves to the title of the success toast. */
  run: () => Promise<string>
  failureTitle: string
}

/**
 * The list's estimate for the height of one TrashRow. It has to follow changes to the row's
 * padding and lines of text.
 */
const ROW_HEIGHT = 53

interface TrashDialogProps {
  /**
   * Deletions run through this pane, and it is refreshed after every action.
   */
  pane: PaneModel
  /** Receives what is restored without a known place. */
  folder: Folder
  onClose: () => void
}

export function TrashDialog({ pane, folder, onClose }: TrashDialogProps) {
  const { t } = useTranslation(['sftp', 'common'])
  // Taken from the given folder and not from the pane's current state, so listing and restoring
  // stay with one target even if the pane moves on.
  const sftpId = sftpIdOf(folder.target) ?? ''
  // What the confirm dialog asks about: one item, 'all' for emptying, or undefined while nothing
  // is asked.
  const [asked, setAsked] = useState<TrashItemView | 'all'>()
  const listing = useQuery({
    queryKey: ['sftp.trash', useId()],
    // The key is unique to this dialog and the result is dropped on closing, so a dialog opened
    // later does not start from an old listing.
    queryFn: () => invoke('sftp.trash.list', { sftpId }),
    gcTime: 0,
  })
  const { mutate: perform, isPending: isBusy } = useMutation({
    mutationFn: ({ run }: TrashAction) => run(),
    // Closes the confirm dialog before the work starts. For a restore there is none, and this
    // changes nothing.
    onMutate: () => setAsked(undefined),
    onSuccess: (title) => void toast({ title, variant: 'success' }),
    onError: (error, { failureTitle }) => reportFailure(failureTitle, error),
    // Runs after a failure too, since some items may be gone by then. The mutation stays pending
    // until both reloads end, which keeps the buttons disabled while the list is out of date.
    onSettled: () => Promise.all([listing.refetch(), pane.refresh()]),
  })
  // Empty while loading and also after a failed reload, even if older data is still held. The list
  // then shows its error state and the button for emptying is disabled.
  const items = listing.isSuccess ? listing.data.items : []

  const restore = (item: TrashItemView): TrashAction => ({
    failureTitle: t('trash.restoreFailed', { name: shownName(item.name) }),
    async run() {
      // Only an item without a known origin is sent to the folder on show. For the others `dir`
      // stays undefined. The toast names the path that the call returns, not the one asked for.
      const dir = item.originalPath === null ? folder.path : undefined
      const { path } = await invoke('sftp.trash.restore', { sftpId, item, dir })
      return t('trash.restored', { path: shownName(path) })
    },
  })
  const remove = (gone: readonly TrashItemView[], title: string, failureTitle: string): TrashAction => ({
    failureTitle,
    async run() {
      // Paths are built from the ids under the trash root, not from names or original paths. The
      // data is present here because an item can only come from a loaded listing.
      const paths = gone.map(({ id }) => joinPath(listing.data!.root, id))
      // A removal that was stopped resolves as well, with a different title, so it does not reach
      // the error handler.
      return (await removeAll(pane, folder.target, paths)) ? title : t('toast.deletingStopped')
    },
  })
  // Built when the person confirms, so it covers the items listed at that moment.
  const empty = () => remove(items, t('trash.emptied', { count: items.length }), t('trash.emptyFailed'))
  function removeOne(item: TrashItemView): TrashAction {
    const name = shownName(item.name)
    return remove([item], t('trash.deleted', { name }), t('trash.deleteFailed', { name }))
  }

  return (
    <Dialog
      open
      size="xl"
      title={t('trash.title')}
      description={listing.data ? t('trash.description', { path: listing.data.root }) : '\u00a0'}
      onOpenChange={onClose}
      footer={
        <>
          <Button variant="caution" disabled={isBusy || items.length === 0} onClick={() => setAsked('all')}>
            {t('trash.empty')}
          </Button>
          <Button autoFocus variant="primary" onClick={onClose}>
            {t('common:actions.close')}
          </Button>
        </>
      }
    >
      <Removing pane={pane} />
      <VirtualList
        role="list"
        aria-label={t('trash.title')}
        className="h-80"
        items={items}
        estimateSize={ROW_HEIGHT}
        loading={listing.isPending}
        empty={
          listing.isError ? (
            <EmptyState icon={<WarningIcon />} title={t('trash.loadFailed')} description={errorLine(listing.error)} />
          ) : (
            <EmptyState icon={<TrashIcon />} title={t('trash.none')} />
          )
        }
        renderItem={(item) => (
          <TrashRow
            item={item}
            isBusy={isBusy}
            onRestore={() => perform(restore(item))}
            onDelete={() => setAsked(item)}
          />
        )}
      />
      {asked && (
        <ConfirmDialog
          open
          destructive
          title={
            asked === 'all'
              ? t('trash.emptyTitle', { count: items.length })
              : t('trash.deleteTitle', { name: shownName(asked.name) })
          }
          description={t('trash.deleteBody')}
          confirmLabel={asked === 'all' ? t('trash.empty') : t('delete.permanently')}
          onConfirm={() => perform(asked === 'all' ? empty() : removeOne(asked))}
          onCancel={() => setAsked(undefined)}
        />
      )}
    </Dialog>
  )
}

interface TrashRowProps {
  item: TrashItemView
  /**
   * True while an action on any item runs, so the buttons of all rows are disabled together.
   */
  isBusy: boolean
  onRestore: () => void
  /**
   * Only asks for confirmation, unlike `onRestore`, which acts at once.
   */
  onDelete: () => void
}

function TrashRow({ item: { name, originalPath, type, size, deletedAt }, isBusy, onRestore, onDelete }: TrashRowProps) {
  const { t } = useTranslation('sftp')
  // Stays null for an unknown origin. The row then says so and offers to restore "here", which
  // matches the fallback to the open folder in `restore`.
  const place = originalPath && shownName(originalPath)
  return (
    <div role="listitem" className="flex items-center gap-1.5 border-b py-2 pr-1">
      <div className="min-w-0 flex-1 pr-2">
        <p className="truncate font-medium">{shownName(name)}</p>
        <p className="flex text-sm whitespace-pre text-muted">
          <span title={place ?? undefined} className="truncate">
            {place ?? t('trash.unknownPlace')}
          </span>
          {` · ${type === 'dir' ? t('trash.folder') : formatBytes(size)}`}
          {deletedAt !== null && ` · ${t('trash.deletedAt', { when: formatMtime(deletedAt) })}`}
        </p>
      </div>
      <Button size="sm" disabled={isBusy} onClick={onRestore}>
        {place ? t('trash.restore') : t('trash.restoreHere')}
      </Button>
      <Button size="sm" variant="text" disabled={isBusy} onClick={onDelete}>
        {t('delete.permanently')}
      </Button>
    </div>
  )
}
