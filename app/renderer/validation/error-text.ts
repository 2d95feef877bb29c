import { i18n } from '../i18n/i18n.ts'
import type { FieldError } from './fields.ts'

/** Translates the result of a field's validation. */
export const errorText = (key: FieldError): string | undefined => key && i18n.t(key)

/** The same for the results of a whole form. */
export const errorTexts = <Name extends string>(errors: Partial<Record<Name, FieldError>>) =>
  Object.fromEntries(Object.entries<FieldError>(errors).map(([name, key]) => [name, errorText(key)])) as Partial<
    Record<Name, string>
  >
