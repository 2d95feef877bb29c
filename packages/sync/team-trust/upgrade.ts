/*
 * Builds the version 3 statement that follows a team's last version 2 statement and has it signed
 * by the owner. `upgradePreflight` makes a draft only to measure it and to report what would be
 * lost or stands in the way, while `upgradeTeam` makes its own from the head at the time of
 * signing. Both go through `baseOf`, which admits the owner alone and tells whether there is
 * anything left to upgrade. If the server asks for deleted vaults to be listed, `upgradeTeam`
 * checks them and signs a second attempt that includes them.
 */
import { z } from 'zod'
import type { TeamUpgradePreflightView } from '#core-model/account/team-views'
import { errorWithText } from '#core-model/error-text'
import { internalError } from '#core-model/errors'
import type { PolicyItemInput } from '#core-model/policy/policy-catalogue'
import type { TrustedStatement } from '#crypto/checker/accept'
import { FUTURE_MAX_MS, KNOWN_AUTHZ } from '#crypto/checker/check'
import { verifierRev } from '#crypto/checker/drafts'
import { SIGNING_CAP } from '#crypto/checker/size'
import { encodeAnyTeamStatement } from '#crypto/statements/codec'
import type { TeamStatementV2 } from '#crypto/statements/statement-v2'
import { KEY_VERSION_MAX, type PolicyItem, type TeamStatementV3, type Tombstone } from '#crypto/statements/statement-v3'
import { vaultKeyCommitment } from '#crypto/statements/vault-key-commitment'
import { serverDetails, toVelmarchError } from '../client/errors.ts'
import { readNotes } from './account-heads.ts'
import { fingerprintOf } from './member-keys.ts'
import { mustBeUpToDate, signerOf } from './posting.ts'
import { ensureSigned, signNext } from './signing.ts'
import type { Me, TrustState } from './state.ts'

/** Leaves room for the team to grow. */
const UPGRADE_CAP = Math.floor(SIGNING_CAP * 0.6)
const CATALOGUE = 1
/**
 * Added to the signed policy if the server requires two factors for the team and the caller passes
 * no item with this key.
 */
const TWO_FACTOR: PolicyItem = { key: 'auth.require2fa', value: true, mode: 'locked' }

export interface UpgradeOptions {
  /** With 1, only the owner signs. */
  authz?: 1 | 2 | undefined
  /** Closes every key version that this device does not have, so that nobody writes with it any more. */
  closeLost: boolean
  policy: readonly PolicyItemInput[]
}

type Base = TrustedStatement & { statement: TeamStatementV2 }

/** What the upgrade would sign, and what prevents it. */
export async function upgradePreflight(state: TrustState, teamId: string): Promise<TeamUpgradePreflightView> {
  const me = await signerOf(state)
  // Has to come before the head is read: a team without statements gets its first one here, and
  // without a head `baseOf` would throw.
  await ensureSigned(state, teamId)
  const base = baseOf(state.heads.get(teamId), me)
  if (!base) throw internalError('VALIDATION', 'The team is upgraded already')
  // Measured without policy items from the person, closed versions or deleted vaults.
  // `signUpgrade` measures the real draft again, so an upgrade can still be too large after
  // `withinCap` was true.
  const draft = await upgradeDraft(state, base, me, { closeLost: false, policy: [] })
  const bytes = encodeAnyTeamStatement(draft).length
  const { api } = state.ports
  // A failed device list counts as empty, so an empty `devicesNotReportingE1` does not prove that
  // every device has reported. A failure of either other request rejects the whole preflight.
  const [devices, { devices: known }, v3] = await Promise.all([
    api['devices.list']().catch(() => []),
    readNotes(state),
    serverKeepsV3(state, base),
  ])
  return {
    lostVersions: draft.vaults.flatMap(({ vaultId, keyVersion, keyCommits }) => {
      // With key version 3 and commitments for 1 and 3, the lost version is 2.
      const held = new Set(keyCommits.map(({ k }) => k))
      return versionsTo(keyVersion).flatMap((k) => (held.has(k) ? [] : { vaultId, k }))
    }),
    bytes,
    withinCap: bytes <= UPGRADE_CAP,
    require2fa: draft.policy.items.some(({ key }) => key === TWO_FACTOR.key),
    devicesNotReportingE1: devices
      .filter(({ id }) => !(id in known))
      .map(({ id, name, appVersion = null }) => ({ deviceId: id, name, appVersion })),
    server: { v3 },
    authz: [...KNOWN_AUTHZ],
    catalogue: CATALOGUE,
  }
}

/** Moves a team to version 3 of the statements. This cannot be undone. */
export async function upgradeTeam(state: TrustState, teamId: string, options: UpgradeOptions): Promise<void> {
  // The first attempt lists no deleted vaults. Only a refusal that names them in the expected form
  // leads to a second attempt; any other error is thrown on, and so is an error of the second
  // attempt.
  try {
    await signUpgrade(state, teamId, options, [])
  } catch (error) {
    const failure = toVelmarchError(error)
    const deleted = failure.code === 'TEAM_UPGRADE_TOMBSTONES' ? Requested.safeParse(serverDetails(failure)).data : null
    if (!deleted) throw failure
    const local = new Set((await state.ports.store.listVaults()).map(({ id }) => id))
    // The server's word is not enough to give up a vault for good. A row is refused if the
    // statement still lists the vault, if this device still stores it, or if the row is not signed
    // by the owner at an epoch up to that of the base. One such row ends the upgrade with the
    // server's original error.
    await signUpgrade(state, teamId, options, deleted.tombstones, (row, { statement }) => {
      const isListed = statement.vaults.some(({ vaultId }) => vaultId === row.vaultId)
      const isOwners = row.signedBy === statement.ownerId && row.epoch <= statement.epoch
      if (isListed || local.has(row.vaultId) || !isOwners) throw failure
    })
  }
}

