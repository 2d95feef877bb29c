/*
 * Shows the host editor either as a step-by-step wizard or as one full form. Both work on the
 * single editing object from useHostEditing, so switching between them keeps what has been typed.
 * The wizard wraps the same field groups as the form and ends with a review built from the draft
 * and the resolved values. Around both sit a notice for hosts that come from the linked
 * ssh_config, the deletion button and the question shown when the linked file is in conflict.
 */
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { labelled } from '../../../format/labelled.ts'
import { Disclosure } from '../../../kit/controls/Disclosure.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { EditorPanel } from '../../../kit/forms/EditorPanel.tsx'
import { useDefaultFormMode } from '../../../kit/forms/form-mode.ts'
import { FormSection } from '../../../kit/forms/FormSection.tsx'
import { FullForm } from '../../../kit/forms/FullForm.tsx'
import { Wizard, type WizardProps, type WizardStep } from '../../../kit/forms/Wizard.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { useTags } from '../../../state/entities.ts'
import { hostName } from '../../../state/host-names.ts'
import { shortPath } from '../../../state/ssh-config-link.ts'
import { DeletionNotes } from '../organize/Confirmations.tsx'
import { deleteHosts } from '../organize/operations.ts'
import { AdvancedFields } from './config/AdvancedFields.tsx'
import { ConfigEditProvider } from './config/context.ts'
import { advancedHasContent } from './config/draft.ts'
import { ADVANCED_FIELDS } from './config/fields.ts'
import { SignInFields } from './config/SignInFields.tsx'
import { DeleteButton } from './DeleteButton.tsx'
import { type HostEditing, type HostEditorProps, shownTagNames, useHostEditing } from './host-editing.ts'
import { AddressFields, OrganiseFields } from './HostFields.tsx'

export function HostEditor(props: HostEditorProps) {
  const { host, onDeleted, onClose } = props
  const { t } = useTranslation('hosts')
  const editing = useHostEditing(props)
  const { form, stored, viewOnly, entry, isAdvancedOpen, setAdvancedOpen } = editing
  // The default sets just the starting mode; later switches stay within this editor. A view-only
  // host gets the full form whatever the mode says, and no way to switch to the wizard.
  const [mode, setMode] = useState(useDefaultFormMode())

  // A falsy result from deleteHosts leaves the editor open. Otherwise the caller hears of the
  // deletion before the editor closes, so onDeleted can still act while it is open.
  async function remove(): Promise<void> {
    if (!(await deleteHosts([editing.id]))) return
    onDeleted?.()
    onClose()
  }

  // A host from an included file would reappear when the file is next read.
  const deleteButton = stored && !entry?.readOnly && (
    <DeleteButton title={t('editor.deleteHostTitle')} label={hostName(stored)} onConfirm={remove}>
      <DeletionNotes hosts={[stored]} vaultIds={[stored.vaultId]} />
    </DeleteButton>
  )
  // Named after the host from the props, not the draft, so the title does not change while the
  // name is being typed.
  const title = host
    ? t(viewOnly ? 'editor.readOnlyTitle' : 'editor.editTitle', { label: hostName(host) })
    : t('editor.newTitle')

  // In the conflict question, confirming submits the form again and cancelling calls reload, so
  // the cancel button there gives up the edits instead of just closing the dialog.
  return (
    <EditorPanel
      open
      onOpenChange={onClose}
      title={title}
      vaultId={editing.records.vaultId}
      edit={editing.edit}
      {...form.panel}
    >
      {(cancel) => (
        <>
          <LinkNotice editing={editing} />
          {mode === 'wizard' && !viewOnly ? (
            <HostWizard
              editing={editing}
              reviewExtra={deleteButton}
              onCancel={cancel}
              onSkipToForm={() => {
                // The form keeps its advanced part folded. Values entered in the wizard would be
                // hidden there, so the section is opened if it has content.
                setMode('form')
                if (advancedHasContent(form.values)) setAdvancedOpen(true)
              }}
            />
          ) : (
            <FullForm
              submitLabel={t('editor.save')}
              onUseWizard={viewOnly ? undefined : () => setMode('wizard')}
              onCancel={cancel}
              extraActions={deleteButton}
              {...form.fullForm}
            >
              <ConfigEditProvider value={editing}>
                <FormSection title={t('wizard.sectionAddress')}>
                  <AddressFields editing={editing} />
                </FormSection>
                <FormSection title={t('wizard.sectionAuth')}>
                  <SignInFields />
                </FormSection>
                <FormSection title={t('wizard.sectionOrganise')}>
                  <OrganiseFields editing={editing} />
                </FormSection>
                <Disclosure title={t('wizard.sectionAdvanced')} open={isAdvancedOpen} onOpenChange={setAdvancedOpen}>
                  <AdvancedFields />
                </Disclosure>
              </ConfigEditProvider>
            </FullForm>
          )}
          <ConfirmDialog
            open={editing.hasLinkConflict}
            title={t('sshConfig.conflictTitle')}
            description={t('sshConfig.conflictMessage', { label: host && hostName(host) })}
            confirmLabel={t('sshConfig.conflictSave')}
            cancelLabel={t('sshConfig.conflictDiscard')}
            onConfirm={() => form.submit()}
            onCancel={editing.reload}
          />
        </>
      )}
    </EditorPanel>
  )
}

