import { useTranslation } from 'react-i18next'
import { findIn } from '#core-model/records/vault-records'
import { Input } from '../../../../kit/controls/Input.tsx'
import { SecretInput } from '../../../../kit/controls/SecretInput.tsx'
import { HelpText } from '../../../../kit/display/HelpText.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { Field } from '../../../../kit/forms/Field.tsx'
import { PolicyLock, managedSetting } from '../../../../kit/forms/PolicyLock.tsx'
import { useTeamPolicy } from '../../../../state/team-policy.ts'
import { useConfigEdit, useConfigField } from './context.ts'
import { IdRefField } from './IdRefField.tsx'
import { ScalarField } from './ScalarField.tsx'

export const PortField = () => <ScalarField field={{ kind: 'number', key: 'sshPort', min: 1, max: 65_535 }} />

export function SignInFields() {
  const { t } = useTranslation('hosts')
  const { form, effective, records } = useConfigEdit()
  const { username, password, identityId, keyId: ownKeyId } = form.values.config
  const identity = findIn(records.vaultId, records.identities, identityId)
  const keyId = ownKeyId === undefined ? effective.effectiveKeyId.value : ownKeyId
  const key = keyId === null ? undefined : records.keys.get(keyId)
  return (
    <>
      <UsernameField />
      <PasswordField />
      <IdRefField fieldKey="identityId">
        {identityId && !identity && <Notice tone="warning">{t('editor.identityMissing')}</Notice>}
        {identity && (username || password || ownKeyId) && (
          <Notice>{t('editor.identityWins', { identity: identity.label, username: identity.username })}</Notice>
        )}
      </IdRefField>
      <IdRefField fieldKey="keyId">
        {key?.ca && <Notice tone="warning">{t('editor.caKeyWarning', { label: key.label })}</Notice>}
      </IdRefField>
      <ScalarField field={{ kind: 'boolean', key: 'credentialsFromPersonal' }} />
      {effective.credentialsFromPersonal.value && <HelpText>{t('editor.usesPersonal')}</HelpText>}
    </>
  )
}

function UsernameField() {
  const { t } = useTranslation('hosts')
  const { effective } = useConfigEdit()
  const { id, own, inherited, set, frame } = useConfigField('username')
  const isAskedLater = !own && !effective.effectiveUsername.value
  return (
    <Field
      {...frame}
      inherited={own === null ? undefined : frame.inherited}
      hint={isAskedLater && t('editor.usernameAskedLater')}
    >
      <Input
        id={id}
        spellCheck={false}
        autoComplete="off"
        value={own ?? ''}
        placeholder={own === null ? t('editor.usernameNone') : (inherited ?? undefined)}
        onChange={({ target }) => set(target.value || undefined)}
      />
    </Field>
  )
}

function PasswordField() {
  const { t } = useTranslation('hosts')
  const { id, own, set, frame } = useConfigField('password')
  const keysOnly = useTeamPolicy().keysOnly(useConfigEdit().records.vaultId)
  return (
    <Field {...frame}>
      <SecretInput
        id={id}
        disabled={Boolean(keysOnly)}
        value={keysOnly ? '' : (own ?? '')}
        placeholder={own === null ? t('editor.none') : undefined}
        onValueChange={(text) => set(text || null)}
      />
      {keysOnly && <PolicyLock item={managedSetting(keysOnly)} />}
    </Field>
  )
}
