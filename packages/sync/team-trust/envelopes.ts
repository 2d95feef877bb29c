/*
 * Opens the sealed keys of team vaults and decides whether a key may be trusted. `openEnvelope`
 * asks the vault's gate and passes on to `openUnder`, which has two ways: a key with a signed
 * commitment is proved by that commitment, whoever sent it, while other keys depend on the
 * sender's signature and right to send. `justifyRing` applies the same rules to keys that the
 * device already holds, and `notePending` opens one merely to show a vault's name. Errors that
 * concern the account itself are passed on instead of being counted against an envelope.
 */
import { errorWithText } from '#core-model/error-text'
import { bytesEqual, fromB64U } from '#core-model/bytes'
import { internalError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import type { VaultKeyWire, VaultWire } from '#contract/api/vaults'
import type { PublicKeys } from '#crypto/checker/accept'
import { keyOf } from '#crypto/checker/compare'
import { envelopeAllowed } from '#crypto/checker/vault-trust'
import type { KeyRing } from '#crypto/envelope'
import { checkPin, openSealedVaultKey, vaultKeySignedBy } from '#crypto/member-keys'
import { CryptoError, isCryptoError } from '#crypto/provider'
import type { TeamStatement } from '#crypto/statements/codec'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { keyMatchesCommitment, openCommittedVaultKey } from '#crypto/statements/vault-key-commitment'
import { concernsAccount, toVelmarchError } from '../client/errors.ts'
import { openVaultName } from '../client/vault-name.ts'
import { hasAccess } from './gate.ts'
import { fingerprintOf } from './member-keys.ts'
import { LIST_MAX } from './records.ts'
import type { Me, TrustState } from './state.ts'
import type { VaultGate } from './team-vaults.ts'

const logger = createLogger('core-sync')

const UNVERIFIED = 'TEAM_KEY_UNVERIFIED'
const BAD_ENVELOPE = 'TEAM_KEY_BAD_ENVELOPE'

type OpenGate = Extract<VaultGate, { kind: 'open' }>

interface Sender {
  userId: string
  fingerprint: string
  keys: PublicKeys
}

/** Decrypts a vault's key from an envelope, if the vault's gate allows this device to trust it. */
export async function openEnvelope(state: TrustState, vault: VaultWire, envelope: VaultKeyWire): Promise<Uint8Array> {
  const gate = state.vaults.gate(vault.id)
  // The owner's device also stores the items of a vault that waits for the person, without using them.
  if (gate?.kind === 'pending' && gate.statement)
    return openUnder(state, { kind: 'open', mode: 'signed', statement: gate.statement }, vault.id, envelope)
  if (gate?.kind === 'open') return openUnder(state, gate, vault.id, envelope)
  // Without the account's keys the error says that it is locked, so the person is not told that
  // the vault was not accepted.
  if (!state.me) throw locked()
  throw internalError('TEAM_NOT_ACCEPTED', 'This team vault is not accepted on this device')
}

/**
 * With `legacyThrough` 2 and a commitment for version 3, version 3 must match its commitment,
 * versions 1 and 2 go by the sender's signature, and version 4 is refused. Statements before v3
 * and legacy gates use the sender's signature for all versions.
 */
async function openUnder(
  state: TrustState,
  gate: OpenGate,
  vaultId: string,
  envelope: VaultKeyWire,
): Promise<Uint8Array> {
  const { me } = state
  if (!me) throw locked()
  const { keyVersion } = envelope
  if (gate.mode === 'signed' && gate.statement.v === 3) {
    const row = gate.statement.vaults.find((vault) => vault.vaultId === vaultId)
    const commitment = row?.keyCommits.find(({ k }) => k === keyVersion)?.c
    if (commitment !== undefined) return openCommitted(state, me, gate.statement, vaultId, envelope, commitment)
    if (!row || keyVersion > row.legacyThrough) {
      const message = 'A team vault key version without a signed commitment'
      throw internalError(BAD_ENVELOPE, message, { vaultId, keyVersion })
    }
  }

  const sender = await senderOf(state, me, envelope)
  if (!sender || !envelope.signature)
    throw new CryptoError('CRYPTO_BAD_SIGNATURE', 'Team vault key envelope is unsigned', { vaultId })
  // This account seals its keys anew when it is reset. Nobody else can sign for it.
  if (sender.userId !== me.userId) mustBeAllowed(gate, vaultId, keyVersion, sender)
  const key = openSealedVaultKey(state.ports.crypto, {
    vaultId,
    keyVersion,
    recipientUserId: me.userId,
    recipientKeys: me.keys,
    sealed: fromB64U(envelope.wrapped),
    signature: fromB64U(envelope.signature),
    sender: { userId: sender.userId, signPk: sender.keys.signPk },
  })
  // The sender's key is pinned only after the envelope has opened. If that fails, the caller gets
  // no key, so its bytes are wiped here.
  try {
    if (sender.userId !== me.userId) await settlePin(state, gate, sender)
    return key
  } catch (error) {
    key.fill(0)
    throw error
  }
}

/**
 * The account's own keys come from memory; those of others are looked up. An envelope that names
 * no sender gives undefined.
 */
async function senderOf(state: TrustState, me: Me, { senderUserId }: VaultKeyWire): Promise<Sender | undefined> {
  if (!senderUserId) return undefined
  const keys = senderUserId === me.userId ? me.keys : await state.keys.of(senderUserId)
  return { userId: senderUserId, keys, fingerprint: fingerprintOf(keys) }
}

/** If the statement does not commit to the key, the envelope must come from an owner. */
function mustBeAllowed(gate: OpenGate, vaultId: string, keyVersion: number, { userId, fingerprint }: Sender): void {
  if (gate.mode === 'signed') {
    const listed = listedOwnerKey(gate.statement, userId)
    // A changed owner key is told apart from a missing right, because `compareWithServed` passes
    // on this code and turns other failures into `UNVERIFIED`.
    if (listed !== undefined && listed !== fingerprint) throw keyChanged(userId, listed, fingerprint)
    if (envelopeAllowed(gate.statement, vaultId, keyVersion, userId, fingerprint)) return
  } else if (userId === gate.ownerId) return
  const message = 'A team vault key was not sealed by the team owner'
  throw internalError(UNVERIFIED, message, { vaultId, keyVersion, senderUserId: userId })
}

/**
 * Covers the present and former owners. For other members the result is undefined, and
 * `envelopeAllowed` alone decides.
 */
function listedOwnerKey(statement: TeamStatement, userId: string): string | undefined {
  if (userId === statement.ownerId) return keyOf(statement, userId)
  return statement.formerOwners.find((former) => former.userId === userId)?.fp
}

/** A signed statement determines which key a member has. Without one, the first key that was seen must not change. */
async function settlePin(state: TrustState, gate: OpenGate, { userId, keys }: Sender): Promise<void> {
  const { pinnedKeys } = state.ports.store
  // In legacy mode the check must come before pinning, since a pin is the only thing to compare
  // the sender's key with. An existing pin is not replaced.
  if (gate.mode === 'legacy') await checkPin(pinnedKeys, { userId, ...keys })
  if (!(await pinnedKeys.get(userId))) await state.pinKeys(userId, keys)
}

/**
 * Accepts an envelope by anybody if it contains the key that the team has committed to. The signature only shows who
 * sent a wrong one.
 */
async function openCommitted(
  state: TrustState,
  me: Me,
  statement: TeamStatementV3,
  vaultId: string,
  envelope: VaultKeyWire,
  commitment: string,
): Promise<Uint8Array> {
  const { keyVersion, senderUserId, wrapped } = envelope
  let key: Uint8Array
  try {
    const sealed = { sealed: fromB64U(wrapped), vaultId, keyVersion, recipientKeys: me.keys }
    key = openCommittedVaultKey(state.ports.crypto, sealed, commitment)
  } catch (error) {
    // An envelope that cannot be opened may be for the keys that this account had before a reset, so nobody is to
    // blame.
    const isWrongKey = isCryptoError(error, 'CRYPTO_BAD_COMMITMENT')
    // The sender is looked up only if the envelope opened and held a key other than the committed
    // one.
    const sender = isWrongKey ? await attributed(state, me, statement, vaultId, envelope) : undefined
    const details = { vaultId, keyVersion }
    // A proven sender is noted in the team's record; otherwise there is just a log entry. Both
    // cases end in the same error.
    if (sender) noteBadEnvelope(state, statement.teamId, { vaultId, k: keyVersion, senderId: sender.userId })
    else logger.warn('team vault key envelope does not match its commitment (unattributed)', details)
    const message = 'A vault key envelope does not match its signed commitment'
    throw internalError(BAD_ENVELOPE, message, { ...details, ...(sender && { senderUserId: sender.userId }) })
  }
  // The commitment has already proved the key, so an unnamed sender or this account itself needs
  // no further look.
  if (!senderUserId || senderUserId === me.userId) return key
  try {
    const sender = await attributed(state, me, statement, vaultId, envelope)
    // A sender's key is pinned here only if the statement lists that same key, and no earlier pin
    // is overwritten.
    const isListed = sender && keyOf(statement, sender.userId) === sender.fingerprint
    if (isListed && !(await state.ports.store.pinnedKeys.get(sender.userId)))
      await state.pinKeys(sender.userId, sender.keys)
    if (!sender) logger.warn('team vault key envelope opened by its commitment (unattributed)', { vaultId, keyVersion })
    return key
  } catch (error) {
    // Finding or pinning the sender can still fail, for instance with an error about the account.
    // The opened key is then wiped, as it is not returned.
    key.fill(0)
    throw error
  }
}

/** The member who signed the envelope, if their key is known. */
async function attributed(
  state: TrustState,
  me: Me,
  statement: TeamStatement,
  vaultId: string,
  envelope: VaultKeyWire,
): Promise<Sender | undefined> {
  const { keyVersion, signature, wrapped } = envelope
  try {
    const sender = await senderOf(state, me, envelope)
    if (!sender || !signature) return undefined
    const { userId, fingerprint, keys } = sender
    // The statement's fingerprint outranks a pinned one. A sender with neither, or with a
    // different key, stays unattributed, so that nobody is blamed on the strength of a key that
    // the device cannot vouch for.
    const known = keyOf(statement, userId) ?? (await state.ports.store.pinnedKeys.get(userId))?.fingerprint
    if (userId !== me.userId && known !== fingerprint) return undefined
    const isGenuine = vaultKeySignedBy(
      state.ports.crypto,
      { vaultId, keyVersion, recipientUserId: me.userId, sealed: fromB64U(wrapped), signature: fromB64U(signature) },
      keys.signPk,
    )
    return isGenuine ? sender : undefined
  } catch (error) {
    // An error about the account must reach the caller, which would otherwise take it for an
    // unknown sender.
    if (concernsAccount(toVelmarchError(error))) throw error
    // The sender remains unknown.
    return undefined
  }
}

function noteBadEnvelope(
  state: TrustState,
  teamId: string,
  bad: { vaultId: string; k: number; senderId: string },
): void {
  // The same vault, version and sender are noted once. When the list is full, the oldest entries
  // make way for the new one.
  state.note(teamId, ({ badEnvelopes }) => {
    const isKnown = badEnvelopes.some(
      ({ vaultId, k, senderId }) => vaultId === bad.vaultId && k === bad.k && senderId === bad.senderId,
    )
    return isKnown ? {} : { badEnvelopes: [...badEnvelopes, bad].slice(-LIST_MAX) }
  })
}

/**
 * Checks the stored keys against the signed statement, once per run of the application. Uses the latest statement,
 * because a rotation may have signed a new key since the vault's gate was decided.
 */
export async function justifyRing(state: TrustState, vault: VaultWire, ring: KeyRing): Promise<string | null> {
  // Returns an error code if a held key cannot be justified. Null also stands for vaults to which
  // the check does not apply, such as those under a legacy gate.
  const gate = state.vaults.gate(vault.id)
  if (gate?.kind !== 'open' || gate.mode !== 'signed' || !vault.teamId) return null
  const statement = state.heads.get(vault.teamId)?.statement ?? gate.statement
  // Loops over a copy, so that changes to the ring during the awaits do not alter which versions
  // are visited.
  for (const [keyVersion, key] of Array.from(ring)) {
    if (state.vaults.isKeyChecked(vault.id, keyVersion)) continue
    if (statement.v !== 3) {
      // Before v3 there are no commitments, so the held key is compared with the one that the
      // server delivers. The first failure ends the check, and the versions after it remain
      // unchecked.
      const code = await compareWithServed(state, { ...gate, statement }, vault, keyVersion, key)
      if (code !== null) return code
    } else if (!isCommitted(statement, vault.id, keyVersion, key)) {
      logger.warn('a held team vault key does not match its signed commitment; dropped', {
        vaultId: vault.id,
        keyVersion,
      })
      // Under v3 a wrong key is dropped and the loop goes on. It is not noted as checked, so a key
      // that later takes its place is examined again.
      await state.ports.session.dropVaultKey(vault.id, keyVersion)
      continue
    }
    state.vaults.noteKeyChecked(vault.id, keyVersion)
  }
  return null
}

function isCommitted({ vaults }: TeamStatementV3, vaultId: string, keyVersion: number, key: Uint8Array): boolean {
  const row = vaults.find((vault) => vault.vaultId === vaultId)
  const commitment = row?.keyCommits.find(({ k }) => k === keyVersion)?.c
  // A commitment decides even for a version that `legacyThrough` would cover. Without one,
  // versions up to `legacyThrough` pass, and a vault that the statement does not list fails.
  if (commitment !== undefined) return keyMatchesCommitment(vaultId, keyVersion, key, commitment)
  return row !== undefined && keyVersion <= row.legacyThrough
}

async function compareWithServed(
  state: TrustState,
  gate: OpenGate,
  vault: VaultWire,
  keyVersion: number,
  held: Uint8Array,
): Promise<string | null> {
  const envelope = vault.keys.find((key) => key.keyVersion === keyVersion)
  // With no envelope for this version there is nothing to compare with, so the held key counts as
  // unverified.
  if (!envelope) return UNVERIFIED
  try {
    const key = await openUnder(state, gate, vault.id, envelope)
    const isSame = bytesEqual(key, held)
    // Wipes the copy that was opened for the comparison; the held key is left as it is.
    key.fill(0)
    return isSame ? null : UNVERIFIED
  } catch (error) {
    const failure = toVelmarchError(error)
    if (concernsAccount(failure)) throw failure
    return failure.code === 'MEMBER_KEY_CHANGED' ? failure.code : UNVERIFIED
  }
}

/** Decrypts the vault's name, to ask the person whether to accept the vault. Its key is used for nothing else. */
export async function notePending(state: TrustState, vault: VaultWire): Promise<void> {
  const { id: vaultId, teamId } = vault
  if (teamId === null) return
  const statement = state.heads.get(teamId)?.statement
  // The name is read only in an accepted team whose statement gives this account access now.
  // Otherwise the vault is still noted, with null as its name.
  const mayRead = statement && state.record(teamId).accepted && hasAccess(statement, vaultId, state.userId, state.now)
  const name = mayRead ? await readName(state, vault, statement) : null
  state.vaults.notePending({ vaultId, teamId, name })
}

/**
 * Tries the newest key first. If a v3 statement lists the vault, only committed versions are
 * tried: with envelopes 1, 2 and 3 and commitments for 2 and 3, that is 3 and then 2. In other
 * cases just the newest envelope is tried.
 */
async function readName(state: TrustState, vault: VaultWire, statement: TeamStatement): Promise<string | null> {
  const { id: vaultId, encName } = vault
  const envelopes = vault.keys.toSorted((a, b) => b.keyVersion - a.keyVersion)
  const row = statement.v === 3 ? statement.vaults.find((each) => each.vaultId === vaultId) : undefined
  const readable = row
    ? envelopes.filter(({ keyVersion }) => row.keyCommits.some(({ k }) => k === keyVersion))
    : envelopes.slice(0, 1)
  for (const envelope of readable) {
    try {
      const key = await openUnder(state, { kind: 'open', mode: 'signed', statement }, vaultId, envelope)
      const name = openVaultName(state.ports.crypto, new Map([[envelope.keyVersion, key]]), vaultId, encName)
      key.fill(0)
      if (name !== undefined) return name
    } catch (error) {
      // Other failures lead to the next envelope, and to null after the last one.
      if (concernsAccount(toVelmarchError(error))) throw error
      // The person can be asked without a name.
    }
  }
  return null
}

const locked = () => errorWithText('LOCKED_account')

const keyChanged = (userId: string, pinned: string, presented: string) =>
  internalError('MEMBER_KEY_CHANGED', `Public keys of user ${userId} changed`, { userId, pinned, presented })
