/*
 * Assembles the context menus of a file pane: one for an entry, one for the blank area and one for
 * creating things. Entries are built anew from the pane's state on each call, and their handlers
 * keep the folder and entries of that moment. An entry that makes no sense for the selection is
 * left out, while one that merely has to wait or is over a limit stays visible but disabled.
 */
import type { FsEntry } from '#core-model/files/fs-entry'
import { SFTP_TEXT_MAX_BYTES } from '#core-model/files/file-limits'
import { keyName } from '../../../commands/key-names.ts'
import { i18n } from '../../../i18n/i18n.ts'
import type { ActionEntry, MenuEntry } from '../../../kit/layers/menu-entries.ts'
import { otherPane } from '../browsers.ts'
import { type FileDialog, openFileDialog } from '../dialogs/file-dialog.ts'
import { isDirLike, isFileLike } from './entries.ts'
import { duplicate } from './file-operations.ts'
import { copyPaths, copyToOtherPane, download, editInPlace, goInto } from './pane-actions.ts'
import type { PaneModel } from './pane-model.ts'
import { type Folder, scopeOf } from './pane-state.ts'

/**
 * Taken from the English texts, so an id without a label there fails type checking.
 */
type MenuText = keyof typeof import('../../../i18n/en/sftp.json').menu

export function menuItemsFor(pane: PaneModel, entry: FsEntry): MenuEntry[] {
  const { folder } = pane.state
  if (!folder) return []
  const { path } = entry
  // `scopeOf` decides which entries the menu acts on; everything that handles a single entry is
  // tied to `isAlone`.
  const entries = scopeOf(folder, entry)
  const isAlone = entries.length === 1
  const isRemote = folder.target.kind === 'sftp'
  // Compares the entry's own type, so a link to a file can be previewed but not edited.
  const isEditable = isAlone && isRemote && entry.type === 'file'
  const other = otherPane(pane)?.state
  const dialogItem = (id: MenuText, dialog: FileDialog) => dialogEntry(pane, folder, id, dialog)
  // A condition that fails leaves `false` in the list, which keeps the order readable here and is
  // filtered out at the end.
  const items = [
    isAlone && isDirLike(entry) && item('open', () => goInto(pane, entry)),
    isAlone &&
      isFileLike(entry) && {
        ...dialogItem('preview', { kind: 'preview', path }),
        shortcut: i18n.t('sftp:menu.previewKey'),
      },
    isEditable && {
      ...dialogItem('edit', { kind: 'editText', path }),
      disabled: entry.size > SFTP_TEXT_MAX_BYTES,
    },
    isEditable && item('editExternal', () => void editInPlace(pane, folder, entry)),
    isEditable && dialogItem('openWith', { kind: 'openWith', entry }),
    isAlone && { ...dialogItem('rename', { kind: 'rename', entry }), shortcut: 'F2' },
    isAlone && item('duplicate', () => void duplicate(pane, folder, entry)),
    other?.target.kind !== 'none' && {
      ...item('copyToOtherPane', () => copyToOtherPane(pane, folder, entries)),
      disabled: !other?.folder,
    },
    isRemote && item('download', () => void download(pane, folder, entries)),
    dialogItem('permissions', { kind: 'permissions', entries }),
    item('copyPath', () => copyPaths(entries)),
    { ...dialogItem('delete', { kind: 'delete', entries }), shortcut: keyName('Delete'), danger: true },
  ]
  return items.filter((offered) => offered !== false)
}

export const newMenuItems = (pane: PaneModel, folder: Folder | null): MenuEntry[] => [
  ...createItems(pane, folder),
  dialogEntry(pane, folder, 'newSymlink', { kind: 'symlink' }),
]

export const blankMenuItems = (pane: PaneModel, folder: Folder | null): MenuEntry[] => [
  ...createItems(pane, folder),
  { id: 'refresh', label: i18n.t('sftp:actions.refresh'), shortcut: 'F5', onSelect: () => void pane.refresh() },
]

const createItems = (pane: PaneModel, folder: Folder | null): MenuEntry[] => [
  dialogEntry(pane, folder, 'newFolder', { kind: 'mkdir' }),
  dialogEntry(pane, folder, 'newFile', { kind: 'newFile' }),
]

const item = (id: MenuText, onSelect: () => void): ActionEntry => ({ id, label: i18n.t(`sftp:menu.${id}`), onSelect })

/**
 * Without a folder the entry is disabled, and its handler does nothing either, as a dialog needs a
 * folder to work on.
 */
const dialogEntry = (pane: PaneModel, folder: Folder | null, id: MenuText, dialog: FileDialog): ActionEntry => ({
  ...item(id, () => folder && openFileDialog(pane, folder, dialog)),
  disabled: !folder,
})
