import { z } from 'zod'
import { AppliedPolicyMode, PolicyValue } from '#core-model/policy/policy-catalogue'
import { VaultAccess } from '#core-model/account/team-views'
import { TeamStatementWire } from '#contract/api/team-chain'

const VaultKeyVersion = z.object({ vaultId: z.string(), k: z.int() })

const PolicyState = z.union([
  z.object({ mode: z.literal('unset') }),
  z.object({ mode: AppliedPolicyMode, value: PolicyValue }),
])

/** A statement that this device did not take, and why. */
export const RefusedStatement = z.object({ epoch: z.int(), signerId: z.string(), code: z.string() })
export type RefusedStatement = z.infer<typeof RefusedStatement>

/** A relaxation that waits, as this device first saw it: by its own clock the stricter value holds for the whole delay. */
export const FirstSeen = z.object({
  key: z.string(),
  effectiveAt: z.number(),
  firstSeen: z.number(),
  delayMs: z.number(),
  prior: z.object({ mode: AppliedPolicyMode, value: PolicyValue }),
  to: PolicyState,
})
export type FirstSeen = z.infer<typeof FirstSeen>

/** The last relaxation of a policy key by somebody else than the owner. */
export const Relaxation = z.object({
  userId: z.string(),
  epoch: z.int(),
  at: z.number(),
  from: PolicyState,
  fromReason: z.string().optional(),
  to: PolicyState,
})
export type Relaxation = z.infer<typeof Relaxation>

/** What came after the owner's newest statement. */
export const Tail = z.object({
  anchorEpoch: z.int(),
  count: z.int(),
  /** Bytes of the bodies, and of the patches that brought them. */
  rebuilt: z.int(),
  patchBytes: z.int(),
  since: z.number(),
})
export type Tail = z.infer<typeof Tail>

/** A vault that another signer deleted, and that the owner can restore from this device. */
export const DeletedCopy = z.object({
  vaultId: z.string(),
  /** "?": the statement that deleted it was never seen. */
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

/** What the reading of a team's chain leaves behind for the next one. */
const chainFields = {
  /** Of the statements that were verified here, by epoch, the oldest first. */
  hashes: z.array(z.tuple([z.int(), z.string()])).default([]),
  /** The highest revision of the checker that the owner signed with. */
  ownerSignerRev: z.int().default(0),
  /** Vaults that were seen to go, with what their keys are known by. */
  seenDeleted: z.array(KeyHistory).default([]),
  firstSeen: z.array(FirstSeen).default([]),
  tail: Tail.optional(),
  relaxedBy: z.record(z.string(), Relaxation).default({}),
  /** Who first listed each vault; "?" where that was not seen. */
  vaultMakers: z.record(z.string(), z.string()).default({}),
  deletedCopies: z.array(DeletedCopy).default([]),
}

/** What this device knows of a team, and what its person decided. The verified statement is part of it. */
export const TeamRecord = z.object({
  teamId: z.string(),
  statement: TeamStatementWire.nullable().default(null),
  /** The latest that this device signed, the oldest first: a server that comes back from a backup lacks them. */
  signedHere: z.array(TeamStatementWire).default([]),
  accepted: z.boolean().default(false),
  /** Accepted because it was in use before teams were signed. */
  migrated: z.boolean().default(false),
  acceptedVaults: z.array(z.string()).default([]),
  /** Of the vaults that were deleted from here: the owner may want one back. */
  deletedNames: z.record(z.string(), z.string()).default({}),
  /** Whom the person saw as the owner when they accepted the team. Its word counts while nothing is signed. */
  legacyOwnerId: z.string().nullable().default(null),
  problem: z.object({ code: z.string(), at: z.number(), epoch: z.int().optional() }).nullable().default(null),
  /** A statement signed with another key than the known one waits for the person. */
  keyChange: z
    .object({
      statement: TeamStatementWire,
      userId: z.string(),
      pinned: z.string(),
      presented: z.string(),
      /** The team waits to be accepted anew. */
      hold: z.boolean(),
    })
    .nullable()
    .default(null),
  ownerChanged: z.object({ previousOwnerId: z.string() }).nullable().default(null),
  rejectedKeys: z.array(z.string()).default([]),
  /** The team, or the vaults, were made on this device. */
  created: z.boolean().default(false),
  createdVaults: z.array(z.string()).default([]),
  /** Whom this device sealed a vault key for. */
  sealedTo: z.array(z.string()).default([]),
  /** The person goes once the next owner has taken over. */
  leaving: z.boolean().default(false),
  takeOverAccepted: z.object({ epoch: z.int(), fp: z.string(), leave: z.boolean() }).nullable().default(null),
  /** By member: access that a migration left out. It is never added to. */
  restorable: z.record(z.string(), z.array(z.object({ vaultId: z.string(), permission: VaultAccess }))).optional(),
  ...chainFields,
  overruled: z.array(RefusedStatement).default([]),
  refused: RefusedStatement.nullable().default(null),
  /** The server's chain does not reach this device's head. */
  splitView: z.boolean().default(false),
  behind: z.boolean().default(false),
  badEnvelopes: z.array(VaultKeyVersion.extend({ senderId: z.string() })).default([]),
  /** When the owner's own statement after a refused tail is followed by a checkpoint. */
  checkpointAfterSupersedes: z.number().optional(),
  /** Signed, but no longer listed by the server, each since when. */
  vaultsMissing: z.record(z.string(), z.number()).default({}),
  membersMissing: z.record(z.string(), z.number()).default({}),
  /** What the server last called the signed members. */
  names: z.record(z.string(), z.string()).default({}),
})
export type TeamRecord = z.infer<typeof TeamRecord>

export const newRecord = (teamId: string): TeamRecord => TeamRecord.parse({ teamId })

/** How much is kept of lists that others can make grow. */
export const LIST_MAX = 64

/** `restorable` with no more than it had: a server must not be able to add to it. */
export function shrunk(before: TeamRecord['restorable'], after: TeamRecord['restorable']): TeamRecord['restorable'] {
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
