/*
 * Describes the version 3 team statement, checks received ones and brings them into canonical
 * form. `decodeV3` tests the frame first, then the contents of the lists, then looks for
 * duplicates, but it accepts lists in any order. `normalizeTeamStatementV3` sorts the lists and
 * drops unknown properties, and a caller compares its encoding with the received bytes. The tests
 * at the end are constants built from one another when the module loads, so each must stay below
 * those it uses.
 */
import type { AppliedPolicyMode, PolicyMode, PolicyValue } from '#core-model/policy/policy-catalogue'
import { UNSAFE_CHARS } from '#core-model/text/unsafe-text'
import {
  both,
  either,
  integer,
  isAbsent,
  isBoolean,
  isFingerprint,
  isList,
  isTextId,
  isUuid,
  list,
  mustListOnce,
  named,
  nullable,
  once,
  oneOf,
  optional,
  pattern,
  read,
  record,
  rows,
  sortedBy,
  text,
  where,
  type Test,
} from './fields.ts'
import {
  accessRows,
  byUser,
  byVault,
  byVersion,
  formerOwnerRows,
  normalizeAccess,
  normalizeFormerOwners,
  normalizeTransfer,
  transferOffer,
  type Access,
  type FormerOwner,
  type TransferOffer,
} from './shared-rows.ts'

/**
 * 1,048,576. This bounds the current key version of both live and deleted vaults.
 */
export const KEY_VERSION_MAX = 2 ** 20
/**
 * `isStatementText` counts code points, not UTF-16 units, so an emoji such as U+1F600 counts once
 * although its `length` is 2.
 */
const STATEMENT_TEXT_MAX_CHARS = 280
const VALUE_STRING_MAX = 300
const VALUE_LIST_MAX = 100
/**
 * The lookahead limits the whole key to 64 characters. The rest requires segments that start with
 * a letter, separated by single dots: "vaults.share" matches, while "vaults..share", "1a" and
 * "vaults." do not.
 */
export const POLICY_KEY = /^(?=.{1,64}$)[a-z][a-z\d]*(?:\.[a-z][a-z\d]*)*$/i

/** The complete signed state of an upgraded team. */
export interface TeamStatementV3 {
  v: 3
  /** The version of the rules that determine who may change what. */
  authz: number
  /** The version of the policy catalogue. */
  catalogue: number
  teamId: string
  epoch: number
  name: string
  ownerId: string
  issuedAt: number
  signedBy: string
  /** The revision of the signing device's checker. */
  signerRev: number
  /** The hash of the previous statement. */
  prev: string | null
  checkpoint?: true
  /** The earlier statement from which this one continues, replacing those in between. */
  supersedes?: { epoch: number; hash: string }
  members: Member[]
  /** Removed members, with their keys. */
  removed: { userId: string; fp: string }[]
  roles: { roleId: string; name: string; perms: string[] }[]
  governance: Governance
  vaults: Vault[]
  deletedVaults: DeletedVault[]
  /** Key versions that are lost and can never be used again. */
  closedVersions: { vaultId: string; k: number }[]
  transferTo: TransferOffer | null
  formerOwners: FormerOwner[]
  recordSessions: boolean
  policy: { items: PolicyItem[] }
}

export interface Member {
  userId: string
  fp: string
  role: 'owner' | 'admin' | 'member'
  roleId?: string
  /** The signer who confirmed the member's key. */
  confirmedBy: string
}

interface Governance {
  adminsMayDeleteVaults: boolean
  deleteApproval: boolean
  relaxApproval: boolean
  relaxDelayMinutes: number
}

/** The data by which devices accept the keys of a vault. */
export interface KeyHistory {
  vaultId: string
  /**
   * At least 1, and never below `legacyThrough`: with version 3, a `legacyThrough` of 3 is valid
   * and 4 is not.
   */
  keyVersion: number
  /** Versions up to this one are older than commitments, and may have none. */
  legacyThrough: number
  /**
   * Holds each `k` at most once. The canonical form sorts the entries by `k`.
   */
  keyCommits: { k: number; c: string }[]
}

