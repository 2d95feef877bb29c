import { z } from 'zod'

/** What the person chose to restore from a snapshot or a backup. Their own vaults always come back. */
export const RestoreChoices = z.object({
  /** The shared vaults to restore. A restore undoes what other members have changed there since. */
  vaultIds: z.array(z.string()),
  /** The ids of the extras that are allowed. */
  extras: z.array(z.string()),
  /** What the plan removes. A record that was added since stays. */
  removeIds: z.array(z.string()).optional(),
})
export type RestoreChoices = z.infer<typeof RestoreChoices>

interface Plan {
  vaults: readonly { id: string; extras: readonly { id: string }[] }[]
}

/** For a new profile, in which nothing of the person's can be changed. */
export function everythingIn({ vaults }: Plan): RestoreChoices {
  return { vaultIds: vaults.map(({ id }) => id), extras: vaults.flatMap(({ extras }) => extras.map(({ id }) => id)) }
}
