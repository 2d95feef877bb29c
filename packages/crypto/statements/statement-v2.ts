/*
 * Encodes and decodes team statements of versions 1 and 2. Decoding checks the header, then the
 * rows of each list, then duplicates, and finally encodes the result again to compare it with the
 * received bytes. That last step is what enforces sorted lists and the absence of unknown
 * properties, because the earlier checks do not look at either.
 */
import { bytesEqual, utf8 } from '#core-model/bytes'
import { canonicalJson } from '#core-model/canonical-json'
import {
  both,
  integer,
  isAbsent,
  isBoolean,
  isFingerprint,
  isList,
  isTextId,
  must,
  mustListOnce,
  named,
  nullable,
  oneOf,
  read,
  record,
  rows,
  sortedBy,
  text,
  type Test,
} from './fields.ts'
import {
  accessRows,
  byUser,
  byVault,
  formerOwnerRows,
  normalizeAccess,
  normalizeFormerOwners,
  normalizeTransfer,
  transferOffer,
  type Access,
  type FormerOwner,
  type TransferOffer,
} from './shared-rows.ts'

/** The member list of a team that was not upgraded to version 3, signed by its owner. */
export interface TeamStatementV2 {
  v: 1 | 2
  teamId: string
  epoch: number
  name: string
  ownerId: string
  issuedAt: number
  /** The hash of the previous statement. */
  prev: string | null
  members: { userId: string; fp: string; role: 'owner' | 'member' }[]
  vaults: { vaultId: string; keyVersion: number; access: Access[]; logging: boolean }[]
  transferTo: TransferOffer | null
  formerOwners: FormerOwner[]
  recordSessions: boolean
}

/** The canonical form: only known properties, and sorted lists. */
function normalizeTeamStatement(s: TeamStatementV2): TeamStatementV2 {
  // Each property is copied by name, so anything else on the input is left out of the signed
  // bytes.
  return {
    v: s.v,
    teamId: s.teamId,
    epoch: s.epoch,
    name: s.name,
    ownerId: s.ownerId,
    issuedAt: s.issuedAt,
    prev: s.prev,
    members: sortedBy(s.members, byUser).map(({ userId, fp, role }) => ({ userId, fp, role })),
    vaults: sortedBy(s.vaults, byVault).map(({ vaultId, keyVersion, access, logging }) => {
      return { vaultId, keyVersion, access: normalizeAccess(access), logging }
    }),
    transferTo: normalizeTransfer(s.transferTo),
    formerOwners: normalizeFormerOwners(s.formerOwners),
    recordSessions: s.recordSessions,
  }
}

export function encodeTeamStatement(s: TeamStatementV2): Uint8Array {
  return utf8(canonicalJson(normalizeTeamStatement(s)))
}

/** The oldest bodies have no fields for recording and logging. They are no longer created. */
function encodeWithoutPolicy(s: TeamStatementV2): Uint8Array {
  // The switches become undefined after normalizing, because `decodeTeamStatement` has filled them
  // with false, which the old bytes never contained.
  const { vaults, ...rest } = normalizeTeamStatement(s)
  const bare = vaults.map((vault) => ({ ...vault, logging: undefined }))
  return utf8(canonicalJson({ ...rest, vaults: bare, recordSessions: undefined }))
}

/** Takes the parsed value, and the bytes that its canonical form must match. */
export function decodeTeamStatement(raw: unknown, bytes: Uint8Array): TeamStatementV2 {
  const { v } = read(record({ v: oneOf(1, 2) }), raw, 'unknown version')
  // A version 1 body without `recordSessions` is bare, and then no vault may have `logging`
  // either. Version 1 with `recordSessions`, and version 2, need a boolean in both places.
  const isBare = record({ v: oneOf(1), recordSessions: isAbsent })(raw)
  const isSwitch: Test<boolean | undefined> = isBare ? isAbsent : isBoolean
  const vaultRow = { vaultId: isTextId, keyVersion: integer(1), logging: isSwitch, access: accessRows(isTextId) }

  // At this point the lists are only known to be lists. Their rows are checked next, and the
  // duplicate checks need valid rows because they read the ids.
  const frame = read(both(record({ ...HEADER, recordSessions: isSwitch }), hasLists), raw, 'header')
  const members = read(memberRows, frame.members, 'lists')
  const vaults = read(rows('vault', vaultRow), frame.vaults, 'lists')
  const formerOwners = read(formerOwnerRows(isTextId), frame.formerOwners, 'lists')
  mustListOnce('member', members, byUser)
  mustListOnce('vault', vaults, byVault)
  mustListOnce('former owner', formerOwners, byUser)
  const { transferTo } = read(hasTransfer, raw, 'transferTo')

  // Callers get false for the switches that a bare body lacks, so they need not distinguish the
  // two formats.
  const statement = {
    ...frame,
    v,
    members,
    vaults: vaults.map((vault) => ({ ...vault, logging: vault.logging ?? false })),
    transferTo,
    formerOwners,
    recordSessions: frame.recordSessions ?? false,
  }
  // The encoding must be the one that the body was signed with. Encoding a bare body in the full
  // form would add the two switches and never match.
  const canonical = isBare ? encodeWithoutPolicy(statement) : encodeTeamStatement(statement)
  must(bytesEqual(canonical, bytes), 'not canonical')
  return statement
}

/**
 * These tests are read only when `decodeTeamStatement` runs, so they can stand below it.
 */
const HEADER = { teamId: isTextId, epoch: integer(1), name: text(), ownerId: isTextId, issuedAt: integer(0) }
const hasLists = both(
  record({ prev: named('prev', nullable(isFingerprint)) }),
  named('lists', record({ members: isList, vaults: isList, formerOwners: isList })),
)
const memberRows = rows('member', { userId: isTextId, fp: isFingerprint, role: oneOf('owner', 'member') })
const hasTransfer = record({ transferTo: transferOffer(isTextId) })
