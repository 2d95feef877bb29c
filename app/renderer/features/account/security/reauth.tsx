import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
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

/** Sent with a request that changes how the person signs in. */
export type Proof = { password: string } & ReturnType<typeof secondFactorOf>

/** The fields that ask the person for their password and code again. */
export function useReauth(twoFactor: boolean) {
  const form = useFormValidation()
  const { values, isChanged, bind } = useDraft({ password: '', code: '' })
  const errors = {
    password: errorText(validatePasswordPresent(values.password)),
    code: twoFactor ? codeError(values.code) : undefined,
  }
  return {
    fields: (
      <>
        <PasswordField {...bind('password')} {...form.field('password', errors.password)} />
        {twoFactor && <CodeField {...bind('code')} {...form.field('code', errors.code)} />}
      </>
    ),
    dirty: isChanged,
    /** The proof to send, or undefined if a field is invalid, which then shows its error. */
    take: (): Proof | undefined =>
      form.submit(errors, ['password', 'code'])
        ? { password: values.password, ...(twoFactor && secondFactorOf(values.code)) }
        : undefined,
    /** Returns the error to show for a refusal. */
    explain: (failure: unknown): Error => new Error(textByCode(failure, REFUSALS), { cause: failure }),
  }
}
