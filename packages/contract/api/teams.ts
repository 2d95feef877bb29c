import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import type { RouteTable } from './route.ts'
import { SamlOrganization } from './sign-in.ts'
import { NewestStatement } from './team-chain.ts'
import { DisplayName, Email, Empty, EpochMs, Id, OneId, TextNumber } from './values.ts'
import { DeletedVaultView, NewVaultKeyForUser, SealedName } from './vaults.ts'

export const TeamMemberView = z.object({
  userId: Id,
  email: Email,
  name: z.string(),
  role: z.enum(['owner', 'member']),
  totpEnabled: z.boolean(),
  handle: z.string().nullable().optional(),
  emailVerified: z.boolean().optional(),
  /** Whether the account was made with an invitation to this team, so that the team's owner may delete it. */
  isDeletable: z.boolean().optional(),
})
export type TeamMemberView = z.infer<typeof TeamMemberView>

/** A team as the server lists it. For anything important, devices rely on the signed statement instead. */
export const TeamView = z.object({
  id: Id,
  name: DisplayName,
  ownerId: Id,
  /** The member who was offered the team and has not accepted yet. */
  pendingOwnerId: Id.nullable(),
  pendingOwnerLeaves: z.boolean().optional(),
  require2fa: z.boolean(),
  recordSessions: z.boolean().optional(),
  members: z.array(TeamMemberView),
  statementVersion: z.int().min(0).optional(),
  /** Identifies the newest statement. Null if there is none; an older server does not say. */
  newestStatement: NewestStatement.nullable().optional(),
  /** The error code of the policy that closes the team's vaults to the session that asks. */
  closedBy: z.string().optional(),
  /** The ids of the asking account's own proposals. Older servers do not say. */
  declinedProposals: z.array(z.string()).optional(),
})
export type TeamView = z.infer<typeof TeamView>

export const AuditEventView = z.object({
  id: z.string(),
  teamId: Id.nullable(),
  /** The account that the event is about. */
  userId: Id.nullable(),
  actorId: Id,
  /** What they were called then, with their addresses. Missing in older events. */
  actorName: z.string().nullable().optional(),
  userName: z.string().nullable().optional(),
  type: z.string(),
  meta: z.unknown(),
  at: EpochMs,
})
export type AuditEventView = z.infer<typeof AuditEventView>

export const AuditExportFormat = z.enum(['csv', 'ndjson'])
export type AuditExportFormat = z.infer<typeof AuditExportFormat>
/** The latest time that a `Date` can represent. */
export const MAX_DATE_MS = 8_640_000_000_000_000
export const GetTeamAuditQuery = z.object({
  before: z.string().optional(),
  limit: TextNumber.min(1).max(500).optional(),
})
export type GetTeamAuditQuery = z.infer<typeof GetTeamAuditQuery>

const auditTime = TextNumber.min(0).max(MAX_DATE_MS).optional()

export const DigestFrequency = z.enum(['off', 'daily', 'weekly'])
export type DigestFrequency = z.infer<typeof DigestFrequency>
export const TeamDigestView = z.object({ frequency: DigestFrequency, lastSentAt: EpochMs.nullable() })
export type TeamDigestView = z.infer<typeof TeamDigestView>

const AttributeName = boundedText(512).min(1)

export const TeamSamlView = z.object({
  /** The values to enter at the identity provider. */
  serviceProvider: z.object({ entityId: z.string(), acsUrl: z.string(), metadataUrl: z.string() }),
  config: z
    .object({
      organization: SamlOrganization,
      idpEntityId: z.string(),
      idpSsoUrl: z.string(),
      /** Two while the provider is changing its certificate. */
      idpCerts: z.array(z.string()).min(1).max(2),
      metadataUrl: z.string().nullable(),
      /** Null uses the attributes that providers usually send. */
      emailAttribute: AttributeName.nullable(),
      nameAttribute: AttributeName.nullable(),
      /** Everybody except the owner has to sign in through this provider. */
      requireSso: z.boolean(),
      certFingerprints: z.array(z.string()),
      updatedAt: EpochMs,
    })
    .nullable(),
})
export type TeamSamlView = z.infer<typeof TeamSamlView>

/** The provider is described by its metadata, or by separate fields. */
export const PutTeamSamlBody = z.object({
  organization: SamlOrganization,
  metadataXml: boundedText(524_288).min(1).optional(),
  metadataUrl: z.url().max(2048).nullable().optional(),
  idpEntityId: boundedText(1024).min(1).optional(),
  idpSsoUrl: z.url().max(2048).optional(),
  idpCerts: z.array(boundedText(16_384).min(1)).min(1).max(2).optional(),
  emailAttribute: AttributeName.nullable().optional(),
  nameAttribute: AttributeName.nullable().optional(),
  requireSso: z.boolean(),
})
export type PutTeamSamlBody = z.infer<typeof PutTeamSamlBody>

export const DeletedTeamView = z.object({ id: Id, name: z.string(), deletedAt: EpochMs, byYou: z.boolean() })
export type DeletedTeamView = z.infer<typeof DeletedTeamView>

