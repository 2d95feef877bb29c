/*
 * Defines what a team member's proposal may contain, and signs and opens such proposals. Both
 * directions pass through `decodeProposal`, so the signer and the reader apply the same schema,
 * and `signBody` and `openBody` add the canonical encoding, the size limit and the signature
 * domain. The schema joins a common header to one of the listed changes, chosen by `kind`.
 * Failures of the schema itself surface as a `CryptoError`.
 */
import { z } from 'zod'
import { utf8 } from '#core-model/bytes'
import { canonicalJson } from '#core-model/canonical-json'
import type { PolicyValue } from '#core-model/policy/policy-catalogue'
import { SIGNED_DOMAINS } from '../labels.ts'
import { CryptoError, type CryptoProvider } from '../provider.ts'
import { isFingerprint, isUuid } from './fields.ts'
import { openBody, signBody, type SignedBody } from './signed-body.ts'
import { isStatementText, POLICY_KEY, policyValue } from './statement-v3.ts'

/**
 * Seven days, or 604,800,000 ms. The schema compares `expiresAt` with `createdAt` only, never with
 * the current time, so whether a proposal has expired is up to the caller.
 */
export const PROPOSAL_MAX_AGE_MS = 7 * 24 * 60 * 60 * 1000
const PROPOSAL_MAX_OP_BYTES = 16 * 1024
/**
 * 16,384 bytes for `op` plus 2,048 for the fields around it, so 18,432 bytes for the whole body
 * before Base64url.
 */
const PROPOSAL_MAX_BYTES = PROPOSAL_MAX_OP_BYTES + 2048

const Uuid = z.custom<string>(isUuid)
const PolicyKey = z.string().regex(POLICY_KEY)

const change = <const Kind extends string, Op extends z.ZodRawShape>(kind: Kind, op: Op) =>
  z.object({ kind: z.literal(kind), op: z.object(op) })

/** The changes that a member may propose to the owner. */
const ProposedChange = z.discriminatedUnion('kind', [
  change('members.invite', { userId: Uuid, fp: z.custom<string>(isFingerprint) }),
  change('members.remove', { userId: Uuid }),
  change('vaults.create', { vaultId: Uuid }),
  change('vaults.rotate', { vaultId: Uuid }),
  change('vaults.delete', { vaultId: Uuid }),
  change('vaults.share', {
    vaultId: Uuid,
    userId: Uuid,
    permission: z.enum(['edit', 'view']),
    expiresAt: z.int().min(1).optional(),
  }),
  change('vaults.revoke', { vaultId: Uuid, userId: Uuid }),
  change('policies.set', {
    key: PolicyKey,
    // Invalid values get the same error message as in a statement.
    value: z.custom<PolicyValue>((value) => policyValue(value) === value),
    mode: z.enum(['locked', 'default']),
    reason: z.custom<string>(isStatementText).optional(),
  }),
  change('policies.remove', { key: PolicyKey }),
])
export type ProposedChange = z.infer<typeof ProposedChange>

/** A member's signed request for a change that they may not sign themselves. */
export const TeamProposal = z
  .object({
    v: z.literal(1),
    proposalId: z.string().regex(/^[\w-]{22}$/),
    teamId: Uuid,
    proposer: Uuid,
    /** The epoch of the statement that the change is based on. */
    baseEpoch: z.int().min(1),
    createdAt: z.int().min(0),
    expiresAt: z.int().min(1),
  })
  .refine(({ createdAt, expiresAt }) => expiresAt > createdAt && expiresAt <= createdAt + PROPOSAL_MAX_AGE_MS)
  .and(ProposedChange.refine(({ op }) => utf8(canonicalJson(op)).length <= PROPOSAL_MAX_OP_BYTES))
export type TeamProposal = z.infer<typeof TeamProposal>

export function decodeProposal(raw: unknown): TeamProposal {
  // The parsed copy is used instead of `raw` because Zod drops unknown properties. `openBody`
  // relies on this to detect them.
  const { data } = TeamProposal.safeParse(raw)
  if (!data) throw new CryptoError('CRYPTO_BAD_SIGNATURE', 'Proposal is malformed')
  return data
}

export function signTeamProposal(provider: CryptoProvider, proposal: TeamProposal, signSk: Uint8Array): SignedBody {
  // Decoding before signing stops a malformed proposal from getting a signature that readers would
  // then refuse.
  return signBody(provider, SIGNED_DOMAINS.proposal, decodeProposal(proposal), signSk, PROPOSAL_MAX_BYTES)
}

export function openTeamProposal(provider: CryptoProvider, signed: SignedBody, signPk: Uint8Array): TeamProposal {
  return openBody(provider, SIGNED_DOMAINS.proposal, signed, signPk, PROPOSAL_MAX_BYTES, decodeProposal)
}
