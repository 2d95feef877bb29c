import { useId, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { newRecord } from '#core-model/ids'
import { Identity } from '#core-model/keys/credentials'
import { invoke } from '../../../bridge.ts'
import type { IdentityView } from '../../../keys/key-facts.ts'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { EditorPanel } from '../../../kit/forms/EditorPanel.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { FormSection } from '../../../kit/forms/FormSection.tsx'
import { FullForm } from '../../../kit/forms/FullForm.tsx'
import { managedSetting, PolicyLock } from '../../../kit/forms/PolicyLock.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { announceFailure, toast } from '../../../kit/layers/toast.ts'
import { newPersonalRecord, saveWritten, useKeysList, useViewOnly } from '../../../state/entities.ts'
import { useTeamPolicy } from '../../../state/team-policy.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validateName } from '../../../validation/fields.ts'
import { withSchemaErrors } from '../../../validation/schema-errors.ts'
import type { EditorProps } from '../dialog-props.ts'

const NO_KEY = ''

export function IdentityEditor({
  identity: edited,
  vaultId: chosenVault,
  vaultField,
  onSaved,
  onClose,
}: EditorProps & { identity?: IdentityView }) {
  const { t } = useTranslation(['keychain', 'common'])
  const keyFieldId = useId()
  const [identity] = useState(edited)
  const vaultId = identity?.vaultId ?? chosenVault
  const keysOnly = useTeamPolicy().keysOnly(vaultId)
  const { data: keys } = useKeysList()
  const form = useForm({
    values: {
      label: identity?.label ?? '',
      username: identity?.username ?? '',
      password: '',
      removePassword: false,
      keyId: identity?.keyId ?? NO_KEY,
    },
    validate(values) {
      const errors = { label: errorText(validateName(values.label)), username: undefined, password: undefined }
      return withSchemaErrors(errors, Identity, { password: null, ...fieldsOf(values) })
    },
    async submit(values) {
      onSaved(await save(values).catch(announceFailure(t('identities.saveFailed'))))
      onClose()
    },
    secrets: ['password'],
    viewOnly: useViewOnly(vaultId),
  })
  const { viewOnly } = form.panel
  const { removePassword } = form.values
  const { keyId } = form.values
  const ownKeys = useMemo(() => keys?.filter((key) => key.vaultId === vaultId), [keys, vaultId])
  const isKeyMissing = keyId !== NO_KEY && ownKeys !== undefined && !ownKeys.some(({ id }) => id === keyId)
  const keyOptions = useMemo(
    () => [
      { value: NO_KEY, label: t('identities.noKey') },
      ...(isKeyMissing ? [{ value: keyId, label: t('common:field.deleted') }] : []),
      ...(ownKeys ?? []).map(({ id, label }) => ({ value: id, label })),
    ],
    [ownKeys, isKeyMissing, keyId, t],
  )

  async function save(values: IdentityDraft): Promise<string> {
    const fields = fieldsOf(values)
    if (identity) return (await saveWritten(identity, { ...identity, ...fields })).id
    const record = vaultId ? newRecord(vaultId, Date.now()) : await newPersonalRecord()
    const entity = { ...record, type: 'identity' as const, ...fields }
    await invoke('entities.save', { entity })
    toast({ title: t('identities.created', { label: fields.label }), variant: 'success' })
    return entity.id
  }

  const title = identity
    ? t(viewOnly ? 'identities.readOnlyTitle' : 'identities.editTitle', { label: identity.label })
    : t('identities.newTitle')
  return (
    <EditorPanel
      open
      onOpenChange={onClose}
      title={title}
      vaultId={identity?.vaultId}
      edit={identity && { opened: identity, edited: { ...identity, ...fieldsOf(form.values) } }}
      {...form.panel}
    >
      {(cancel) => (
        <FullForm submitLabel={t('identities.save')} onCancel={cancel} {...form.fullForm}>
          <FormSection title={t('identities.title')}>
            <TextField
              label={t('identities.label')}
              help="identity.label"
              required
              autoFocus
              {...form.field('label')}
            />
            {!identity && vaultField}
            <TextField label={t('identities.username')} help="identity.username" {...form.field('username')} />
            <TextField
              label={t(identity?.hasPassword ? 'identities.passwordReplace' : 'identities.password')}
              help="identity.password"
              hint={t(
                identity?.hasPassword && !removePassword ? 'identities.passwordSaved' : 'identities.passwordHint',
              )}
              type="password"
              autoComplete="new-password"
              disabled={removePassword || keysOnly !== undefined}
              {...form.field('password')}
            />
            {keysOnly && <PolicyLock item={managedSetting(keysOnly)} />}
            {identity?.hasPassword && (
              <Checkbox
                label={t('identities.passwordClear')}
                help="identity.removePassword"
                checked={removePassword}
                onCheckedChange={(isTicked) => form.change({ removePassword: isTicked, password: '' })}
              />
            )}
            <Field label={t('identities.key')} htmlFor={keyFieldId} help="identity.key">
              <Combobox id={keyFieldId} options={keyOptions} {...form.bind('keyId')} />
              {isKeyMissing && <Notice tone="warning">{t('common:field.keyMissing')}</Notice>}
            </Field>
          </FormSection>
        </FullForm>
      )}
    </EditorPanel>
  )
}

interface IdentityDraft extends Record<'label' | 'username' | 'password' | 'keyId', string> {
  removePassword: boolean
}

function fieldsOf({ password, removePassword, ...values }: IdentityDraft) {
  return {
    label: values.label.trim(),
    username: values.username.trim(),
    keyId: values.keyId || null,
    // Null deletes the stored password; an absent member keeps it.
    ...(removePassword ? { password: null } : password && { password }),
  }
}
