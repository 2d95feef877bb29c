import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Group } from '../../../kit/forms/Group.tsx'
import { NavRow } from '../../../kit/forms/NavRow.tsx'
import { useAccountStatus } from '../../../state/queries.ts'
import type { SubPageProps } from '../sub-page.ts'
import { ChangePasswordDialog } from './ChangePasswordDialog.tsx'
import { DangerZone } from './DangerZone.tsx'
import { MySafetyNumberRow } from './MySafetyNumberRow.tsx'
import { PasskeysSection } from './passkeys/PasskeysSection.tsx'
import { TwoFactorSection } from './two-factor/TwoFactorSection.tsx'

export function SecurityPage({ onOpen, onPasswordChanged }: Pick<SubPageProps, 'onOpen' | 'onPasswordChanged'>) {
  const { t } = useTranslation('account')
  const { data: status } = useAccountStatus()
  const [isChangingPassword, setChangingPassword] = useState(false)
  const hasTwoFactor = status?.user?.totpEnabled === true
  return (
    <>
      <Group title={t('security.passwordTitle')}>
        <NavRow
          label={t('security.changePassword')}
          description={t('security.changePasswordHint')}
          onSelect={() => setChangingPassword(true)}
        />
      </Group>
      <TwoFactorSection isOn={hasTwoFactor} />
      <PasskeysSection twoFactor={hasTwoFactor} />
      <Group title={t('trust.safetyNumber')}>
        <MySafetyNumberRow />
      </Group>
      <Group title={t('security.moreTitle')}>
        <NavRow label={t('recovery.title')} description={t('recovery.rowHint')} onSelect={() => onOpen('recovery')} />
        <NavRow
          label={t('security.sessions')}
          description={t('security.sessionsHint')}
          onSelect={() => onOpen('devices')}
        />
      </Group>
      <DangerZone />
      {isChangingPassword && (
        <ChangePasswordDialog onClose={() => setChangingPassword(false)} onChanged={onPasswordChanged} />
      )}
    </>
  )
}
