/*
 * Seals data into a versioned binary envelope with authenticated encryption and opens it again.
 * The sealing functions for items, log chunks, local rows and named contexts differ in the
 * associated data they build, then share sealEnvelope. Opening goes through openEnvelope, which
 * parses the header, asks a resolver for the key and associated data of that key version, and then
 * decrypts. An envelope therefore opens only if the caller supplies the same identifying data that
 * it was sealed with.
 */
import { concatBytes, utf8 } from '#core-model/bytes'
import { parseForeignJson } from '#core-model/foreign-json'
import { LOCAL_ROW, LOG_CHUNK_ITEM } from './labels.ts'
import { joinLong } from './long-bytes.ts'
import { attempt, CryptoError, type CryptoProvider } from './provider.ts'

const ENVELOPE_VERSION = 1
export const KEY_BYTES = 32
export const NONCE_BYTES = 24
export const TAG_BYTES = 16
/** One byte for the format version, four for the key version (big-endian), and the nonce. */
const HEADER_BYTES = 1 + 4 + NONCE_BYTES

/** Returns the key and associated data for a key version. Undefined if the key is not available. */
export type KeyResolver = (keyVersion: number) => { key: Uint8Array; ad: Uint8Array } | undefined
export type KeyRing = ReadonlyMap<number, Uint8Array>

/**
 * These fields are not stored in the envelope. They go into the associated data, so the caller
 * must know them to open the item.
 */
export interface ItemMeta {
  id: string
  type: string
  vaultId: string
}
export interface LogChunkMeta {
  logId: string
  vaultId: string
  index: number
}
export interface LocalMeta {
  rowId: string
  type: string
}

export function sealEnvelope(
  provider: CryptoProvider,
  key: Uint8Array,
  keyVersion: number,
  ad: Uint8Array,
  plaintext: Uint8Array,
): Uint8Array {
  assertLen('key', key, KEY_BYTES)
  const header = headerOf(keyVersion)
  // A new random nonce for each call lets the same key seal many messages. It isn't secret and
  // travels in the envelope.
  const nonce = provider.randomBytes(NONCE_BYTES)
  return concatBytes(header, nonce, provider.aeadEncrypt(plaintext, ad, nonce, key))
}

/** The same format, with key version 0, for several megabytes. The parts are joined in steps and encrypted in place. */
export async function sealLong(
  provider: CryptoProvider,
  key: Uint8Array,
  ad: Uint8Array,
  parts: readonly Uint8Array[],
): Promise<Uint8Array> {
  assertLen('key', key, KEY_BYTES)
  const nonce = provider.randomBytes(NONCE_BYTES)
  // The empty last part reserves room for the tag, so the ciphertext fits without a second large
  // buffer.
  const envelope = await joinLong([headerOf(0), nonce, ...parts, new Uint8Array(TAG_BYTES)])
  // Input and output both start at HEADER_BYTES. The output view is 16 bytes longer, because the
  // tag follows the ciphertext.
  provider.aeadEncrypt(messageIn(envelope), ad, nonce, key, envelope.subarray(HEADER_BYTES))
  return envelope
}

/** Decrypts in place: the plaintext overwrites the ciphertext in the envelope. */
export function openLong(provider: CryptoProvider, key: Uint8Array, ad: Uint8Array, envelope: Uint8Array): Uint8Array {
  // For an envelope that is too short, messageIn gives an empty view instead of throwing, so the
  // checks in parseEnvelope still report the error.
  return openWithSingleKey(provider, key, 0, ad, envelope, messageIn(envelope))
}

/** The returned nonce and ciphertext are views into the envelope. */
function parseEnvelope(envelope: Uint8Array) {
  // An empty envelope gives undefined here, which the error reports as "none". The version is
  // checked before the length because the minimum length holds for this version only.
  const version = envelope[0]
  if (version !== ENVELOPE_VERSION)
    throw new CryptoError('CRYPTO_BAD_VERSION', `Unsupported envelope version ${version ?? 'none'}`)
  if (envelope.length < HEADER_BYTES + TAG_BYTES) throw new CryptoError('CRYPTO_DECRYPT_FAILED', 'Envelope truncated')
  return {
    version,
    keyVersion: new DataView(envelope.buffer, envelope.byteOffset).getUint32(1),
    nonce: envelope.subarray(5, HEADER_BYTES),
    ciphertext: envelope.subarray(HEADER_BYTES),
  }
}

/** The version of the key that an envelope was sealed with. */
export const keyVersionOf = (envelope: Uint8Array): number => parseEnvelope(envelope).keyVersion

/**
 * The key version in the header is not authenticated. Where this matters, the resolver includes it in the associated
 * data.
 */
export function openEnvelope(
  provider: CryptoProvider,
  envelope: Uint8Array,
  resolve: KeyResolver,
  into?: Uint8Array,
): Uint8Array {
  // Parsing comes first, so a malformed envelope is refused without calling the resolver.
  const { keyVersion, nonce, ciphertext } = parseEnvelope(envelope)
  const resolved = resolve(keyVersion)
  if (!resolved)
    throw new CryptoError('CRYPTO_UNKNOWN_KEY_VERSION', `No key for keyVersion ${keyVersion}`, { keyVersion })
  assertLen('key', resolved.key, KEY_BYTES)
  return provider.aeadDecrypt(ciphertext, resolved.ad, nonce, resolved.key, into)
}

