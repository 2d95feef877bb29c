import { setImmediate as nextTurn } from 'node:timers/promises'
import { z } from 'zod'
import { fromB64U } from '#core-model/bytes'
import { isVelmarchError } from '#core-model/errors'
import { DAY_MS } from '#core-model/expiry'
import type { ListTeamStatementsResponse } from '#contract/api/team-chain'
import { ownerSigned } from '#crypto/checker/check'
import { classifyRelaxations, itemPairs } from '#crypto/checker/classify'
import { eq } from '#crypto/checker/compare'
import { decodeAnyTeamStatement, teamStatementHash } from '#crypto/statements/codec'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { serverDetails } from '../../client/errors.ts'
import { stateOf } from '../../team-trust/requirements.ts'
import type { TrustState } from '../../team-trust/state.ts'

const MAX_PAGES = 100
/** The length of all bodies in Base64url. More than a server keeps. */
const MAX_LENGTH = 100_000_000
/** If somebody other than the owner signs a requirement on accounts, it applies after this delay. */
export const ACCOUNT_DELAY_MS = DAY_MS
/** Requirements that can lock out an account or a device. */
const LOCKOUT_KEYS = ['apps.minVersion', 'auth.requirePasskey', 'auth.require2fa'] as const

/** One signed change of the team. */
export interface ChainStep {
  epoch: number
  issuedAt: number
  signer: string
  /** Null if the signer was no longer a member. */
  role: string | null
  kind: 'checkpoint' | 'supersedes' | 'first' | 'relaxation' | 'change'
  summary: string
  isByOwner: boolean
}

/** What the reports need from the team's history. Does not hold the statements themselves, which may be long. */
export interface ChainDigest {
  /** Oldest first. */
  steps: ChainStep[]
  /** When each key version of a vault was first listed, by `versionKey`. */
  rotatedAt: Map<string, number>
  /** Requirements on accounts that do not apply yet. */
  tightenings: { statement: TeamStatementV3; keys: (typeof LOCKOUT_KEYS)[number][] }[]
}

/**
 * The statements that led to a team's newest one, newest first, as far as the server still has them. A statement that
 * this device has not verified before is checked against the hash that its signed successor contains.
 */
export async function* verifiedChain(state: TrustState, head: TeamStatementV3): AsyncGenerator<TeamStatementV3> {
  const served = await readBodies(state, head)
  const hashes = new Map(state.record(head.teamId).hashes)
  const vouchFor = ({ supersedes, epoch, prev }: TeamStatementV3) => {
    const before = supersedes ?? { epoch: epoch - 1, hash: prev }
    if (before.hash !== null && !hashes.has(before.epoch)) hashes.set(before.epoch, before.hash)
  }
  vouchFor(head)
  yield head
  for (const [epoch, body] of served.toReversed()) {
    // Decoding a statement of half a megabyte takes a while, and key presses are handled on this thread too.
    await nextTurn()
    const bytes = fromB64U(body)
    if (teamStatementHash(bytes) !== hashes.get(epoch)) continue
    const statement = decodeAnyTeamStatement(bytes)
    if (statement.v !== 3) return
    vouchFor(statement)
    yield statement
  }
}

/**
 * The bodies before the newest statement. They stay encoded, to take no more memory than on the server, which keeps 50
 * MB of a chain.
 */
async function readBodies({ ports }: TrustState, { teamId, epoch: end }: TeamStatementV3): Promise<[number, string][]> {
  const bodies: [number, string][] = []
  let after = 0
  let length = 0
  for (let page = 0; page < MAX_PAGES && length < MAX_LENGTH; page++) {
    let answer: ListTeamStatementsResponse
    try {
      answer = await ports.api['teams.statements.list']({ params: { id: teamId }, query: { after, full: true } })
    } catch (error) {
      const oldest = oldestKept(error)
      if (oldest === undefined || oldest - 1 <= after) throw error
      after = oldest - 1
      continue
    }
    for (const { epoch, body } of answer.statements) {
      if (body === undefined || epoch >= end) return bodies
      bodies.push([epoch, body])
      length += body.length
    }
    const last = answer.statements.at(-1)
    if (!last || !answer.more) break
    after = last.epoch
  }
  return bodies
}

/** `chain` is ordered from newest to oldest. */
export async function digestChain(chain: AsyncIterable<TeamStatementV3>, now: number): Promise<ChainDigest> {
  const digest: ChainDigest = { steps: [], rotatedAt: new Map(), tightenings: [] }
  let next: TeamStatementV3 | undefined
  const add = (prev?: TeamStatementV3) => {
    if (!next) return
    digest.steps.push(stepOf(prev, next))
    // Overwritten by older statements, so that the oldest one remains.
    for (const { vaultId, keyVersion } of next.vaults)
      digest.rotatedAt.set(versionKey(vaultId, keyVersion), next.issuedAt)
    const isNew = now < next.issuedAt + ACCOUNT_DELAY_MS && !ownerSigned(next)
    const keys = prev && isNew ? changedKeys(prev, next) : []
    if (keys.length > 0) digest.tightenings.push({ statement: next, keys })
  }
  for await (const prev of chain) {
    add(prev)
    next = prev
  }
  add()
  digest.steps.reverse()
  digest.tightenings.reverse()
  return digest
}

export const versionKey = (vaultId: string, keyVersion: number): string => `${vaultId}:${keyVersion}`

function changedKeys(prev: TeamStatementV3, next: TeamStatementV3) {
  return LOCKOUT_KEYS.filter((key) => !eq(stateOf(prev, key, next.issuedAt), stateOf(next, key, next.issuedAt)))
}

function stepOf(prev: TeamStatementV3 | undefined, next: TeamStatementV3): ChainStep {
  const { epoch, issuedAt, signedBy, members } = next
  return {
    epoch,
    issuedAt,
    signer: signedBy,
    kind: kindOf(prev, next),
    isByOwner: ownerSigned(next),
    role: members.find(({ userId }) => userId === signedBy)?.role ?? null,
    summary: prev ? summaryOf(prev, next) : 'first statement',
  }
}

function kindOf(prev: TeamStatementV3 | undefined, next: TeamStatementV3): ChainStep['kind'] {
  if (next.checkpoint) return 'checkpoint'
  if (next.supersedes) return 'supersedes'
  if (!prev) return 'first'
  return classifyRelaxations(prev, next).length > 0 ? 'relaxation' : 'change'
}

const FIELDS = ['members', 'roles', 'governance', 'vaults', 'deletedVaults', 'closedVersions', 'transferTo'] as const

function summaryOf(prev: TeamStatementV3, next: TeamStatementV3): string {
  const textOf = (value: unknown) => (value === undefined ? '–' : JSON.stringify(value))
  const policies = itemPairs(prev, next)
    .filter(({ before, after }) => !eq(before, after))
    .toSorted((a, b) => (a.key < b.key ? -1 : 1))
    .map(({ key, before, after }) => `${key} ${textOf(before?.value)} → ${textOf(after?.value)}`)
  return [...policies, ...FIELDS.filter((field) => !eq(prev[field], next[field]))].join('; ')
}

const Pruned = z.object({ oldest: z.int() })

function oldestKept(error: unknown): number | undefined {
  if (!isVelmarchError(error, 'TEAM_HISTORY_PRUNED')) return undefined
  return Pruned.safeParse(serverDetails(error)).data?.oldest
}
