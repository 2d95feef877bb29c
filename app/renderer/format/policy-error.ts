import { isVelmarchError, messageOf } from '#core-model/errors'
import { i18n } from '../i18n/i18n.ts'

/** What a team's rules refused, in the interface's language; the message of any other failure. */
export function policyErrorText(error: unknown): string {
  return (isVelmarchError(error) && i18n.t(`teamPolicy:errors.${error.code}`, { defaultValue: '' })) || messageOf(error)
}