export interface Vault extends KeyHistory {
  access: Access[]
  logging: boolean
}

/** Keeps the data of a deleted vault, so that it can be restored until it is purged. */
export interface DeletionRecord extends KeyHistory {
  epoch: number
  signedBy: string
  purgeAfter: number
  logging: boolean
}

/**
 * What remains of a deleted vault after its purge. It has no key history, so `normalizeKeys` must
 * not be applied to it.
 */
export interface Tombstone {
  vaultId: string
  epoch: number
  signedBy: string
  purgedAt: number
}

export type DeletedVault = DeletionRecord | Tombstone

export interface PolicyItem {
  key: string
  /** Undefined only while a removal is pending. */
  value?: PolicyValue
  /**
   * An item may also be 'unset' here, whereas the mode in `prior` can only be 'locked' or
   * 'default'.
   */
  mode: PolicyMode
  reason?: string
  /** While a relaxation is pending, this value applies until `effectiveAt`. */
  prior?: { value: PolicyValue; mode: AppliedPolicyMode }
  effectiveAt?: number
}

export function isPurged(entry: KeyHistory | Tombstone): entry is Tombstone {
  // The presence of the property decides, not its value. A `purgedAt` of 0 still marks a
  // tombstone, and so would a property explicitly set to undefined, so leave it out when building
  // a deletion record.
  return 'purgedAt' in entry
}

/**
 * Joins both parts, because a vault may have several closed versions but each pair may occur only
 * once.
 */
export const byClosedVersion = ({ vaultId, k }: { vaultId: string; k: number }): string => `${vaultId}:${k}`

/** The canonical form: only known properties, and sorted lists. */
export function normalizeTeamStatementV3(s: TeamStatementV3): TeamStatementV3 {
  // Properties are copied one by one. A new field of the statement must be added here too, or it
  // is silently missing from the canonical form.
  return {
    v: 3,
    authz: s.authz,
    catalogue: s.catalogue,
    teamId: s.teamId,
    epoch: s.epoch,
    name: s.name,
    ownerId: s.ownerId,
    issuedAt: s.issuedAt,
    signedBy: s.signedBy,
    signerRev: s.signerRev,
    prev: s.prev,
    checkpoint: s.checkpoint || undefined,
    supersedes: s.supersedes && { epoch: s.supersedes.epoch, hash: s.supersedes.hash },
    members: sortedBy(s.members, byUser).map(({ userId, fp, role, roleId, confirmedBy }) => {
      return { userId, fp, role, roleId, confirmedBy }
    }),
    removed: sortedBy(s.removed, byUser).map(({ userId, fp }) => ({ userId, fp })),
    roles: sortedBy(s.roles, byRole).map(({ roleId, name, perms }) => ({ roleId, name, perms: perms.toSorted() })),
    governance: {
      adminsMayDeleteVaults: s.governance.adminsMayDeleteVaults,
      deleteApproval: s.governance.deleteApproval,
      relaxApproval: s.governance.relaxApproval,
      relaxDelayMinutes: s.governance.relaxDelayMinutes,
    },
    vaults: sortedBy(s.vaults, byVault).map((vault) => {
      // Only the four key fields, the access rows and `logging` survive.
      return { ...normalizeKeys(vault), access: normalizeAccess(vault.access), logging: vault.logging }
    }),
    deletedVaults: sortedBy(s.deletedVaults, byVault).map((entry) => {
      const { vaultId, epoch, signedBy } = entry
      // The two kinds of entry have different fields, so they are told apart before copying. A
      // tombstone keeps no key versions or commitments.
      if (isPurged(entry)) return { vaultId, epoch, signedBy, purgedAt: entry.purgedAt }
      return { ...normalizeKeys(entry), epoch, signedBy, purgeAfter: entry.purgeAfter, logging: entry.logging }
    }),
    closedVersions: sortedBy(s.closedVersions, byVault, byVersion).map(({ vaultId, k }) => ({ vaultId, k })),
    transferTo: normalizeTransfer(s.transferTo),
    formerOwners: normalizeFormerOwners(s.formerOwners),
    recordSessions: s.recordSessions,
    policy: normalizePolicy(s.policy),
  }
}

