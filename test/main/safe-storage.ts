import { fromUtf8, utf8 } from '#core-model/bytes'
import { openContext, sealContext } from '#crypto/envelope'
import type { SafeStorage } from '../../app/main/profile/secrets-file.ts'
import { crypto } from '../profile/profile.ts'

/** Simulates the secret storage of one system: another one cannot decrypt its data. */
export function fakeSafeStorage(): SafeStorage {
  const key = crypto.randomBytes(32)
  return {
    encrypt: async (text) => sealContext(crypto, key, 'test', utf8(text)),
    decrypt: async (bytes) => fromUtf8(openContext(crypto, key, 'test', bytes)),
  }
}
