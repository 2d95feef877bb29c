import sodium from 'sodium-native'
import { NONCE_BYTES } from './envelope.ts'
import { CryptoError, type CryptoProvider, type KeyPair } from './provider.ts'

type Bytes = Uint8Array

/**
 * The library accepts any byte array, although its types require a `Buffer`. These two run for tens of thousands of
 * records when a profile opens, so they avoid the conversion that the others use.
 */
interface Aead {
  crypto_aead_xchacha20poly1305_ietf_encrypt(
    ciphertext: Bytes,
    message: Bytes,
    associatedData: Bytes | null,
    unused: null,
    nonce: Bytes,
    key: Bytes,
  ): void
  crypto_aead_xchacha20poly1305_ietf_decrypt(
    message: Bytes,
    unused: null,
    ciphertext: Bytes,
    associatedData: Bytes | null,
    nonce: Bytes,
    key: Bytes,
  ): void
}
const aead: Aead = sodium

export async function createSodiumProvider(): Promise<CryptoProvider> {
  const provider: CryptoProvider = {
    // The native library initializes itself when it is loaded.
    ready: async () => {},

    randomBytes: (count) => (count === NONCE_BYTES ? nextNonce() : draw(count)),

    async argon2id(password, salt, opslimit, memlimit) {
      const key = new Uint8Array(32)
      const text = Buffer.from(password)
      try {
        await new Promise<void>((resolve, reject) => {
          const done = (error: Error | null) => (error ? reject(error) : resolve())
          const algorithm = sodium.crypto_pwhash_ALG_ARGON2ID13
          sodium.crypto_pwhash_async(view(key), text, view(salt), opslimit, memlimit, algorithm, done)
        })
      } finally {
        text.fill(0)
      }
      // This was seen when memory was low: success was reported, but nothing was written. Everybody would know such a
      // key.
      if (key.every((byte) => byte === 0)) throw new Error('Argon2id gave no key')
      return key
    },

    aeadEncrypt(message, associatedData, nonce, key, into) {
      const ciphertext = into ?? new Uint8Array(message.length + sodium.crypto_aead_xchacha20poly1305_ietf_ABYTES)
      aead.crypto_aead_xchacha20poly1305_ietf_encrypt(ciphertext, message, associatedData, null, nonce, key)
      return ciphertext
    },

    aeadDecrypt(ciphertext, associatedData, nonce, key, into) {
      try {
        const message = into ?? new Uint8Array(ciphertext.length - sodium.crypto_aead_xchacha20poly1305_ietf_ABYTES)
        aead.crypto_aead_xchacha20poly1305_ietf_decrypt(message, null, ciphertext, associatedData, nonce, key)
        return message
      } catch {
        throw new CryptoError('CRYPTO_DECRYPT_FAILED', 'AEAD decryption failed')
      }
    },

    boxKeypair: () =>
      keyPair(sodium.crypto_box_PUBLICKEYBYTES, sodium.crypto_box_SECRETKEYBYTES, sodium.crypto_box_keypair),

    boxSeal(message, recipientPublicKey) {
      const sealed = new Uint8Array(message.length + sodium.crypto_box_SEALBYTES)
      sodium.crypto_box_seal(view(sealed), view(message), view(recipientPublicKey))
      return sealed
    },

    boxSealOpen(sealed, publicKey, secretKey) {
      try {
        const message = new Uint8Array(sealed.length - sodium.crypto_box_SEALBYTES)
        if (sodium.crypto_box_seal_open(view(message), view(sealed), view(publicKey), view(secretKey))) return message
      } catch {
        // The wrong length is reported like any other box that cannot be opened.
      }
      throw new CryptoError('CRYPTO_DECRYPT_FAILED', 'Sealed box open failed')
    },

    signKeypair: () =>
      keyPair(sodium.crypto_sign_PUBLICKEYBYTES, sodium.crypto_sign_SECRETKEYBYTES, sodium.crypto_sign_keypair),

    signDetached(message, secretKey) {
      const signature = new Uint8Array(sodium.crypto_sign_BYTES)
      sodium.crypto_sign_detached(view(signature), view(message), view(secretKey))
      return signature
    },

    signVerifyDetached(signature, message, publicKey) {
      // The library would accept a valid signature followed by any bytes.
      if (signature.length !== sodium.crypto_sign_BYTES) return false
      try {
        return sodium.crypto_sign_verify_detached(view(signature), view(message), view(publicKey))
      } catch {
        return false
      }
    },

    pwhashStr(password, opslimit, memlimit) {
      const hash = Buffer.alloc(sodium.crypto_pwhash_STRBYTES)
      sodium.crypto_pwhash_str(hash, Buffer.from(password), opslimit, memlimit)
      return hash.toString('latin1', 0, hash.indexOf(0))
    },

    pwhashStrVerify(hash, password) {
      const padded = Buffer.alloc(sodium.crypto_pwhash_STRBYTES)
      // The last byte must remain zero, because the library reads up to it.
      if (hash.length >= padded.length) return false
      padded.write(hash, 'latin1')
      try {
        return sodium.crypto_pwhash_str_verify(padded, Buffer.from(password))
      } catch {
        return false
      }
    },
  }
  await provider.ready()
  return provider
}

function keyPair(
  publicBytes: number,
  secretBytes: number,
  generate: (publicKey: Buffer, secretKey: Buffer) => void,
): KeyPair {
  const pair = { publicKey: new Uint8Array(publicBytes), secretKey: new Uint8Array(secretBytes) }
  generate(view(pair.publicKey), view(pair.secretKey))
  return pair
}

/** Random bytes as a plain array instead of a `Buffer`, because `slice` must copy. */
function draw(count: number): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(count)
  sodium.randombytes_buf(view(bytes))
  return bytes
}

/**
 * Requesting random bytes for each row took a tenth of the time of a large import. Only nonces are generated in
 * advance, never keys.
 */
const NONCES_PER_DRAW = 256
let nonces = new Uint8Array()

function nextNonce(): Uint8Array {
  if (nonces.length === 0) nonces = draw(NONCES_PER_DRAW * NONCE_BYTES)
  const nonce = nonces.slice(0, NONCE_BYTES)
  nonces = nonces.subarray(NONCE_BYTES)
  return nonce
}

const view = (bytes: Uint8Array): Buffer => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