export function normalizePolicy(policy: TeamStatementV3['policy']): TeamStatementV3['policy'] {
  // A missing `value` stays undefined. False, 0 and the empty string also skip `normalizeValue`,
  // which is harmless because only lists are changed by it.
  const items = sortedBy(policy.items, byKey).map(({ key, value, mode, reason, prior, effectiveAt }) => ({
    key,
    value: value && normalizeValue(value),
    mode,
    reason,
    prior: prior && { value: normalizeValue(prior.value), mode: prior.mode },
    effectiveAt,
  }))
  return { items }
}

/** The caller must compare the canonical form with the received bytes. */
export function decodeV3(raw: object): TeamStatementV3 {
  // The frame only establishes that most lists are lists, and `hasContent` then checks their rows.
  // The duplicate checks come last because they read ids from rows that must already be valid.
  const frame = read(isFrame, raw, 'header')
  const statement = { ...frame, ...read(hasContent, raw, 'header') }
  mustListOnce('member', statement.members, byUser)
  mustListOnce('tombstone', statement.removed, byUser)
  mustListOnce('role', statement.roles, byRole)
  // Live and deleted vaults are checked as one list, so an id cannot be in both at once.
  mustListOnce('vault', [...statement.vaults, ...statement.deletedVaults], byVault)
  mustListOnce('closed version', statement.closedVersions, byClosedVersion)
  mustListOnce('former owner', statement.formerOwners, byUser)
  mustListOnce('policy item', statement.policy.items, byKey)
  // The result is not sorted or stripped yet. Unsorted rows or unknown properties show up only in
  // the comparison that the caller makes.
  return statement
}

/**
 * The proposal schema uses this too, and compares the result with its input by identity, so a
 * valid value must come back as it is and not as a copy.
 */
export function policyValue(value: unknown): PolicyValue {
  return read(isPolicyValue, value, 'policy value')
}

/**
 * Text for display: without control characters, and in Unicode normal form, so that text that looks the same is the
 * same.
 */
export const isStatementText: Test<string> = (value): value is string =>
  typeof value === 'string' &&
  value !== '' &&
  Array.from(value).length <= STATEMENT_TEXT_MAX_CHARS &&
  value.normalize('NFC') === value &&
  !UNSAFE_CHARS.test(value)

/**
 * Shared by live vaults and deletion records, so that their key histories have the same canonical
 * form.
 */
function normalizeKeys({ vaultId, keyVersion, legacyThrough, keyCommits }: KeyHistory): KeyHistory {
  const commits = sortedBy(keyCommits, byVersion).map(({ k, c }) => ({ k, c }))
  return { vaultId, keyVersion, legacyThrough, keyCommits: commits }
}

/**
 * The order of a list value carries no meaning: ['b', 'a'] and ['a', 'b'] give the same signed
 * bytes. `toSorted` returns a copy and leaves the caller's list alone.
 */
const normalizeValue = (value: PolicyValue): PolicyValue => (Array.isArray(value) ? value.toSorted() : value)

const byRole = (role: { roleId: string }): string => role.roleId
const byKey = (item: { key: string }): string => item.key

/**
 * Has the scalar fields and the outer shape. `governance`, `transferTo` and `policy` are tested in
 * `hasContent` alone.
 */
const isFrame = record({
  v: oneOf(3),
  authz: integer(1),
  catalogue: integer(1),
  teamId: isUuid,
  epoch: integer(1),
  name: text(),
  ownerId: isUuid,
  issuedAt: integer(0),
  signedBy: isUuid,
  signerRev: integer(0),
  recordSessions: isBoolean,
  checkpoint: optional(oneOf(true)),
  prev: named('prev', nullable(isFingerprint)),
  supersedes: named('supersedes', optional(record({ epoch: integer(1), hash: isFingerprint }))),
  members: named('members', isList),
  removed: named('removed', isList),
  roles: named('roles', isList),
  vaults: named('vaults', isList),
  deletedVaults: named('deletedVaults', isList),
  closedVersions: named('closedVersions', isList),
  formerOwners: named('formerOwners', isList),
})

