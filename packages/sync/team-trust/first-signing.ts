import { accessLiveAt } from '#core-model/expiry'
import type { TeamView } from '#contract/api/teams'
import type { VaultMemberView, VaultWire } from '#contract/api/vaults'
import { indexBy } from '#crypto/checker/compare'
import type { TeamStatementV2 } from '#crypto/statements/statement-v2'
import { localSenders } from './evidence.ts'
import { fingerprintOf } from './member-keys.ts'
import { post, signerOf } from './posting.ts'
import type { TeamRecord } from './records.ts'
import type { TrustState } from './state.ts'

type Restorable = NonNullable<TeamRecord['restorable']>

/**
 * Signs the first statement of a team that this account owns. If the team was used before, its members are known only
 * from the server: they are left out, and the owner can restore their access.
 */
export async function signFirst(state: TrustState, team: TeamView, vaults: readonly VaultWire[]): Promise<boolean> {
  const { id: teamId, name } = team
  const { userId: ownerId, keys } = await signerOf(state)
  const own = vaults.filter((vault) => vault.kind === 'team' && vault.teamId === teamId)
  const { created, sealedTo } = state.record(teamId)
  const others = await membersToSign(state, team, new Set([...sealedTo, ...(await localSenders(state, own))]))
  const isListed = new Set(others.map(({ userId }) => userId))
  const leftOut = team.members.filter(({ userId }) => userId !== ownerId && !isListed.has(userId))
  const restorable: Restorable = created ? {} : Object.fromEntries(leftOut.map(({ userId }) => [userId, []]))

  const rows: TeamStatementV2['vaults'] = []
  for (const { id: vaultId } of own) {
    const ring = await state.ports.session.ring(vaultId)
    if (ring.size === 0) continue
    const grants = await liveGrants(state, vaultId)
    for (const { userId, permission } of grants) restorable[userId]?.push({ vaultId, permission })
    const access = grants.flatMap(({ userId, expiresAt }) =>
      isListed.has(userId) ? { userId, permission: 'view' as const, ...(expiresAt && { expiresAt }) } : [],
    )
    rows.push({ vaultId, keyVersion: Math.max(...ring.keys()), access, logging: created })
  }
  // Saved before the response, which may get lost: afterwards nobody could tell what access the members had.
  if (leftOut.length > 0 && !created) await state.update(teamId, () => ({ restorable }))
  return post(state, {
    v: 2,
    teamId,
    name,
    epoch: 1,
    ownerId,
    issuedAt: state.now,
    prev: null,
    members: [{ userId: ownerId, fp: fingerprintOf(keys), role: 'owner' }, ...others],
    vaults: rows,
    transferTo: null,
    formerOwners: [],
    recordSessions: false,
  })
}

/** Uses the keys that are known on this device, not the server's current ones. */
async function membersToSign(
  state: TrustState,
  { members }: TeamView,
  vouched: ReadonlySet<string>,
): Promise<{ userId: string; fp: string; role: 'member' }[]> {
  const found = await Promise.all(
    members.map(async ({ userId }) => {
      if (userId === state.userId || !vouched.has(userId)) return []
      const pinned = await state.ports.store.pinnedKeys.get(userId)
      return pinned ? { userId, fp: pinned.fingerprint, role: 'member' as const } : []
    }),
  )
  return found.flat()
}

/** One row per member, because a statement with two rows for the same member would be invalid. */
async function liveGrants(state: TrustState, vaultId: string): Promise<VaultMemberView[]> {
  const grants = await state.ports.api['vaults.members.list']({ params: { id: vaultId } })
  const live = grants.filter(({ expiresAt }) => accessLiveAt(expiresAt, state.now))
  return [...indexBy(live, ({ userId }) => userId).values()]
}
