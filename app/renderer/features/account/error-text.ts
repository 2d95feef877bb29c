import { isVelmarchError, messageOf } from '#core-model/errors'
import { i18n } from '../../i18n/i18n.ts'
import type { TextKey } from '../../i18n/keys.ts'

/** The text for an error's code, else the error's own message. */
export function textByCode(error: unknown, texts: Partial<Record<string, TextKey<'account'>>>): string {
  const key = isVelmarchError(error) ? texts[error.code] : undefined
  return key ? i18n.t(key) : messageOf(error)
}
