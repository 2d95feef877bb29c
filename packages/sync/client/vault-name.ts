import { fromB64U, fromUtf8, toB64U, utf8 } from '#core-model/bytes'
import { type KeyRing, openEnvelope, sealEnvelope } from '#crypto/envelope'
import { CONTEXTS } from '#crypto/labels'
import type { CryptoProvider } from '#crypto/provider'

/** Encrypts a vault's name for the server. */
export function sealVaultName(
  provider: CryptoProvider,
  key: Uint8Array,
  keyVersion: number,
  vaultId: string,
  name: string,
): string {
  return toB64U(sealEnvelope(provider, key, keyVersion, contextOf(vaultId), utf8(name)))
}

/** Undefined if it cannot be decrypted; the caller then uses another name. */
export function openVaultName(
  provider: CryptoProvider,
  keys: KeyRing,
  vaultId: string,
  sealed: string,
): string | undefined {
  try {
    const name = openEnvelope(provider, fromB64U(sealed), (keyVersion) => {
      const key = keys.get(keyVersion)
      return key && { key, ad: contextOf(vaultId) }
    })
    return fromUtf8(name)
  } catch {
    // The key has not arrived yet, or no device of the team wrote these bytes.
    return undefined
  }
}

const contextOf = (vaultId: string): Uint8Array => utf8(`${CONTEXTS.vaultName}|${vaultId}`)
