/*
 * Lets a user who has lost the password get back into an account with a printed key. A random
 * 32-byte key is written as text, an authentication key is derived from it, and it seals the KEK
 * for one user id. Recovery goes the other way: the key opens the old KEK, the old KEK opens the
 * user keys, and the keys are wrapped again for the new password. Nothing is stored here, so
 * callers must keep the results.
 */
import { assertLen, KEY_BYTES, openContext, sealContext } from './envelope.ts'
import { deriveKey } from './kdf.ts'
import {
  type PasswordChange,
  rewrapForNewPassword,
  type RewrappedKeys,
  unwrapUserKeys,
  type UserKeys,
  wipeUserKeys,
} from './keys.ts'
import { CONTEXTS, KEY_INFO } from './labels.ts'
import { CryptoError, type CryptoProvider } from './provider.ts'

const RECOVERY_KEY_BYTES = 32
/**
 * A character holds 5 bits and the key has 256. 51 characters would give 255 bits, one too few; 52
 * give 260, which leaves 4 spare bits.
 */
const RECOVERY_KEY_CHARS = 52

/** Crockford's Base32, which has no letters that look like digits. */
const ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'
/**
 * Applied after upper-casing, so `o`, `i` and `l` are covered as well. `U` is in neither table and
 * is refused.
 */
const LOOKALIKES: Record<string, string> = { O: '0', I: '1', L: '1' }

export interface RecoveryKit {
  recoveryKey: Uint8Array
  printable: string
  authKey: Uint8Array
  wrappedKek: Uint8Array
}

export interface RecoveredAccount extends RewrappedKeys {
  /**
   * Unwrapped keys. On success they are handed over unwiped, so wiping them is up to the caller.
   */
  userKeys: UserKeys
  wrappedKek: Uint8Array
  recoveryAuthKey: Uint8Array
}

function createRecoveryKey(provider: CryptoProvider): Uint8Array {
  return provider.randomBytes(RECOVERY_KEY_BYTES)
}

/** 13 groups of four characters; the last character encodes a single bit. */
export function formatRecoveryKey(recoveryKey: Uint8Array): string {
  assertRecoveryKey(recoveryKey)
  // Without the padding to 8 digits, a byte such as 7 would add just `111` and shift the bits
  // after it.
  const bits = Array.from(recoveryKey, (byte) => byte.toString(2).padStart(8, '0')).join('')
  // A key that starts with 0x08 0x42 has the bits 00001 00001 00001 0, so its text starts with
  // `111`. The last group is one key bit and four zeros, which gives `0` or `G`.
  const characters = bits.padEnd(RECOVERY_KEY_CHARS * 5, '0').replace(/.{5}/g, (five) => ALPHABET[parseInt(five, 2)]!)
  return characters.match(/.{4}/g)!.join('-')
}

/** Parses a typed key. Ignores case, spaces and hyphens, and accepts similar-looking characters. */
export function parseRecoveryKey(text: string): Uint8Array {
  // Positions in error messages count from here, after spaces and hyphens are gone.
  const characters = Array.from(text.toUpperCase().replace(/[\s-]/g, ''))
  if (characters.length !== RECOVERY_KEY_CHARS)
    throw badRecoveryKey(`expected ${RECOVERY_KEY_CHARS} characters, got ${characters.length}`)
  const bits = characters.map((character, index) => {
    const value = ALPHABET.indexOf(LOOKALIKES[character] ?? character)
    if (value < 0) throw badRecoveryKey(`bad character '${character}' at position ${index + 1}`)
    return value.toString(2).padStart(5, '0')
  })
  // The length check guarantees 260 bits, so the pattern matches and `spare` holds the last 4.
  const [, key = '', spare = ''] = /^(.{256})(.*)$/.exec(bits.join('')) ?? []
  // These are the zeros that `formatRecoveryKey` appended. A final `H` (10001) is refused, so that
  // it does not become a second spelling of `G` (10000).
  if (spare.includes('1')) throw badRecoveryKey('checksum bits are not zero')
  return Uint8Array.from(key.match(/.{8}/g)!, (byte) => parseInt(byte, 2))
}

