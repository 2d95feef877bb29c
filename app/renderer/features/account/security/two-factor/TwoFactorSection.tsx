/*
 * Shows whether two-factor sign-in is on and offers the dialog that fits: enrolling while it is
 * off, disabling while it is on. The state itself belongs to the parent, which passes `isOn`, so a
 * change made in a dialog becomes visible through the refresh of the account status. Enrolling
 * also delivers recovery codes, which are held here and shown in a dialog of their own once the
 * first has closed.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { StateDot } from '../../../../kit/display/StateDot.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { RowText } from '../../../../kit/forms/RowText.tsx'
import { toast } from '../../../../kit/layers/toast.ts'
import { rowClass } from '../../../../kit/styles.ts'
import { refreshAccountStatus } from '../../../../state/queries.ts'
import { RecoveryCodesDialog } from './RecoveryCodesDialog.tsx'
import { TwoFactorDisableDialog } from './TwoFactorDisableDialog.tsx'
import { TwoFactorEnrollDialog } from './TwoFactorEnrollDialog.tsx'

export function TwoFactorSection({ isOn }: { isOn: boolean }) {
  const { t } = useTranslation('account')
  const [dialog, setDialog] = useState<'enroll' | 'disable'>()
  // Kept apart from `dialog`, because the codes have to outlive the enrolment dialog that delivers
  // them.
  const [codes, setCodes] = useState<readonly string[]>()
  // Held in this component alone, so the warning does not survive an unmount.
  const [areCodesLost, setCodesLost] = useState(false)

  // Shared by both outcomes. Without the refresh, `isOn` would keep its old value and the button
  // would offer the same step again.
  function finish() {
    setDialog(undefined)
    refreshAccountStatus()
  }

  return (
    <Group title={t('twoFactor.section')}>
      <div className={rowClass}>
        <RowText label={t('twoFactor.section')} description={t('twoFactor.hint')} />
        <StateDot
          tone={isOn ? 'on' : 'off'}
          label={t('twoFactor.status', { status: t(isOn ? 'twoFactor.on' : 'twoFactor.off') })}
        />
        <Button
          size="sm"
          variant={isOn ? 'caution' : 'secondary'}
          onClick={() => setDialog(isOn ? 'disable' : 'enroll')}
        >
          {t(isOn ? 'twoFactor.disable' : 'twoFactor.enable')}
        </Button>
        {areCodesLost && isOn && (
          <div className="w-full">
            <Notice tone="warning">{t('twoFactor.codesLost')}</Notice>
          </div>
        )}
      </div>
      {dialog === 'enroll' && (
        <TwoFactorEnrollDialog
          onClose={() => setDialog(undefined)}
          onEnabled={(recoveryCodes) => {
            finish()
            setCodes(recoveryCodes)
            // A new set of codes replaces the lost one, so an earlier warning no longer applies.
            setCodesLost(false)
          }}
        />
      )}
      {codes && (
        <RecoveryCodesDialog
          codes={codes}
          onDone={() => setCodes(undefined)}
          onLock={() => {
            // Unlike `onDone`, this way of closing leaves a warning behind, since the codes are
            // dropped from the state here too.
            setCodes(undefined)
            setCodesLost(true)
          }}
        />
      )}
      {dialog === 'disable' && (
        <TwoFactorDisableDialog
          onClose={() => setDialog(undefined)}
          onDisabled={() => {
            finish()
            toast({ title: t('twoFactor.disabled'), variant: 'success' })
          }}
        />
      )}
    </Group>
  )
}