export function openWithSingleKey(
  provider: CryptoProvider,
  key: Uint8Array,
  keyVersion: number,
  ad: Uint8Array,
  envelope: Uint8Array,
  into?: Uint8Array,
): Uint8Array {
  // Another key version in the header resolves to undefined and so ends as
  // CRYPTO_UNKNOWN_KEY_VERSION, not as a failed decryption.
  return openEnvelope(provider, envelope, (version) => (version === keyVersion ? { key, ad } : undefined), into)
}

export function decodeJson(plaintext: Uint8Array): unknown {
  return attempt((): unknown => parseForeignJson(plaintext), notJson)
}

export const notJson = () => new CryptoError('CRYPTO_DECRYPT_FAILED', 'Envelope plaintext is not valid JSON')

/**
 * Arrays pass this check too. It only makes reading a property by name possible without an
 * exception.
 */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null
}

export function sealItem(
  provider: CryptoProvider,
  key: Uint8Array,
  keyVersion: number,
  meta: ItemMeta,
  entity: object,
): Uint8Array {
  // The key version is used twice: readable in the header, to find the key, and in the associated
  // data, so that changing the header makes decryption fail.
  return sealEnvelope(provider, key, keyVersion, itemAd(meta, keyVersion), utf8(JSON.stringify(entity)))
}

export function openItem(provider: CryptoProvider, keys: KeyRing, meta: ItemMeta, envelope: Uint8Array): unknown {
  return decodeJson(openWithRing(provider, keys, envelope, (keyVersion) => itemAd(meta, keyVersion)))
}

export function sealBytes(
  provider: CryptoProvider,
  key: Uint8Array,
  keyVersion: number,
  meta: LogChunkMeta,
  data: Uint8Array,
): Uint8Array {
  return sealEnvelope(provider, key, keyVersion, logChunkAd(meta, keyVersion), data)
}

export function openBytes(
  provider: CryptoProvider,
  keys: KeyRing,
  meta: LogChunkMeta,
  envelope: Uint8Array,
): Uint8Array {
  return openWithRing(provider, keys, envelope, (keyVersion) => logChunkAd(meta, keyVersion))
}

export function sealLocal(provider: CryptoProvider, key: Uint8Array, meta: LocalMeta, data: Uint8Array): Uint8Array {
  return sealEnvelope(provider, key, 0, localAd(meta), data)
}

export function openLocal(provider: CryptoProvider, key: Uint8Array, meta: LocalMeta, envelope: Uint8Array) {
  return openWithSingleKey(provider, key, 0, localAd(meta), envelope)
}

export function sealContext(provider: CryptoProvider, key: Uint8Array, context: string, data: Uint8Array): Uint8Array {
  return sealEnvelope(provider, key, 0, utf8(context), data)
}

export function openContext(provider: CryptoProvider, key: Uint8Array, context: string, envelope: Uint8Array) {
  return openWithSingleKey(provider, key, 0, utf8(context), envelope)
}

/**
 * The order and separator are part of the format: changing either makes existing rows impossible
 * to open. The key version is left out because it is 0 for local rows.
 */
export const localAd = ({ rowId, type }: LocalMeta) => utf8([LOCAL_ROW, rowId, type].join('|'))

/**
 * Throws a plain Error, not a CryptoError, since a wrong length here is a mistake by the caller
 * and not bad stored data.
 */
export function assertLen(name: string, bytes: Uint8Array, length: number): void {
  if (bytes.length !== length) throw new Error(`${name} must be ${length} bytes`)
}

function headerOf(keyVersion: number): Uint8Array {
  // setUint32 would wrap silently: 4294967296 would be stored as 0 and -1 as 4294967295.
  if (!Number.isInteger(keyVersion) || keyVersion < 0 || keyVersion > 0xffffffff)
    throw new Error(`keyVersion must be a uint32, got ${keyVersion}`)
  const header = new Uint8Array(5)
  header[0] = ENVELOPE_VERSION
  new DataView(header.buffer).setUint32(1, keyVersion)
  return header
}

/**
 * The part between header and tag. The plaintext has the same length as the ciphertext without its
 * tag, so this view fits it exactly.
 */
const messageIn = (envelope: Uint8Array): Uint8Array => envelope.subarray(HEADER_BYTES, -TAG_BYTES)

function openWithRing(
  provider: CryptoProvider,
  keys: KeyRing,
  envelope: Uint8Array,
  ad: (keyVersion: number) => Uint8Array,
): Uint8Array {
  return openEnvelope(provider, envelope, (keyVersion) => {
    const key = keys.get(keyVersion)
    // A missing key passes on undefined, which openEnvelope turns into its error. The associated
    // data is built only once a key is found.
    return key && { key, ad: ad(keyVersion) }
  })
}

/**
 * For id "item", type "host", vault "vault" and key version 3 this gives "item|host|vault|3".
 */
const itemAd = ({ id, type, vaultId }: ItemMeta, keyVersion: number) => utf8([id, type, vaultId, keyVersion].join('|'))

/**
 * The index ties a chunk to its place in the log, so chunks that were swapped or renumbered do not
 * open.
 */
const logChunkAd = ({ logId, vaultId, index }: LogChunkMeta, keyVersion: number) =>
  utf8([logId, LOG_CHUNK_ITEM, vaultId, keyVersion, index].join('|'))
