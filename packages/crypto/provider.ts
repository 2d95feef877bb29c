import { VelmarchError } from '#core-model/errors'

/** Every cryptographic operation of the system goes through one of these. Byte formats are libsodium's. */
export interface CryptoProvider {
  ready(): Promise<void>
  randomBytes(count: number): Uint8Array
  /** 32 bytes of Argon2id 1.3, computed off the event loop. */
  argon2id(password: string, salt: Uint8Array, opslimit: number, memlimit: number): Promise<Uint8Array>
  /**
   * XChaCha20-Poly1305 with a nonce of 24 bytes; the tag follows the ciphertext. The result is new memory, or `into`,
   * which has its length and may begin where the input does.
   */
  aeadEncrypt(message: Uint8Array, ad: Uint8Array, nonce: Uint8Array, key: Uint8Array, into?: Uint8Array): Uint8Array
  aeadDecrypt(ciphertext: Uint8Array, ad: Uint8Array, nonce: Uint8Array, key: Uint8Array, into?: Uint8Array): Uint8Array
  /** X25519 */
  boxKeypair(): KeyPair
  boxSeal(message: Uint8Array, recipientPublicKey: Uint8Array): Uint8Array
  boxSealOpen(sealed: Uint8Array, publicKey: Uint8Array, secretKey: Uint8Array): Uint8Array
  /** Ed25519; the secret key is the seed followed by the public key. */
  signKeypair(): KeyPair
  signDetached(message: Uint8Array, secretKey: Uint8Array): Uint8Array
  signVerifyDetached(signature: Uint8Array, message: Uint8Array, publicKey: Uint8Array): boolean
  /** This and the next hold the event loop for as long as they hash. The application itself calls `argon2id` only. */
  pwhashStr(password: string, opslimit: number, memlimit: number): string
  pwhashStrVerify(hash: string, password: string): boolean
}

export interface KeyPair {
  publicKey: Uint8Array
  secretKey: Uint8Array
}

export type CryptoErrorCode =
  | 'CRYPTO_DECRYPT_FAILED'
  | 'CRYPTO_BAD_VERSION'
  | 'CRYPTO_UNKNOWN_KEY_VERSION'
  | 'CRYPTO_BAD_SIGNATURE'
  | 'CRYPTO_BAD_COMMITMENT'
  | 'CRYPTO_BAD_RECOVERY_KEY'
  | 'CRYPTO_BAD_INVITE'
  | 'CRYPTO_REPLAY'
  | 'KDF_DOWNGRADE'
  | 'MEMBER_KEY_CHANGED'

/** What outside data can cause. A fault that only a wrong call can cause is a plain `Error`. */
export class CryptoError extends VelmarchError {
  declare readonly code: CryptoErrorCode

  constructor(code: CryptoErrorCode, message: string, details?: Record<string, unknown>) {
    super(code, message, details)
    this.name = 'CryptoError'
  }
}

export function isCryptoError(error: unknown, code?: CryptoErrorCode): error is CryptoError {
  return error instanceof CryptoError && (code === undefined || error.code === code)
}

/** Whatever outside data makes the step throw becomes the one error that fits. */
export function attempt<T>(step: () => T, failure: (error: unknown) => unknown): T {
  try {
    return step()
  } catch (error) {
    throw failure(error)
  }
}
