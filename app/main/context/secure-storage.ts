import type { SecretStorage } from '../../desktop/desktop-shell.ts'
import { isPassphraseFile } from '../profile/passphrase-sealer.ts'
import { readSecretsFile } from '../profile/secrets-file.ts'

export type SecureStorageStatus =
  | { available: true; backend: string }
  | { available: false; reason: 'encryption-unavailable' | 'basic-text-backend' | 'passphrase-profile' }

/** Not called for a profile with a passphrase: a locked keyring would interrupt with a question of its own. */
export async function secureStorageStatus(
  storage: SecretStorage,
  platform: string,
  secretsPath: string,
): Promise<SecureStorageStatus> {
  // The opening reports a file that cannot be read.
  const existing = await readSecretsFile(secretsPath).catch(() => null)
  if (existing && isPassphraseFile(existing)) return { available: false, reason: 'passphrase-profile' }
  const { available, backend = platform } = await storage.status()
  if (!available) return { available, reason: 'encryption-unavailable' }
  // This backend would keep the key in plain text.
  return backend === 'basic_text' ? { available: false, reason: 'basic-text-backend' } : { available, backend }
}

export const backendOrReason = (status: SecureStorageStatus): string =>
  status.available ? status.backend : status.reason

export const describeSecureStorage = (status: SecureStorageStatus): string =>
  `${status.available ? 'available' : 'unavailable'} (${backendOrReason(status)})`
