/*
 * Supplies the trust decisions for teams without a signed member list. Opening a vault key is the
 * one operation that does real work: it requires a signed envelope, gets the sender's public keys
 * and holds them against the pinned ones. The other answers are fixed, and decisions that need a
 * signed list reject.
 */
import { fromB64U } from '#core-model/bytes'
import { VelmarchError } from '#core-model/errors'
import type { VaultKeyWire, VaultWire } from '#contract/api/vaults'
import { decodePublicKeys, openSealedVaultKey, verifyOrPinMemberKey } from '#crypto/member-keys'
import { CryptoError } from '#crypto/provider'
import type { TeamTrust, TeamTrustPorts } from './team-trust.ts'

/**
 * Trust in teams that have never signed a member list: each vault is open, nothing is required, and a key is taken from
 * whoever sealed it, as long as that person's own keys stay as this device first saw them.
 */
export function trustUnsignedTeams({ api, crypto, session, store }: TeamTrustPorts): TeamTrust {
  // Shared by the decisions of the person that make sense only with a signed list; they reject
  // without changing anything.
  const nothingSigned = async () => {
    throw new VelmarchError('NOT_IMPLEMENTED', 'This team has not signed a member list')
  }

  // Throws if the account keys are locked, or if the envelope lacks a sender or a signature.
  async function openEnvelope(vault: VaultWire, envelope: VaultKeyWire): Promise<Uint8Array> {
    const { senderUserId, signature, wrapped, keyVersion } = envelope
    const { userId, userKeys } = session
    if (!userId || !userKeys) throw new VelmarchError('LOCKED', 'Account keys are not unlocked')
    if (!senderUserId || !signature)
      throw new CryptoError('CRYPTO_BAD_SIGNATURE', 'Team vault key envelope is unsigned', { vaultId: vault.id })
    const sender = { userId: senderUserId, ...(await keysOf(senderUserId)) }
    // Must come before the key is opened: if the sender's keys differ from the pinned ones, the
    // rejection ends the call here.
    await verifyOrPinMemberKey(store.pinnedKeys, sender)
    return openSealedVaultKey(crypto, {
      ...{ vaultId: vault.id, keyVersion, recipientUserId: userId, recipientKeys: userKeys, sender },
      sealed: fromB64U(wrapped),
      signature: fromB64U(signature),
    })
  }

  async function keysOf(userId: string) {
    // This account's own keys come from the session, which saves a request and does not depend on
    // the server's answer.
    if (userId === session.userId && session.userKeys) return session.userKeys
    return decodePublicKeys(await api['users.keys.get']({ params: { id: userId } }))
  }

  return {
    openEnvelope,
    refresh: async () => {},
    gate: () => ({ kind: 'open', mode: 'legacy' }),
    notePending: async () => {},
    // Null means that there is no reason to close the vault.
    justifyRing: async () => null,
    markJustified: () => {},
    noteKeyMissing: () => {},
    keepsDeletedCopy: async () => false,
    keepsWithheldVault: async () => false,
    appliedPolicy: () => [],
    attention: () => 0,
    nextEnd: () => null,
    closeEnded: () => [],
    nextCheckpointRun: () => null,
    teamsChanged: () => {},
    teamsMark: () => 0,
    views: async () => [],
    forget: async () => {},
    drop: async () => {},
    acceptTeam: nothingSigned,
    acceptVault: nothingSigned,
    acceptOwnerKeyChange: nothingSigned,
    keepOwnerKey: nothingSigned,
    compareOwnerKeyAgain: nothingSigned,
  }
}
