import { setImmediate as nextTurn } from 'node:timers/promises'
import { fromB64U, toB64U } from '#core-model/bytes'
import { isRecord, openContextJson, sealContext } from './envelope.ts'
import {
  assertParams,
  deriveMasterKey,
  KDF_FLOOR,
  KDF_MODERATE,
  kdfFloorFor,
  newKdfParams,
  type KdfCost,
  type KdfParams,
} from './kdf.ts'
import { CONTEXTS } from './labels.ts'
import { attempt, CryptoError, type CryptoProvider, isCryptoError } from './provider.ts'

export const BACKUP_FORMAT = 'velmarchbackup'
export const BACKUP_VERSION = 1
/** A file that asks for more would only keep the machine busy. */
export const MAX_OPSLIMIT = 16
export const MAX_MEMLIMIT = 1024 * 1024 * 1024

export interface BackupFile {
  format: typeof BACKUP_FORMAT
  v: typeof BACKUP_VERSION
  kdf: { salt: string } & KdfCost
  /** Unpadded Base64url of an envelope. */
  payload: string
}

/** The backup's text, which opens on any device with the password alone. */
export async function createBackup(
  provider: CryptoProvider,
  password: string,
  payloadJson: Uint8Array,
  cost: KdfCost = KDF_MODERATE,
): Promise<string> {
  const params = newKdfParams(provider, cost)
  const key = await deriveMasterKey(provider, password, params, kdfFloorFor(cost))
  try {
    const { salt, opslimit, memlimit } = params
    const head = JSON.stringify({ format: BACKUP_FORMAT, v: BACKUP_VERSION, kdf: { salt, opslimit, memlimit } })
    const sealed = await nextTurn(sealContext(provider, key, CONTEXTS.backup, payloadJson))
    // Joined by hand: as a member, its megabytes would be searched for characters to escape.
    return `${head.slice(0, -1)},"payload":"${toB64U(sealed)}"}`
  } finally {
    key.fill(0)
  }
}

export function parseBackupFile(text: string): BackupFile {
  const file: unknown = attempt(
    () => JSON.parse(text),
    () => notABackup('invalid JSON'),
  )
  if (!isRecord(file)) throw notABackup('not an object')
  if (file.format !== BACKUP_FORMAT) throw notABackup('wrong format')
  const { v } = file
  if (v !== BACKUP_VERSION) throw notABackup(`unsupported version ${isRecord(v) ? JSON.stringify(v) : String(v)}`)
  const { kdf, payload } = file
  if (!isRecord(kdf)) throw notABackup('bad kdf')
  const { salt, opslimit, memlimit } = kdf
  if (typeof salt !== 'string' || typeof opslimit !== 'number' || typeof memlimit !== 'number')
    throw notABackup('bad kdf')
  if (opslimit > MAX_OPSLIMIT || memlimit > MAX_MEMLIMIT) throw notABackup('kdf cost too high')
  if (typeof payload !== 'string') throw notABackup('bad payload')
  return { format: BACKUP_FORMAT, v: BACKUP_VERSION, kdf: { salt, opslimit, memlimit }, payload }
}

export async function openBackup(
  provider: CryptoProvider,
  password: string,
  text: string,
  floor: KdfCost = KDF_FLOOR,
): Promise<unknown> {
  const { kdf, payload } = parseBackupFile(text)
  const envelope = attempt(
    () => fromB64U(payload),
    () => notABackup('payload is not base64url'),
  )
  const params: KdfParams = { alg: 'argon2id13', ...kdf }
  attempt(
    () => assertParams(params, floor),
    (error) => (isCryptoError(error) || !(error instanceof Error) ? error : notABackup(error.message)),
  )
  const key = await deriveMasterKey(provider, password, params, floor)
  try {
    return openContextJson(provider, key, CONTEXTS.backup, envelope)
  } finally {
    key.fill(0)
  }
}

const notABackup = (reason: string) =>
  new CryptoError('CRYPTO_BAD_VERSION', `Not a valid ${BACKUP_FORMAT} file: ${reason}`)
