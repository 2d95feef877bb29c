import { VelmarchError } from '#core-model/errors'

/** All cryptographic operations use this interface. The formats are those of libsodium. */
export interface CryptoProvider {
  ready(): Promise<void>
  randomBytes(count: number): Uint8Array
  /** Computes 32 bytes with Argon2id 1.3, without blocking the event loop. */
  argon2id(password: string, salt: Uint8Array, opslimit: number, memlimit: number): Promise<Uint8Array>
  /**
   * XChaCha20-Poly1305 with a nonce of 24 bytes. The tag follows the ciphertext. The result is written to new memory,
   * or to `into`, which must have the right length and may start at the same position as the input.
   */
  aeadEncrypt(message: Uint8Array, ad: Uint8Array, nonce: Uint8Array, key: Uint8Array, into?: Uint8Array): Uint8Array
  aeadDecrypt(ciphertext: Uint8Array, ad: Uint8Array, nonce: Uint8Array, key: Uint8Array, into?: Uint8Array): Uint8Array
  /** X25519 */
  boxKeypair(): KeyPair
  boxSeal(message: Uint8Array, recipientPublicKey: Uint8Array): Uint8Array
  boxSealOpen(sealed: Uint8Array, publicKey: Uint8Array, secretKey: Uint8Array): Uint8Array
  /** Ed25519. The secret key is the seed followed by the public key. */
  signKeypair(): KeyPair
  signDetached(message: Uint8Array, secretKey: Uint8Array): Uint8Array
  signVerifyDetached(signature: Uint8Array, message: Uint8Array, publicKey: Uint8Array): boolean
  /** This and the next one block the event loop while they hash. The application itself only uses `argon2id`. */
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

/** Errors that external data can cause. Programming errors are a plain `Error`. */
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

/** Converts whatever `step` throws because of invalid data to a single kind of error. */
export function attempt<T>(step: () => T, failure: (error: unknown) => unknown): T {
  try {
    return step()
  } catch (error) {
    throw failure(error)
  }
}
