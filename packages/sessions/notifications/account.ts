import { z } from 'zod'
import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import type { NotificationTextParams } from '#core-model/notifications/notify-text'
import type { VaultPermission } from '#core-model/records/entities'
import type { SessionDeps } from '../connect/ports.ts'
import type { NotificationInput, Notify } from './service.ts'

const ACCOUNT_BASELINE_KEY = 'notifications.account'
/** The shortest interval between two automatic checks. */
const CHECK_MIN_MS = 120_000

const logger = createLogger('session-services:notifications')

export interface AccountSnapshot {
  userId: string
  devices: { id: string; name: string; platform: string; current: boolean }[]
  teams: {
    id: string
    name: string
    role: 'owner' | 'member'
    offeredOwnership: boolean
    /** The account's own. Undefined if the server does not say. */
    declinedProposals?: string[] | undefined
    /** Other people who are in the account's own team. */
    members: { id: string; name: string }[]
  }[]
  vaults: { id: string; name: string; teamId: string | null; permission: VaultPermission }[]
  /** Undefined if they cannot be listed. */
  passkeys?: { id: string; name: string; addedHere: boolean }[]
  deletedTeams?(this: void): Promise<Deletion[]>
  /** Of the teams that sign what they delete. */
  deletedVaults?(this: void): Promise<Deletion[]>
}

interface Deletion {
  id: string
  byYou: boolean
}

const Baseline = z.object({
  userId: z.string(),
  devices: z.array(z.string()),
  teams: z.record(
    z.string(),
    z.object({
      name: z.string(),
      role: z.enum(['owner', 'member']),
      offered: z.boolean(),
      members: z.array(z.string()).optional(),
      declinedProposals: z.array(z.string()).optional(),
    }),
  ),
  vaults: z.record(
    z.string(),
    z.object({ name: z.string(), permission: z.enum(['owner', 'edit', 'view']), teamId: z.string() }),
  ),
  passkeys: z.array(z.string()).optional(),
})
/** The state of the account at the last check. */
type Baseline = z.infer<typeof Baseline>

interface AccountPorts {
  /** Null if no account is signed in. */
  snapshot(this: void): Promise<AccountSnapshot | null>
  meta: SessionDeps['meta']
  notify: Notify
}

/** Reports what other people or devices have changed in the account since the last check. */
export class AccountWatcher {
  readonly #ports: AccountPorts
  #lastLookAt = -Infinity
  #look: Promise<void> | undefined

  constructor(ports: AccountPorts) {
    this.#ports = ports
  }

