/*
 * Seals a JSON payload under a password and opens it again. Creation derives a key from the
 * password, seals the payload with it and stores the salt and cost in clear beside the result;
 * opening validates those stored values, derives the key from them and unseals. Both directions
 * must use the same context label, and both overwrite the key with zeros even when a step fails.
 */
import { isUtf8 } from 'node:buffer'
import { utf8 } from '#core-model/bytes'
import { isRecord, notJson, openLong, sealLong } from './envelope.ts'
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
import { fromLongB64U, joinLong, toLongB64U } from './long-bytes.ts'
import { type JsonParts, jsonWithText, parseWithLists, parseWithTexts } from './long-json.ts'
import { attempt, CryptoError, type CryptoProvider, isCryptoError } from './provider.ts'

const BACKUP_FORMAT = 'velmarchbackup'
const BACKUP_VERSION = 1
/** A file with a higher cost would only keep the machine busy. */
const MAX_OPSLIMIT = 16
const MAX_MEMLIMIT = 1024 * 1024 * 1024

interface BackupFile {
  format: typeof BACKUP_FORMAT
  v: typeof BACKUP_VERSION
  kdf: { salt: string } & KdfCost
  /** An envelope in unpadded Base64url. */
  payload: Uint8Array
}

/** Creates a backup file that can be opened on any device with only the password. */
export async function createBackup(
  provider: CryptoProvider,
  password: string,
  payloadJson: JsonParts,
  cost: KdfCost = KDF_MODERATE,
): Promise<Uint8Array> {
  const params = newKdfParams(provider, cost)
  const key = await deriveMasterKey(provider, password, params, kdfFloorFor(cost))
  try {
    const { salt, opslimit, memlimit } = params
    // The algorithm is not written to the file: openBackup fills in argon2id13 itself, so another
    // algorithm would need a new version number.
    const head = { format: BACKUP_FORMAT, v: BACKUP_VERSION, kdf: { salt, opslimit, memlimit } }
    const sealed = await sealLong(provider, key, utf8(CONTEXTS.backup), payloadJson)
    return await joinLong(jsonWithText(head, 'payload', await toLongB64U(sealed)))
  } finally {
    key.fill(0)
  }
}

async function parseBackupFile(bytes: Uint8Array): Promise<BackupFile> {
  if (!isUtf8(bytes)) throw notABackup('it is not text')
  const file = await parseWithTexts(bytes, 'payload').catch(() => Promise.reject(notABackup('invalid JSON')))
  if (!isRecord(file)) throw notABackup('not an object')
  if (file.format !== BACKUP_FORMAT) throw notABackup('wrong format')
  const { v } = file
  // A record is printed as JSON because String would give only [object Object]; a missing version
  // reads as "undefined".
  if (v !== BACKUP_VERSION) throw notABackup(`unsupported version ${isRecord(v) ? JSON.stringify(v) : String(v)}`)
  const { kdf, payload } = file
  if (!isRecord(kdf)) throw notABackup('bad kdf')
  const { salt, opslimit, memlimit } = kdf
  if (typeof salt !== 'string' || typeof opslimit !== 'number' || typeof memlimit !== 'number')
    throw notABackup('bad kdf')
  // Upper limits are checked before any key derivation. The limits themselves pass: opslimit 16 is
  // accepted, 17 is refused. The lower limit is left to assertParams.
  if (opslimit > MAX_OPSLIMIT || memlimit > MAX_MEMLIMIT) throw notABackup('kdf cost too high')
  if (!(payload instanceof Uint8Array)) throw notABackup('bad payload')
  return { format: BACKUP_FORMAT, v: BACKUP_VERSION, kdf: { salt, opslimit, memlimit }, payload }
}

export async function openBackup(
  provider: CryptoProvider,
  password: string,
  file: Uint8Array,
  floor: KdfCost = KDF_FLOOR,
): Promise<unknown> {
  const { kdf, payload } = await parseBackupFile(file)
  const envelope = await fromLongB64U(payload).catch(() => Promise.reject(notABackup('payload is not base64url')))
  const params: KdfParams = { alg: 'argon2id13', ...kdf }
  attempt(
    () => assertParams(params, floor),
    (error) => (isCryptoError(error) || !(error instanceof Error) ? error : notABackup(error.message)),
  )
  const key = await deriveMasterKey(provider, password, params, floor)
  try {
    const json = openLong(provider, key, utf8(CONTEXTS.backup), envelope)
    // The await keeps the finally block from running until parsing has ended; a bare promise would
    // let the key be zeroed while parsing was still under way.
    return await parseWithLists(json, 'entities').catch(() => Promise.reject(notJson()))
  } finally {
    key.fill(0)
  }
}

/**
 * Every reason shares one error code, so only the message tells them apart.
 */
const notABackup = (reason: string) =>
  new CryptoError('CRYPTO_BAD_VERSION', `Not a valid ${BACKUP_FORMAT} file: ${reason}`)
