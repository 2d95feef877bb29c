import { z } from 'zod'
import { MINUTE_MS } from '#core-model/expiry'
import type { Store } from '#store/store'
import type { EngineContext } from './context.ts'

// Whoever has left a team still knows the keys from before the last rotation. An honest server refuses what they write
// with these; another one could pass it on.

/** By then, every device that can reach the server has read which key is the current one. */
const LEARNED_AFTER_MS = 10 * MINUTE_MS

/** The signed key version with which this device last read the whole vault. */
const KeyInUse = z.object({ keyVersion: z.int(), since: z.number(), isLearned: z.boolean() })

const metaKey = (vaultId: string) => `sync.keyInUse.${vaultId}`

/** The oldest key that an item may have which the vault did not contain when it was last read. */
export async function oldestNewKey(store: Store, vaultId: string): Promise<number> {
  const { data } = KeyInUse.safeParse(await store.meta.get(metaKey(vaultId)))
  return data?.isLearned ? data.keyVersion : 0
}

/** Called whenever a vault was read to its end. */
export async function noteKeyInUse({ session, clock }: EngineContext, store: Store, vaultId: string): Promise<void> {
  const keyVersion = session.writeVersions.get(vaultId)
  if (!keyVersion) return
  const { data: known } = KeyInUse.safeParse(await store.meta.get(metaKey(vaultId)))
  const isSame = known?.keyVersion === keyVersion
  const since = isSame ? known.since : clock()
  const isLearned = (isSame && known.isLearned) || clock() - since > LEARNED_AFTER_MS
  if (!isSame || isLearned !== known.isLearned) await store.meta.set(metaKey(vaultId), { keyVersion, since, isLearned })
}
