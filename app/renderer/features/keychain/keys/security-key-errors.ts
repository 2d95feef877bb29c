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

/** Throws the failure again, in words that say what to do where a security key gave its reason. */
export function explainSecurityKeyError(error: unknown): never {
  const details = isVelmarchError(error) ? error.details : undefined
  const given = details instanceof Object && 'securityKey' in details ? details.securityKey : undefined
  const reason = SECURITY_KEY_REASONS.find((known) => known === given)
  throw reason ? new Error(i18n.t(`keychain:securityKeyErrors.${reason}`), { cause: error }) : error
}
