import { useTranslation } from 'react-i18next'
import { TextField, type TextFieldProps } from '../../../kit/forms/TextField.tsx'

/** A value with its change, and what `useFormValidation` gives for it. */
type BoundProps = Pick<
  TextFieldProps,
  'value' | 'onValueChange' | 'error' | 'onBlur' | 'registerField' | 'autoFocus' | 'readOnly'
>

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

/** The password as it is; a new one is asked for with other words. */
export function PasswordField(props: BoundProps) {
  const { t } = useTranslation('account')
  return (
    <TextField
      {...props}
      label={t('connect.password')}
      help="account.password"
      required
      type="password"
      autoComplete="current-password"
    />
  )
}

/** Takes a recovery code as well, and says so: see `secondFactorOf`. Where it may not, give another help and hint. */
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
