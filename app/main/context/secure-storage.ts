import type { SecretStorage } from '../../desktop/desktop-shell.ts'

export type SecureStorageStatus =
  | { available: true; backend: string }
  | { available: false; reason: 'encryption-unavailable' | 'basic-text-backend' }

export async function secureStorageStatus(storage: SecretStorage, platform: string): Promise<SecureStorageStatus> {
  const { available, backend = platform } = await storage.status()
  if (!available) return { available, reason: 'encryption-unavailable' }
  // It would keep the key in the clear.
  return backend === 'basic_text' ? { available: false, reason: 'basic-text-backend' } : { available, backend }
}

export const backendOrReason = (status: SecureStorageStatus): string =>
  status.available ? status.backend : status.reason

export const describeSecureStorage = (status: SecureStorageStatus): string =>
  `${status.available ? 'available' : 'unavailable'} (${backendOrReason(status)})`
