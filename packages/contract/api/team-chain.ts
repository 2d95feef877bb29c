import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { VaultAccess } from '#core-model/account/team-views'
import type { RouteTable } from './route.ts'
import { SignInFactor } from './session.ts'
import { B64U, Count, Email, Empty, EpochMs, Id, OneId, TextBoolean, TextNumber } from './values.ts'

const Version = z.int().min(1)

export const TeamCapUse = z.object({
  statements: Count,
  patchBytes: Count,
  rebuiltBytes: Count,
  maxStatements: Count,
  maxPatchBytes: Count,
  maxRebuiltBytes: Count,
})
export type TeamCapUse = z.infer<typeof TeamCapUse>

/** How much of the server's limits a team's signed statements use. */
export const TeamChainStatus = z.object({
  statementVersion: Count,
  latestEpoch: Count,
  /** The epoch of the owner's newest statement, or 0. */
  anchorEpoch: Count,
  bodyBytes: Count,
  signingCap: Count,
  /** Above this size, only the owner may let the statement grow. */
  reserveBytes: Count,
  decoderCap: Count,
  /** The statements since the anchor. */
  tail: TeamCapUse,
  band: TeamCapUse,
  /** Whether each signer may use at most half of the limit, because there are several. */
  shareApplies: z.boolean(),
  signers: z.array(z.object({ userId: Id, tailStatements: Count, bandStatements: Count, grownBytes: z.int() })),
  today: z.array(z.object({ userId: Id, tombstones: Count, vaultCreations: Count, vaultDeletions: Count })),
  /** Until this time the owner has priority, after two people signed at once. */
  ownerPriorityUntil: EpochMs.nullable(),
  server: z.object({
    knownAuthz: z.array(Version),
    knownCatalogues: z.array(Version),
    knownAppVersion: boundedText(64),
    delegatedSigning: z.boolean(),
  }),
})
export type TeamChainStatus = z.infer<typeof TeamChainStatus>

/** 512 KiB in Base64url. */
const STATEMENT_B64U_MAX = 699_051
/** 32 KiB in Base64url. */
const SIGNED_BODY_B64U_MAX = 43_691
/** 4 KiB in Base64url. */
const ATTESTATION_B64U_MAX = 5462
export const TEAM_KEYS_PAGE = 200

const Signature = B64U.max(256)

/** The signed state of a team. */
export const TeamStatementWire = z.object({
  /** The position in the chain. */
  epoch: Version,
  signerId: Id,
  body: B64U.max(STATEMENT_B64U_MAX),
  signature: Signature,
})
export type TeamStatementWire = z.infer<typeof TeamStatementWire>

export const NewestStatement = TeamStatementWire.pick({ epoch: true, signature: true })
export type NewestStatement = z.infer<typeof NewestStatement>

/** In a list, a statement is either complete or a patch of the previous one. */
export const TeamStatementItemWire = TeamStatementWire.extend({
  body: TeamStatementWire.shape.body.optional(),
  patch: B64U.max(STATEMENT_B64U_MAX + 64).optional(),
}).refine(({ body, patch }) => (body === undefined) !== (patch === undefined), 'exactly one of body and patch')
export type TeamStatementItemWire = z.infer<typeof TeamStatementItemWire>

export const ListTeamStatementsQuery = z.object({
  after: TextNumber.min(0).optional(),
  pageBytes: TextNumber.min(1024).max(1_048_576).optional(),
  /** Whether the caller supports patches. */
  patches: TextBoolean.optional(),
  /** Returns every statement complete and in its place, without skipping any. */
  full: TextBoolean.optional(),
})
export type ListTeamStatementsQuery = z.infer<typeof ListTeamStatementsQuery>

export const ListTeamStatementsResponse = z.object({
  /** Consecutive statements. */
  statements: z.array(TeamStatementItemWire),
  /** The owner's newest statement, from which the caller can start. */
  anchor: TeamStatementWire.optional(),
  /** Undefined if the server does not support paging. */
  more: z.boolean().optional(),
})
export type ListTeamStatementsResponse = z.infer<typeof ListTeamStatementsResponse>

const ProposalId = z.string().regex(/^[\w-]{22}$/)
const SignedBodyWire = z.object({ body: B64U.max(SIGNED_BODY_B64U_MAX), signature: Signature })
export type SignedBodyWire = z.infer<typeof SignedBodyWire>
export const TeamProposalWire = SignedBodyWire.extend({ proposalId: ProposalId, proposer: Id, receivedAt: EpochMs })
export type TeamProposalWire = z.infer<typeof TeamProposalWire>

const PostTeamAttestationBody = z.object({ body: B64U.max(ATTESTATION_B64U_MAX), signature: Signature })
/** A device's report about the state that it applies. */
export const TeamAttestationWire = PostTeamAttestationBody.extend({
  userId: Id,
  deviceId: boundedText(128).min(1),
  receivedAt: EpochMs,
})
export type TeamAttestationWire = z.infer<typeof TeamAttestationWire>

