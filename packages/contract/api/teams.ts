import { z } from 'zod'
import { Id } from '#core-model/base'
import { boundedText } from '#core-model/text/bounded-text'
import { SamlOrganization } from './sign-in.ts'
import { DisplayName, Email, EpochMs } from './values.ts'

export const TeamMemberView = z.object({
  userId: Id,
  email: Email,
  name: z.string(),
  role: z.enum(['owner', 'member']),
  totpEnabled: z.boolean(),
  handle: z.string().nullable().optional(),
  emailVerified: z.boolean().optional(),
})
export type TeamMemberView = z.infer<typeof TeamMemberView>

/** A team as the server lists it. Where it matters, a device goes by what the team's owner signed. */
export const TeamView = z.object({
  id: Id,
  name: DisplayName,
  ownerId: Id,
  /** Who was named the next owner and has not accepted yet. */
  pendingOwnerId: Id.nullable(),
  pendingOwnerLeaves: z.boolean().optional(),
  require2fa: z.boolean(),
  recordSessions: z.boolean().optional(),
  members: z.array(TeamMemberView),
  statementVersion: z.int().min(0).optional(),
})
export type TeamView = z.infer<typeof TeamView>

export const AuditEventView = z.object({
  id: z.string(),
  teamId: Id.nullable(),
  /** Whom it concerns. */
  userId: Id.nullable(),
  actorId: Id,
  type: z.string(),
  meta: z.unknown(),
  at: EpochMs,
})
export type AuditEventView = z.infer<typeof AuditEventView>

export const AuditExportFormat = z.enum(['csv', 'ndjson'])
/** The latest time that a date can hold. */
export const MAX_DATE_MS = 8_640_000_000_000_000
export const GetTeamAuditQuery = z.object({
  before: z.string().optional(),
  limit: z.int().min(1).max(500).optional(),
})

export const DigestFrequency = z.enum(['off', 'daily', 'weekly'])
export const TeamDigestView = z.object({ frequency: DigestFrequency, lastSentAt: EpochMs.nullable() })
export type TeamDigestView = z.infer<typeof TeamDigestView>

const AttributeName = boundedText(512).min(1)

export const TeamSamlView = z.object({
  /** What is entered at the identity provider. */
  serviceProvider: z.object({ entityId: z.string(), acsUrl: z.string(), metadataUrl: z.string() }),
  config: z
    .object({
      organization: SamlOrganization,
      idpEntityId: z.string(),
      idpSsoUrl: z.string(),
      /** Two while the provider changes its certificate. */
      idpCerts: z.array(z.string()).min(1).max(2),
      metadataUrl: z.string().nullable(),
      /** Null: the attributes that providers usually send. */
      emailAttribute: AttributeName.nullable(),
      nameAttribute: AttributeName.nullable(),
      /** Everybody but the owner signs in through this provider. */
      requireSso: z.boolean(),
      certFingerprints: z.array(z.string()),
      updatedAt: EpochMs,
    })
    .nullable(),
})
export type TeamSamlView = z.infer<typeof TeamSamlView>

/** The provider is described by its metadata, or by hand. */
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
