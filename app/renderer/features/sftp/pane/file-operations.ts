/*
 * Carries out the changes a person makes to files in a pane: creating, renaming, duplicating,
 * deleting, trashing and setting permissions. Nearly all of it goes through `run`, which shows the
 * pane as busy, turns the returned text into a success toast, reports a failure and then
 * refreshes. Each operation acts on the target of the `Folder` it was given, not on whatever the
 * pane shows by then. Only deletion has progress that can be stopped; a failed move to the trash
 * leads on to a dialog instead of a plain error.
 */
import type { FsEntry } from '#core-model/files/fs-entry'
import type { AnyError } from '#core-model/error-text'
import { internalError, isVelmarchError } from '#core-model/errors'
import { TRASH_MOVE_FAILED, isInTrash } from '#core-model/files/trash'
import { newId } from '#core-model/ids'
import { invoke, on } from '../../../bridge.ts'
import { errorText } from '../../../format/connect.ts'
import { detailText } from '../../../format/error-detail.ts'
import { shownName } from '#core-model/text/shown-name'
import { i18n } from '../../../i18n/i18n.ts'
import type { TextKey } from '../../../i18n/keys.ts'
import { toast } from '../../../kit/layers/toast.ts'
import { ignoreFailure } from '../../../state/subscriptions.ts'
import { currentSettings } from '../../../state/settings.ts'
import { joinPath, parentPath } from '../../../workspace/files/paths.ts'
import { sftpIdOf } from '../../../workspace/files/targets.ts'
import type { FsTarget } from '../../../workspace/files/transfers.ts'
import { offerFileDialog, openFileDialog } from '../dialogs/file-dialog.ts'
import { reportFailure } from '../failures.ts'
import type { PermissionChange } from '../permissions.ts'
import { pathsOf } from './entries.ts'
import { adminAction } from './pane-actions.ts'
import type { PaneModel } from './pane-model.ts'
import type { Folder } from './pane-state.ts'

/** A deletion that takes less shows no progress. */
const QUICK_MS = 500

// Each of these reports its own result and refreshes the folder. One for several entries stops at the first error.

export const mkdir = (pane: PaneModel, folder: Folder, name: string) =>
  run(pane, folder, 'sftp:error.mkdir', async (target) => {
    await invoke('fs.mkdir', { target, path: joinPath(folder.path, name) })
    return created(name)
  })

export const createFile = (pane: PaneModel, folder: Folder, name: string) =>
  run(pane, folder, 'sftp:error.newFile', async (target) => {
    // `overwrite: false` is what keeps this a request for a new file and not one to empty a file
    // that has the same name.
    await invoke('fs.writeFile', { target, path: joinPath(folder.path, name), data: '', overwrite: false })
    return created(name)
  })

export const symlink = (pane: PaneModel, folder: Folder, name: string, targetPath: string) =>
  run(pane, folder, 'sftp:error.symlink', async (target) => {
    await invoke('fs.symlink', { target, linkPath: joinPath(folder.path, name), targetPath })
    return created(name)
  })

export const rename = (pane: PaneModel, folder: Folder, { path, name }: FsEntry, newName: string) =>
  run(pane, folder, 'sftp:error.rename', async (target) => {
    // The new path is built from the entry's own parent, so a rename changes the name and leaves
    // the directory alone.
    await invoke('fs.rename', { target, from: path, to: joinPath(parentPath(path), newName) })
    return i18n.t('sftp:toast.renamed', { from: shownName(name), to: shownName(newName) })
  })

/**
 * Returns no title, so success shows no toast; the refreshed folder is the result.
 */
export const duplicate = (pane: PaneModel, folder: Folder, { path }: FsEntry) =>
  run(pane, folder, 'sftp:error.duplicate', async (target) => {
    await invoke('fs.duplicate', { target, path })
  })

export const remove = (pane: PaneModel, folder: Folder, entries: FsEntry[]) =>
  run(pane, folder, 'sftp:error.delete', async (target) => {
    const isWhole = await removeAll(pane, target, pathsOf(entries))
    return isWhole ? i18n.t('sftp:toast.deleted', { count: entries.length }) : i18n.t('sftp:toast.deletingStopped')
  })

/** Shows its progress in the pane, where it can be stopped. It then returns false. */
export async function removeAll(pane: PaneModel, target: FsTarget, paths: readonly string[]): Promise<boolean> {
  // One id covers all paths, which lets a single stop request and a single progress listener serve
  // the whole deletion.
  const workId = newId()
  const begun = performance.now()
  let [removed, isStopped] = [0, false]
  const stop = () => {
    // Set before the request goes out, so that an error caused by stopping is already recognised
    // as such in the `catch` below.
    isStopped = true
    ignoreFailure(invoke('files.stopRemoving', { workId }))
  }
  const show = (count: number) => {
    if (performance.now() - begun > QUICK_MS) pane.dispatch({ type: 'removing', removing: { removed: count, stop } })
  }
  // A report counts within the current path, so the finished paths are added: with 120 removed
  // earlier and a report of 30, the pane shows 150. Reports from other deletions carry another id
  // and are skipped.
  const unsubscribe = on('fs.removing', (report) => report.workId === workId && show(removed + report.removed))
  try {
    for (const path of paths) {
      // The running call may end normally despite the stop, so the flag is checked again before
      // the next path begins.
      if (isStopped) break
      removed += (await invoke('fs.remove', { target, path, recursive: true, workId })).removed
      show(removed)
    }
  } catch (error) {
    // After a stop, a failure is the expected end and is swallowed; the caller learns of it
    // through the result `false`.
    if (!isStopped) throw error
  } finally {
    // Runs on success, stop and error alike; otherwise the listener would stay and the pane would
    // keep showing progress.
    unsubscribe()
    pane.dispatch({ type: 'removing', removing: null })
  }
  return !isStopped
}

