import type { ComponentProps } from 'react'
import { errorText } from '../../../validation/error-text.ts'
import { validatePasswordPresent } from '../../../validation/fields.ts'
import { PASSKEY_ERROR_TEXTS } from '../browser/passkeys.tsx'
import { textByCode } from '../error-text.ts'
import { codeError, secondFactorOf, CodeField, PasswordField } from '../sign-in-fields.tsx'

const REFUSALS = {
  INVALID_CREDENTIALS: 'account:passkeys.errors.wrongPassword',
  TOTP_REQUIRED: 'account:passkeys.errors.wrongCode',
  TOTP_INVALID: 'account:passkeys.errors.wrongCode',
  REAUTH_EXPIRED: 'account:passkeys.errors.reauthExpired',
  ...PASSKEY_ERROR_TEXTS,
} as const

interface Typed {
  password: string
  code: string
}

/** The part of a form that asks the person for their password again, and for a code if they use one. */
export function reauthentication(twoFactor: boolean) {
  return {
    values: { password: '', code: '' },
    secrets: ['password'] as const,
    validate: ({ password, code }: Typed) => ({
      password: errorText(validatePasswordPresent(password)),
      code: twoFactor && codeError(code),
    }),
    /** Sent with a request that changes how the person signs in. */
    proofOf: ({ password, code }: Typed) => ({ password, ...(twoFactor && secondFactorOf(code)) }),
    /** Takes the `field` of the form. */
    fields: (field: (name: keyof Typed) => ComponentProps<typeof PasswordField>) => (
      <>
        <PasswordField {...field('password')} />
        {twoFactor && <CodeField {...field('code')} />}
      </>
    ),
    /** Returns the error to show for a refusal. */
    explain: (failure: unknown): Error => new Error(textByCode(failure, REFUSALS), { cause: failure }),
  }
}
