import { hkdfSync } from 'node:crypto'
import { fromB64U, toB64U } from '#core-model/bytes'
import { KEY_INFO } from './labels.ts'
import { CryptoError, type CryptoProvider } from './provider.ts'

/** The passes of Argon2id, and its memory in bytes. */
export interface KdfCost {
  opslimit: number
  memlimit: number
}
export interface KdfParams extends KdfCost {
  alg: 'argon2id13'
  /** 16 random bytes in unpadded Base64url. */
  salt: string
}
export interface AccountKeys {
  /** Proves the password to the account server. */
  authKey: Uint8Array
  /** Encrypts the account's keys. Never leaves the device. */
  kek: Uint8Array
}

export const KDF_MODERATE: KdfCost = { opslimit: 3, memlimit: 256 * 1024 * 1024 }
export const KDF_INTERACTIVE: KdfCost = { opslimit: 2, memlimit: 64 * 1024 * 1024 }
/** The lowest cost that is accepted from a server or a file. */
export const KDF_FLOOR = KDF_INTERACTIVE
export const KDF_SALT_BYTES = 16

export function kdfCostForPlatform(platform: string): KdfCost {
  return platform === 'mobile' ? KDF_INTERACTIVE : KDF_MODERATE
}

function meetsKdfFloor(cost: KdfCost, floor: KdfCost = KDF_FLOOR): boolean {
  return cost.opslimit >= floor.opslimit && cost.memlimit >= floor.memlimit
}

/** The minimum for a caller that itself uses a lower cost, so that it can read its own data. */
export function kdfFloorFor(cost?: KdfCost): KdfCost {
  if (!cost || meetsKdfFloor(cost)) return KDF_FLOOR
  return {
    opslimit: Math.min(cost.opslimit, KDF_FLOOR.opslimit),
    memlimit: Math.min(cost.memlimit, KDF_FLOOR.memlimit),
  }
}

export function maxKdfCost(a: KdfCost, b: KdfCost): KdfCost {
  return { opslimit: Math.max(a.opslimit, b.opslimit), memlimit: Math.max(a.memlimit, b.memlimit) }
}

export function newKdfParams(provider: CryptoProvider, { opslimit, memlimit }: KdfCost): KdfParams {
  return { alg: 'argon2id13', salt: toB64U(provider.randomBytes(KDF_SALT_BYTES)), opslimit, memlimit }
}

/** Returns the decoded salt. Throws if the parameters are invalid or too weak. */
export function assertParams(params: KdfParams, floor: KdfCost): Uint8Array {
  const { alg, salt, opslimit, memlimit } = params
  if (alg !== 'argon2id13') throw new Error(`Unsupported KDF alg: ${String(alg)}`)
  if (!Number.isInteger(opslimit) || opslimit < 1) throw new Error('KDF opslimit must be a positive integer')
  if (!Number.isInteger(memlimit) || memlimit < 8192) throw new Error('KDF memlimit must be an integer >= 8192')
  const bytes = fromB64U(salt)
  if (bytes.length !== KDF_SALT_BYTES) throw new Error('KDF salt must be 16 bytes')
  assertNoKdfDowngrade(params, floor)
  return bytes
}

/**
 * `known` has the account's previous parameters. A server that now returns weaker ones may be trying to make the
 * password easy to guess.
 */
export function assertNoKdfDowngrade(
  { opslimit, memlimit }: KdfCost,
  floor: KdfCost = KDF_FLOOR,
  known: KdfCost = floor,
): void {
  const cost = { opslimit, memlimit }
  if (meetsKdfFloor(cost, floor) && meetsKdfFloor(cost, known)) return
  throw new CryptoError(
    'KDF_DOWNGRADE',
    'Refused weaker password-hashing settings than Velmarch allows or this account used before; ' +
      'the password was not used. The server or file may have been tampered with.',
    cost,
  )
}

export async function deriveMasterKey(
  provider: CryptoProvider,
  password: string,
  params: KdfParams,
  floor: KdfCost = KDF_FLOOR,
): Promise<Uint8Array> {
  const salt = assertParams(params, floor)
  return provider.argon2id(password.normalize('NFC'), salt, params.opslimit, params.memlimit)
}

function splitKeys(masterKey: Uint8Array): AccountKeys {
  if (masterKey.length !== 32) throw new Error('masterKey must be 32 bytes')
  return { authKey: deriveKey(masterKey, KEY_INFO.authKey), kek: deriveKey(masterKey, KEY_INFO.kek) }
}

export async function deriveAccountKeys(
  provider: CryptoProvider,
  password: string,
  params: KdfParams,
  floor: KdfCost = KDF_FLOOR,
): Promise<AccountKeys> {
  const masterKey = await deriveMasterKey(provider, password, params, floor)
  try {
    return splitKeys(masterKey)
  } finally {
    masterKey.fill(0)
  }
}

/** HKDF-SHA256 without a salt. */
export function deriveKey(from: Uint8Array, info: string): Uint8Array {
  return new Uint8Array(hkdfSync('sha256', from, '', info, 32))
}
