/*
 * Maps an open file dialog to its component and connects the answer to the pane operation it
 * stands for. The kind of the dialog selects the branch; input dialogs get a callback that closes
 * the dialog and then starts the operation, while the editor, the preview and the trash view get
 * the pane itself and a way to close. As long as one is mounted, the tab and pane close commands
 * are overridden, and on unmount the focus may return to the file list. The dialogs for deleting
 * and for choosing an application are defined here too.
 */
import { useEffect, useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { FsEntry } from '#core-model/files/fs-entry'
import { appForExtension, extensionOf } from '#core-model/files/edit-in-place'
import { platform } from '../../../bridge.ts'
import { registerActionOverride } from '../../../commands/actions.ts'
import { shownName } from '#core-model/text/shown-name'
import { joinSentences } from '../../../format/sentences.ts'
import { lazyNamed } from '../../../frame/lazy.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { pickPath } from '../../../kit/file-dialogs.ts'
import { Field } from '../../../kit/forms/Field.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { currentSettings } from '../../../state/settings.ts'
import { stopAll } from '../../../state/subscriptions.ts'
import { basename } from '../../../workspace/files/paths.ts'
import { shownPlace } from '../../../workspace/files/targets.ts'
import { hasFolder, isDirLike } from '../pane/entries.ts'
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
import { type OpenFileDialog, closeFileDialog } from './file-dialog.ts'
import { NameDialog, SymlinkDialog } from './NameDialog.tsx'
import { PermissionsDialog } from './PermissionsDialog.tsx'
import { TrashDialog } from './TrashDialog.tsx'

// Lazy, because their text editor is ten times the size of all other dialogs.
const PreviewDialog = lazyNamed(() => import('../viewers/PreviewDialog.tsx'), 'PreviewDialog')
const TextEditorDialog = lazyNamed(() => import('../viewers/TextEditorDialog.tsx'), 'TextEditorDialog')

/** A dialog only collects input: it closes on confirmation, and then the pane runs the operation. */
export function PaneDialog({ pane, folder, dialog }: OpenFileDialog) {
  const { t } = useTranslation('sftp')
  useFocusAfterwards(pane)
  // Passed as the effect itself, so what stopAll returns becomes the cleanup on unmount. The empty
  // list registers the overrides once per mount.
  useEffect(holdTabsOpen, [])

  // Wraps an operation into a callback for a dialog. The type parameter carries the argument list
  // over, so each onConfirm keeps the types of its own operation. The promise is neither awaited
  // nor caught here, which leaves handling failures to the operation.
  const closing =
    <Result extends unknown[]>(run: (...result: Result) => Promise<void>) =>
    (...result: Result) => {
      closeFileDialog()
      void run(...result)
    }
  const common = { onClose: closeFileDialog }
  // Compares with the entries listed in the folder, exactly and by case, without asking the host.
  const naming = { ...common, isTaken: (name: string) => folder.entries.some((entry) => entry.name === name) }
  const creating = { ...naming, confirmLabel: t('dialog.create') }
  const { transport } = pane.state

  switch (dialog.kind) {
    case 'mkdir':
      return (
        <NameDialog
          {...creating}
          title={t('menu.newFolder')}
          onConfirm={closing((name) => mkdir(pane, folder, name))}
        />
      )
    case 'newFile':
      return (
        <NameDialog
          {...creating}
          title={t('menu.newFile')}
          onConfirm={closing((name) => createFile(pane, folder, name))}
        />
      )
    // Gets naming rather than creating, because SymlinkDialog brings its own button label.
    case 'symlink':
      return <SymlinkDialog {...naming} onConfirm={closing((name, target) => symlink(pane, folder, name, target))} />
    // initialName is what lets NameDialog accept the entry's own name while it is unchanged,
    // although isTaken finds it.
    case 'rename':
      return (
        <NameDialog
          {...naming}
          title={t('dialog.renameTitle', { name: shownName(dialog.entry.name) })}
          confirmLabel={t('dialog.rename')}
          initialName={shownName(dialog.entry.name)}
          onConfirm={closing((name) => rename(pane, folder, dialog.entry, name))}
        />
      )
    // Owner and group are offered over SFTP and for local files, except on Windows, which has no
    // numeric owner ids. For other transports the fields are left out.
    case 'permissions':
      return (
        <PermissionsDialog
          {...common}
          entries={dialog.entries}
          supportsOwner={transport === 'sftp' || (transport === 'local' && platform() !== 'win32')}
          onApply={closing((change) => changePermissions(pane, folder, dialog.entries, change))}
        />
      )
    // An undefined onTrash is the signal that the trash is not available here; DeleteDialog then
    // offers permanent deletion only.
    case 'delete':
      return (
        <DeleteDialog
          {...common}
          place={shownPlace(pane.state.target, folder.path)}
          entries={dialog.entries}
          isLocal={transport === 'local'}
          onConfirm={closing(() => remove(pane, folder, dialog.entries))}
          onTrash={
            canTrash(pane, folder, dialog.entries)
              ? closing(() => moveToTrash(pane, folder, dialog.entries))
              : undefined
          }
        />
      )
    // The spread supplies the entries and the reason. Confirming deletes exactly these entries
    // permanently, without another try at the trash.
    case 'trashFailed':
      return (
        <TrashFailedDialog {...common} {...dialog} onConfirm={closing(() => remove(pane, folder, dialog.entries))} />
      )
    // The choice holds both the app and whether to remember it, and is handed to editInPlace
    // whole.
    case 'openWith':
      return (
        <OpenWithDialog
          {...common}
          path={dialog.entry.path}
          onOpen={closing((choice) => editInPlace(pane, folder, dialog.entry, choice))}
        />
      )
    // This and the next two are not wrapped in closing, as they work on the pane themselves while
    // they stay open.
    case 'editText':
      return <TextEditorDialog {...common} pane={pane} path={dialog.path} />
    case 'preview':
      return <PreviewDialog {...common} pane={pane} folder={folder} path={dialog.path} />
    default:
      return <TrashDialog {...common} pane={pane} folder={folder} />
  }
}

/** Closing the tab would close its channel, and an edited text could no longer be saved. */
const holdTabsOpen = () =>
  stopAll(...(['tab.close', 'pane.close'] as const).map((id) => registerActionOverride(id, () => true)))

/** The element that opened the dialog may be gone by then, such as the selection bar. */
function useFocusAfterwards(pane: PaneModel): void {
  // The effect does nothing on mount; the work is in its cleanup. The timeout lets the dialog's
  // elements leave the page first, after which the browser reports the body as active if the
  // focused element is gone. When something else holds the focus by then, it is left alone.
  useEffect(() => () => void setTimeout(() => document.activeElement === document.body && focusList(pane)), [pane])
}

interface OpenWithDialogProps {
  path: string
  onOpen: (choice: { app: string; remember: boolean }) => void
  onClose: () => void
}

/**
 * The app and the checkbox live in one form, so submitting reads both together. A blank app
 * disables the submit button.
 */
function OpenWithDialog({ path, onOpen, onClose }: OpenWithDialogProps) {
  const { t } = useTranslation('sftp')
  const id = useId()
  const ext = extensionOf(path)
  // Starts with the app saved for the extension, or empty. Remember starts ticked if there is an
  // extension; otherwise its checkbox is hidden and it stays false.
  const form = useForm({
    values: { app: appForExtension(currentSettings()['sftp.openWith'], ext) ?? '', remember: ext !== '' },
    submit: ({ app, remember }) => onOpen({ app: app.trim(), remember }),
  })
  const { app, remember } = form.values

  async function browse(): Promise<void> {
    const chosen = await pickPath({ title: t('openWith.chooseApp') })
    // An empty result from the picker keeps the path typed so far.
    if (chosen) form.change({ app: chosen })
  }

  return (
    <FormDialog
      open
      title={t('openWith.title', { name: shownName(basename(path)) })}
      submitLabel={t('openWith.open')}
      submitDisabled={app.trim() === ''}
      onOpenChange={onClose}
      {...form.dialog}
    >
      <Field label={t('openWith.app')} htmlFor={id} help="sftp.openWithApp">
        <div className="flex gap-2">
          <Input
            autoFocus
            id={id}
            placeholder="/usr/bin/code"
            value={app}
            onChange={({ target }) => form.change({ app: target.value })}
          />
          <Button onClick={() => void browse()}>{t('openWith.browse')}</Button>
        </div>
      </Field>
      {ext !== '' && (
        <Checkbox
          label={t('openWith.remember', { ext: shownName(ext) })}
          help="sftp.openWithRemember"
          checked={remember}
          onCheckedChange={(isChecked) => form.change({ remember: isChecked })}
        />
      )}
    </FormDialog>
  )
}

interface DeletingProps {
  entries: FsEntry[]
  /** Deletes permanently. */
  onConfirm: () => void
  onClose: () => void
}

/**
 * The entries must not be empty, as the title reads the first one.
 */
interface DeleteDialogProps extends DeletingProps {
  place: string
  isLocal: boolean
  /**
   * Its absence switches the dialog to a plain confirmation.
   */
  onTrash?: () => void
}

/** Up to this many entries are named. */
const FEW = 6

function DeleteDialog(props: DeleteDialogProps) {
  const { place, entries, isLocal, onConfirm, onTrash, onClose } = props
  const { t } = useTranslation(['sftp', 'common'])
  const count = entries.length
  // Name, count and place are passed for either key, and the text picks what it needs. One entry
  // uses delete.titleOne, two or more delete.titleMany.
  const title = t(`delete.title${count === 1 ? 'One' : 'Many'}`, {
    name: shownName(entries[0]!.name),
    count,
    place,
  })
  // From two to six entries are listed by name. A single one gets no list, and from seven on only
  // the title speaks for them. The path serves as key, and whitespace is preserved so that names
  // with several blanks read as they are.
  const names = count > 1 && count <= FEW && (
    <ul className="max-h-48 overflow-y-auto wrap-anywhere whitespace-pre-wrap">
      {entries.map(({ path, name }) => (
        <li key={path}>{shownName(name)}</li>
      ))}
    </ul>
  )
  const links = entries.filter(({ type }) => type === 'symlink')
  // A link to a folder and a link to a file together bring both notes. With no links, some gives
  // false and every gives true, so neither is added.
  const withLinkNotes = (body: string) =>
    joinSentences(
      body,
      links.some(isDirLike) && t('delete.linkFolder'),
      !links.every(isDirLike) && t('delete.linkOther'),
    )

  // Without a trash one button is enough. The body key depends on the place and on folders: local
  // entries including a folder give delete.bodyLocalFolders, remote files give delete.bodyRemote.
  if (!onTrash)
    return (
      <ConfirmDialog
        open
        destructive
        title={title}
        description={withLinkNotes(
          t(`delete.body${isLocal ? 'Local' : 'Remote'}${hasFolder(entries) ? 'Folders' : ''}`),
        )}
        confirmLabel={t('common:actions.delete')}
        onConfirm={onConfirm}
        onCancel={onClose}
      >
        {names}
      </ConfirmDialog>
    )
  // The trash button takes the initial focus, so pressing Enter right away does not delete
  // permanently.
  return (
    <Dialog
      open
      title={title}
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
    >
      {names}
    </Dialog>
  )
}

/** Offers to delete the entry that could not be moved to the trash, and those after it. */
function TrashFailedDialog({ entries, reason: given, onConfirm, onClose }: DeletingProps & { reason: string }) {
  const { t } = useTranslation('sftp')
  // The first entry is the one that failed and is named in the title, so the count covers only
  // those after it: four entries give 3, one gives 0 and the shorter text.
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
