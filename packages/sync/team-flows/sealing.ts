import { toB64U } from '#core-model/bytes'
import type { VaultKeyWire } from '#contract/api/vaults'
import { type MemberPublicKeys, type PinStore, sealVaultKeyForMember } from '#crypto/member-keys'
import { signerOf } from '../team-trust/posting.ts'
import type { TrustState } from '../team-trust/state.ts'

export interface VaultKey {
  vaultId: string
  keyVersion: number
  vaultKey: Uint8Array
}

/** This account's own keys never come from the server, and need no pin. */
const NO_PINS: PinStore = { get: async () => undefined, put: async () => {} }

/** Rejects if another key is pinned for the recipient. */
export async function sealVaultKey(
  state: TrustState,
  key: VaultKey,
  recipient: MemberPublicKeys,
): Promise<VaultKeyWire> {
  const { crypto, store } = state.ports
  const { userId, keys } = await signerOf(state)
  const pins = recipient.userId === userId ? NO_PINS : store.pinnedKeys
  const { sealed, signature } = await sealVaultKeyForMember(crypto, {
    ...key,
    recipient,
    pins,
    senderSignSk: keys.signSk,
  })
  return {
    keyVersion: key.keyVersion,
    senderUserId: userId,
    wrapped: toB64U(sealed),
    signature: toB64U(signature),
  }
}

/** All versions of the vault's key on this device, oldest first. */
export async function sealRing(
  state: TrustState,
  vaultId: string,
  recipient: MemberPublicKeys,
): Promise<VaultKeyWire[]> {
  const ring = [...(await state.ports.session.ring(vaultId))].toSorted(([a], [b]) => a - b)
  return Promise.all(
    ring.map(([keyVersion, vaultKey]) => sealVaultKey(state, { vaultId, keyVersion, vaultKey }, recipient)),
  )
}
