import { accessSync, constants } from 'node:fs'
import { RpcError } from '#rpc/errors'

/** Log messages of OpenSSH's programs, and the reason that the application explains to the person. */
const REASONS: Record<string, string> = {
  'device not found': 'noKey',
  FIDO_ERR_PIN_REQUIRED: 'pinRequired',
  FIDO_ERR_PIN_INVALID: 'pinInvalid',
  FIDO_ERR_PIN_AUTH_INVALID: 'pinInvalid',
  FIDO_ERR_PIN_BLOCKED: 'pinBlocked',
  FIDO_ERR_PIN_AUTH_BLOCKED: 'pinAuthBlocked',
  FIDO_ERR_PIN_NOT_SET: 'pinNotSet',
  FIDO_ERR_PIN_POLICY_VIOLATION: 'pinPolicy',
  FIDO_ERR_TIMEOUT: 'timeout',
  FIDO_ERR_ACTION_TIMEOUT: 'timeout',
  FIDO_ERR_USER_ACTION_TIMEOUT: 'timeout',
  FIDO_ERR_OPERATION_DENIED: 'denied',
  FIDO_ERR_KEEPALIVE_CANCEL: 'denied',
  FIDO_ERR_NOT_ALLOWED: 'denied',
  FIDO_ERR_UNSUPPORTED_ALGORITHM: 'unsupportedAlgorithm',
  FIDO_ERR_NO_CREDENTIALS: 'noCredentials',
  'does not support resident keys': 'noCredentialManagement',
  FIDO_ERR_KEY_STORE_FULL: 'storageFull',
}
const LOGGED = new RegExp(Object.keys(REASONS).join('|'), 'g')

/** `otherwise` is the reason if the log names none. */
export function securityKeyError(log: string, otherwise?: 'pinInvalid' | 'pinRequired'): RpcError {
  const said = log.split(/\r?\n/).findLast((line) => line !== '' && !line.startsWith('debug'))
  const securityKey = reasonOf(log) ?? otherwise
  return new RpcError(
    'KEY_UNSUPPORTED',
    said ?? 'The security key did not answer',
    securityKey ? { securityKey } : undefined,
  )
}

function reasonOf(log: string): string | undefined {
  // A device that the user has no permission to open is reported as missing.
  if ([...log.matchAll(/fido_dev_open (\S+) failed/g)].some(([, device]) => !canOpen(device!))) return 'permission'
  const last = log.match(LOGGED)?.at(-1)
  return last && REASONS[last]
}

function canOpen(device: string): boolean {
  try {
    accessSync(device, constants.R_OK | constants.W_OK)
    return true
  } catch {
    return false
  }
}
