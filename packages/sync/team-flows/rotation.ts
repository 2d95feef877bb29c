import { errorWithText } from '#core-model/error-text'
import type { RotationRecipient } from '#core-model/account/team-views'
import { fromB64U, toB64U } from '#core-model/bytes'
import { internalError } from '#core-model/errors'
import { accessLiveAt } from '#core-model/expiry'
import { createLogger } from '#core-model/logger'
import type { VaultWire } from '#contract/api/vaults'
import type { PublicKeys } from '#crypto/checker/accept'
import { keyOf } from '#crypto/checker/compare'
import { holds } from '#crypto/checker/permissions'
import { createVaultKey } from '#crypto/keys'
import type { MemberPublicKeys } from '#crypto/member-keys'
import type { TeamStatement } from '#crypto/statements/codec'
import { safetyNumber } from '#crypto/statements/safety-number'
import { keyMatchesCommitment, vaultKeyCommitment } from '#crypto/statements/vault-key-commitment'
import { httpStatus, toVelmarchError } from '../client/errors.ts'
import { withheld } from '../team-trust/chain.ts'
import { checkKeys } from '../team-trust/checked-keys.ts'
import { fingerprintOf } from '../team-trust/member-keys.ts'
import { noteSealed } from '../team-trust/notes.ts'
import { signerOf } from '../team-trust/posting.ts'
import { amend, ensureSigned } from '../team-trust/signing.ts'
import type { TrustState } from '../team-trust/state.ts'
import { teamOfVault, vaultNotSigned } from './changes.ts'
import { dropPendingRotation, notePendingRotation, pendingRotations } from './pending-rotations.ts'
import { sealVaultKey, type VaultKey } from './sealing.ts'

const logger = createLogger('core-sync')

const notTeams = () => internalError('VALIDATION', 'Only team vaults are rotated')
const changedMeanwhile = () => errorWithText('TEAM_STATEMENT_EPOCH')

/** The people who would get the vault's next key, to be shown before the rotation. */
export async function rotationRecipients(state: TrustState, vaultId: string): Promise<RotationRecipient[]> {
  await signerOf(state)
  const teamId = await teamOfVault(state, vaultId)
  if (teamId === null) throw notTeams()
  const statement = await signedList(state, teamId)
  const keysOf = await keysOfTeam(state, teamId)
  const fingerprintNow = async (userId: string) => {
    try {
      return fingerprintOf(await keysOf(userId))
    } catch {
      // The list shows that there is a problem with this person's key.
      return null
    }
  }
  if (statement)
    return Promise.all(
      (await presentReaders(state, statement, vaultId, state.now)).map(async (userId) => {
        const fp = keyOf(statement, userId)
        const keyChanged = (await fingerprintNow(userId)) !== fp
        return { userId, safetyNumber: fp === undefined ? null : safetyNumber(fp), signed: true, keyChanged }
      }),
    )
  const { pinnedKeys } = state.ports.store
  return Promise.all(
    (await listedReaders(state, teamId, vaultId)).map(async (userId) => {
      const [fp, pinned] = [await fingerprintNow(userId), await pinnedKeys.get(userId)]
      const keyChanged = pinned !== undefined && pinned.fingerprint !== fp
      return { userId, safetyNumber: fp === null ? null : safetyNumber(fp), signed: false, keyChanged }
    }),
  )
}

/**
 * Creates the vault's next key and seals it for everybody who keeps access. With `closesCurrent`, nothing may be
 * written with the current key any more. If a step fails after the team has signed the new key,
 * `resumePendingRotations` can complete the rotation.
 */
export async function rotateVault(state: TrustState, vaultId: string, closesCurrent = false): Promise<void> {
  await signerOf(state)
  // A second rotation at the same time would overwrite the only copy of the first one's key.
  await state.exclusive(vaultId, () => rotate(state, vaultId, closesCurrent))
}

