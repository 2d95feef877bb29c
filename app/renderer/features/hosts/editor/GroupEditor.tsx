/*
 * Creates or edits a group: its name, its parent, the connection defaults and the cloud sync
 * settings. A stored group, or a fresh record, is turned into a flat draft that the form holds.
 * Validation and saving both rebuild a Group from that draft, so what is checked is what is sent.
 * A save writes the group first and its cloud credentials second, then closes the editor. Turning
 * on cloud sync in a shared vault stops the first save for a question, and confirming it submits
 * the form again.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { newRecord } from '#core-model/ids'
import { Group } from '#core-model/hosts/hosts'
import { isSharedVault } from '#core-model/records/approvals'
import { validateGroupParent } from '#core-model/records/entity-rules'
import { invoke } from '../../../bridge.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { Disclosure } from '../../../kit/controls/Disclosure.tsx'
import { EditorPanel } from '../../../kit/forms/EditorPanel.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormSection } from '../../../kit/forms/FormSection.tsx'
import { FullForm } from '../../../kit/forms/FullForm.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { announceFailure } from '../../../kit/layers/toast.ts'
import { saveWritten, useVaults, useViewOnly } from '../../../state/entities.ts'
import { useCloseOnLock } from '../../../state/lock.ts'
import { linkedGroupId, useSshConfigLink } from '../../../state/ssh-config-link.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validateName } from '../../../validation/fields.ts'
import { withSchemaErrors } from '../../../validation/schema-errors.ts'
import { DeletionNotes } from '../organize/Confirmations.tsx'
import { deleteGroup } from '../organize/operations.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import {
  type CloudDraft,
  CloudSyncSection,
  cloudDraftErrors,
  cloudSyncFromDraft,
  initialCloudDraft,
  saveCloudCredentials,
  useCloudCredentialStatus,
} from './CloudSyncSection.tsx'
import { AdvancedFields } from './config/AdvancedFields.tsx'
import { ConfigEditProvider } from './config/context.ts'
import {
  type ConfigDraft,
  type Errors,
  advancedHasContent,
  chainError,
  configErrors,
  goneGroupError,
  joinConfig,
  splitConfig,
  withoutTypedSecrets,
} from './config/draft.ts'
import { ADVANCED_FIELDS } from './config/fields.ts'
import { type EditorRecords, resolveDraft, useEditorRecords } from './config/records.ts'
import { PortField, SignInFields } from './config/SignInFields.tsx'
import { DeleteButton } from './DeleteButton.tsx'
import { GroupPicker } from './GroupPicker.tsx'

export function GroupEditor({ group, place, onClose }: Omit<HostsDialogProps<'groupEditor'>, 'library'>) {
  const { t } = useTranslation('hosts')
  // Keeps the group as it was on opening, even if the prop changes later. It also decides how to
  // save: a value goes through saveWritten together with the new version, undefined creates a
  // record.
  const [edited] = useState(group)
  // The id stays the same while the editor is open: a second try after an error must not create a second group.
  const [opened] = useState(() => group ?? newRecord(place.vaultId, Date.now()))
  const { id, vaultId } = opened
  const records = useEditorRecords(vaultId)
  // Prefers the live record and falls back to the prop when the id is not among the records. For a
  // new group it stays undefined until the records contain its id.
  const stored = records.groups.get(id) ?? group ?? undefined
  const vault = useVaults().data?.find((candidate) => candidate.id === vaultId)
  const [isAsking, setAsking] = useState(false)
  // The group linked to the ssh_config file is hidden from the parent choices further down.
  const mirrorId = linkedGroupId(useSshConfigLink())
  // A synced group may be filled by a teammate's device, whose credentials are never sent here.
  const isSupplied = useCloudCredentialStatus(stored?.id) || group?.cloudSync?.enabled === true
  // A new group starts with nothing but the parent it was opened in. This value also serves
  // validation as the state to compare against, so it must not change while the editor is open.
  const [initial] = useState(() => groupDraftFrom(group ?? { parentGroupId: place.parentGroupId }))
  // The section starts open when it already has content, so that existing settings are not
  // overlooked.
  const [isAdvancedOpen, setAdvancedOpen] = useState(() => advancedHasContent(initial))
  const form = useForm({
    values: initial,
    // The field checks run first, then the rebuilt group is held against the Group schema with
    // those errors passed along.
    validate(draft): Errors {
      const errors = { ...groupDraftErrors(id, draft, initial, records), ...cloudDraftErrors(draft.cloud, isSupplied) }
      return withSchemaErrors(errors, Group, groupFromDraft(opened, draft))
    },
    // A rejected save ends in a message. Closing is the last step of save, so the editor stays
    // open with the draft.
    submit: (draft) => save(draft).catch(announceFailure(t('editor.errors.saveFailed'))),
    // A field inside the closed section could not be seen, so the section opens when one of its
    // fields has to be shown.
    reveal: (name) => ADVANCED_FIELDS.includes(name) && setAdvancedOpen(true),
    viewOnly: useViewOnly(vaultId),
  })
  const { viewOnly } = form.panel
  const { values: draft, change } = form
  // Locking clears the typed secrets from the draft: the two cloud values and whatever
  // withoutTypedSecrets removes from the config. The other entered values stay.
  useCloseOnLock(() => {
    const cloud = { ...draft.cloud, secretAccessKey: '', sessionToken: '' }
    change({ config: withoutTypedSecrets(draft.config), cloud })
  })
  // Resolves the unsaved draft under the record's own id, with the name standing in as the label,
  // so the fields below follow what is being typed.
  const resolved = resolveDraft(records, { ...draft, id, vaultId, label: draft.name })

  async function save(draft: GroupDraft): Promise<void> {
    // Asks only when this save switches sync on. With a shared vault, sync on in the draft and off
    // in the stored group, the first call opens the question and writes nothing. The second call
    // finds isAsking true and goes on. A group that already syncs is saved without a question.
    const sharesCloud = isSharedVault(vault) && draft.cloud.enabled && !stored?.cloudSync?.enabled
    // Saving again while the question is shown is the person's answer.
    if (sharesCloud && !isAsking) return setAsking(true)
    // Cleared before writing, so after a failed save the next attempt asks again unless the stored
    // group has sync on by then.
    setAsking(false)
    const entity = groupFromDraft(opened, draft)
    const saved = await (edited ? saveWritten(edited, entity) : invoke('entities.save', { entity }))
    // The credentials are filed under the saved id, so the group has to be written first. If this
    // step fails, the group is already saved while the editor stays open for another try.
    await saveCloudCredentials(saved.id, draft.cloud)
    onClose()
  }

  function title(): string {
    if (!group) return t('editor.newGroupTitle')
    return viewOnly
      ? t('editor.readOnlyTitle', { label: group.name })
      : t('editor.editGroupTitle', { name: group.name })
  }

  // Deleting closes the editor only when deleteGroup gives a truthy result, so otherwise the form
  // stays. The parent picker hides the group itself, which cannot be its own parent.
  return (
    <EditorPanel
      open
      onOpenChange={onClose}
      title={title()}
      vaultId={vaultId}
      edit={edited ? { opened: edited, edited: groupFromDraft(edited, draft) } : undefined}
      {...form.panel}
    >
      {(cancel) => (
        <FullForm
          submitLabel={t('editor.save')}
          onCancel={cancel}
          extraActions={
            group && (
              <DeleteButton
                title={t('editor.deleteGroupTitle')}
                label={group.name}
                onConfirm={async () => (await deleteGroup(group)) && onClose()}
              >
                <DeletionNotes vaultIds={[vaultId]} />
              </DeleteButton>
            )
          }
          {...form.fullForm}
        >
          <FormSection title={t('groupEditor.sectionGroup')}>
            <TextField label={t('groupEditor.name')} help="group.name" required autoFocus {...form.field('name')} />
            <Field
              label={t('groupEditor.parentGroup')}
              htmlFor="group-parent"
              help="group.parent"
              {...form.check('parentGroupId')}
            >
              <GroupPicker
                id="group-parent"
                records={records}
                {...form.bind('parentGroupId')}
                hiddenIds={[id, mirrorId]}
              />
            </Field>
          </FormSection>
          <ConfigEditProvider value={{ id, records, form, ...resolved }}>
            <FormSection title={t('groupEditor.sectionDefaults')} description={t('groupEditor.defaultsHint')}>
              <PortField />
              <SignInFields />
            </FormSection>
            <Disclosure title={t('groupEditor.sectionAdvanced')} open={isAdvancedOpen} onOpenChange={setAdvancedOpen}>
              <AdvancedFields />
            </Disclosure>
          </ConfigEditProvider>
          <ConfirmDialog
            open={isAsking}
            title={t('confirm.shareTitle', { vault: vault?.name ?? '' })}
            description={t('confirm.shareCloud')}
            confirmLabel={t('confirm.share')}
            busy={form.fullForm.busy}
            onConfirm={() => form.submit()}
            onCancel={() => setAsking(false)}
          />
          <CloudSyncSection
            draft={draft.cloud}
            onChange={(patch) => change({ cloud: { ...draft.cloud, ...patch } })}
            check={form.check}
            group={stored}
          />
        </FullForm>
      )}
    </EditorPanel>
  )
}

interface GroupDraft extends ConfigDraft, Pick<Group, 'name' | 'parentGroupId'> {
  cloud: CloudDraft
}

/**
 * Accepts a bare parent id as well as a full group: a missing name becomes empty text, and the
 * cloud and config helpers receive undefined.
 */