export const changePermissions = (pane: PaneModel, folder: Folder, entries: FsEntry[], change: PermissionChange) =>
  run(pane, folder, 'sftp:error.permissions', async (target) => {
    const { mode, mask, only, recursive, uid, gid } = change
    const paths = pathsOf(entries)
    // A mask of 0 selects no permission bits to change, so a change of owner alone sends no chmod.
    if (mask !== 0)
      for (const path of paths)
        await invoke('fs.chmod', { target, path, recursive, mode, mask, ...(only !== 'all' && { only }) })
    // `??` passes over only null and undefined, so uid 0 (root) counts as a value. With just a gid
    // given, chown still runs and `uid` is undefined.
    if ((uid ?? gid) !== undefined)
      for (const path of paths) await invoke('fs.chown', { target, path, recursive, uid, gid })
    return i18n.t('sftp:toast.permissions', { count: entries.length })
  })

export function canTrash({ state: { home } }: PaneModel, { target }: Folder, entries: FsEntry[]): boolean {
  const hasTrash = currentSettings()['sftp.trash'] && sftpIdOf(target) !== null
  // Entries already in the trash cannot be trashed again. While the home folder is unknown this
  // test is skipped, and the setting and target decide alone.
  return hasTrash && !(home && entries.some(({ path }) => isInTrash(home, path)))
}

/** Offers to delete what cannot be moved to the trash. */
export const moveToTrash = (pane: PaneModel, folder: Folder, entries: FsEntry[]) =>
  run(pane, folder, 'sftp:error.trash', async (target) => {
    if (target.kind !== 'sftp') throw internalError('VALIDATION', 'This pane has no trash')
    try {
      // Copies just the four fields the call needs instead of sending whole entries.
      const views = entries.map(({ path, name, type, size }) => ({ path, name, type, size }))
      await invoke('sftp.trash.move', { sftpId: target.sftpId, entries: views })
      toast({
        title: i18n.t('sftp:toast.trashed', { count: entries.length }),
        variant: 'success',
        action: {
          label: i18n.t('sftp:toolbar.trash'),
          onSelect: () => openFileDialog(pane, folder, { kind: 'trash' }),
        },
      })
      return undefined
    } catch (error) {
      // Other errors go to `run`, which reports them in the usual way.
      if (!isVelmarchError(error, TRASH_MOVE_FAILED)) throw error
      const path = detailText(error, 'path') ?? ''
      // `Object()` turns missing details into an empty object, so destructuring cannot throw and
      // `cause` is simply undefined.
      const { cause }: { cause?: AnyError } = Object(error.details)
      // Somebody else has deleted or renamed it, or its folder is read-only: deleting it for good would fail, too.
      const isHopeless = cause?.kind === 'SFTP_NO_SUCH_FILE' || cause?.kind === 'SFTP_PERMISSION_DENIED'
      // The paths must match as well: the same kind of error about another path, such as one in
      // the trash, says nothing against deleting this entry.
      if (isHopeless && detailText(cause, 'path') === path) return reportFailure(i18n.t('sftp:error.trash'), cause)
      // Entries before the failed one are treated as moved. With a, b and c and a failure at b,
      // the index is 1 and b and c are left. An unknown path gives -1, which is raised to 0 and
      // offers them all.
      const left = entries.slice(Math.max(0, pathsOf(entries).indexOf(path)))
      const title = i18n.t('sftp:delete.trashFailedTitle', { name: shownName(left[0]!.name) })
      const reason = cause ? errorText(cause) : error.message
      offerFileDialog(title, pane, folder, { kind: 'trashFailed', entries: left, reason })
      return undefined
    }
  })

/** `change` may return the title of the success toast. */
async function run(
  pane: PaneModel,
  { target }: Folder,
  failure: Extract<TextKey<'sftp'>, `sftp:error.${string}`>,
  change: (target: FsTarget) => Promise<string | void>,
): Promise<void> {
  try {
    // `change` starts at once and the pane shows its promise as work; an empty or missing title
    // means no toast.
    const title = await pane.showWork(change(target))
    if (title) toast({ title, variant: 'success' })
  } catch (error) {
    reportFailure(i18n.t(failure), error, adminAction(pane, error))
  }
  // Also after an error, since earlier entries have changed.
  await pane.refresh()
}

const created = (name: string): string => i18n.t('sftp:toast.created', { name: shownName(name) })
