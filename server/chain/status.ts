/*
 * Reports how full a team's chain is, so that a client can see the limits and what has been used
 * of them. The statements since the owner's newest one are read once, then summed by whether they
 * are in band and grouped by signer. Nothing is written, and a team without statements gets zeros.
 */
import type { TeamChainStatus } from '#contract/api/team-chain'
import { DAY_MS } from '#core-model/expiry'
import { VERSION } from '#core-model/version'
import { KNOWN_AUTHZ } from '#crypto/checker/check'
import { NON_OWNER_GROWTH_CAP, SIGNING_CAP } from '#crypto/checker/size'
import { TEAM_STATEMENT_DECODER_CAP } from '#crypto/statements/codec'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { sharesTail } from './caps.ts'
import { anchorOf, bytesOf, readTail, sum, withCaps } from './tail.ts'

export function getChain(
  context: ServerContext,
  { params: { id } }: ServerRequest<'teams.chain.get'>,
): TeamChainStatus {
  const { database, heads, now } = context
  const head = heads.of(id)
  const entries = readTail(database, id)
  const team = database.get<{ priorityUntil: number | null }>(
    'SELECT owner_priority_until AS priorityUntil FROM teams WHERE id = ?',
    id,
  )
  // A missing time becomes 0, which lies in the past, so the answer then gives null.
  const priorityUntil = team?.priorityUntil ?? 0
  const size = database.get<{ length: number }>(
    'SELECT octet_length(body) AS length FROM statements WHERE team_id = ? ORDER BY epoch DESC LIMIT 1',
    id,
  )
  // Tail and band split the same entries, each measured against the full caps, but a signer's
  // tailStatements include those in band. With three entries by one signer, one of them in band,
  // tail counts 2, band 1 and tailStatements 3. A signer's grownBytes can be negative, since
  // shorter bodies offset longer ones.
  return {
    statementVersion: head?.v ?? 0,
    latestEpoch: head?.epoch ?? 0,
    anchorEpoch: anchorOf(database, id),
    bodyBytes: bytesOf(size?.length ?? 0),
    signingCap: SIGNING_CAP,
    reserveBytes: SIGNING_CAP - NON_OWNER_GROWTH_CAP,
    decoderCap: TEAM_STATEMENT_DECODER_CAP,
    tail: withCaps(sum(entries.filter(({ isInBand }) => !isInBand))),
    band: withCaps(sum(entries.filter(({ isInBand }) => isInBand))),
    shareApplies: head?.v === 3 && sharesTail(head),
    signers: [...Map.groupBy(entries, ({ signerId }) => signerId)].map(([userId, own]) => ({
      userId,
      tailStatements: own.length,
      bandStatements: own.filter(({ isInBand }) => isInBand).length,
      grownBytes: own.reduce((total, { grownBytes }) => total + grownBytes, 0),
    })),
    today: readToday(context, id),
    ownerPriorityUntil: priorityUntil > now() ? priorityUntil : null,
    server: {
      knownAuthz: [...KNOWN_AUTHZ],
      knownCatalogues: [1],
      knownAppVersion: VERSION,
      delegatedSigning: true,
    },
  }
}

/**
 * Counts per actor since midnight UTC: at 10:30, the remainder of 10.5 hours is subtracted. Each
 * comparison yields 0 or 1, so its sum is a count. Actors without such events are absent.
 */
function readToday({ database, now }: ServerContext, teamId: string): TeamChainStatus['today'] {
  return database.all<{ userId: string; tombstones: number; vaultCreations: number; vaultDeletions: number }>(
    `SELECT actor_id AS userId, sum(type = 'member.removed') AS tombstones, sum(type = 'vault.created') AS vaultCreations,
       sum(type IN ('vault.deleted', 'vault.soft_deleted')) AS vaultDeletions
     FROM audit WHERE team_id = ? AND at >= ?
       AND type IN ('member.removed', 'vault.created', 'vault.deleted', 'vault.soft_deleted')
     GROUP BY actor_id`,
    teamId,
    now() - (now() % DAY_MS),
  )
}
