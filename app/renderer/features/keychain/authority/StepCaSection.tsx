import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import type { KeyView } from '../../../keys/key-facts.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { DetailSection } from '../../../kit/screens/DetailSection.tsx'
import { useCloseOnLock } from '../../../state/lock.ts'
import { StepCaSetupDialog } from './StepCaSetupDialog.tsx'

/** Short-lived certificates for a key, from a step-ca server. */
export function StepCaSection({ keyRow, readOnly }: { keyRow: KeyView; readOnly: boolean }) {
  const { t } = useTranslation('keychain')
  const [shown, show] = useState<'setup' | 'password'>()
  const [isRenewing, setRenewing] = useState(false)
  const { id: keyId, stepCa } = keyRow
  const asksPassword = stepCa?.provisionerType === 'JWK'
  const close = () => show(undefined)

  async function renew(password?: string) {
    setRenewing(true)
    try {
      const { validBefore } = await invoke('stepca.renew', { keyId, password })
      const until = validBefore === 0 ? t('certificates.forever') : formatDate(validBefore, DATE_AND_TIME)
      toast({ title: t('stepca.renewed', { until }), variant: 'success' })
      show((current) => (current === 'password' ? undefined : current))
    } catch (error) {
      toast({ title: t('stepca.renewFailed'), description: messageOf(error), variant: 'error' })
    }
    setRenewing(false)
  }

  return (
    <DetailSection title={t('stepca.title')}>
      {stepCa ? (
        <p className="wrap-anywhere">{t('stepca.on', { provisioner: stepCa.provisioner, url: stepCa.url })}</p>
      ) : (
        <HelpText>{t('stepca.off')}</HelpText>
      )}
      {isRenewing && !asksPassword && <HelpText>{t('stepca.waitingBrowser')}</HelpText>}
      {!readOnly && (
        <div className="flex flex-wrap gap-2">
          {stepCa && (
            <Button
              size="sm"
              variant="primary"
              busy={isRenewing}
              onClick={() => (asksPassword ? show('password') : void renew())}
            >
              {t('stepca.renew')}
            </Button>
          )}
          <Button size="sm" onClick={() => show('setup')}>
            {t(stepCa ? 'stepca.change' : 'stepca.setup')}
          </Button>
          {stepCa && (
            <Button
              size="sm"
              variant="caution"
              onClick={() => void attempt(() => invoke('stepca.setup', { keyId, config: null }))}
            >
              {t('stepca.remove')}
            </Button>
          )}
        </div>
      )}
      {shown === 'setup' && <StepCaSetupDialog keyRow={keyRow} onClose={close} />}
      {shown === 'password' && <PasswordDialog busy={isRenewing} onSubmit={renew} onClose={close} />}
    </DetailSection>
  )
}

interface PasswordDialogProps {
  busy: boolean
  onSubmit: (password: string) => unknown
  onClose: () => void
}

function PasswordDialog({ busy, onSubmit, onClose }: PasswordDialogProps) {
  const { t } = useTranslation('keychain')
  const [password, setPassword] = useState('')
  useCloseOnLock(onClose)
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('stepca.passwordTitle')}
      submitLabel={t('stepca.renew')}
      onSubmit={() => onSubmit(password)}
      submitDisabled={password === ''}
      busy={busy}
    >
      <TextField
        label={t('stepca.password')}
        help="stepCa.password"
        required
        type="password"
        autoFocus
        value={password}
        onValueChange={setPassword}
      />
    </FormDialog>
  )
}
