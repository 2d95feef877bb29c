/*
 * Gives the add and rename dialogs one shared name field and one shared rule for valid names.
 */
import { useTranslation } from 'react-i18next'
import { type TextFieldProps, TextField } from '../../../../kit/forms/TextField.tsx'
import { errorText } from '../../../../validation/error-text.ts'
import { errorIf, isBlank } from '../../../../validation/fields.ts'

const MAX_LENGTH = 64

export function NameField(props: Omit<TextFieldProps, 'label'>) {
  const { t } = useTranslation('account')
  return <TextField label={t('passkeys.name')} help="account.passkeyName" autoFocus {...props} />
}

/**
 * Length is measured after trimming: 64 characters between spaces pass, 65 do not. Blank and
 * overlong names share one error text.
 */
export const nameError = (name: string): string | undefined =>
  errorText(errorIf(isBlank(name) || name.trim().length > MAX_LENGTH, 'forms:errors.passkeyNameRequired'))
