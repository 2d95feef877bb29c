import { fromB64U, fromUtf8, toB64U, utf8 } from '#core-model/bytes'
import { type KeyRing, openEnvelope, sealEnvelope } from '#crypto/envelope'
import { CONTEXTS } from '#crypto/labels'
import type { CryptoProvider } from '#crypto/provider'

/** A vault's name as the server keeps it. */
export function sealVaultName(
  provider: CryptoProvider,
  key: Uint8Array,
  keyVersion: number,
  vaultId: string,
  name: string,
): string {
  return toB64U(sealEnvelope(provider, key, keyVersion, contextOf(vaultId), utf8(name)))
}

/** Nothing when it cannot be read; the caller has a name to fall back on. */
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
    // A key that this account does not have yet, or bytes that no device of the team made.
    return undefined
  }
}

const contextOf = (vaultId: string): Uint8Array => utf8(`${CONTEXTS.vaultName}|${vaultId}`)
