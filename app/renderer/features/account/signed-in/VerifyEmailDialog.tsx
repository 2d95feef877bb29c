/*
 * Confirms an email address in two rounds of the same dialog. The first submit asks the server for
 * a code and sets isSent, which reveals the code field and changes the button label. The second
 * sends the code, refreshes the account status and closes the dialog. A failed call leaves isSent
 * as it was, so the same round can be repeated.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { refreshAccountStatus } from '../../../state/queries.ts'

const CODE_LENGTH = 6

/** The server first mails a code, which is then entered here. */
export function VerifyEmailDialog({ email, onClose }: { email: string; onClose: () => void }) {
  const { t } = useTranslation('account')
  const form = useFormValidation()
  const [isSent, setSent] = useState(false)
  const [typed, setTyped] = useState('')
  const code = typed.trim()
  // Computed on each render but consulted only after the code was sent, since the first round has
  // no field to check. Spaces around the code are trimmed first: " 123456" passes, while "12345"
  // and "12a456" do not.
  const errors = { code: !/^\d{6}$/.test(code) && t('trust.emailCodeInvalid') }

  const { submit, isBusy, error } = useSubmit(true, async () => {
    // The return below keeps the first round from running on into the confirmation with an empty
    // code.
    if (!isSent) {
      await invoke('account.verifyEmail.start')
      setSent(true)
      toast({ title: t('trust.emailCodeSent'), variant: 'success' })
      return
    }
    await invoke('account.verifyEmail.confirm', { code })
    refreshAccountStatus()
    toast({ title: t('trust.emailVerifiedToast'), variant: 'success' })
    onClose()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      dirty={typed !== ''}
      title={t('trust.emailVerifyTitle')}
      description={t('trust.emailVerifyBody', { email })}
      submitLabel={t(isSent ? 'trust.emailVerify' : 'trust.emailSendCode')}
      onSubmit={() => (!isSent || form.submit(errors, ['code'])) && submit()}
      busy={isBusy}
      error={error}
    >
      {isSent && (
        <TextField
          autoFocus
          label={t('trust.emailCode')}
          help="account.emailCode"
          required
          inputMode="numeric"
          autoComplete="one-time-code"
          maxLength={CODE_LENGTH}
          value={typed}
          onValueChange={setTyped}
          {...form.field('code', errors.code)}
        />
      )}
    </FormDialog>
  )
}
