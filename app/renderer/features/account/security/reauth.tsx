import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validatePasswordPresent } from '../../../validation/fields.ts'
import { PASSKEY_ERROR_TEXTS } from '../browser/passkey.ts'
import { textByCode } from '../error-text.ts'
import { codeError, secondFactorOf } from '../second-factor.ts'
import { CodeField, PasswordField } from '../signed-out/fields.tsx'

const REFUSALS = {
  INVALID_CREDENTIALS: 'account:passkeys.errors.wrongPassword',
  TOTP_REQUIRED: 'account:passkeys.errors.wrongCode',
  TOTP_INVALID: 'account:passkeys.errors.wrongCode',
  REAUTH_EXPIRED: 'account:passkeys.errors.reauthExpired',
  ...PASSKEY_ERROR_TEXTS,
} as const

/** Goes with a request that changes how one signs in. */
export type Proof = { password: string } & ReturnType<typeof secondFactorOf>

/** Asks the person again who they are. */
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
    /** What goes with the request; nothing while a field is in error, which then shows. */
    take: (): Proof | undefined =>
      form.submit(errors, ['password', 'code'])
        ? { password: values.password, ...(twoFactor && secondFactorOf(values.code)) }
        : undefined,
    /** Gives what to tell the person about a refusal. */
    explain: (failure: unknown): Error => new Error(textByCode(failure, REFUSALS), { cause: failure }),
  }
}
