/*
 * Creates the user's key pairs and vault keys and wraps them with a key derived from the password,
 * the kek. Each wrapped key is a context envelope whose context names the kind of key and its
 * owner or vault, so it can't be opened in place of another. A password change derives a new kek,
 * then unwraps each key with the old one and wraps it with the new one; the keys themselves stay
 * the same. Temporary copies of secret keys are overwritten with zeros after use, so callers must
 * not keep references to them.
 */
import { hash } from 'node:crypto'
import { bytesEqual, fromB64U, toB64U, utf8 } from '#core-model/bytes'
import { assertLen, decodeJson, isRecord, KEY_BYTES, openContext, sealContext } from './envelope.ts'
import { type AccountKeys, deriveAccountKeys, type KdfCost, type KdfParams, maxKdfCost, newKdfParams } from './kdf.ts'
import { CONTEXTS } from './labels.ts'
import { CryptoError, type CryptoProvider } from './provider.ts'

/** An X25519 key pair, which vault keys are sealed for, and an Ed25519 key pair for signatures. */
export interface UserKeys {
  boxPk: Uint8Array
  boxSk: Uint8Array
  signPk: Uint8Array
  signSk: Uint8Array
}

export interface WrappedVaultKey {
  vaultId: string
  keyVersion: number
  wrapped: Uint8Array
}

/**
 * oldKek must be the key that all the wrapped keys here were sealed with; one that doesn't open
 * makes the whole change fail. It is not wiped, so it remains the caller's to clear.
 */
export interface PasswordChange {
  userId: string
  oldKek: Uint8Array
  newPassword: string
  currentParams: KdfParams
  minCost?: KdfCost
  /**
   * The lowest cost that deriving the new keys accepts. Without it, the default floor applies.
   */
  floor?: KdfCost
  wrappedUserKeys: Uint8Array
  wrappedVaultKeys: WrappedVaultKey[]
}

export interface RewrappedKeys extends AccountKeys {
  params: KdfParams
  wrappedUserKeys: Uint8Array
  wrappedVaultKeys: WrappedVaultKey[]
}

export function createUserKeys(provider: CryptoProvider): UserKeys {
  const box = provider.boxKeypair()
  const sign = provider.signKeypair()
  return { boxPk: box.publicKey, boxSk: box.secretKey, signPk: sign.publicKey, signSk: sign.secretKey }
}

export function wrapUserKeys(provider: CryptoProvider, kek: Uint8Array, userId: string, keys: UserKeys): Uint8Array {
  const record = mapUserKeys((name, length) => {
    // Checking before sealing keeps a key of the wrong size from being stored, where it would fail
    // only at the next unwrap.
    assertLen(name, keys[name], length)
    return toB64U(keys[name])
  })
  const plaintext = utf8(JSON.stringify(record))
  try {
    return sealContext(provider, kek, userKeysContext(userId), plaintext)
  } finally {
    // Runs even if sealing throws, because the buffer holds both secret keys in readable form.
    plaintext.fill(0)
  }
}

export function unwrapUserKeys(
  provider: CryptoProvider,
  kek: Uint8Array,
  userId: string,
  wrapped: Uint8Array,
): UserKeys {
  const plaintext = openContext(provider, kek, userKeysContext(userId), wrapped)
  const record = decodeJson(plaintext)
  plaintext.fill(0)
  const keys = mapUserKeys((name, length) => {
    // Decrypted JSON can still be null or a plain number, so the type is checked before a field is
    // read.
    const text = isRecord(record) ? record[name] : undefined
    if (typeof text !== 'string') throw new CryptoError('CRYPTO_DECRYPT_FAILED', `userKeys.${name} missing`)
    const key = fromB64U(text)
    if (key.length !== length) throw new CryptoError('CRYPTO_DECRYPT_FAILED', `userKeys.${name} bad length`)
    return key
  })
  // An Ed25519 secret key in libsodium's format is a 32-byte seed followed by the 32-byte public
  // key. Comparing that second half detects a mixed pair without making a signature.
  if (!bytesEqual(keys.signSk.subarray(32), keys.signPk))
    throw new CryptoError('CRYPTO_DECRYPT_FAILED', 'userKeys signing key pair mismatch')
  return keys
}

export function createVaultKey(provider: CryptoProvider): Uint8Array {
  return provider.randomBytes(KEY_BYTES)
}

/** The vault key's version is part of the associated data; the envelope's own key version is always 0. */
export function wrapVaultKey(
  provider: CryptoProvider,
  kek: Uint8Array,
  vaultId: string,
  keyVersion: number,
  vaultKey: Uint8Array,
): Uint8Array {
  assertLen('vaultKey', vaultKey, KEY_BYTES)
  return sealContext(provider, kek, vaultKeyContext(vaultId, keyVersion), vaultKey)
}

