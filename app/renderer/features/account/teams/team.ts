import type { TeamView } from '#contract/api/teams'
import { memberName } from '#core-model/account/member-name'
import { isSigningRole, type Permission } from '#core-model/account/team-permissions'
import type { ProposalOpInput, TeamTrustView } from '#core-model/account/team-views'
import type { Vault } from '#core-model/records/entities'
import { invoke } from '../../../bridge.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { toast } from '../../../kit/layers/toast.ts'

/** A team as the server lists it, with what this device knows about it. */
export interface TeamProps {
  team: TeamView
  /** The team's vaults. */
  vaults: readonly Vault[]
  /** The user id of this account. */
  meId: string | null
  /** Undefined for a team that this device has not checked yet. */
  view: TeamTrustView | undefined
}

export type MemberOfTeam = TeamView['members'][number]

type People = Pick<TeamView, 'members'> & { formerNames?: Record<string, string> | undefined }

/** A member's name, as it is told apart from others. Whoever has left keeps the name, if this device has seen it. */
export const nameOf = ({ members, formerNames }: People, userId: string): string =>
  memberName(members, userId) || formerNames?.[userId] || i18n.t('account:audit.formerMember')

/** The team's name in characters that every file system accepts. */
export function fileNameOf(teamName: string): string {
  const name = teamName.replaceAll(/[^\w.-]+/g, '-')
  return /[a-z\d]/i.test(name) ? name : 'team'
}

const PROPOSED: readonly Permission[] = ['members.invite', 'members.remove', 'vaults.share', 'vaults.rotate']

/** Whether this account may make such a change, as the owner or through its role, or at least propose it. */
export function mayChange(view: TeamTrustView | undefined, isOwner: boolean, permission: Permission): boolean {
  if (isOwner) return true
  if (isProposing(view) && !PROPOSED.includes(permission)) return false
  return view?.version === 3 && view.myPerms?.includes(permission) === true
}

/** Whether only the owner signs this team, so that this account can only propose changes. */
export const isProposing = (view: TeamTrustView | undefined): boolean =>
  view?.version === 3 && !view.mine && view.authz === 1

/** Makes a change of the team, or asks the owner for it if only the owner signs the team. */
export async function signOrPropose(
  team: TeamView,
  view: TeamTrustView | undefined,
  op: ProposalOpInput,
  sign: () => Promise<unknown>,
): Promise<void> {
  if (!isProposing(view)) {
    await sign()
    return
  }
  await invoke('teams.proposals.propose', { teamId: team.id, op })
  toast({ title: i18n.t('teamPolicy:proposals.sent', { owner: nameOf(team, team.ownerId) }), variant: 'success' })
}

/** Only the owner can remove a member who has a role. */
export function hasRole(view: TeamTrustView | undefined, userId: string): boolean {
  const member = view?.members.find((candidate) => candidate.userId === userId)
  return member !== undefined && (member.role !== 'member' || member.roleId !== undefined)
}

/** Only the owner can change the access of a member who signs changes. */
export function isSigner(view: TeamTrustView | undefined, userId: string): boolean {
  const member = view?.members.find((candidate) => candidate.userId === userId)
  if (!member) return false
  const role = view?.roles?.find(({ roleId }) => roleId === member.roleId)
  return member.role !== 'member' || (role !== undefined && isSigningRole(role))
}
