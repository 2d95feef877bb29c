import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { newRecord } from '#core-model/base'
import type { Group } from '#core-model/hosts/hosts'
import { validateGroupParent } from '#core-model/records/entity-rules'
import { invoke } from '../../../bridge.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { Disclosure } from '../../../kit/controls/Disclosure.tsx'
import { EditorPanel } from '../../../kit/forms/EditorPanel.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { FormSection } from '../../../kit/forms/FormSection.tsx'
import { FullForm } from '../../../kit/forms/FullForm.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { announceFailure } from '../../../kit/layers/toast.ts'
import { useViewOnly } from '../../../state/entities.ts'
import { linkedGroupId, useSshConfigLink } from '../../../state/ssh-config-link.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validateName } from '../../../validation/fields.ts'
import { deleteGroup } from '../organize/operations.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import { useAdvancedForm } from './advanced-form.ts'
import {
  type CloudDraft,
  CloudSyncSection,
  cloudDraftError,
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
  joinConfig,
  splitConfig,
} from './config/draft.ts'
import { type EditorRecords, resolveDraft, useEditorRecords } from './config/records.ts'
import { PortField, SignInFields } from './config/SignInFields.tsx'
import { DeleteButton } from './DeleteButton.tsx'
import { GroupPicker } from './GroupPicker.tsx'

const BASIC_FIELDS = ['name', 'parent', 'sshPort', 'username']

export function GroupEditor({ group, place, onClose }: Omit<HostsDialogProps<'groupEditor'>, 'library'>) {
  const { t } = useTranslation('hosts')
  // The id stays the same while the editor is open: a second try after an error must not create a second group.
  const [opened] = useState(() => group ?? newRecord(place.vaultId, Date.now()))
  const { id, vaultId } = opened
  const records = useEditorRecords(vaultId)
  const stored = records.groups.get(id) ?? group ?? undefined
  const viewOnly = useViewOnly(vaultId)
  const mirrorId = linkedGroupId(useSshConfigLink())
  const hasCredentials = useCloudCredentialStatus(stored?.id)
  const [pristine] = useState(() => groupDraftFrom(group ?? { parentGroupId: place.parentGroupId }))
  const [draft, setDraft] = useState(pristine)
  const { form, check, isAdvancedOpen, setAdvancedOpen } = useAdvancedForm(advancedHasContent(draft), BASIC_FIELDS)

  const change = (patch: Partial<GroupDraft>) => setDraft((before) => ({ ...before, ...patch }))
  const errors = groupDraftErrors(id, draft, records)
  const resolved = resolveDraft(records, { ...draft, id, vaultId, label: draft.name })

  async function save(): Promise<void> {
    const cloudSync = cloudSyncFromDraft(draft.cloud, stored?.cloudSync)
    const entity: Group = {
      ...(stored ?? opened),
      type: 'group',
      name: draft.name.trim(),
      parentGroupId: draft.parentGroupId,
      config: joinConfig(draft),
      ...(cloudSync && { cloudSync }),
      updatedAt: Date.now(),
    }
    await invoke('entities.save', { entity, approve: true })
    await saveCloudCredentials(id, draft.cloud)
    onClose()
  }

  const { submit, isBusy, error } = useSubmit(!viewOnly, async () => {
    // A synced group may be filled by a teammate's device, whose credentials are never sent here.
    const isSupplied = hasCredentials || group?.cloudSync?.enabled === true
    const problem = cloudDraftError(draft.cloud, isSupplied)
    if (problem) throw new Error(t(problem))
    await save().catch(announceFailure(t('editor.errors.saveFailed')))
  })

  function title(): string {
    if (!group) return t('editor.newGroupTitle')
    return viewOnly
      ? t('editor.readOnlyTitle', { label: group.name })
      : t('editor.editGroupTitle', { name: group.name })
  }

  return (
    <EditorPanel
      open
      onOpenChange={onClose}
      title={title()}
      dirty={!viewOnly && JSON.stringify(draft) !== JSON.stringify(pristine)}
      viewOnly={viewOnly}
    >
      {(cancel) => (
        <FullForm
          submitLabel={t('editor.save')}
          readOnly={viewOnly}
          onSubmit={() => check(errors) && submit()}
          onCancel={cancel}
          extraActions={
            group && (
              <DeleteButton
                title={t('editor.deleteGroupTitle')}
                label={group.name}
                onConfirm={async () => (await deleteGroup(group)) && onClose()}
              />
            )
          }
          error={error}
          busy={isBusy}
        >
          <FormSection title={t('groupEditor.sectionGroup')}>
            <TextField
              label={t('groupEditor.name')}
              help="group.name"
              required
              autoFocus
              value={draft.name}
              onValueChange={(name) => change({ name })}
              {...form.field('name', errors['name'])}
            />
            <Field
              label={t('groupEditor.parentGroup')}
              htmlFor="group-parent"
              help="group.parent"
              {...form.field('parent', errors['parent'])}
            >
              <GroupPicker
                id="group-parent"
                records={records}
                value={draft.parentGroupId}
                onValueChange={(parentGroupId) => change({ parentGroupId })}
                hiddenIds={[id, mirrorId]}
              />
            </Field>
          </FormSection>
          <ConfigEditProvider value={{ id, draft, change, records, errors, form, ...resolved }}>
            <FormSection title={t('groupEditor.sectionDefaults')} description={t('groupEditor.defaultsHint')}>
              <PortField />
              <SignInFields />
            </FormSection>
            <Disclosure title={t('groupEditor.sectionAdvanced')} open={isAdvancedOpen} onOpenChange={setAdvancedOpen}>
              <AdvancedFields />
            </Disclosure>
          </ConfigEditProvider>
          <CloudSyncSection
            draft={draft.cloud}
            onChange={(patch) => change({ cloud: { ...draft.cloud, ...patch } })}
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

function groupDraftFrom(group: Partial<Group> & Pick<Group, 'parentGroupId'>): GroupDraft {
  const { name = '', parentGroupId, config, cloudSync } = group
  return { name, parentGroupId, cloud: initialCloudDraft(cloudSync), ...splitConfig(config) }
}

function groupDraftErrors(id: string, draft: GroupDraft, { groups, hosts }: EditorRecords): Errors {
  const isInside = (groupId: string | null) => !validateGroupParent(id, groupId, groups).ok
  const chain = draft.config.hostChain ?? []
  const leadsThroughItself = chain.some((hop) => isInside(hosts.get(hop)?.parentGroupId ?? null))
  return {
    ...configErrors(draft),
    name: errorText(validateName(draft.name)),
    parent: isInside(draft.parentGroupId) ? i18n.t('hosts:editor.errors.groupCycle') : undefined,
    hostChain: leadsThroughItself ? i18n.t('hosts:editor.chainGroupHost') : chainError(id, chain, hosts),
  }
}
