import { useState } from 'react'
import { isVelmarchError } from '#core-model/errors'
import { i18n } from '../../i18n/i18n.ts'
import type { FormValidation } from '../../kit/forms/form-validation.ts'
import { errorText } from '../../validation/error-text.ts'
import { errorIf, isBlank } from '../../validation/fields.ts'

/** Distinguishes what is typed into a code field: six digits from an authenticator app, or a recovery code. */
export function secondFactorOf(typed: string): { totp?: string; recoveryCode?: string } {
  const code = typed.replaceAll(/\s/g, '')
  if (code === '') return {}
  return /^\d{6}$/.test(code) ? { totp: code } : { recoveryCode: code }
}

export const codeError = (typed: string): string | undefined =>
  errorText(errorIf(isBlank(typed), 'forms:errors.codeRequired'))

/** The code field of a form. It shows only after the server has asked for a code. */
export function useSecondFactor(form: FormValidation) {
  const [isNeeded, setNeeded] = useState(false)
  const [typed, setTyped] = useState('')
  const error = isNeeded ? codeError(typed) : undefined
  return {
    isNeeded,
    isChanged: typed !== '',
    /** For the form's validation, under the name "code". */
    error,
    proof: secondFactorOf(typed),
    /** Props for the `CodeField`. */
    field: { value: typed, onValueChange: setTyped, autoFocus: true, ...form.field('code', error) },
    /** Returns the error to show, and reveals the field if a code was missing. */
    explain(failure: unknown): unknown {
      if (!isVelmarchError(failure, 'TOTP_REQUIRED')) return failure
      setNeeded(true)
      return new Error(i18n.t('account:connect.totpRequired'), { cause: failure })
    },
  }
}
