/*
 * Runs a browser sign-in as a small state machine and draws the dialog for the current step. The
 * exchange starts on mount and moves the steps through its callbacks, ending in an error or in a
 * ticket for the password dialog.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { FailedDialog } from '../browser/FailedDialog.tsx'
import { type SsoTicket, ssoErrorText, startSsoExchange, type TeamProvider } from '../browser/sso.ts'
import { TeamProviderDialog } from '../browser/TeamProviderDialog.tsx'
import { WaitingDialog } from '../browser/WaitingDialog.tsx'
import { SsoPasswordDialog } from './SsoPasswordDialog.tsx'

interface SsoFlowProps {
  serverUrl: string
  organization: string | undefined
  onConnected: () => void
  /** Returns to the form. */
  onCancel: () => void
  onClose: () => void
}

/**
 * A union, so that a ticket or an `agree` callback can be read only in the step that has it.
 */
type Step =
  | { kind: 'waiting'; url?: string }
  | { kind: 'confirm'; provider: TeamProvider; agree: () => void }
  | { kind: 'error'; text: string }
  | { kind: 'password'; ticket: SsoTicket }

/** Sign-in in the browser, then the password. Unmounting cancels the sign-in in the browser. */
export function SsoFlow({ serverUrl, organization, onConnected, onCancel, onClose }: SsoFlowProps) {
  const { t } = useTranslation('account')
  const [step, setStep] = useState<Step>({ kind: 'waiting' })
  // What `startSsoExchange` returns serves as the effect's cleanup. It runs on unmount and also
  // before a restart, which a new server or organization causes.
  useEffect(
    () =>
      startSsoExchange(serverUrl, organization, {
        onConfirm: (provider, agree) => setStep({ kind: 'confirm', provider, agree }),
        onStarted: (url) => setStep({ kind: 'waiting', url }),
        onTicket: (ticket) => setStep({ kind: 'password', ticket }),
        onError: (error) => setStep({ kind: 'error', text: ssoErrorText(error) }),
      }),
    [serverUrl, organization],
  )

  switch (step.kind) {
    case 'waiting':
      return <WaitingDialog kind="sso" url={step.url} onCancel={onCancel} />
    case 'confirm':
      return (
        <TeamProviderDialog
          provider={step.provider}
          onContinue={() => {
            // Set first, so that any step reported from within `agree` comes later and wins.
            setStep({ kind: 'waiting' })
            step.agree()
          }}
          onCancel={onCancel}
        />
      )
    case 'error':
      return <FailedDialog title={t('sso.title')} text={step.text} onBack={onCancel} onClose={onClose} />
    case 'password':
      return (
        <SsoPasswordDialog serverUrl={serverUrl} ticket={step.ticket} onConnected={onConnected} onCancel={onCancel} />
      )
  }
}