function groupDraftFrom(group: Partial<Group> & Pick<Group, 'parentGroupId'>): GroupDraft {
  const { name = '', parentGroupId, config, cloudSync } = group
  return { name, parentGroupId, cloud: initialCloudDraft(cloudSync), ...splitConfig(config) }
}

/**
 * Fields that the draft does not hold, such as the id and the vault, come from the base. The name
 * is trimmed, so " web " is saved as "web". If cloudSyncFromDraft gives nothing, the last spread
 * adds nothing and a cloudSync on the base stays as it is.
 */
function groupFromDraft(base: Omit<Group, 'type' | keyof GroupDraft>, draft: GroupDraft): Group {
  const { cloud, name, parentGroupId, ...config } = draft
  const cloudSync = cloudSyncFromDraft(cloud, base.cloudSync)
  return {
    ...base,
    type: 'group',
    name: name.trim(),
    parentGroupId,
    config: joinConfig(config),
    ...(cloudSync && { cloudSync }),
  }
}

/**
 * Only a new group or a changed parent is tested for a parent that is gone. Opened under A and
 * still under A, the group can be saved although A has disappeared; moved to B, B is checked. A
 * cycle is reported first, whether or not the parent changed.
 */
function groupDraftErrors(id: string, draft: GroupDraft, opened: GroupDraft, records: EditorRecords): Errors {
  const { groups, hosts } = records
  const { parentGroupId } = draft
  const isInside = !validateGroupParent(id, parentGroupId, groups).ok
  const isMoved = !groups.has(id) || parentGroupId !== opened.parentGroupId
  const chain = draft.config.hostChain ?? []
  // The hostChain entry follows the spread, so it replaces what configErrors may return under that
  // key.
  return {
    name: errorText(validateName(draft.name)),
    parentGroupId: isInside
      ? i18n.t('hosts:editor.errors.groupCycle')
      : isMoved
        ? goneGroupError(parentGroupId, records)
        : undefined,
    ...configErrors(draft, opened),
    hostChain: chainError(id, chain, hosts),
  }
}
