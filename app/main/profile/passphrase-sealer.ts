import { z } from 'zod'
import { bytesEqual, concatBytes, fromB64U, fromUtf8, toB64U, utf8 } from '#core-model/bytes'
import { errorWithText } from '#core-model/error-text'
import { internalError } from '#core-model/errors'
import { isRecord, NONCE_BYTES, TAG_BYTES } from '#crypto/envelope'
import { assertParams, deriveMasterKey, KDF_MODERATE, type KdfCost, type KdfParams, newKdfParams } from '#crypto/kdf'
import { CONTEXTS } from '#crypto/labels'
import { attempt, type CryptoProvider } from '#crypto/provider'

const HEADER = utf8('VELMARCHPW1\n')
const ASSOCIATED_DATA = utf8(CONTEXTS.secretsFile)

const StoredParams = z.object({
  alg: z.literal('argon2id13'),
  salt: z.string(),
  opslimit: z.int(),
  memlimit: z.int(),
})

export function isPassphraseFile(bytes: Uint8Array): boolean {
  return bytesEqual(bytes.subarray(0, HEADER.length), HEADER)
}

/** Seals the secrets file with a key derived from a passphrase. Keeps the key, so that only opening is slow. */
export class PassphraseSealer {
  readonly #crypto: CryptoProvider
  readonly #params: KdfParams
  readonly #key: Uint8Array

  static derive(crypto: CryptoProvider, passphrase: string, cost: KdfCost = KDF_MODERATE): Promise<PassphraseSealer> {
    return PassphraseSealer.#with(crypto, passphrase, newKdfParams(crypto, cost))
  }

  /** Returns the content of the file, and the sealer to write it again. */
  static async open(crypto: CryptoProvider, bytes: Uint8Array, passphrase: string) {
    const { params, nonce, ct } = parseFile(bytes)
    const sealer = await PassphraseSealer.#with(crypto, passphrase, params)
    const plain = attempt(
      () => crypto.aeadDecrypt(ct, ASSOCIATED_DATA, nonce, sealer.#key),
      () => errorWithText('BAD_PASSPHRASE'),
    )
    return { sealer, text: fromUtf8(plain) }
  }

  static async #with(crypto: CryptoProvider, passphrase: string, params: KdfParams): Promise<PassphraseSealer> {
    // No minimum cost: if somebody has lowered it in the file, the derived key is simply wrong.
    return new PassphraseSealer(crypto, params, await deriveMasterKey(crypto, passphrase, params, params))
  }

  private constructor(crypto: CryptoProvider, params: KdfParams, key: Uint8Array) {
    this.#crypto = crypto
    this.#params = params
    this.#key = key
  }

  readonly seal = (text: string): Uint8Array => {
    const nonce = this.#crypto.randomBytes(NONCE_BYTES)
    const ct = this.#crypto.aeadEncrypt(utf8(text), ASSOCIATED_DATA, nonce, this.#key)
    return concatBytes(HEADER, utf8(JSON.stringify({ v: 1, ...this.#params, nonce: toB64U(nonce), ct: toB64U(ct) })))
  }
}

function parseFile(bytes: Uint8Array) {
  const corrupt = (message: string) => internalError('SECRET_STORE_CORRUPT', message)
  const unreadable = () => corrupt('secrets.bin header is unreadable')
  if (!isPassphraseFile(bytes)) throw corrupt('secrets.bin is not passphrase-sealed')
  const file: unknown = attempt(() => JSON.parse(fromUtf8(bytes.subarray(HEADER.length))), unreadable)
  if (!isRecord(file) || file.v !== 1 || file.alg !== 'argon2id13') throw corrupt('Unsupported secrets.bin format')
  // Visible damage must lead to recovery and not back to the lock screen, where no passphrase would work.
  const params = attempt(() => StoredParams.parse(file), unreadable)
  attempt(() => assertParams(params, params), unreadable)
  const damaged = () => corrupt('secrets.bin is damaged')
  const bytesOf = (text: unknown) => attempt(() => fromB64U(z.string().parse(text)), damaged)
  const [nonce, ct] = [bytesOf(file.nonce), bytesOf(file.ct)]
  if (nonce.length !== NONCE_BYTES || ct.length < TAG_BYTES) throw damaged()
  return { params, nonce, ct }
}
