import { useState } from 'react'
import { validateServerUrl } from '#core-model/account/server-url'
import type { FormValidation } from '../../../kit/forms/form-validation.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validateEmail } from '../../../validation/fields.ts'
import type { SignInDialogProps } from './sign-in-dialog.ts'

type Name = 'serverUrl' | 'email'

/** The server and the address, which one dialog hands on to the next, as fields of this one. */
export function useSharedFields(
  { shared, onShared }: Pick<SignInDialogProps, 'shared' | 'onShared'>,
  form: FormValidation,
) {
  const [atOpening] = useState(shared)
  const firstEmpty = (['serverUrl', 'email'] as const).find((name) => atOpening[name] === '')
  const errors = {
    serverUrl: errorText(validateServerUrl(shared.serverUrl)),
    email: errorText(validateEmail(shared.email)),
  }
  return {
    errors,
    /** As they are sent. */
    values: { serverUrl: shared.serverUrl.trim(), email: shared.email.trim() },
    isChanged: shared.serverUrl !== atOpening.serverUrl || shared.email !== atOpening.email,
    /** Both were known when the dialog opened, and the keyboard belongs in the field after them. */
    isFilled: firstEmpty === undefined,
    bind: (name: Name) => ({
      value: shared[name],
      onValueChange: (value: string) => onShared({ [name]: value }),
      autoFocus: name === firstEmpty,
      ...form.field(name, errors[name]),
    }),
  }
}
