import type { TeamCapUse } from '#contract/api/team-chain'
import type { Database } from '../database.ts'

type Use = Pick<TeamCapUse, 'statements' | 'patchBytes' | 'rebuiltBytes'>

/** Limits for what other signers may add before the owner's next statement, from which devices can start. */
const CAPS: Use = { statements: 500, patchBytes: 5_000_000, rebuiltBytes: 48_000_000 }
const NONE: Use = { statements: 0, patchBytes: 0, rebuiltBytes: 0 }

/** A statement that follows the owner's newest one. */
export interface TailEntry {
  signerId: string
  isInBand: boolean
  use: Use
  /** How much longer the body is than that of the statement before. */
  grownBytes: number
}

/** The statements that follow the owner's newest one. Only their sizes are read. */
export function readTail(database: Database, teamId: string): TailEntry[] {
  const rows = database.all<{ signerId: string; isInBand: number; patch: number | null; body: number }>(
    `SELECT signer_id AS signerId, in_band AS isInBand, octet_length(patch) AS patch, octet_length(body) AS body
     FROM statements WHERE team_id = ?1 AND epoch >= ?2 ORDER BY epoch`,
    teamId,
    anchorOf(database, teamId),
  )
  return rows.slice(1).map(({ signerId, isInBand, patch, body }, index) => ({
    signerId,
    isInBand: isInBand === 1,
    use: costOf(bytesOf(body), bytesOf(patch ?? body)),
    grownBytes: bytesOf(body) - bytesOf(rows[index]!.body),
  }))
}

/** The epoch of the newest statement that the owner signed, or 0. */
export function anchorOf(database: Database, teamId: string): number {
  const anchor = database.get<{ epoch: number }>(
    'SELECT epoch FROM statements WHERE team_id = ? AND owner_revision IS NOT NULL ORDER BY epoch DESC LIMIT 1',
    teamId,
  )
  return anchor?.epoch ?? 0
}

export const costOf = (rebuiltBytes: number, patchBytes: number): Use => ({ statements: 1, patchBytes, rebuiltBytes })

export function sum(entries: readonly TailEntry[]): Use {
  return entries.reduce((total, { use }) => add(total, use), NONE)
}

export const withCaps = (use: Use): TeamCapUse => ({
  ...use,
  maxStatements: CAPS.statements,
  maxPatchBytes: CAPS.patchBytes,
  maxRebuiltBytes: CAPS.rebuiltBytes,
})

/** Whether another statement still fits into this share of the limits. */
export function fits(use: Use, more: Use, share = 1): boolean {
  const total = add(use, more)
  return FIELDS.every((field) => total[field] <= CAPS[field] * share)
}

const FIELDS = ['statements', 'patchBytes', 'rebuiltBytes'] as const
const add = (a: Use, b: Use): Use => ({
  statements: a.statements + b.statements,
  patchBytes: a.patchBytes + b.patchBytes,
  rebuiltBytes: a.rebuiltBytes + b.rebuiltBytes,
})

/** The decoded length of a Base64url text. */
export const bytesOf = (length: number): number => Math.floor((length * 3) / 4)
