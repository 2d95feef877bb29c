import { fromB64U } from '#core-model/bytes'
import { type CryptoProvider, isCryptoError } from '#crypto/provider'
import type { ServerContext } from '../handler.ts'
import { refuseClient } from '../refusal.ts'

/** Reads a document that an account has signed. Refuses one whose signature is invalid. */
export function openSigned<Document>(
  { database, crypto }: ServerContext,
  userId: string,
  open: (crypto: CryptoProvider, signPk: Uint8Array) => Document,
): Document {
  const { signPk } = database.get<{ signPk: string }>('SELECT sign_pk AS signPk FROM users WHERE id = ?', userId)!
  try {
    return open(crypto, fromB64U(signPk))
  } catch (error) {
    if (!isCryptoError(error)) throw error
    refuseClient('VALIDATION', error.message)
  }
}
