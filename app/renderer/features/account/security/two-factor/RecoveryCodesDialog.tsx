/*
 * Shows the recovery codes of two-factor authentication, with buttons to copy them all and to
 * finish. The parent owns the codes and decides when the dialog goes away. It hears through
 * `onDone` that the person has finished, or through `onLock` that the lock came first, and can so
 * treat the two endings differently.
 */
import { useTranslation } from 'react-i18next'
import { copySecret } from '../../../../kit/clipboard.ts'
import { useContentProtection } from '../../../../kit/content-protection.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { DialogFrame } from '../../../../kit/layers/DialogFrame.tsx'
import { codeClass } from '../../../../kit/styles.ts'
import { useCloseOnLock } from '../../../../state/lock.ts'

interface RecoveryCodesDialogProps {
  /**
   * Must be distinct, because each code also serves as the React key of its list item.
   */
  codes: readonly string[]
  onDone: () => void
  /** The application has locked, and the codes may not have been saved. */
  onLock: () => void
}

/** The codes are shown only once, so only "Done" closes this. */
export function RecoveryCodesDialog({ codes, onDone, onLock }: RecoveryCodesDialogProps) {
  const { t } = useTranslation('account')
  useContentProtection()
  useCloseOnLock(onLock)
  return (
    <DialogFrame
      dismissible={false}
      onDismiss={onDone}
      title={t('twoFactor.codesTitle')}
      description={t('twoFactor.recoveryHint')}
      footer={
        <>
          <Button onClick={() => void copySecret(codes.join('\n'), t('twoFactor.codesCopied'))}>
            {t('twoFactor.copyCodes')}
          </Button>
          <Button variant="primary" onClick={onDone}>
            {t('recovery.done')}
          </Button>
        </>
      }
    >
      <ul className={`${codeClass} grid grid-cols-2 gap-x-4 gap-y-1`}>
        {codes.map((code) => (
          <li key={code}>{code}</li>
        ))}
      </ul>
    </DialogFrame>
  )
}