export const CreateInviteResponse = z.object({
  token: z.string(),
  link: z.string(),
  expiresAt: EpochMs,
  /** Whether the mail server has taken the mail. Missing if the server sends none, or is older. */
  isMailed: z.boolean().optional(),
})
export type CreateInviteResponse = z.infer<typeof CreateInviteResponse>
export const InviteView = z.object({ email: z.string(), expiresAt: EpochMs })
export type InviteView = z.infer<typeof InviteView>

export const teamRoutes = {
  'teams.create': {
    method: 'POST',
    path: '/teams',
    auth: 'user',
    /** A new team includes its first vault. */
    body: z.object({
      name: DisplayName,
      vault: z.object({ id: Id, encName: SealedName, keys: z.array(NewVaultKeyForUser) }),
    }),
    response: TeamView,
  },
  'teams.list': { method: 'GET', path: '/teams', auth: 'user', response: z.array(TeamView) },
  'teams.get': { method: 'GET', path: '/teams/:id', auth: 'user', params: OneId, response: TeamView },
  'teams.update': {
    method: 'PATCH',
    path: '/teams/:id',
    auth: 'user',
    params: OneId,
    body: z.object({
      name: DisplayName.optional(),
      require2fa: z.boolean().optional(),
      recordSessions: z.boolean().optional(),
    }),
    response: TeamView,
  },
  'teams.delete': {
    method: 'DELETE',
    path: '/teams/:id',
    auth: 'user',
    params: OneId,
    /** The team's name, as a confirmation. */
    body: z.object({ name: DisplayName }),
    response: Empty,
  },
  'teams.deleted': {
    method: 'GET',
    path: '/teams/deleted',
    auth: 'user',
    response: z.object({ teams: z.array(DeletedTeamView) }),
  },
  'teams.invites.create': {
    method: 'POST',
    path: '/teams/:id/invites',
    auth: 'user',
    params: OneId,
    body: z.object({ email: Email }),
    response: CreateInviteResponse,
  },
  'teams.invites.list': {
    method: 'GET',
    path: '/teams/:id/invites',
    auth: 'user',
    params: OneId,
    response: z.object({ invites: z.array(InviteView) }),
  },
  'teams.invites.withdraw': {
    method: 'DELETE',
    path: '/teams/:id/invites',
    auth: 'user',
    params: OneId,
    body: z.object({ email: Email }),
    response: Empty,
  },
  'invites.accept': {
    method: 'POST',
    path: '/invites/:token/accept',
    auth: 'user',
    params: z.object({ token: z.string() }),
    response: TeamView,
  },
  'teams.members.remove': {
    method: 'DELETE',
    path: '/teams/:id/members/:userId',
    auth: 'user',
    params: z.object({ id: Id, userId: Id }),
    /** What happens to the member's account. */
    body: z.object({ mode: z.enum(['convert', 'delete']) }),
    response: Empty,
  },
  'teams.transfer': {
    method: 'POST',
    path: '/teams/:id/transfer',
    auth: 'user',
    params: OneId,
    body: z.object({ toUserId: Id, leaveAfterTransfer: z.boolean().optional() }),
    response: Empty,
  },
  'teams.transfer.cancel': {
    method: 'DELETE',
    path: '/teams/:id/transfer',
    auth: 'user',
    params: OneId,
    response: TeamView,
  },
  'teams.transfer.decline': {
    method: 'POST',
    path: '/teams/:id/transfer/decline',
    auth: 'user',
    params: OneId,
    response: Empty,
  },
  'teams.transfer.accept': {
    method: 'POST',
    path: '/teams/:id/transfer/accept',
    auth: 'user',
    params: OneId,
    response: TeamView,
  },
  'teams.audit.get': {
    method: 'GET',
    path: '/teams/:id/audit',
    auth: 'user',
    params: OneId,
    query: GetTeamAuditQuery,
    response: z.object({ events: z.array(AuditEventView) }),
  },
  /** Streamed as text, because it may be long. */
  'teams.audit.export': {
    method: 'GET',
    path: '/teams/:id/audit/export',
    auth: 'user',
    params: OneId,
    query: z.object({
      format: AuditExportFormat.optional(),
      from: auditTime,
      to: auditTime,
      /** Separated by commas. */
      types: boundedText(2000).optional(),
    }),
    response: z.string(),
  },
  'teams.digest.get': {
    method: 'GET',
    path: '/teams/:id/digest',
    auth: 'user',
    params: OneId,
    response: TeamDigestView,
  },
  'teams.digest.put': {
    method: 'PUT',
    path: '/teams/:id/digest',
    auth: 'user',
    params: OneId,
    body: z.object({ frequency: DigestFrequency }),
    response: TeamDigestView,
  },
  'teams.saml.get': { method: 'GET', path: '/teams/:id/saml', auth: 'user', params: OneId, response: TeamSamlView },
  'teams.saml.put': {
    method: 'PUT',
    path: '/teams/:id/saml',
    auth: 'user',
    params: OneId,
    body: PutTeamSamlBody,
    response: TeamSamlView,
  },
  'teams.saml.delete': {
    method: 'DELETE',
    path: '/teams/:id/saml',
    auth: 'user',
    params: OneId,
    body: Empty,
    response: TeamSamlView,
  },
  'teams.vaults.deleted': {
    method: 'GET',
    path: '/teams/:id/vaults/deleted',
    auth: 'user',
    params: OneId,
    response: z.object({ vaults: z.array(DeletedVaultView) }),
  },
} as const satisfies RouteTable
