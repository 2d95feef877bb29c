import { i18n } from '../i18n/i18n.ts'
import type { FieldError } from './fields.ts'

/** What a check has found, in the interface's language. */
export const errorText = (key: FieldError): string | undefined => key && i18n.t(key)
