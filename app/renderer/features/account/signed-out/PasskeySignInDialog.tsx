import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { FailedDialog } from '../browser/FailedDialog.tsx'
import { type PasskeyTicket, passkeyErrorText } from '../browser/passkey.ts'
import { PasskeyRequest } from '../browser/PasskeyRequest.tsx'
import { ServerUrlField } from './fields.tsx'
import { PasskeyPasswordDialog } from './PasskeyPasswordDialog.tsx'
import { useSharedFields } from './shared-fields.ts'
import type { SignInDialogProps } from './sign-in-dialog.ts'

type Step =
  | { kind: 'server' }
  | { kind: 'waiting' }
  | { kind: 'error'; text: string }
  | { kind: 'password'; ticket: PasskeyTicket }

export function PasskeySignInDialog({ shared, onShared, onClose, onConnected, onSwitch }: SignInDialogProps) {
  const { t } = useTranslation('account')
  const form = useFormValidation()
  const account = useSharedFields({ shared, onShared }, form)
  const [step, setStep] = useState<Step>({ kind: 'server' })
  const { serverUrl } = account.values
  const toServer = () => setStep({ kind: 'server' })
  const fail = (text: string) => setStep({ kind: 'error', text })

  switch (step.kind) {
    case 'server':
      return (
        <FormDialog
          open
          onOpenChange={onClose}
          dirty={account.isChanged}
          title={t('passkeys.signInTitle')}
          description={t('passkeys.signInDescription')}
          submitLabel={t('passkeys.continue')}
          onSubmit={() => form.submit(account.errors, ['serverUrl']) && setStep({ kind: 'waiting' })}
          footerStart={
            <Button variant="link" size="inline" onClick={() => onSwitch('login')}>
              {t('sso.usePassword')}
            </Button>
          }
        >
          <ServerUrlField {...account.bind('serverUrl')} autoFocus />
        </FormDialog>
      )
    case 'waiting':
      return (
        <PasskeyRequest
          serverUrl={serverUrl}
          onTicket={(ticket) => setStep({ kind: 'password', ticket })}
          onError={(error) => fail(passkeyErrorText(error))}
          onCancel={toServer}
        />
      )
    case 'error':
      return <FailedDialog title={t('passkeys.signInTitle')} text={step.text} onBack={toServer} onClose={onClose} />
    case 'password':
      return (
        <PasskeyPasswordDialog
          serverUrl={serverUrl}
          ticket={step.ticket}
          onConnected={onConnected}
          onClose={onClose}
          onExpired={() => fail(t('passkeys.errors.expired'))}
          onSso={(organization) => {
            onShared({ email: step.ticket.email, ...(organization !== undefined && { organization }) })
            onSwitch('sso')
          }}
        />
      )
  }
}
