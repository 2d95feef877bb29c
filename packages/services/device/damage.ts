/*
 * Decides whether to tell the person about unreadable records or a lost library, and remembers
 * what they have dismissed. Both functions share the counts in the store's metadata and the
 * store's loss flag.
 */
import { z } from 'zod'
import type { DamageView } from '#contract/ipc/views/profiles'
import type { ServiceContext } from '../context.ts'

const TOLD_META_KEY = 'damage.told'

const Told = z.object({ damaged: z.number(), newer: z.number() })

/** Reads the whole library. Null if nothing is missing, or the person knows. */
export async function damageStatus({ store }: Pick<ServiceContext, 'store'>): Promise<DamageView | null> {
  await store.listItems({ type: 'host' })
  const isLost = await store.loss.get()
  // Missing or malformed counts become zeros, so existing damage is reported.
  const told = Told.catch({ damaged: 0, newer: 0 }).parse(await store.meta.get(TOLD_META_KEY))
  const { damaged, newer } = store.unreadable()
  // Only a rise counts: after 2 were dismissed, 2 stay silent and 3 are reported as 3.
  return isLost || damaged > told.damaged || newer > told.newer ? { isLost, damaged, newer } : null
}

export async function dismissDamage({ store }: Pick<ServiceContext, 'store'>): Promise<void> {
  await store.meta.set(TOLD_META_KEY, store.unreadable())
  await store.loss.set(false)
}
