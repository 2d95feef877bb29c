/*
 * Asks for the account password and unlocks the account through account.unlock. One hook ties the
 * dialog to actions that stop with LOCKED, another reads from the sync state why the session
 * ended. The form starts with the password and gains a code field, an address field or a single
 * sign-on button as refusals call for them. The form and SsoFlow both end in finish, which
 * refreshes the account status before it calls onConfirmed.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isVelmarchError } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { refreshAccountStatus, useAccountStatus } from '../../../state/queries.ts'
import { useSyncState } from '../../../state/sync.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validateEmail, validatePasswordPresent } from '../../../validation/fields.ts'
import { requiredOrganization } from '../browser/sso.ts'
import { type ConfirmationProps, useConfirmedActions } from '../confirmed-actions.tsx'
import { CodeField, codeError, EmailField, PasswordField, secondFactorOf, useSecondFactor } from '../sign-in-fields.tsx'
import { SsoFlow } from '../signed-out/SsoDialog.tsx'

/**
 * For actions that need the account's keys. They are available only after the password was typed since the last start.
 */
export const useAccountKeys = () => useConfirmedActions('LOCKED', UnlockDialog)

const SESSION_ENDS = ['LOCKED', 'PASSWORD_CHANGED', 'UNAUTHORIZED', 'ACCOUNT_UNKNOWN'] as const

/** Why sync waits for the password. Only the server knows, so it is undefined while offline. */
export function useSessionEnd(): (typeof SESSION_ENDS)[number] | undefined {
  const error = useSyncState()?.error
  // Searching the tuple narrows the type to the four listed reasons; another sync error, or no
  // sync state yet, gives undefined.
  return SESSION_ENDS.find((reason) => reason === error)
}

export function UnlockDialog({ onConfirmed, onClose }: ConfirmationProps) {
  const { t } = useTranslation('account')
  const sessionEnd = useSessionEnd()
  const secondFactor = useSecondFactor()
  const { data: status } = useAccountStatus()
  // Undefined until an unlock is refused with SSO_REQUIRED. Then the form shows the sign-in
  // button, and isStarted swaps the form for SsoFlow. Cancelling resets isStarted alone, so the
  // organization is kept for another try.
  const [sso, setSso] = useState<{ organization: string | undefined; isStarted: boolean }>()
  /** After a change of both, the saved address fits no password. */
  const [mayHaveMoved, setMoved] = useState(false)
  const form = useForm({
    values: { email: status?.user?.email ?? '', password: '', code: '' },
    secrets: ['password'],
    validate: ({ email, password, code }) => ({
      email: mayHaveMoved && errorText(validateEmail(email)),
      password: errorText(validatePasswordPresent(password)),
      code: secondFactor.isNeeded && codeError(code),
    }),
    async submit({ email, password, code }) {
      // Spreading false adds nothing, so an address is sent only once its field is on screen.
      const address = mayHaveMoved && { email: email.trim() }
      try {
        await invoke('account.unlock', { password, ...secondFactorOf(code), ...address })
      } catch (failure) {
        // For a locked account, wrong credentials may also mean that the saved address is
        // outdated. The first such refusal reveals the email field, and the next attempt sends
        // what was typed there. Without the lock, the same error goes to secondFactor.explain
        // below.
        if (status?.locked && isVelmarchError(failure, 'INVALID_CREDENTIALS')) {
          setMoved(true)
          const wasLost = sessionEnd === 'ACCOUNT_UNKNOWN'
          throw new Error(t(wasLost ? 'sso.unlockEarlier' : 'sso.unlockMoved'), { cause: failure })
        }
        if (!isVelmarchError(failure, 'SSO_REQUIRED')) throw secondFactor.explain(failure)
        setSso({ organization: requiredOrganization(failure), isStarted: false })
        throw new Error(t('sso.errors.teamRequired'), { cause: failure })
      }
      // Stands outside the try, so that a failure in onConfirmed is not explained as a refused
      // unlock.
      await finish()
    },
  })

  function finish() {
    refreshAccountStatus()
    return onConfirmed()
  }

  if (sso?.isStarted && status?.serverUrl)
    return (
      <SsoFlow
        serverUrl={status.serverUrl}
        organization={sso.organization}
        onConnected={() => void finish()}
        onCancel={() => setSso({ ...sso, isStarted: false })}
        onClose={onClose}
      />
    )
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('sso.unlockTitle')}
      submitLabel={t('sso.unlockSubmit')}
      {...form.dialog}
      footerStart={
        sso && (
          <Button size="sm" onClick={() => setSso({ ...sso, isStarted: true })}>
            {t('sso.signIn')}
          </Button>
        )
      }
    >
      {mayHaveMoved && <EmailField {...form.field('email')} />}
      <PasswordField autoFocus {...form.field('password')} />
      {secondFactor.isNeeded && <CodeField autoFocus {...form.field('code')} />}
    </FormDialog>
  )
}
