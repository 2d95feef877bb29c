import { useTranslation } from 'react-i18next'
import { type TextFieldProps, TextField } from '../../../kit/forms/TextField.tsx'
import { errorText } from '../../../validation/error-text.ts'
import { errorIf, isBlank } from '../../../validation/fields.ts'

/** For a code of the authenticator app, or one of the recovery codes, which have letters. */
export function CodeField(props: Omit<TextFieldProps, 'label'>) {
  const { t } = useTranslation('account')
  return <TextField label={t('twoFactor.code')} help="twoFactor.code" autoComplete="one-time-code" {...props} />
}

export const codeError = (code: string): string | undefined =>
  errorText(errorIf(isBlank(code), 'forms:errors.codeRequired'))
