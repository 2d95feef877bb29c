import type { Permission } from '#core-model/account/team-permissions'
import type { RouteId } from '#contract/api/routes'
import { holds, isSigner } from '#crypto/checker/permissions'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { openVault } from './access.ts'
import type { ServerContext } from './handler.ts'
import { refuseWithText } from './refusal.ts'
import { isMember, ownerOf } from './teams/membership.ts'

interface Asked {
  context: ServerContext
  userId: string
  /** The team or vault in the path. */
  id: string
  /** The member in the path. */
  memberId: string | undefined
  /** The team in the body. */
  teamId: string | undefined
}
type Right = (asked: Asked) => boolean

/** Needs no session. */
const anyone: Right = () => true
/** Any signed-in account, for its own data. The handler must not look up anything else. */
const own: Right = () => true

const reader: Right = ({ context, userId, id }) => openVault(context, userId, id) !== undefined
const editor: Right = ({ context, userId, id }) => {
  const vault = openVault(context, userId, id)
  return vault !== undefined && vault.permission !== 'view'
}

const member: Right = ({ context, userId, id }) => isMember(context, id, userId)

const owner: Right = ({ context, userId, id }) => ownerOf(context, id) === userId
/** The owner may do everything, other members what the team's newest statement allows. */
const stated =
  (test: (head: TeamStatementV3, userId: string) => boolean): Right =>
  (asked) => {
    if (owner(asked)) return true
    const head = member(asked) ? asked.context.heads.of(asked.id) : undefined
    return head?.v === 3 && test(head, asked.userId)
  }
const signer = stated(isSigner)
const may = (permission: Permission) => stated((head, userId) => holds(head, userId, permission))

/**
 * Applies a right to the team of the vault in the path, even if the vault is deleted. Fails for a personal vault, which
 * has no team.
 */
const inTeam =
  (right: Right): Right =>
  (asked) => {
    const id = teamOf(asked)
    return id !== null && right({ ...asked, id })
  }
const teamOf = ({ context, id }: Asked): string | null =>
  context.database.get<{ teamId: string | null }>('SELECT team_id AS teamId FROM vaults WHERE id = ?', id)?.teamId ??
  null

const offered: Right = ({ context, userId, id }) =>
  context.database.get('SELECT 1 FROM teams WHERE id = ? AND pending_owner_id = ?', id, userId) !== undefined

/** Who may use each route. The error is always the same, whether or not the team or vault exists. */
const RIGHTS: Record<RouteId, Right> = {
  'health.get': anyone,
  'devices.handleKeys.get': anyone,
  'auth.prelogin': anyone,
  'auth.signup': anyone,
  'auth.login': anyone,
  'account.restore': anyone,
  'auth.recover.start': anyone,
  'auth.recover.complete': anyone,
  'auth.sso.config': anyone,
  'auth.sso.start': anyone,
  'auth.sso.exchange': anyone,
  'auth.sso.login': anyone,
  'auth.sso.signup': anyone,
  'auth.saml.start': anyone,
  'auth.saml.exchange': anyone,
  'auth.passkey.start': anyone,
  'auth.passkey.exchange': anyone,

  'auth.logout': own,
  'auth.session.get': own,
  'auth.stepUp': own,
  'account.get': own,
  'account.patch': own,
  'account.email.verify.start': own,
  'account.email.verify': own,
  'account.password': own,
  'account.reset': own,
  'account.twoFactor.setup': own,
  'account.twoFactor.enable': own,
  'account.twoFactor.disable': own,
  'account.delete': own,
  'account.recovery.get': own,
  'account.recovery.put': own,
  'account.recovery.delete': own,
  'account.passkeys.list': own,
  'account.passkeys.register.start': own,
  'account.passkeys.register.finish': own,
  'account.passkeys.rename': own,
  'account.passkeys.delete': own,
  'devices.list': own,
  'devices.revoke': own,
  'devices.currentSshKeys.put': own,
  // Allowed for any account, because sealing something for a person takes their public key.
  'users.keys.get': own,
  'users.keys.earlier': own,
  'ai.complete': own,
  'ws.ticket': own,
  'ws.connect': own,
  'ws.relay': own,
  // The handlers check each vault.
  'sync.pull': own,
  'sync.push': own,
  'vaults.list': own,
  'teams.create': own,
  'teams.list': own,
  'teams.deleted': own,
  'invites.accept': own,
  // The handler checks whether the team has signed that they are a member.
  'teams.statements.resend': own,

  'vaults.members.list': reader,
  'logs.chunks.get': reader,
  'logs.chunks.put': editor,
  'logs.delete': editor,

  'vaults.create': (asked) => asked.teamId !== undefined && may('vaults.create')({ ...asked, id: asked.teamId }),
  'vaults.update': (asked) => (teamOf(asked) === null ? reader(asked) : inTeam(owner)(asked)),
  'vaults.members.grant': inTeam(may('vaults.share')),
  'vaults.members.revoke': inTeam(may('vaults.share')),
  'vaults.rotate': inTeam(may('vaults.rotate')),
  'vaults.delete': inTeam(may('vaults.delete')),
  'vaults.restore': inTeam(owner),

  'teams.get': member,
  'teams.keys.list': member,
  'teams.statements.list': member,
  'teams.proposals.post': member,
  'teams.attestations.post': member,
  'teams.members.remove': (asked) => (asked.memberId === asked.userId ? member(asked) : may('members.remove')(asked)),
  'teams.invites.create': may('members.invite'),
  'teams.invites.list': may('members.invite'),
  'teams.invites.withdraw': may('members.invite'),
  'teams.statements.post': signer,
  'teams.chain.get': (asked) => signer(asked) || may('reports.view')(asked),
  'teams.reportData.get': may('reports.view'),
  'teams.attestations.list': may('reports.view'),
  'teams.reports.exported': may('reports.view'),
  'teams.audit.export': may('audit.export'),
  'teams.transfer.accept': offered,
  'teams.transfer.decline': offered,

  'teams.update': owner,
  'teams.delete': owner,
  'teams.transfer': owner,
  'teams.transfer.cancel': owner,
  'teams.audit.get': owner,
  'teams.digest.get': owner,
  'teams.digest.put': owner,
  'teams.saml.get': owner,
  'teams.saml.put': owner,
  'teams.saml.delete': owner,
  'teams.proposals.list': owner,
  'teams.proposals.resolve': owner,
  'teams.vaults.deleted': owner,
}

/** Throws if the caller may not use the route. */
export function assertRight(
  context: ServerContext,
  route: RouteId,
  userId: string,
  { params, body }: { params: unknown; body: unknown },
): void {
  const asked = {
    context,
    userId,
    id: textOf(params, 'id') ?? '',
    memberId: textOf(params, 'userId'),
    teamId: textOf(body, 'teamId'),
  }
  if (!RIGHTS[route](asked)) refuseWithText('FORBIDDEN_rights')
}

function textOf(record: unknown, name: string): string | undefined {
  const value: unknown = Reflect.get(Object(record), name)
  return typeof value === 'string' ? value : undefined
}
