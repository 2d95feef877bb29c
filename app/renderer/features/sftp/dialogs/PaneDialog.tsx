import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { platform } from '../../../bridge.ts'
import { registerActionOverride } from '../../../commands/actions.ts'
import { shownName } from '../../../format/file-name.ts'
import { lazyNamed } from '../../../frame/lazy.ts'
import { stopAll } from '../../../state/subscriptions.ts'
import {
  canTrash,
  changePermissions,
  createFile,
  mkdir,
  moveToTrash,
  remove,
  rename,
  symlink,
} from '../pane/file-operations.ts'
import { focusList } from '../pane/focus.ts'
import { editInPlace } from '../pane/pane-actions.ts'
import type { PaneModel } from '../pane/pane-model.ts'
import { DeleteDialog, TrashFailedDialog } from './DeleteDialog.tsx'
import { type OpenFileDialog, closeFileDialog } from './file-dialog.ts'
import { NameDialog, SymlinkDialog } from './NameDialog.tsx'
import { OpenWithDialog } from './OpenWithDialog.tsx'
import { PermissionsDialog } from './PermissionsDialog.tsx'
import { TrashDialog } from './TrashDialog.tsx'

// Lazy, because their text editor is ten times the size of all other dialogs.
const PreviewDialog = lazyNamed(() => import('../viewers/PreviewDialog.tsx'), 'PreviewDialog')
const TextEditorDialog = lazyNamed(() => import('../viewers/TextEditorDialog.tsx'), 'TextEditorDialog')

/** A dialog only collects input: it closes on confirmation, and then the pane runs the operation. */
export function PaneDialog({ pane, dialog }: OpenFileDialog) {
  const { t } = useTranslation('sftp')
  useFocusAfterwards(pane)
  useEffect(holdTabsOpen, [])

  const closing =
    <Result extends unknown[]>(run: (...result: Result) => Promise<void>) =>
    (...result: Result) => {
      closeFileDialog()
      void run(...result)
    }
  const common = { onClose: closeFileDialog }
  const naming = { ...common, isTaken: (name: string) => pane.state.entries.some((entry) => entry.name === name) }
  const creating = { ...naming, confirmLabel: t('dialog.create') }
  const { transport } = pane.state

  switch (dialog.kind) {
    case 'mkdir':
      return <NameDialog {...creating} title={t('menu.newFolder')} onConfirm={closing((name) => mkdir(pane, name))} />
    case 'newFile':
      return (
        <NameDialog {...creating} title={t('menu.newFile')} onConfirm={closing((name) => createFile(pane, name))} />
      )
    case 'symlink':
      return <SymlinkDialog {...naming} onConfirm={closing((name, target) => symlink(pane, name, target))} />
    case 'rename':
      return (
        <NameDialog
          {...naming}
          title={t('dialog.renameTitle', { name: shownName(dialog.entry.name) })}
          confirmLabel={t('dialog.rename')}
          initialName={shownName(dialog.entry.name)}
          onConfirm={closing((name) => rename(pane, dialog.entry, name))}
        />
      )
    case 'permissions':
      return (
        <PermissionsDialog
          {...common}
          entries={dialog.entries}
          supportsOwner={transport === 'sftp' || (transport === 'local' && platform() !== 'win32')}
          onApply={closing((change) => changePermissions(pane, dialog.entries, change))}
        />
      )
    case 'delete':
      return (
        <DeleteDialog
          {...common}
          entries={dialog.entries}
          isLocal={transport === 'local'}
          onConfirm={closing(() => remove(pane, dialog.entries))}
          onTrash={canTrash(pane, dialog.entries) ? closing(() => moveToTrash(pane, dialog.entries)) : undefined}
        />
      )
    case 'trashFailed':
      return <TrashFailedDialog {...common} {...dialog} onConfirm={closing(() => remove(pane, dialog.entries))} />
    case 'openWith':
      return (
        <OpenWithDialog
          {...common}
          path={dialog.entry.path}
          onOpen={closing((choice) => editInPlace(pane, dialog.entry, choice))}
        />
      )
    case 'editText':
      return <TextEditorDialog {...common} pane={pane} path={dialog.path} />
    case 'preview':
      return <PreviewDialog {...common} pane={pane} path={dialog.path} />
    default:
      return <TrashDialog {...common} pane={pane} />
  }
}

/** Closing the tab would close its channel, and an edited text could no longer be saved. */
const holdTabsOpen = () =>
  stopAll(...(['tab.close', 'pane.close'] as const).map((id) => registerActionOverride(id, () => true)))

/** The element that opened the dialog may be gone by then, such as the selection bar. */
function useFocusAfterwards(pane: PaneModel): void {
  useEffect(() => () => void setTimeout(() => document.activeElement === document.body && focusList(pane)), [pane])
}