const isValueText = text(0, VALUE_STRING_MAX)
/**
 * A boolean, an integer of either sign, a text, or a list of distinct texts. The lower bound of
 * -Infinity is what admits negative numbers.
 */
const isPolicyValue: Test<PolicyValue> = either(
  either(isBoolean, integer(-Infinity)),
  either(
    isValueText,
    once('policy value entry', (entry) => entry, list(isValueText, VALUE_LIST_MAX)),
  ),
)

/**
 * 43 Base64url characters are the length of an unpadded 32-byte hash, as `vaultKeyCommitment`
 * produces. `what` names the list in the test, to distinguish live from deleted vaults.
 */
const keyCommits = (what: string): Test<KeyHistory['keyCommits']> =>
  named(what, once(what, byVersion, rows(what, { k: integer(1), c: pattern(/^[\w-]{43}$/) })))

/**
 * The first test covers the plain fields and the relation between the versions, the second one the
 * nested rows.
 */
const vault = both(
  where(
    record({ vaultId: isUuid, keyVersion: integer(1), legacyThrough: integer(0), logging: isBoolean, access: isList }),
    'vault key version',
    ({ keyVersion, legacyThrough }) => keyVersion <= KEY_VERSION_MAX && legacyThrough <= keyVersion,
  ),
  record({ access: accessRows(isUuid), keyCommits: keyCommits('commitment') }),
)

const deletion = { vaultId: isUuid, epoch: integer(1), signedBy: isUuid }
const tombstone = record({ ...deletion, purgedAt: integer(0) })
/**
 * Requiring `purgedAt` to be absent keeps the two kinds of deleted vault apart, since `isPurged`
 * goes by that property alone.
 */
const deletionRecord = both(
  where(
    record({
      ...deletion,
      purgedAt: isAbsent,
      purgeAfter: integer(0),
      keyVersion: integer(1, KEY_VERSION_MAX),
      legacyThrough: integer(0),
      logging: isBoolean,
    }),
    'deleted vault',
    ({ keyVersion, legacyThrough }) => legacyThrough <= keyVersion,
  ),
  record({ keyCommits: keyCommits('deleted commitment') }),
)

const policyItems = rows(
  'policy key',
  {
    key: pattern(POLICY_KEY),
    mode: named('policy mode', oneOf('locked', 'default', 'unset')),
    reason: named('policy reason', optional(isStatementText)),
    effectiveAt: named('policy effectiveAt', optional(integer(0))),
    prior: named(
      'policy prior',
      optional(record({ mode: oneOf('locked', 'default'), value: named('policy value', isPolicyValue) })),
    ),
    value: named('policy value', optional(isPolicyValue)),
  },
  256,
)

/**
 * User and vault ids must be UUIDs here, unlike in version 2, which passes `isTextId` to the same
 * shared row tests. Role ids are still text ids.
 */
const hasContent = record({
  members: rows('member', {
    userId: isUuid,
    fp: isFingerprint,
    role: oneOf('owner', 'admin', 'member'),
    confirmedBy: isUuid,
    roleId: named('member role', optional(isTextId)),
  }),
  removed: rows('tombstone', { userId: isUuid, fp: isFingerprint }),
  roles: rows('role', {
    roleId: isTextId,
    name: isStatementText,
    perms: once('role perm', (perm: string) => perm, list(text(1, 64), 64)),
  }),
  governance: named(
    'governance',
    record({
      adminsMayDeleteVaults: isBoolean,
      deleteApproval: isBoolean,
      relaxApproval: isBoolean,
      relaxDelayMinutes: integer(0),
    }),
  ),
  vaults: list(named('vault', vault)),
  deletedVaults: list(named('deleted vault', either(tombstone, deletionRecord))),
  closedVersions: rows('closed version', { vaultId: isUuid, k: integer(1) }),
  formerOwners: formerOwnerRows(isUuid),
  transferTo: transferOffer(isUuid),
  policy: named('policy', record({ items: policyItems })),
})
