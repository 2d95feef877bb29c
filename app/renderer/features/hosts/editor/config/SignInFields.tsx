/*
 * Draws the login part of the editor and explains how its settings affect each other.
 * SettingFields lays out the section, and the fields that need extra logic are passed in by key.
 * The notices compare the form's own values with the effective ones, which include what is
 * inherited, and look up the chosen identity and key in the current vault.
 */
import { useTranslation } from 'react-i18next'
import { isSharedVault } from '#core-model/records/approvals'
import { findIn } from '#core-model/records/vault-records'
import { Input } from '../../../../kit/controls/Input.tsx'
import { HelpText } from '../../../../kit/display/HelpText.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { Field } from '../../../../kit/forms/Field.tsx'
import { useVaults } from '../../../../state/entities.ts'
import { useConfigEdit, useConfigField } from './context.ts'
import { IdRefField } from './IdRefField.tsx'
import { ScalarField } from './ScalarField.tsx'
import { SettingFields } from './SettingFields.tsx'

/**
 * The address section has no fields with components of their own, hence the empty object.
 */
export const PortField = () => <SettingFields section="address" own={{}} />

/**
 * A warning appears when an own identity or key can't be found in the vault. If the identity is
 * found and an own username, password or key is set too, a notice says that the identity wins.
 */
export function SignInFields() {
  const { t } = useTranslation(['hosts', 'common'])
  const { form, effective, records } = useConfigEdit()
  const { username, password, identityId, keyId: ownKeyId } = form.values.config
  const identity = findIn(records.vaultId, records.identities, identityId)
  // Compared with undefined on purpose: null means that no key is wanted, and ?? would replace it
  // with the effective key. An inherited key can thus cause the CA warning, while the missing-key
  // warning needs an own one.
  const keyId = ownKeyId === undefined ? effective.effectiveKeyId.value : ownKeyId
  const key = findIn(records.vaultId, records.keys, keyId)
  return (
    <>
      <SettingFields
        section="sign-in"
        own={{
          username: <UsernameField />,
          identityId: (
            <IdRefField fieldKey="identityId">
              {identityId && !identity && <Notice tone="warning">{t('editor.identityMissing')}</Notice>}
              {identity && (username || password || ownKeyId) && (
                <Notice>{t('editor.identityWins', { identity: identity.label, username: identity.username })}</Notice>
              )}
            </IdRefField>
          ),
          keyId: (
            <IdRefField fieldKey="keyId">
              {ownKeyId && !key && <Notice tone="warning">{t('common:field.keyMissing')}</Notice>}
              {key?.ca && <Notice tone="warning">{t('editor.caKeyWarning', { label: key.label })}</Notice>}
            </IdRefField>
          ),
          credentialsFromPersonal: <PersonalCredentialsField />,
        }}
      />
      {effective.credentialsFromPersonal.value && <HelpText>{t('editor.usesPersonal')}</HelpText>}
    </>
  )
}

/** Only in a vault that others use too do people need a login of their own. */
function PersonalCredentialsField() {
  // The checkbox also stays visible in an unshared vault while the setting is in force, so that it
  // can still be turned off.
  const { effective, records } = useConfigEdit()
  const { data: vaults } = useVaults()
  const isShared = isSharedVault(vaults?.find(({ id }) => id === records.vaultId))
  return isShared || effective.credentialsFromPersonal.value ? (
    <ScalarField field={{ kind: 'boolean', key: 'credentialsFromPersonal' }} />
  ) : null
}

/**
 * Differs from the plain text field in how it treats null: the placeholder then says that there is
 * no username, and the inherited hint is dropped, because null overrides the inherited name.
 * Emptying the input gives undefined, which inherits again.
 */
function UsernameField() {
  const { t } = useTranslation('hosts')
  const { effective } = useConfigEdit()
  const { id, own, inherited, set, frame } = useConfigField('username')
  // The effective username is checked as well, so the hint stays away when a name comes from
  // elsewhere.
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