/** The server's data for a team's reports. */
export const TeamReportData = z.object({
  generatedAt: EpochMs,
  members: z.array(
    z.object({
      userId: Id,
      email: Email,
      name: z.string(),
      totpEnabled: z.boolean(),
      passkeys: Count,
      /** The sign-in method of the newest session. */
      signInFactor: SignInFactor.nullable(),
    }),
  ),
  devices: z.array(
    z.object({
      userId: Id,
      deviceId: Id,
      name: z.string(),
      platform: z.string(),
      appVersion: z.string().nullable(),
      lastSeenAt: EpochMs,
    }),
  ),
  /** Displayed if it differs from the signed statement. */
  access: z.array(z.object({ vaultId: Id, userId: Id, permission: VaultAccess, expiresAt: EpochMs.nullable() })),
  statements: z.array(z.object({ epoch: Version, signerId: Id, receivedAt: EpochMs, bytes: Count })),
  audit: z.array(z.object({ type: boundedText(64), count: Count, lastAt: EpochMs })),
  auditSince: EpochMs,
  /** Null if the chain is complete. */
  historyPrunedBefore: EpochMs.nullable(),
})
export type TeamReportData = z.infer<typeof TeamReportData>

export const ReportFormat = z.enum(['csv', 'pdf'])
export type ReportFormat = z.infer<typeof ReportFormat>

export const teamChainRoutes = {
  'teams.statements.list': {
    method: 'GET',
    path: '/teams/:id/statements',
    auth: 'user',
    params: OneId,
    query: ListTeamStatementsQuery,
    response: ListTeamStatementsResponse,
  },
  /** Ordered by user id. */
  'teams.keys.list': {
    method: 'GET',
    path: '/teams/:id/keys',
    auth: 'user',
    params: OneId,
    query: z.object({ after: Id.optional() }),
    response: z.object({
      keys: z.array(z.object({ userId: Id, boxPk: B64U, signPk: B64U })).max(TEAM_KEYS_PAGE),
      more: z.boolean(),
    }),
  },
  'teams.statements.post': {
    method: 'POST',
    path: '/teams/:id/statements',
    auth: 'user',
    params: OneId,
    body: TeamStatementWire,
    response: Empty,
  },
  /**
   * Sends a statement again, whoever signed it, to a server that was restored from a backup. Does nothing if the server
   * has it. A member who has joined since the backup becomes one again, with the proof that they are that member.
   */
  'teams.statements.resend': {
    method: 'POST',
    path: '/teams/:id/statements/resend',
    auth: 'user',
    params: OneId,
    body: z.object({ statement: TeamStatementWire, membership: Signature }),
    response: NewestStatement,
  },
  'teams.chain.get': {
    method: 'GET',
    path: '/teams/:id/chain',
    auth: 'user',
    params: OneId,
    response: TeamChainStatus,
  },
  'teams.proposals.list': {
    method: 'GET',
    path: '/teams/:id/proposals',
    auth: 'user',
    params: OneId,
    response: z.object({ proposals: z.array(TeamProposalWire) }),
  },
  'teams.proposals.post': {
    method: 'POST',
    path: '/teams/:id/proposals',
    auth: 'user',
    params: OneId,
    body: SignedBodyWire,
    response: z.object({ proposalId: ProposalId }),
  },
  'teams.proposals.resolve': {
    method: 'POST',
    path: '/teams/:id/proposals/:proposalId/resolve',
    auth: 'user',
    params: z.object({ id: Id, proposalId: ProposalId }),
    /** `epoch` is the statement that contains the accepted change. */
    body: z.object({ outcome: z.enum(['accepted', 'declined']), epoch: Version.optional() }),
    response: Empty,
  },
  'teams.attestations.list': {
    method: 'GET',
    path: '/teams/:id/attestations',
    auth: 'user',
    params: OneId,
    response: z.object({ attestations: z.array(TeamAttestationWire) }),
  },
  'teams.attestations.post': {
    method: 'POST',
    path: '/teams/:id/attestations',
    auth: 'user',
    params: OneId,
    body: PostTeamAttestationBody,
    response: Empty,
  },
  'teams.reportData.get': {
    method: 'GET',
    path: '/teams/:id/report-data',
    auth: 'user',
    params: OneId,
    response: TeamReportData,
  },
  /** Recorded in the team's audit log. */
  'teams.reports.exported': {
    method: 'POST',
    path: '/teams/:id/reports/exported',
    auth: 'user',
    params: OneId,
    body: z.object({ report: boundedText(64).min(1), format: ReportFormat }),
    response: Empty,
  },
} as const satisfies RouteTable