/**
 * Vaults that were deleted before the upgrade. The server requires the statement to list their ids, so that they are
 * never used again.
 */
const Requested = z.object({
  tombstones: z.array(z.object({ vaultId: z.string(), epoch: z.int().min(1), signedBy: z.string() })).min(1),
})
/**
 * Within this module, `Request` is one such row and hides the global type of the same name.
 */
type Request = z.infer<typeof Requested>['tombstones'][number]

function signUpgrade(
  state: TrustState,
  teamId: string,
  options: UpgradeOptions,
  deleted: readonly Request[],
  check: (row: Request, base: Base) => void = () => {},
): Promise<void> {
  // The draft is built in the callback so that it rests on the head that is being followed, not on
  // one read earlier. Null means that the team is at version 3 already, which makes a repeated
  // upgrade harmless after a lost response.
  return signNext(state, teamId, 3, async (head, me) => {
    const base = baseOf(head, me)
    if (!base) return null
    await mustBeUpToDate(state, teamId)
    if (!(await serverKeepsV3(state, base))) throw errorWithText('TEAM_SERVER_UPDATE_NEEDED')
    for (const row of deleted) check(row, base)
    const draft = await upgradeDraft(state, base, me, options)
    // Set before the size is measured, because these rows count towards the limit too.
    draft.deletedVaults = deleted.map((row): Tombstone => ({ ...row, purgedAt: draft.issuedAt }))
    if (encodeAnyTeamStatement(draft).length <= UPGRADE_CAP) return draft
    throw errorWithText('TEAM_UPGRADE_TOO_LARGE')
  })
}

/** Undefined if the team is already upgraded. */
function baseOf(head: TrustedStatement | undefined, { userId }: Me): Base | undefined {
  // A team without any statement ends here as well, since a missing head has no owner to match.
  if (head?.statement.ownerId !== userId) throw errorWithText('FORBIDDEN_teamOwner')
  const { statement } = head
  return statement.v === 3 ? undefined : { ...head, statement }
}

async function upgradeDraft(
  state: TrustState,
  { statement: base, hash }: Base,
  { userId, keys }: Me,
  { authz = 2, closeLost, policy }: UpgradeOptions,
): Promise<TeamStatementV3> {
  const vaults: TeamStatementV3['vaults'] = []
  const closedVersions: TeamStatementV3['closedVersions'] = []
  for (const vault of base.vaults) {
    const { vaultId, keyVersion } = vault
    if (keyVersion > KEY_VERSION_MAX)
      throw internalError('VALIDATION', `Vault ${vaultId} has more key versions than statement v3 holds`)
    const ring = await state.ports.session.ring(vaultId)
    // Versions above the signed one are left out, and missing ones are skipped. A ring with 1, 3
    // and 4 at key version 3 gives commitments for 1 and 3, and with `closeLost` version 2 is
    // closed.
    const keyCommits = [...ring]
      .filter(([k]) => k <= keyVersion)
      .map(([k, key]) => ({ k, c: vaultKeyCommitment(vaultId, k, key) }))
    vaults.push({ ...vault, legacyThrough: keyVersion, keyCommits })
    if (closeLost) for (const k of versionsTo(keyVersion)) if (!ring.has(k)) closedVersions.push({ vaultId, k })
  }
  const { teamId, name, ownerId, transferTo, formerOwners, recordSessions } = base
  // Until now, only the server stored this requirement. From here on, it applies the signed policy instead.
  const { require2fa } = await state.ports.api['teams.get']({ params: { id: teamId } })
  const isMissing = require2fa && !policy.some(({ key }) => key === TWO_FACTOR.key)
  // The new statement continues the chain with the next epoch and the hash of its base. A base
  // dated an hour ahead passes its date on, one beyond `FUTURE_MAX_MS` is replaced by the current
  // time, and an older one gives way to it. The owner confirms all members, and the owner's own
  // fingerprint is computed anew from the keys at hand.
  return {
    v: 3,
    authz,
    catalogue: CATALOGUE,
    teamId,
    name,
    ownerId,
    transferTo,
    formerOwners,
    recordSessions,
    epoch: base.epoch + 1,
    prev: hash,
    // Older versions want it no earlier than the base, whose date may be from a clock that was ahead.
    issuedAt: base.issuedAt > state.now + FUTURE_MAX_MS ? state.now : Math.max(state.now, base.issuedAt),
    signedBy: userId,
    signerRev: verifierRev,
    members: base.members.map((member) => ({
      ...member,
      confirmedBy: userId,
      fp: member.userId === userId ? fingerprintOf(keys) : member.fp,
    })),
    removed: [],
    roles: [],
    vaults,
    deletedVaults: [],
    closedVersions,
    policy: { items: isMissing ? [...policy, TWO_FACTOR] : [...policy] },
    governance: { adminsMayDeleteVaults: false, deleteApproval: false, relaxApproval: false, relaxDelayMinutes: 0 },
  }
}

/** A server that returns statements in pages also accepts the new version. */
async function serverKeepsV3({ ports }: TrustState, { statement: { teamId, epoch } }: Base): Promise<boolean> {
  // Asks only for what follows the base. The presence of `more` is what counts, so `false` is a
  // yes too.
  const query = { after: epoch, patches: true }
  const { more } = await ports.api['teams.statements.list']({ params: { id: teamId }, query })
  return more !== undefined
}

/**
 * Key versions start at 1: 3 gives 1, 2 and 3, and 0 gives an empty list.
 */
const versionsTo = (keyVersion: number): number[] => Array.from({ length: keyVersion }, (_, index) => index + 1)
