import { i18n } from '../i18n/i18n.ts'
import type { FieldError } from './fields.ts'

/** Translates the result of a field's validation. */
export const errorText = (key: FieldError): string | undefined => key && i18n.t(key)