  /** Never rejects. Unless forced, does nothing shortly after the last check. */
  check(force = false): Promise<void> {
    if (this.#look) return this.#look
    const now = performance.now()
    if (!force && now - this.#lastLookAt < CHECK_MIN_MS) return Promise.resolve()
    this.#lastLookAt = now
    this.#look = this.#compare()
      .catch((error: unknown) => {
        logger.info('could not check the account for changes', { error: messageOf(error) })
      })
      .finally(() => (this.#look = undefined))
    return this.#look
  }

  async #compare(): Promise<void> {
    const { snapshot, meta, notify } = this.#ports
    const now = await snapshot()
    if (!now) return
    const before = Baseline.safeParse(await meta.get(ACCOUNT_BASELINE_KEY)).data
    const known = before?.userId === now.userId ? before : undefined
    const lost = known ? lostTeams(known, now) : {}
    const baseline = baselineOf(now, known)
    // Saved first, so that no change is reported twice.
    await meta.set(ACCOUNT_BASELINE_KEY, { ...baseline, teams: { ...baseline.teams, ...lost } })
    if (!known) return
    // Without these lists, what was deleted looks as if the person had been removed from it.
    const deletedTeams = await deletionsOf(known.teams, now.teams, now.deletedTeams)
    const deletedVaults = await deletionsOf(known.vaults, now.vaults, now.deletedVaults)
    for (const change of [
      ...accessChanges(known, now),
      ...teamChanges(known, now, lost, deletedTeams),
      ...newMembers(known, now),
      ...refusals(known, now),
      ...vaultChanges(known, now, deletedVaults),
    ])
      notify(change)
  }
}

/** Asks for the deletions only if something is gone. */
async function deletionsOf(
  before: Record<string, unknown>,
  now: readonly { id: string }[],
  ask: (() => Promise<Deletion[]>) | undefined,
): Promise<Deletion[]> {
  const hasLost = Object.keys(before).some((id) => !now.some((one) => one.id === id))
  return (hasLost && (await ask?.().catch(() => undefined))) || []
}

function baselineOf({ userId, devices, teams, vaults, passkeys }: AccountSnapshot, before?: Baseline): Baseline {
  const keys = passkeys?.map(({ id }) => id) ?? before?.passkeys
  return {
    userId,
    devices: devices.map(({ id }) => id),
    teams: Object.fromEntries(
      teams.map(({ id, name, role, offeredOwnership, members, declinedProposals }) => [
        id,
        { name, role, offered: offeredOwnership, members: members.map((member) => member.id), declinedProposals },
      ]),
    ),
    vaults: Object.fromEntries(
      vaults.flatMap(({ id, name, permission, teamId }) =>
        teamId === null ? [] : [[id, { name, permission, teamId }]],
      ),
    ),
    ...(keys && { passkeys: keys }),
  }
}

/** New devices, passkeys and other ways to sign in. */
function accessChanges(before: Baseline, now: AccountSnapshot): NotificationInput[] {
  const devices = now.devices.filter(({ id, current }) => !current && !before.devices.includes(id))
  const passkeys = now.passkeys?.filter(({ id, addedHere }) => !addedHere && before.passkeys?.includes(id) === false)
  return [
    ...devices.map(({ id, name, platform }): NotificationInput => ({
      kind: 'account.newDevice',
      params: { name: platform ? `${name} (${platform})` : name },
      actions: ['open-devices'],
      dedupeKey: `device:${id}`,
    })),
    ...(passkeys ?? []).map(({ id, name }): NotificationInput => ({
      kind: 'account.passkeyAdded',
      params: { name },
      actions: ['open-sync'],
      dedupeKey: `passkey:${id}`,
    })),
  ]
}

/**
 * Teams that the server does not list, although their vaults are still open here. It may have lost them, and gets them
 * back from somebody's device.
 */
function lostTeams(before: Baseline, { teams, vaults }: AccountSnapshot): Baseline['teams'] {
  const isLost = (id: string) => !teams.some((team) => team.id === id) && vaults.some(({ teamId }) => teamId === id)
  return Object.fromEntries(Object.entries(before.teams).filter(([id]) => isLost(id)))
}

function teamChanges(
  before: Baseline,
  now: AccountSnapshot,
  lost: Baseline['teams'],
  deleted: readonly Deletion[],
): NotificationInput[] {
  const changed = now.teams.flatMap(({ id, name, role, offeredOwnership }) => {
    const old = before.teams[id]
    // Nobody else can add the person as the owner, so they created this team themselves.
    if (!old) return role === 'owner' ? [] : [ofTeam(id, 'team.joined', { name })]
    const news = offeredOwnership && !old.offered ? 'offered' : role === old.role ? undefined : role
    return news ? [ofTeam(id, 'team.accessChanged', { name, detailKey: `team.accessChanged.${news}` })] : []
  })
  const gone = Object.entries(before.teams).flatMap(([id, { name }]) => {
    const deletion = deleted.find((team) => team.id === id)
    if (now.teams.some((team) => team.id === id) || lost[id] || deletion?.byYou) return []
    return [ofTeam(id, 'team.removed', { name, detail: deletion ? 'deleted' : null })]
  })
  return [...changed, ...gone]
}

/** They wait for the owner, who alone hears of them. */
function newMembers(before: Baseline, now: AccountSnapshot): NotificationInput[] {
  return now.teams.flatMap(({ id, name: detail, role, members }) => {
    const old = before.teams[id]
    // In a team that was made since the last check, everybody is new.
    const known = old ? old.members : []
    const joined = role === 'owner' && known ? members.filter((member) => !known.includes(member.id)) : []
    return joined.map(({ name }) => ofTeam(id, 'team.memberWaiting', { name, detail }))
  })
}

/** The account's own proposals that a team's owner has declined. */
function refusals(before: Baseline, now: AccountSnapshot): NotificationInput[] {
  return now.teams.flatMap(({ id, name, declinedProposals = [] }) => {
    const known = before.teams[id]?.declinedProposals
    const isNew = known && declinedProposals.some((proposal) => !known.includes(proposal))
    return isNew ? [ofTeam(id, 'team.accessChanged', { name, reason: 'declined' })] : []
  })
}

function vaultChanges(before: Baseline, now: AccountSnapshot, deleted: readonly Deletion[]): NotificationInput[] {
  const teamName = (teamId: string) => now.teams.find(({ id }) => id === teamId)?.name
  const changed = now.vaults.flatMap(({ id, name, teamId, permission }) => {
    const old = before.vaults[id]
    if (teamId === null || old?.permission === permission) return []
    // No separate notification for the vaults of a team that the person has just joined, or for a vault that they
    // created.
    if (!old && (!before.teams[teamId] || permission === 'owner')) return []
    const detailKey = old ? (`team.accessChanged.vaultAs.${permission}` as const) : 'team.accessChanged.vaultGiven'
    return [ofTeam(teamId, 'team.accessChanged', { name: teamName(teamId), detailKey, detailName: name })]
  })
  const gone = Object.entries(before.vaults).flatMap(([id, { name, teamId, permission }]) => {
    const team = teamName(teamId)
    // No separate notification for the vaults of a team that the person has left.
    if (team === undefined || now.vaults.some((vault) => vault.id === id)) return []
    const deletion = deleted.find((vault) => vault.id === id)
    if (deletion?.byYou) return []
    // Nobody can take it from the owner, who can restore it.
    if (permission === 'owner') {
      const news = { name: team, detailKey: 'team.accessChanged.vaultDeleted', detailName: name } as const
      return deletion ? [ofTeam(teamId, 'team.accessChanged', news)] : []
    }
    const news = { name: team, detailKey: 'team.accessChanged.vaultTaken', detailName: name } as const
    return [{ ...ofTeam(teamId, 'team.accessChanged', news), source: { teamId, vaultId: id } }]
  })
  return [...changed, ...gone]
}

function ofTeam(
  teamId: string,
  kind: 'team.joined' | 'team.memberWaiting' | 'team.accessChanged' | 'team.removed',
  params: NotificationTextParams,
): NotificationInput {
  return { kind, params, source: { teamId }, actions: ['open-teams'] }
}
