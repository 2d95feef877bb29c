import { z } from 'zod'
import { AppliedPolicyMode, PolicyValue } from '#core-model/policy/policy-catalogue'
import { VaultAccess } from '#core-model/account/team-views'
import { TeamStatementWire } from '#contract/api/team-chain'

const VaultKeyVersion = z.object({ vaultId: z.string(), k: z.int() })

const PolicyState = z.union([
  z.object({ mode: z.literal('unset') }),
  z.object({ mode: AppliedPolicyMode, value: PolicyValue }),
])

/** A statement that this device refused, and the error code. */
export const RefusedStatement = z.object({ epoch: z.int(), signerId: z.string(), code: z.string() })
export type RefusedStatement = z.infer<typeof RefusedStatement>

/** When this device first saw a pending relaxation. The stricter value stays in force for the whole delay. */
export const FirstSeen = z.object({
  key: z.string(),
  effectiveAt: z.number(),
  firstSeen: z.number(),
  /** The same moment by `PassedTime`. Missing in records of earlier versions. */
  passed: z.number().optional(),
  delayMs: z.number(),
  prior: z.object({ mode: AppliedPolicyMode, value: PolicyValue }),
  to: PolicyState,
})
export type FirstSeen = z.infer<typeof FirstSeen>

/** The latest relaxation of a policy by somebody other than the owner. */
export const Relaxation = z.object({
  userId: z.string(),
  epoch: z.int(),
  at: z.number(),
  from: PolicyState,
  fromReason: z.string().optional(),
  to: PolicyState,
})
export type Relaxation = z.infer<typeof Relaxation>

/** The statements that follow the owner's newest one. */
export const Tail = z.object({
  anchorEpoch: z.int(),
  count: z.int(),
  /** The total length of the bodies, and of the patches that produced them. */
  rebuilt: z.int(),
  patchBytes: z.int(),
  since: z.number(),
})
export type Tail = z.infer<typeof Tail>

/** A vault that another signer deleted, and that the owner can restore from this device. */
export const DeletedCopy = z.object({
  vaultId: z.string(),
  /** "?" if this device never read the statement that deleted it. */
  deletedBy: z.string(),
  at: z.number(),
  purgeAfter: z.number(),
  name: z.string().nullable(),
})
export type DeletedCopy = z.infer<typeof DeletedCopy>

const KeyHistory = z.object({
  vaultId: z.string(),
  keyVersion: z.int(),
  legacyThrough: z.int(),
  keyCommits: z.array(z.object({ k: z.int(), c: z.string() })),
})

/** A verified statement, and who owned the team then. */
const EarlierStatement = TeamStatementWire.extend({ ownerId: z.string() })
export type EarlierStatement = z.infer<typeof EarlierStatement>

/** What a reading of a team's chain saves for the next one. */
const chainFields = {
  /** What a server that was restored from a backup needs before it can check the head, oldest first. */
  earlier: z.array(EarlierStatement).default([]),
  /** Hashes of verified statements with their epochs, oldest first. */
  hashes: z.array(z.tuple([z.int(), z.string()])).default([]),
  /** The highest revision of the checker that the owner has signed with. */
  ownerSignerRev: z.int().default(0),
  /** Deleted vaults, with the commitments to their keys. */
  seenDeleted: z.array(KeyHistory).default([]),
  firstSeen: z.array(FirstSeen).default([]),
  tail: Tail.optional(),
  relaxedBy: z.record(z.string(), Relaxation).default({}),
  /** The signer who first listed each vault; "?" if this device never read that statement. */
  vaultMakers: z.record(z.string(), z.string()).default({}),
  deletedCopies: z.array(DeletedCopy).default([]),
}

/** What this device knows about a team, including its verified statement, and what the person has decided. */
export const TeamRecord = z.object({
  teamId: z.string(),
  statement: TeamStatementWire.nullable().default(null),
  accepted: z.boolean().default(false),
  /** The team was deleted, or this account was removed from it. One that the server has merely lost is not gone. */
  isGone: z.boolean().default(false),
  /** Accepted automatically, because the team was in use before teams had statements. */
  migrated: z.boolean().default(false),
  acceptedVaults: z.array(z.string()).default([]),
  /** The names of vaults that were deleted from this device, in case the owner wants to restore one. */
  deletedNames: z.record(z.string(), z.string()).default({}),
  /** The owner that the person was shown when they accepted the team. Trusted as long as there are no statements. */
  legacyOwnerId: z.string().nullable().default(null),
  problem: z.object({ code: z.string(), at: z.number(), epoch: z.int().optional() }).nullable().default(null),
  /** A statement that is signed with an unknown key, and waits for the person. */
  keyChange: z
    .object({
      statement: TeamStatementWire,
      userId: z.string(),
      pinned: z.string(),
      presented: z.string(),
      /** Whether the person has to accept the team again. */
      hold: z.boolean(),
    })
    .nullable()
    .default(null),
  ownerChanged: z.object({ previousOwnerId: z.string() }).nullable().default(null),
  rejectedKeys: z.array(z.string()).default([]),
  /** The team, or these vaults, were created on this device. */
  created: z.boolean().default(false),
  createdVaults: z.array(z.string()).default([]),
  /** The accounts that this device sealed a vault key for. */
  sealedTo: z.array(z.string()).default([]),
  /** The person leaves the team after its transfer. */
  leaving: z.boolean().default(false),
  /** The vaults that members got access to only because this device offered them the team. */
  offered: z.record(z.string(), z.array(z.string())).default({}),
  takeOverAccepted: z.object({ epoch: z.int(), fp: z.string(), leave: z.boolean() }).nullable().default(null),
  /** Access that a migration left out, by member. Entries are only ever removed. */
  restorable: z.record(z.string(), z.array(z.object({ vaultId: z.string(), permission: VaultAccess }))).optional(),
  ...chainFields,
  overruled: z.array(RefusedStatement).default([]),
  refused: RefusedStatement.nullable().default(null),
  /** The owner's repair refers to a statement that this device cannot compare with its own chain. */
  splitView: z.boolean().default(false),
  behind: z.boolean().default(false),
  badEnvelopes: z.array(VaultKeyVersion.extend({ senderId: z.string() })).default([]),
  /** When to sign a checkpoint after the owner has repaired the chain. */
  checkpointAfterSupersedes: z.number().optional(),
  /** Vaults and members that are signed but no longer listed by the server, with the time when that was first seen. */
  vaultsMissing: z.record(z.string(), z.number()).default({}),
  membersMissing: z.record(z.string(), z.number()).default({}),
  /** The names of members and former members, as the server last reported them. */
  names: z.record(z.string(), z.string()).default({}),
})
export type TeamRecord = z.infer<typeof TeamRecord>

export const newRecord = (teamId: string): TeamRecord => TeamRecord.parse({ teamId })

/** The maximum length of lists that others can make grow. */
export const LIST_MAX = 64

/** Limits `restorable` to its previous entries: a server must not be able to add any. */
export function limitRestorable(
  before: TeamRecord['restorable'],
  after: TeamRecord['restorable'],
): TeamRecord['restorable'] {
  if (!before || !after) return before ?? after
  return Object.fromEntries(
    Object.entries(after).flatMap(([userId, entries]) => {
      const had = before[userId]
      if (!had) return []
      const isKept = (entry: (typeof entries)[number]) =>
        had.some(({ vaultId, permission }) => vaultId === entry.vaultId && permission === entry.permission)
      return [[userId, entries.filter(isKept)]]
    }),
  )
}
