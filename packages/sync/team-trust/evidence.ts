import { bytesEqual, fromB64U } from '#core-model/bytes'
import type { VaultKeyWire, VaultWire } from '#contract/api/vaults'
import { decodePublicKeys, openSealedVaultKey } from '#crypto/member-keys'
import type { PublicKeys } from '#crypto/checker/accept'
import { fingerprintOf } from './member-keys.ts'
import type { TrustState } from './state.ts'

// Evidence on this device of who runs a team. The server knows neither the vault keys nor the private signing keys, so
// it cannot forge an envelope that contains a stored vault key and is signed with a pinned key.

/** The accounts that sealed the stored keys of these vaults. */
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

/** Whether this account created the team, according to the evidence on this device. */
export async function ownsLocally(state: TrustState, teamId: string, vaults: readonly VaultWire[]): Promise<boolean> {
  if (state.record(teamId).created) return true
  const own = vaults.filter((vault) => vault.teamId === teamId)
  return (await localSenders(state, own)).has(state.userId)
}

/** The keys of a vault that this account sealed for itself, by version. The caller has to wipe them. */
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
      vaultId,
      keyVersion,
      recipientUserId: me.userId,
      recipientKeys: me.keys,
      sender: { userId, signPk },
      sealed: fromB64U(wrapped),
      signature: fromB64U(signature),
    })
  } catch {
    // An envelope that cannot be opened proves nothing.
    return undefined
  }
}
