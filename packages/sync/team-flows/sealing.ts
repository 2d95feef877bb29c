/*
 * Seals vault keys for their recipients and turns the result into the text form that the server
 * stores. Callers hand over one key, the first key of a new vault or the whole ring of a vault,
 * and these paths all end in `seal`. On the way, `sealVaultKey` chooses by user id whether pinned
 * keys matter: they do for other members, not for the account itself. Several sealings run in
 * parallel, and one that fails rejects the whole batch, so callers get no partial list.
 */
import { toB64U } from '#core-model/bytes'
import type { NewVaultKeyForUser, VaultKeyWire } from '#contract/api/vaults'
import { type MemberPublicKeys, type PinStore, sealVaultKeyForMember } from '#crypto/member-keys'
import type { CryptoProvider } from '#crypto/provider'
import type { TeamStatement } from '#crypto/statements/codec'
import { checkKeys } from '../team-trust/checked-keys.ts'
import { signerOf } from '../team-trust/posting.ts'
import type { Me, TrustState } from '../team-trust/state.ts'

/**
 * `seal` spreads this object into the arguments of `sealVaultKeyForMember`, so renaming a field
 * here changes what that call receives.
 */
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
  const sender = await signerOf(state)
  // For the account itself, the public keys in `recipient` are ignored: `sealOwnVaultKey` takes
  // them from the signer's own key set instead.
  const isOwn = recipient.userId === sender.userId
  return isOwn ? sealOwnVaultKey(crypto, sender, key) : seal(crypto, sender, key, recipient, store.pinnedKeys)
}

/** Seals a vault key for the account itself. */
export const sealOwnVaultKey = (crypto: CryptoProvider, { userId, keys }: Me, key: VaultKey): Promise<VaultKeyWire> =>
  seal(crypto, { userId, keys }, key, { userId, boxPk: keys.boxPk, signPk: keys.signPk }, NO_PINS)

async function seal(
  crypto: CryptoProvider,
  sender: Me,
  key: VaultKey,
  recipient: MemberPublicKeys,
  pins: PinStore,
): Promise<VaultKeyWire> {
  const senderSignSk = sender.keys.signSk
  const { sealed, signature } = await sealVaultKeyForMember(crypto, { ...key, recipient, pins, senderSignSk })
  return {
    keyVersion: key.keyVersion,
    senderUserId: sender.userId,
    wrapped: toB64U(sealed),
    signature: toB64U(signature),
  }
}

export const FIRST_VERSION = 1

/** The first key of a vault, which comes sealed for its maker and the owner of the team. */
export async function sealFirstKey(
  state: TrustState,
  statement: TeamStatement | null,
  vaultId: string,
  vaultKey: Uint8Array,
): Promise<NewVaultKeyForUser[]> {
  // The maker comes first. With a null statement, or when the maker owns the team, the result has
  // one entry; when an admin makes a vault in somebody else's team, it has two.
  const { userId, keys } = await signerOf(state)
  const recipients: MemberPublicKeys[] = [{ userId, ...keys }]
  if (statement && statement.ownerId !== userId) {
    const { ownerId } = statement
    // The owner's keys are read afresh and checked against the statement before they are pinned,
    // so a failed check leaves the pin as it was. The pin must be set before the sealing below,
    // which compares the recipient with it.
    const owner = await checkKeys(state, statement, ownerId, await state.keys.fresh(ownerId))
    await state.pinKeys(ownerId, owner.keys)
    recipients.push({ userId: ownerId, ...owner.keys })
  }
  return Promise.all(
    recipients.map(async (recipient): Promise<NewVaultKeyForUser> => {
      const sealed = await sealVaultKey(state, { vaultId, keyVersion: FIRST_VERSION, vaultKey }, recipient)
      // `sealed` names only the sender, so the recipient's id is added here to tell the entries
      // apart.
      return { ...sealed, keyVersion: FIRST_VERSION, userId: recipient.userId }
    }),
  )
}

/** All versions of the vault's key on this device, oldest first. */
export async function sealRing(
  state: TrustState,
  vaultId: string,
  recipient: MemberPublicKeys,
): Promise<VaultKeyWire[]> {
  // The comparison is numeric: versions 10, 2 and 1 become 1, 2, 10, whereas a default sort would
  // compare them as text. An empty ring gives an empty list, not an error, and `shareVault` relies
  // on that to notice that the key is not loaded.
  const ring = [...(await state.ports.session.ring(vaultId))].toSorted(([a], [b]) => a - b)
  return Promise.all(
    ring.map(([keyVersion, vaultKey]) => sealVaultKey(state, { vaultId, keyVersion, vaultKey }, recipient)),
  )
}
