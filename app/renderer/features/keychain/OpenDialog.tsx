/*
 * Turns the screen's current dialog request into the matching dialog. Editors that add a record
 * share a vault picker and, after saving, reveal the new record in its tab; the other dialogs act
 * on records carried by the request. Deleting first looks up what uses the records, so that the
 * confirmation can warn about it. Renaming is a small form that saves the whole key with a new
 * label.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { recordName } from '#core-model/records/record-name'
import { counted } from '../../i18n/i18n.ts'
import { KeyInstallDialog } from '../../keys/KeyInstallDialog.tsx'
import { type Usage, useUsage } from '../../keys/usage.ts'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { useForm } from '../../kit/forms/form-state.ts'
import { FormDialog } from '../../kit/forms/FormDialog.tsx'
import { TextField } from '../../kit/forms/TextField.tsx'
import { VaultField } from '../../kit/forms/VaultField.tsx'
import { VaultNote } from '../../kit/forms/VaultNote.tsx'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import { toast } from '../../kit/layers/toast.ts'
import { updateEntity } from '../../state/entities.ts'
import { errorText } from '../../validation/error-text.ts'
import { validateName } from '../../validation/fields.ts'
import { deleteRecords } from '../../workspace/deletion.ts'
import type { KeychainActions, KeychainDialog } from './actions.ts'
import { CertificateEditor } from './certificates/CertificateEditor.tsx'
import type { KeyDialogProps } from './dialog-props.ts'
import { IdentityEditor } from './identities/IdentityEditor.tsx'
import { type KeychainItem, type ListTab, TAB_OF } from './items.ts'
import { KeyExportDialog } from './keys/KeyExportDialog.tsx'
import { KeyGenerateEditor } from './keys/KeyGenerateEditor.tsx'
import { KeyImportEditor } from './keys/KeyImportEditor.tsx'
import { SecurityKeyLoadDialog } from './keys/SecurityKeyLoadDialog.tsx'

interface OpenDialogProps extends Pick<KeychainActions, 'reveal'> {
  dialog: KeychainDialog
  vaultId: string | undefined
  onDeleted: () => void
  onClose: () => void
}

/** A dialog is mounted only while it is open, so that no passphrase, PIN or key text stays in memory after it. */
export function OpenDialog({ dialog, vaultId: defaultVaultId, reveal, onDeleted, onClose }: OpenDialogProps) {
  // Starts from the default vault and then belongs to the picker; a later change of the prop does
  // not override the user's choice.
  const [vaultId, setVaultId] = useState(defaultVaultId)
  const vaultField = <VaultField value={vaultId} onValueChange={setVaultId} />
  // The props shared by the editors that save a record. Saving only reveals the record here;
  // closing is a separate callback that the editor has to call.
  const adding = (tab: ListTab) => ({ vaultId, vaultField, onClose, onSaved: (id: string) => reveal(tab, id) })
  // Each case narrows the request, so that key, identity or items can be read only where the kind
  // carries them.
  switch (dialog.kind) {
    case 'generate':
      return <KeyGenerateEditor {...adding('keys')} />
    case 'import':
      return <KeyImportEditor {...adding('keys')} />
    case 'securityKey':
      return <SecurityKeyLoadDialog {...adding('keys')} />
    case 'identity':
      return <IdentityEditor {...adding('identities')} identity={dialog.identity} />
    case 'certificate':
      return <CertificateEditor {...adding('certificates')} />
    case 'install':
      return <KeyInstallDialog keyId={dialog.key.id} onClose={onClose} />
    case 'export':
      return <KeyExportDialog keyRow={dialog.key} onClose={onClose} />
    case 'rename':
      return <RenameKeyDialog keyRow={dialog.key} onClose={onClose} />
    case 'delete':
      return <DeleteDialog items={dialog.items} onDeleted={onDeleted} onClose={onClose} />
  }
}

interface DeleteDialogProps {
  /** All of the same type. */
  items: readonly KeychainItem[]
  onDeleted: () => void
  onClose: () => void
}

function DeleteDialog({ items, onDeleted, onClose }: DeleteDialogProps) {
  const { t, i18n } = useTranslation('keychain')
  // The caller must pass at least one item. The first one stands for all of them when the tab, the
  // texts and the warning are chosen.
  const first = items[0]!
  const tab = TAB_OF[first.type]
  const ids = items.map(({ id }) => id)
  const { usage, error } = useUsage(...items)
  const named = { ...counted(items.length), label: recordName(first) }

  // Returns undefined when nothing uses the records, and the description then falls back to the
  // plain message.
  function warning(users: Usage): string | undefined {
    const kinds = (['identities', 'groups', 'hosts'] as const).filter((kind) => users[kind].length > 0)
    if (kinds.length === 0) return undefined
    // An identity that no group uses gets a sentence with just the number of hosts; other cases
    // get the full list below.
    if (first.type === 'identity' && users.groups.length === 0)
      return t('identities.deleteInUse', { count: users.hosts.length })
    // Kinds without users are already filtered out. A key used by 2 identities, 0 groups and 1
    // host gives two counts, which ListFormat joins as the interface language does, in English
    // with "and".
    const counts = kinds.map((kind) => t(`usage.${kind}`, { count: users[kind].length }))
    const what = new Intl.ListFormat(i18n.language).format(counts)
    return t('keys.deleteInUse', { usage: t('usage.usedBy', { what }) })
  }

  // Closes the dialog before the deletion starts, so it does not stay open during the wait. The
  // function keeps its own values and goes on after the unmount. onDeleted, which clears the
  // selection, runs only when the deletion reports success, so a failed one leaves the records
  // selected.
  async function remove() {
    onClose()
    if (await deleteRecords(ids, t('select.deleted', named))) onDeleted()
  }

  // While the usage is loading or shows no users, the warning is undefined and the plain message
  // appears. Several items get shared texts, a single one the texts of its tab.
  return (
    <ConfirmDialog
      open
      destructive
      title={items.length > 1 ? t('select.deleteTitle', named) : t(`${tab}.deleteTitle`)}
      description={
        (usage && warning(usage)) ?? t(items.length > 1 ? 'select.deleteMessage' : `${tab}.deleteDescription`, named)
      }
      confirmLabel={t('select.delete')}
      // Until the usage is loaded, an item in use would look unused.
      confirmDisabled={!usage}
      onConfirm={() => void remove()}
      onCancel={onClose}
    >
      {error && <ErrorText>{error.message}</ErrorText>}
      <VaultNote vaultIds={items.map(({ vaultId }) => vaultId)} use="delete" />
    </ConfirmDialog>
  )
}

function RenameKeyDialog({ keyRow, onClose }: KeyDialogProps) {
  const { t } = useTranslation('keychain')
  const form = useForm({
    values: { label: keyRow.label },
    // The error sits under the name of the field it belongs to, which is how the form finds it.
    validate: ({ label }) => ({ label: errorText(validateName(label)) }),
    // The label is trimmed before it is stored. If the update throws, neither the toast nor the
    // close is reached, so the dialog stays open with what was typed.
    async submit(values) {
      const label = values.label.trim()
      await updateEntity(keyRow, { ...keyRow, label })
      toast({ title: t('rename.done', { label }), variant: 'success' })
      onClose()
    },
  })
  return (
    <FormDialog open onOpenChange={onClose} title={t('rename.title')} submitLabel={t('rename.save')} {...form.dialog}>
      <TextField label={t('rename.label')} help="key.rename" required {...form.field('label')} />
    </FormDialog>
  )
}
