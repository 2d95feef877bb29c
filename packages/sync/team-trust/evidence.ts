import { bytesEqual, fromB64U } from '#core-model/bytes'
import type { VaultKeyWire, VaultWire } from '#contract/api/vaults'
import { decodePublicKeys, openSealedVaultKey } from '#crypto/member-keys'
import type { PublicKeys } from '#crypto/checker/accept'
import { fingerprintOf } from './member-keys.ts'
import type { TrustState } from './state.ts'

// What this device can tell by itself of who runs a team: the server knows neither the vault keys that it holds nor a
// signing key that it has pinned, so it cannot have made up an envelope that both fit.

/** Who sealed the keys that are held here for these vaults. */
export async function localSenders(state: TrustState, vaults: readonly VaultWire[]): Promise<Set<string>> {
  const senders = new Set<string>()
  for (const vault of vaults) {
    const ring = await state.ports.session.ring(vault.id)
    for (const [keyVersion, held] of ring) {
      const envelope = vault.keys.find((key) => key.keyVersion === keyVersion)
      const senderId = envelope?.senderUserId
      if (!envelope || !senderId) continue
      const sender = await pinnedKeysOf(state, senderId)
      const key = sender && openFrom(state, vault.id, envelope, senderId, sender)
      if (key && bytesEqual(key, held)) senders.add(senderId)
      key?.fill(0)
    }
  }
  return senders
}

/** Whether this account made the team, by what this device knows. */
export async function ownsLocally(state: TrustState, teamId: string, vaults: readonly VaultWire[]): Promise<boolean> {
  if (state.record(teamId).created) return true
  const own = vaults.filter((vault) => vault.teamId === teamId)
  return (await localSenders(state, own)).has(state.userId)
}

/** By version: the keys of a vault that this account sealed for itself. Whoever asks wipes them. */
export function ownSealed(state: TrustState, { id, keys }: VaultWire): Map<number, Uint8Array> {
  const { me } = state
  const sealed = new Map<number, Uint8Array>()
  if (!me) return sealed
  for (const envelope of keys) {
    if (envelope.senderUserId !== me.userId) continue
    const key = openFrom(state, id, envelope, me.userId, me.keys)
    if (key) sealed.set(envelope.keyVersion, key)
  }
  return sealed
}

async function pinnedKeysOf({ me, ports }: TrustState, userId: string): Promise<PublicKeys | undefined> {
  if (userId === me?.userId) return me.keys
  const pinned = await ports.store.pinnedKeys.get(userId)
  if (!pinned) return undefined
  const keys = decodePublicKeys(pinned)
  return fingerprintOf(keys) === pinned.fingerprint ? keys : undefined
}

function openFrom(
  { me, ports }: TrustState,
  vaultId: string,
  { keyVersion, wrapped, signature }: VaultKeyWire,
  userId: string,
  { signPk }: PublicKeys,
): Uint8Array | undefined {
  if (!me || !signature) return undefined
  try {
    return openSealedVaultKey(ports.crypto, {
      ...{ vaultId, keyVersion, recipientUserId: me.userId, recipientKeys: me.keys, sender: { userId, signPk } },
      ...{ sealed: fromB64U(wrapped), signature: fromB64U(signature) },
    })
  } catch {
    // An envelope that does not open is evidence of nothing.
    return undefined
  }
}
