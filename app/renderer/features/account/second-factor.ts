import { useState } from 'react'
import { isVelmarchError } from '#core-model/errors'
import { i18n } from '../../i18n/i18n.ts'
import type { FormValidation } from '../../kit/forms/form-validation.ts'
import { errorText } from '../../validation/error-text.ts'
import { errorIf, isBlank } from '../../validation/fields.ts'

/** What is typed into a code field: the six digits of an authenticator app, or one of the recovery codes. */
export function secondFactorOf(typed: string): { totp?: string; recoveryCode?: string } {
  const code = typed.replaceAll(/\s/g, '')
  if (code === '') return {}
  return /^\d{6}$/.test(code) ? { totp: code } : { recoveryCode: code }
}

export const codeError = (typed: string): string | undefined =>
  errorText(errorIf(isBlank(typed), 'forms:errors.codeRequired'))

/** The code field of a form, which shows only once the server has asked for a code. */
export function useSecondFactor(form: FormValidation) {
  const [isNeeded, setNeeded] = useState(false)
  const [typed, setTyped] = useState('')
  const error = isNeeded ? codeError(typed) : undefined
  return {
    isNeeded,
    isChanged: typed !== '',
    /** For the form's own check, under the name "code". */
    error,
    proof: secondFactorOf(typed),
    /** To be spread on the `CodeField`. */
    field: { value: typed, onValueChange: setTyped, autoFocus: true, ...form.field('code', error) },
    /** Gives what to tell the person about a refusal, and shows the field if a code was what it lacked. */
    explain(failure: unknown): unknown {
      if (!isVelmarchError(failure, 'TOTP_REQUIRED')) return failure
      setNeeded(true)
      return new Error(i18n.t('account:connect.totpRequired'), { cause: failure })
    },
  }
}