export function deriveRecoveryAuthKey(recoveryKey: Uint8Array): Uint8Array {
  assertRecoveryKey(recoveryKey)
  return deriveKey(recoveryKey, KEY_INFO.recoveryAuthKey)
}

export function wrapKekWithRecoveryKey(
  provider: CryptoProvider,
  recoveryKey: Uint8Array,
  userId: string,
  kek: Uint8Array,
): Uint8Array {
  return sealContext(provider, recoveryKey, recoveryContext(userId), kek)
}

export function unwrapKekWithRecoveryKey(
  provider: CryptoProvider,
  recoveryKey: Uint8Array,
  userId: string,
  wrapped: Uint8Array,
): Uint8Array {
  assertRecoveryKey(recoveryKey)
  const kek = openContext(provider, recoveryKey, recoveryContext(userId), wrapped)
  // Successful decryption proves who sealed the value, not that it has the size of a key.
  if (kek.length !== KEY_BYTES) throw new CryptoError('CRYPTO_DECRYPT_FAILED', 'KEK bad length')
  return kek
}

export function makeRecoveryKit(provider: CryptoProvider, userId: string, kek: Uint8Array): RecoveryKit {
  const recoveryKey = createRecoveryKey(provider)
  return {
    recoveryKey,
    printable: formatRecoveryKey(recoveryKey),
    authKey: deriveRecoveryAuthKey(recoveryKey),
    wrappedKek: wrapKekWithRecoveryKey(provider, recoveryKey, userId, kek),
  }
}

/** Sets a new password without the old one. The kit remains valid. */
export async function recoverAccount(
  provider: CryptoProvider,
  input: Omit<PasswordChange, 'oldKek'> & { recoveryKey: Uint8Array; wrappedKek: Uint8Array },
): Promise<RecoveredAccount> {
  const { userId, recoveryKey, wrappedKek, ...change } = input
  const oldKek = unwrapKekWithRecoveryKey(provider, recoveryKey, userId, wrappedKek)
  try {
    const userKeys = unwrapUserKeys(provider, oldKek, userId, change.wrappedUserKeys)
    // The `await` must stay inside the `try`: otherwise `finally` would zero `oldKek` while it is
    // still in use. The user keys are wiped here because on failure no caller receives them.
    const rewrapped = await rewrapForNewPassword(provider, { ...change, userId, oldKek }).catch((error: unknown) => {
      wipeUserKeys(userKeys)
      throw error
    })
    // The new KEK is sealed with the same recovery key, so the printed text still works. The
    // caller must replace the stored `wrappedKek`, since the earlier one contains the old KEK.
    return {
      ...rewrapped,
      userKeys,
      wrappedKek: wrapKekWithRecoveryKey(provider, recoveryKey, userId, rewrapped.kek),
      recoveryAuthKey: deriveRecoveryAuthKey(recoveryKey),
    }
  } finally {
    oldKek.fill(0)
  }
}

export function recoveryKitText(kit: {
  email: string
  serverUrl: string
  printable: string
  createdAt: number
}): string {
  // The date is in UTC, so it can differ by a day from the user's local date.
  return `Velmarch recovery kit

Account: ${kit.email}
Server:  ${kit.serverUrl}
Created: ${new Date(kit.createdAt).toISOString().slice(0, 10)}

Recovery key:
  ${kit.printable}

Anyone with this key and your email can reset your password and read your vault.
Store it offline. Changing your password makes this kit invalid; create a new one.
`
}

function assertRecoveryKey(recoveryKey: Uint8Array): void {
  assertLen('recoveryKey', recoveryKey, RECOVERY_KEY_BYTES)
}

/**
 * Ties the envelope to one user: a KEK wrapped for one id does not open under another.
 */
const recoveryContext = (userId: string) => `${CONTEXTS.recovery}|${userId}`

const badRecoveryKey = (reason: string) => new CryptoError('CRYPTO_BAD_RECOVERY_KEY', `Invalid recovery key: ${reason}`)
