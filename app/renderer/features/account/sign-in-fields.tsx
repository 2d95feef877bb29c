import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isVelmarchError } from '#core-model/errors'
import { i18n } from '../../i18n/i18n.ts'
import { TextField, type TextFieldProps } from '../../kit/forms/TextField.tsx'
import { errorText } from '../../validation/error-text.ts'
import { errorIf, isBlank } from '../../validation/fields.ts'

/** A value with its change handler, and the props that `useForm` returns for it. */
type BoundProps = Pick<
  TextFieldProps,
  'value' | 'onValueChange' | 'error' | 'onBlur' | 'registerField' | 'autoFocus' | 'readOnly'
>
/** Replaces the default texts of a field. */
type WordingProps = Partial<Pick<TextFieldProps, 'label' | 'help' | 'hint'>>

export function ServerUrlField(props: BoundProps) {
  const { t } = useTranslation('account')
  return (
    <TextField
      {...props}
      label={t('connect.serverUrl')}
      help="account.serverUrl"
      hint={t('connect.serverUrlHint')}
      required
      type="url"
      autoComplete="url"
      spellCheck={false}
      placeholder="https://sync.example.com"
    />
  )
}

export function InviteLinkField(props: BoundProps & Pick<TextFieldProps, 'required' | 'autoFocus'>) {
  const { t } = useTranslation('account')
  return (
    <TextField autoFocus required spellCheck={false} label={t('teams.inviteLink')} help="teams.inviteLink" {...props} />
  )
}

export function EmailField(props: BoundProps) {
  const { t } = useTranslation('account')
  return (
    <TextField
      {...props}
      label={t('connect.email')}
      help="account.email"
      required
      type="email"
      autoComplete="username"
      spellCheck={false}
    />
  )
}

export function DisplayNameField(props: BoundProps) {
  const { t } = useTranslation('account')
  return <TextField {...props} label={t('connect.name')} help="account.name" required autoComplete="name" />
}

/** The field for the current password. */
export function PasswordField(props: BoundProps & WordingProps) {
  const { t } = useTranslation('account')
  return (
    <TextField
      label={t('connect.password')}
      help="account.password"
      {...props}
      required
      type="password"
      autoComplete="current-password"
    />
  )
}

export function NewPasswordField(props: BoundProps & WordingProps) {
  const { t } = useTranslation('account')
  return (
    <TextField
      label={t('connect.newPassword')}
      help="account.newPassword"
      hint={t('connect.passwordHint')}
      {...props}
      required
      type="password"
      autoComplete="new-password"
    />
  )
}

/** The field that repeats the new password. */
export function ConfirmPasswordField(props: BoundProps & WordingProps) {
  const { t } = useTranslation('account')
  return (
    <TextField
      label={t('connect.confirmPassword')}
      help="account.confirmPassword"
      {...props}
      required
      type="password"
      autoComplete="new-password"
    />
  )
}

/**
 * Also accepts a recovery code, and says so: see `secondFactorOf`. Where a form does not, pass another help and hint.
 */
export function CodeField(props: BoundProps & Pick<TextFieldProps, 'help' | 'hint' | 'inputMode'>) {
  const { t } = useTranslation('account')
  return (
    <TextField
      help="account.totp"
      hint={t('connect.totpHint')}
      {...props}
      label={t('connect.totp')}
      required
      autoComplete="one-time-code"
      spellCheck={false}
    />
  )
}

/** Distinguishes what is typed into a code field: six digits from an authenticator app, or a recovery code. */
export function secondFactorOf(typed: string): { totp?: string; recoveryCode?: string } {
  const code = typed.replaceAll(/\s/g, '')
  if (code === '') return {}
  return /^\d{6}$/.test(code) ? { totp: code } : { recoveryCode: code }
}

export const codeError = (typed: string): string | undefined =>
  errorText(errorIf(isBlank(typed), 'forms:errors.codeRequired'))

/** For a form that shows its code field only after the server has asked for a code. */
export function useSecondFactor() {
  const [isNeeded, setNeeded] = useState(false)
  return {
    isNeeded,
    /** Returns the error to show, and reveals the field if a code was missing. */
    explain(failure: unknown): unknown {
      if (!isVelmarchError(failure, 'TOTP_REQUIRED')) return failure
      setNeeded(true)
      return new Error(i18n.t('account:connect.totpRequired'), { cause: failure })
    },
  }
}