/**
 * Appears only if there is a link and this host has an entry in it. An editable entry is shown
 * with its file and line, a read-only one with its file alone.
 */
function LinkNotice({ editing: { link, entry } }: { editing: HostEditing }) {
  const { t } = useTranslation('hosts')
  if (!link || !entry) return null
  const file = shortPath(link, entry.file)
  return (
    <div className="mb-4">
      <Notice>
        {entry.readOnly
          ? t('sshConfig.editorReadOnly', { file })
          : t('sshConfig.editorNotice', { file, line: entry.line })}
      </Notice>
    </div>
  )
}

/**
 * The surrounding editor decides what cancelling, skipping and the extra review content do; the
 * steps and the review rows are made here.
 */
interface HostWizardProps extends Pick<WizardProps, 'reviewExtra' | 'onSkipToForm' | 'onCancel'> {
  editing: HostEditing
}

/**
 * Builds the steps and the review anew from the current draft on each render, so the last page
 * shows the latest values.
 */
function HostWizard({ editing, ...wizard }: HostWizardProps) {
  const { t } = useTranslation('hosts')
  const { form, effective, records } = editing
  const draft = form.values
  const { data: tags = [] } = useTags(records.vaultId)

  // The translation keys follow from the id: "auth" reads wizard.authTitle and wizard.authHint. A
  // new id therefore needs both texts, besides its place in the union.
  const step = (
    id: 'address' | 'auth' | 'organise' | 'advanced',
    fields: readonly string[],
    content: ReactNode,
  ): WizardStep => ({
    id,
    title: t(`wizard.${id}Title`),
    hint: t(`wizard.${id}Hint`),
    fields,
    // SignInFields and AdvancedFields receive no props, so each step brings the provider they read
    // from.
    render: () => <ConfigEditProvider value={editing}>{content}</ConfigEditProvider>,
  })

  const identity = records.identities.get(draft.config.identityId ?? '')
  // The user name and the key come from the resolved values, the password and the identity from
  // the draft. The password is represented by its field label, so its text does not reach the
  // review. Missing parts are filtered out before joining: user "root", no password, no identity
  // and key "laptop" give "root · laptop".
  const signIn = [
    effective.effectiveUsername.value,
    draft.config.password && t('editor.fields.password'),
    identity && labelled(t('editor.fields.identityId'), identity.label),
    records.keys.get(effective.effectiveKeyId.value ?? '')?.label,
  ]
  // The label of a row is also its key in the wizard, so the translated labels have to differ from
  // one another. An unresolved port becomes empty text, and the advanced row says only that
  // something is set there, without listing it.
  const review: [label: string, value: string][] = [
    [t('editor.label'), draft.label.trim()],
    [t('editor.address'), draft.address.trim()],
    [t('editor.fields.sshPort'), String(effective.sshPort.value ?? '')],
    [t('wizard.sectionAuth'), signIn.filter(Boolean).join(' · ')],
    [t('editor.group'), records.groups.get(draft.parentGroupId ?? '')?.name ?? t('editor.noGroup')],
    [t('editor.tags'), shownTagNames(draft, tags).join(', ')],
    [t('wizard.advancedTitle'), advancedHasContent(draft) ? t('wizard.advancedSummary') : ''],
  ]

  // The port is listed under the address step because AddressFields draws it. A field moved to
  // another step needs its name moved in these lists too.
  return (
    <Wizard
      {...wizard}
      steps={[
        step('address', ['label', 'address', 'sshPort'], <AddressFields editing={editing} />),
        step('auth', ['username', 'password'], <SignInFields />),
        step('organise', ['notes'], <OrganiseFields editing={editing} />),
        step('advanced', ADVANCED_FIELDS, <AdvancedFields />),
      ]}
      review={review.map(([label, value]) => ({ key: label, label, value }))}
      finishLabel={t('editor.save')}
      {...form.wizard}
    />
  )
}
