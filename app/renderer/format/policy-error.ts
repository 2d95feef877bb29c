import { isVelmarchError, messageOf } from '#core-model/errors'
import { i18n } from '../i18n/i18n.ts'

/** What a team's rules refused, in the interface's language; the message of any other failure. */
export function policyErrorText(error: unknown): string {
  const texts: Partial<Record<string, string>> = i18n.t('teamPolicy:errors', { returnObjects: true })
  return (isVelmarchError(error) && texts[error.code]) || messageOf(error)
}
