import type { FsEntry } from '#core-model/files/fs-entry'
import { isVelmarchError, messageOf } from '#core-model/errors'
import { SFTP_TEXT_MAX_BYTES } from '#core-model/files/file-limits'
import { isPreviewMedia } from '#core-model/files/preview'
import { invoke } from '../../../bridge.ts'
import { shownName } from '#core-model/text/shown-name'
import { i18n } from '../../../i18n/i18n.ts'
import { copyText } from '../../../kit/clipboard.ts'
import { pickPath } from '../../../kit/file-dialogs.ts'
import { type ToastInput, toast } from '../../../kit/layers/toast.ts'
import { currentSettings } from '../../../state/settings.ts'
import { LOCAL, isRemote, sftpIdOf, shownPlace } from '../../../workspace/files/targets.ts'
import {
  type TransferDestination,
  type TransferSource,
  isActive,
  transfers,
  usesChannel,
} from '../../../workspace/files/transfers.ts'
import { otherPane } from '../browsers.ts'
import { offerFileDialog, openFileDialog } from '../dialogs/file-dialog.ts'
import { reportFailure } from '../failures.ts'
import { downloadFolder } from './download-folder.ts'
import { isDirLike, isFileLike, pathsOf } from './entries.ts'
import { isForAdministrator, type PaneModel } from './pane-model.ts'
import { type Folder, selectedEntries } from './pane-state.ts'

// Actions for keys, menus and drops that do not change the entries. Those that do are in file-operations.ts.

export function goInto(pane: PaneModel, entry: FsEntry): void {
  if (isDirLike(entry)) void pane.goTo(entry.path)
}

export function openEntry(pane: PaneModel, folder: Folder, entry: FsEntry): void {
  const { path, name, size, type } = entry
  const isText = type === 'file' && size <= SFTP_TEXT_MAX_BYTES && !isPreviewMedia(name)
  if (isText && sftpIdOf(folder.target)) openFileDialog(pane, folder, { kind: 'editText', path })
  else if (isFileLike(entry)) openFileDialog(pane, folder, { kind: 'preview', path })
  else goInto(pane, entry)
}

/** Returns whether the request was for a file: exactly one is selected, or the person waits for the next folder. */
export function renameSelected(pane: PaneModel): boolean {
  const { folder, leaving } = pane.state
  if (!folder) return leaving !== null
  const [entry, ...others] = selectedEntries(folder)
  if (!entry || others.length > 0) return false
  openFileDialog(pane, folder, { kind: 'rename', entry })
  return true
}

/** The pane shows that it is busy until the transfer has its card: a large folder is counted first. */
export function requestTransfer(pane: PaneModel, src: TransferSource, dst: TransferDestination): void {
  pane
    .showWork(transfers.start(src, dst, currentSettings()['sftp.conflictDefault']))
    .catch((error: unknown) => reportFailure(i18n.t('sftp:toast.startFailed'), error))
}

export function copyToOtherPane(pane: PaneModel, { target }: Folder, entries: FsEntry[]): void {
  const to = otherPane(pane)?.state.folder
  if (to) requestTransfer(pane, { target, paths: pathsOf(entries) }, { target: to.target, dir: to.path })
}

export async function download(pane: PaneModel, { target }: Folder, entries: FsEntry[]): Promise<void> {
  const dir =
    (await downloadFolder()) ??
    (await pickPath({ directory: true, startIn: 'downloads', title: i18n.t('sftp:toast.downloadTo') }))
  if (dir) requestTransfer(pane, { target, paths: pathsOf(entries) }, { target: LOCAL, dir })
}

export function copyPaths(entries: FsEntry[]): void {
  void copyText(pathsOf(entries).join('\n'), i18n.t('sftp:toast.pathCopied', { count: entries.length }))
}

/** The channels through which files were opened in local programs. */
const edited = new Set<string>()

/** The same files with the rights of the account or of root. */
export function toggleAdmin(pane: PaneModel, path = pane.lastPath): void {
  const { target, fsTarget } = pane.state
  if (!isRemote(target)) return
  const toggled = { ...target, asRoot: !target.asRoot }
  const sftpId = sftpIdOf(fsTarget)
  const isShared = () => sftpIdOf(otherPane(pane)?.state.fsTarget ?? null) === sftpId
  const isCopying = () => transfers.list().some((item) => isActive(item) && usesChannel(item, sftpId!))
  // Whatever uses the channel would end with it: it then closes with the tab.
  if (sftpId !== null && (isShared() || edited.has(sftpId) || isCopying())) pane.show(toggled, path)
  else pane.replace(toggled, path)
}

/** The way on from a file that only root may read or change. */
export function adminAction(pane: PaneModel, error: unknown): ToastInput['action'] {
  // Asked again when it is chosen, since the pane may have changed by then.
  const isWanted = () => isForAdministrator(pane.state.target, error)
  if (!isWanted()) return undefined
  return { label: i18n.t('sftp:admin.open'), onSelect: () => isWanted() && toggleAdmin(pane) }
}

/** Opens the file in a local program. If the system's default program is refused, the person has to choose one. */
export async function editInPlace(
  pane: PaneModel,
  folder: Folder,
  entry: FsEntry,
  openWith?: { app: string; remember: boolean },
): Promise<void> {
  const sftpId = sftpIdOf(folder.target)
  if (!sftpId) return
  const path = shownPlace(pane.state.target, entry.path)
  try {
    await invoke('sftp.editInPlace', { sftpId, path: entry.path, openWith })
    edited.add(sftpId)
    toast({ title: i18n.t('sftp:editInPlace.opened', { path }) })
  } catch (error) {
    if (!isVelmarchError(error, 'OPEN_REFUSED')) {
      toast({ title: i18n.t('sftp:editInPlace.failed', { path }), description: messageOf(error), variant: 'error' })
      return
    }
    const name = shownName(entry.name)
    const title = i18n.t('sftp:editInPlace.refused', { name })
    toast({ title, description: i18n.t('sftp:editInPlace.refusedHint'), variant: 'error' })
    if (!openWith) offerFileDialog(i18n.t('sftp:openWith.title', { name }), pane, folder, { kind: 'openWith', entry })
  }
}