async function rotate(state: TrustState, vaultId: string, closesCurrent: boolean): Promise<void> {
  const { api, crypto, session } = state.ports
  const vault = (await api['vaults.list']()).find(({ id }) => id === vaultId)
  if (!vault) throw errorWithText('NOT_FOUND_record', { id: vaultId })
  const { teamId } = vault
  if (vault.kind !== 'team' || teamId === null) throw notTeams()

  const statement = await signedList(state, teamId)
  // The response to an earlier rotation may have been lost. Without finishing it, its version would be skipped although
  // nobody has that key.
  await finishRotation(state, vaultId, vault.keyVersion)
  const recipients = await recipientsOf(state, teamId, vaultId, statement)
  const readers = statement ? readersOf(statement, vaultId, Math.max(state.now, statement.issuedAt)) : []
  const isCommitted = statement?.v === 3
  const before = isCommitted ? signedVault(statement.vaults, vaultId).keyVersion : vault.keyVersion
  const keyVersion = before + 1
  // The statement of an earlier rotation may still arrive, although nobody has received its key.
  const pending = (await pendingRotations(state)).find((each) => each.vaultId === vaultId)
  const isSame = isCommitted && pending?.keyVersion === keyVersion
  const next: VaultKey = { vaultId, keyVersion, vaultKey: isSame ? fromB64U(pending.key) : createVaultKey(crypto) }

  if (isCommitted)
    await notePendingRotation(state, { teamId, vaultId, keyVersion: next.keyVersion, key: toB64U(next.vaultKey) })
  if (statement)
    try {
      await amend(state, teamId, (draft) =>
        commitTo(draft, next, recipients, { readers, closesCurrent, by: state.userId }),
      )
    } catch (error) {
      const status = httpStatus(toVelmarchError(error)) ?? 0
      // After any other error, or a repeated attempt, the team may have signed the key nevertheless.
      if (status >= 400 && status < 500 && !isSame && !commits(state, teamId, next))
        await dropPendingRotation(state, vaultId)
      throw error
    }
  await sendRotation(state, next, recipients)
  await session.putVaultKey(vaultId, next.keyVersion, next.vaultKey)
  if (isCommitted) await dropPendingRotation(state, vaultId)
  const others = recipients.map(({ userId }) => userId).filter((userId) => userId !== state.userId)
  await noteSealed(state, teamId, others)
}

/**
 * The edit that a rotation signs. It is only valid while exactly these readers have access to the vault. All of them
 * are recipients, except those who have left the team.
 */
function commitTo(
  draft: TeamStatement,
  { vaultId, keyVersion, vaultKey }: VaultKey,
  recipients: readonly MemberPublicKeys[],
  { readers, closesCurrent, by }: { readers: readonly string[]; closesCurrent: boolean; by: string },
): void {
  const readersNow = new Set(readersOf(draft, vaultId, draft.issuedAt))
  const isSame = ({ userId, ...keys }: MemberPublicKeys) =>
    userId === by || keyOf(draft, userId) === fingerprintOf(keys)
  if (readersNow.symmetricDifference(new Set(readers)).size > 0 || !recipients.every(isSame)) throw changedMeanwhile()

  if (draft.v === 3) {
    const vault = signedVault(draft.vaults, vaultId)
    if (keyVersion !== vault.keyVersion + 1) throw changedMeanwhile()
    vault.keyCommits.push({ k: keyVersion, c: vaultKeyCommitment(vaultId, keyVersion, vaultKey) })
    const isCurrent = (row: { vaultId: string; k: number }) => row.vaultId === vaultId && row.k === vault.keyVersion
    if (closesCurrent && !draft.closedVersions.some(isCurrent))
      draft.closedVersions.push({ vaultId, k: vault.keyVersion })
  }
  const vault = signedVault(draft.vaults, vaultId)
  vault.access = vault.access.filter(({ expiresAt }) => accessLiveAt(expiresAt, draft.issuedAt))
  vault.keyVersion = Math.max(vault.keyVersion, keyVersion)
}

async function sendRotation(state: TrustState, key: VaultKey, recipients: readonly MemberPublicKeys[]): Promise<void> {
  const keys = await Promise.all(
    recipients.map(async (recipient) => ({
      ...(await sealVaultKey(state, key, recipient)),
      userId: recipient.userId,
    })),
  )
  await state.ports.api['vaults.rotate']({
    params: { id: key.vaultId },
    body: { newKeyVersion: key.keyVersion, keys },
  })
}

/** Completes rotations that were interrupted after the team had signed them. `vaults` is the server's current list. */
export async function resumePendingRotations(state: TrustState, vaults: readonly VaultWire[]): Promise<void> {
  if (!state.me) return
  for (const { vaultId } of await pendingRotations(state)) {
    const served = vaults.find(({ id }) => id === vaultId)?.keyVersion ?? 0
    try {
      // Not during the rotation itself.
      await state.exclusive(vaultId, () => finishRotation(state, vaultId, served))
    } catch (error) {
      const { code } = toVelmarchError(error)
      logger.warn('a pending rotation could not be finished yet', { vaultId, code })
    }
  }
}

/**
 * A server that was restored from a backup may lack a newer vault key, and would refuse all changes. This gives it the
 * key again.
 */
export async function resendLostKeys(state: TrustState, vaults: readonly VaultWire[]): Promise<void> {
  const { me, ports } = state
  for (const { id: vaultId, teamId, keyVersion: served } of vaults) {
    const statement = teamId === null ? undefined : state.heads.get(teamId)?.statement
    const signed = statement?.vaults.find((vault) => vault.vaultId === vaultId)
    if (!me || !teamId || !statement || !signed || signed.keyVersion <= served) continue
    const mayRotate =
      statement.ownerId === me.userId || (statement.v === 3 && holds(statement, me.userId, 'vaults.rotate'))
    const { keyVersion } = signed
    // Only keys that were on the server are stored here, so this skips a rotation in progress.
    const vaultKey = (await ports.session.ring(vaultId)).get(keyVersion)
    if (!mayRotate || !vaultKey) continue
    const send = async () =>
      sendRotation(state, { vaultId, keyVersion, vaultKey }, await recipientsOf(state, teamId, vaultId, statement))
    await state.exclusive(vaultId, send).catch((error: unknown) => {
      logger.warn('a lost vault key could not be sent again yet', { vaultId, code: toVelmarchError(error).code })
    })
  }
}