export function unwrapVaultKey(
  provider: CryptoProvider,
  kek: Uint8Array,
  vaultId: string,
  keyVersion: number,
  wrapped: Uint8Array,
): Uint8Array {
  const key = openContext(provider, kek, vaultKeyContext(vaultId, keyVersion), wrapped)
  // Decryption proves only that the holder of the kek sealed the data, not that it has the size of
  // a key.
  if (key.length !== KEY_BYTES) throw new CryptoError('CRYPTO_DECRYPT_FAILED', 'vault key bad length')
  return key
}

function rewrapUserKeys(
  provider: CryptoProvider,
  oldKek: Uint8Array,
  newKek: Uint8Array,
  userId: string,
  wrapped: Uint8Array,
): Uint8Array {
  const keys = unwrapUserKeys(provider, oldKek, userId, wrapped)
  try {
    return wrapUserKeys(provider, newKek, userId, keys)
  } finally {
    // These are copies decoded for this call, so wiping them affects no other holder.
    wipeUserKeys(keys)
  }
}

/**
 * Overwrites the caller's arrays in place, so the keys can't be used afterwards. The public keys
 * need no wiping.
 */
export function wipeUserKeys({ boxSk, signSk }: UserKeys): void {
  boxSk.fill(0)
  signSk.fill(0)
}

function rewrapVaultKey(
  provider: CryptoProvider,
  oldKek: Uint8Array,
  newKek: Uint8Array,
  vaultId: string,
  keyVersion: number,
  wrapped: Uint8Array,
): Uint8Array {
  const vaultKey = unwrapVaultKey(provider, oldKek, vaultId, keyVersion, wrapped)
  try {
    return wrapVaultKey(provider, newKek, vaultId, keyVersion, vaultKey)
  } finally {
    vaultKey.fill(0)
  }
}

/** Uses a new salt, and never a lower cost than before. */
export async function rewrapForNewPassword(provider: CryptoProvider, change: PasswordChange): Promise<RewrappedKeys> {
  // Without minCost, the current cost is compared with itself and so stays the same.
  const { userId, oldKek, currentParams, minCost = currentParams } = change
  const params = newKdfParams(provider, maxKdfCost(currentParams, minCost))
  const keys = await deriveAccountKeys(provider, change.newPassword, params, change.floor)
  try {
    // On success authKey and kek go to the caller, who then has to clear them. They are wiped here
    // only if a rewrap fails, since the caller then never receives them.
    return {
      params,
      ...keys,
      wrappedUserKeys: rewrapUserKeys(provider, oldKek, keys.kek, userId, change.wrappedUserKeys),
      wrappedVaultKeys: change.wrappedVaultKeys.map(({ vaultId, keyVersion, wrapped }) => ({
        vaultId,
        keyVersion,
        wrapped: rewrapVaultKey(provider, oldKek, keys.kek, vaultId, keyVersion, wrapped),
      })),
    }
  } catch (error) {
    keys.authKey.fill(0)
    keys.kek.fill(0)
    throw error
  }
}

/** The server gets the hash when a sign-in in the browser starts; the secret is needed to finish it. */
export function createSsoFlowBinding(provider: CryptoProvider) {
  const flowSecret = toB64U(provider.randomBytes(SSO_FLOW_SECRET_BYTES))
  return { flowSecret, clientBindingHash: ssoClientBindingHash(flowSecret) }
}

export function ssoClientBindingHash(flowSecret: string): string {
  // Hashes the characters of the secret as text, not the 32 bytes they encode. Whoever recomputes
  // the hash must do the same.
  return hash('sha256', flowSecret, 'base64url')
}

const SSO_FLOW_SECRET_BYTES = 32

const userKeysContext = (userId: string) => `${CONTEXTS.userKeys}|${userId}`
/**
 * The version makes an older vault key distinct from a newer one of the same vault: the context
 * ends in "|vault|2" for version 2 of "vault".
 */
const vaultKeyContext = (vaultId: string, keyVersion: number) => `${CONTEXTS.vaultKey}|${vaultId}|${keyVersion}`

/** In the order of the stored record. */
function mapUserKeys<T>(map: (name: keyof UserKeys, length: number) => T) {
  // Properties are evaluated from top to bottom, so this order sets both the field order in the
  // JSON and which bad field is reported first.
  return {
    boxSk: map('boxSk', 32),
    signSk: map('signSk', 64),
    boxPk: map('boxPk', 32),
    signPk: map('signPk', 32),
  }
}
