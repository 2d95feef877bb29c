import type { FsEntry } from '#core-model/files/fs-entry'
import { SFTP_TEXT_MAX_BYTES } from '#core-model/files/file-limits'
import { i18n } from '../../../i18n/i18n.ts'
import type { ActionEntry, MenuEntry } from '../../../kit/layers/menu-entries.ts'
import { otherPane } from '../browsers.ts'
import { type FileDialog, openFileDialog } from '../dialogs/file-dialog.ts'
import { isDirLike, isFileLike } from './entries.ts'
import { duplicate } from './file-operations.ts'
import { copyPaths, copyToOtherPane, download, editInPlace, goInto } from './pane-actions.ts'
import type { PaneModel } from './pane-model.ts'
import { scopeOf } from './pane-state.ts'

type MenuText = keyof typeof import('../../../i18n/en/sftp.json').menu

export function menuItemsFor(pane: PaneModel, entry: FsEntry): MenuEntry[] {
  const { path } = entry
  const entries = scopeOf(pane.state, entry)
  const isAlone = entries.length === 1
  const isRemote = pane.state.fsTarget?.kind === 'sftp'
  const isEditable = isAlone && isRemote && entry.type === 'file'
  const hasOtherPane = otherPane(pane)?.state.target.kind !== 'none'
  const items = [
    isAlone && isDirLike(entry) && item('open', () => goInto(pane, entry)),
    isAlone &&
      isFileLike(entry) && {
        ...dialogItem(pane, 'preview', { kind: 'preview', path }),
        shortcut: i18n.t('sftp:menu.previewKey'),
      },
    isEditable && {
      ...dialogItem(pane, 'edit', { kind: 'editText', path }),
      disabled: entry.size > SFTP_TEXT_MAX_BYTES,
    },
    isEditable && item('editExternal', () => void editInPlace(pane, entry)),
    isEditable && dialogItem(pane, 'openWith', { kind: 'openWith', entry }),
    isAlone && { ...dialogItem(pane, 'rename', { kind: 'rename', entry }), shortcut: 'F2' },
    isAlone && item('duplicate', () => void duplicate(pane, entry)),
    hasOtherPane && item('copyToOtherPane', () => copyToOtherPane(pane, entries)),
    isRemote && item('download', () => void download(pane, entries)),
    dialogItem(pane, 'permissions', { kind: 'permissions', entries }),
    item('copyPath', () => copyPaths(entries)),
    { ...dialogItem(pane, 'delete', { kind: 'delete', entries }), shortcut: 'Del', danger: true },
  ]
  return items.filter((offered) => offered !== false)
}

export const newMenuItems = (pane: PaneModel): MenuEntry[] => [
  ...createItems(pane),
  dialogItem(pane, 'newSymlink', { kind: 'symlink' }),
]

export const blankMenuItems = (pane: PaneModel): MenuEntry[] => [
  ...createItems(pane),
  { id: 'refresh', label: i18n.t('sftp:actions.refresh'), shortcut: 'F5', onSelect: () => void pane.refresh() },
]

const createItems = (pane: PaneModel): MenuEntry[] => [
  dialogItem(pane, 'newFolder', { kind: 'mkdir' }),
  dialogItem(pane, 'newFile', { kind: 'newFile' }),
]

const item = (id: MenuText, onSelect: () => void): ActionEntry => ({ id, label: i18n.t(`sftp:menu.${id}`), onSelect })

const dialogItem = (pane: PaneModel, id: MenuText, dialog: FileDialog): ActionEntry => ({
  ...item(id, () => openFileDialog(pane, dialog)),
  opensDialog: true,
})