async function finishRotation(state: TrustState, vaultId: string, served: number): Promise<void> {
  const pending = (await pendingRotations(state)).find((rotation) => rotation.vaultId === vaultId)
  if (!pending) return
  const { teamId, keyVersion } = pending
  const key = { vaultId, keyVersion, vaultKey: fromB64U(pending.key) }
  const statement = state.headV3(teamId)?.statement
  if (!statement) return
  if (!commits(state, teamId, key)) {
    // The statement may still arrive, until the team has signed a later version.
    const signed = statement.vaults.find((vault) => vault.vaultId === vaultId)
    if (!signed || signed.keyVersion >= keyVersion) await dropPendingRotation(state, vaultId)
    return
  }
  await state.ports.session.putVaultKey(vaultId, keyVersion, key.vaultKey)
  if (served < keyVersion) await sendRotation(state, key, await recipientsOf(state, teamId, vaultId, statement))
  await dropPendingRotation(state, vaultId)
}

function commits(state: TrustState, teamId: string, { vaultId, keyVersion, vaultKey }: VaultKey): boolean {
  const vault = state.headV3(teamId)?.statement.vaults.find((row) => row.vaultId === vaultId)
  const commitment = vault?.keyCommits.find(({ k }) => k === keyVersion)
  return commitment !== undefined && keyMatchesCommitment(vaultId, keyVersion, vaultKey, commitment.c)
}

/** Null if the server keeps no statements. */
async function signedList(state: TrustState, teamId: string): Promise<TeamStatement | null> {
  const statement = await ensureSigned(state, teamId)
  if (!statement && !state.isLegacy(teamId)) throw withheld("The server does not serve this team's signed member list")
  return statement
}

/** Everybody who keeps access to the vault, with the key that is trusted for them. */
async function recipientsOf(
  state: TrustState,
  teamId: string,
  vaultId: string,
  statement: TeamStatement | null,
): Promise<MemberPublicKeys[]> {
  const userIds = statement
    ? await presentReaders(state, statement, vaultId, Math.max(state.now, statement.issuedAt))
    : await listedReaders(state, teamId, vaultId)
  const keysOf = await keysOfTeam(state, teamId)
  return Promise.all(
    userIds.map(async (userId) => {
      const { keys } = await checkKeys(state, statement, userId, await keysOf(userId))
      if (statement) await state.pinKeys(userId, keys)
      return { userId, boxPk: keys.boxPk, signPk: keys.signPk }
    }),
  )
}

/** According to the signed statement: the owner, and everybody whose access has not expired. */
function readersOf(statement: TeamStatement, vaultId: string, at: number): string[] {
  const { access } = signedVault(statement.vaults, vaultId)
  const live = access.filter(({ expiresAt }) => accessLiveAt(expiresAt, at)).map(({ userId }) => userId)
  const readers = new Set([statement.ownerId, ...live])
  return statement.members.flatMap(({ userId }) => (readers.has(userId) ? userId : []))
}

/**
 * Leaving a team signs nothing, so the statement still lists whoever has left. They get no further keys. If the server
 * only claims that they have left, they get them when it lists them again.
 */
async function presentReaders(
  { ports }: TrustState,
  statement: TeamStatement,
  vaultId: string,
  at: number,
): Promise<string[]> {
  const { members } = await ports.api['teams.get']({ params: { id: statement.teamId } })
  const present = new Set(members.map(({ userId }) => userId))
  return readersOf(statement, vaultId, at).filter((userId) => present.has(userId))
}

/** According to the server, if there is no signed statement. */
async function listedReaders(state: TrustState, teamId: string, vaultId: string): Promise<string[]> {
  const { now, userId: own } = state
  const { api } = state.ports
  const [{ ownerId }, members] = await Promise.all([
    api['teams.get']({ params: { id: teamId } }),
    api['vaults.members.list']({ params: { id: vaultId } }),
  ])
  const live = members.filter(({ expiresAt }) => accessLiveAt(expiresAt, now))
  return [...new Set([own, ownerId, ...live.map(({ userId }) => userId)])]
}

/** The server's current keys. A large team takes a few requests. */
async function keysOfTeam(state: TrustState, teamId: string): Promise<(userId: string) => Promise<PublicKeys>> {
  const listed = await state.keys.ofTeam(teamId, 0)
  return async (userId) => listed.get(userId) ?? state.keys.fresh(userId)
}

function signedVault<Vault extends { vaultId: string }>(vaults: readonly Vault[], vaultId: string): Vault {
  const vault = vaults.find((row) => row.vaultId === vaultId)
  if (!vault) throw vaultNotSigned()
  return vault
}
