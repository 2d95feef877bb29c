import { z } from 'zod'
import { Id } from '#core-model/base'
import { boundedText } from '#core-model/text/bounded-text'
import { EpochMs } from './values.ts'

const Count = z.int().min(0)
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

/** How a team's signed statements stand against the limits of the server. */
export const TeamChainStatus = z.object({
  statementVersion: Count,
  latestEpoch: Count,
  /** The newest statement that the owner signed; 0: none yet. */
  anchorEpoch: Count,
  bodyBytes: Count,
  signingCap: Count,
  /** Above it only the owner may let the statement grow. */
  reserveBytes: Count,
  decoderCap: Count,
  /** Since the anchor. */
  tail: TeamCapUse,
  band: TeamCapUse,
  /** One signer may fill half of the tail at most, since there are several. */
  shareApplies: z.boolean(),
  signers: z.array(z.object({ userId: Id, tailStatements: Count, bandStatements: Count, grownBytes: z.int() })),
  today: z.array(z.object({ userId: Id, tombstones: Count, vaultCreations: Count, vaultDeletions: Count })),
  /** Until then the owner goes first, after two signed at once. */
  ownerPriorityUntil: EpochMs.nullable(),
  server: z.object({
    knownAuthz: z.array(Version),
    knownCatalogues: z.array(Version),
    knownAppVersion: boundedText(64),
    delegatedSigning: z.boolean(),
  }),
})
export type TeamChainStatus = z.infer<typeof TeamChainStatus>
