import { isVelmarchError } from '#core-model/errors'
import { i18n } from '../../../i18n/i18n.ts'

const SECURITY_KEY_REASONS = [
  'noKey',
  'permission',
  'multipleKeys',
  'pinRequired',
  'pinInvalid',
  'pinBlocked',
  'pinAuthBlocked',
  'pinNotSet',
  'pinPolicy',
  'timeout',
  'denied',
  'unsupportedAlgorithm',
  'noCredentials',
  'noCredentialManagement',
  'storageFull',
] as const

/** Rethrows the error, with a message that says what to do if it came from a security key. */
export function explainSecurityKeyError(error: unknown): never {
  const details = isVelmarchError(error) ? error.details : undefined
  const given = details instanceof Object && 'securityKey' in details ? details.securityKey : undefined
  const reason = SECURITY_KEY_REASONS.find((known) => known === given)
  throw reason ? new Error(i18n.t(`keychain:securityKeyErrors.${reason}`), { cause: error }) : error
}
