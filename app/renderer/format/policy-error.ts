import { isVelmarchError, messageOf } from '#core-model/errors'
import { i18n } from '../i18n/i18n.ts'

/** The translated reason if a team's policy refused something; the message of any other error. */
export function policyErrorText(error: unknown): string {
  return (isVelmarchError(error) && i18n.t(`teamPolicy:errors.${error.code}`, { defaultValue: '' })) || messageOf(error)
}
