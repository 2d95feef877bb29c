import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { EntityType } from '#core-model/base'
import { fromB64U } from '#core-model/bytes'
import { internalError } from '#core-model/errors'
import { MINUTE_MS } from '#core-model/expiry'
import type { ItemWire } from '#contract/api/sync'
import { keyVersionOf } from '#crypto/envelope'
import type { Store } from '#store/store'
import { toVelmarchError } from '../client/errors.ts'
import type { EngineContext } from './context.ts'
import { Marks } from './marks.ts'
import { type QuarantineEntry, quarantined, SYNC_ROLLBACK } from './quarantine.ts'
import { relationOf } from './versions.ts'
import { decodeWire, openServed, type Served, versionOf } from './wire.ts'

// Whoever has left a team still knows the keys from before the last rotation. An honest server refuses what they write
// with these; another one could pass it on.

/** By then, every device that can reach the server has read which key is the current one. */
const LEARNED_AFTER_MS = 10 * MINUTE_MS

const KeyInUse = z.object({
  /** The signed key version with which this device last read the whole vault. */
  keyVersion: z.int(),
  since: z.number(),
  /** The newest version that every device had learned by then. Nothing new is written with older ones. */
  learned: z.int().default(0),
  /** What the application could read when it read the vault from the beginning. It has skipped all other items. */
  types: z.array(z.string()).default([...EntityType.options]),
})

type KeyInUse = z.infer<typeof KeyInUse>

const metaKey = (vaultId: string) => `sync.keyInUse.${vaultId}` as const
const readKeyInUse = async (store: Store, vaultId: string): Promise<KeyInUse | undefined> =>
  KeyInUse.safeParse(await store.meta.get(metaKey(vaultId))).data

/**
 * Finds items that were written with an old key although this device had already received everything that was. If the
 * vault is read from the beginning, the server sends old items again, which the device then knows.
 */
export class KeyAges {
  readonly #context: EngineContext
  readonly #marks: Marks
  readonly #inUse = new Map<string, KeyInUse | undefined>()
  #quarantined: QuarantineEntry[] | undefined

  constructor(context: EngineContext) {
    this.#context = context
    this.#marks = new Marks(context.store)
  }

  /** Opens what the server has of an item, unless only somebody who has left the team could have written it. */
  async open(wire: ItemWire): Promise<Served> {
    try {
      if (!wire.deleted && (await this.#isWrittenLate(wire)))
        throw internalError(SYNC_ROLLBACK, 'The server sent a new item that was written with an old key')
    } catch (error) {
      return { wire, failure: toVelmarchError(error) }
    }
    return openServed(this.#context, wire)
  }

  async #isWrittenLate(wire: ItemWire): Promise<boolean> {
    const { store } = this.#context
    const { vaultId, type, data } = wire
    if (!this.#inUse.has(vaultId)) this.#inUse.set(vaultId, await readKeyInUse(store, vaultId))
    const inUse = this.#inUse.get(vaultId)
    if (!inUse || data === null || keyVersionOf(fromB64U(data)) >= inUse.learned || !inUse.types.includes(type))
      return false
    this.#quarantined ??= await quarantined(store)
    return (
      !this.#quarantined.some((entry) => entry.error !== SYNC_ROLLBACK && entry.wire.data === data) &&
      !(await this.#isKnown(wire))
    )
  }

  async #isKnown(wire: ItemWire): Promise<boolean> {
    const mark = await this.#marks.of(wire)
    if (!mark) return false
    const relation = await decodeWire(this.#context, wire).then(
      (item) => relationOf(mark, versionOf(item), this.#context),
      () => undefined,
    )
    return relation === 'same' || relation === 'older'
  }
}

/** Called whenever a vault was read to its end. `isWhole`: from the beginning. */
export async function noteKeyInUse(
  context: EngineContext,
  store: Store,
  vaultId: string,
  isWhole = false,
): Promise<void> {
  const next = await changedKeyInUse(context, store, vaultId, isWhole)
  if (next) await store.meta.set(metaKey(vaultId), next)
}

/** Undefined if nothing has changed, which is so after nearly every poll. */
export async function changedKeyInUse(
  { session, clock }: EngineContext,
  store: Store,
  vaultId: string,
  isWhole = false,
): Promise<KeyInUse | undefined> {
  const keyVersion = session.writeVersions.get(vaultId)
  if (!keyVersion) return undefined
  const known = await readKeyInUse(store, vaultId)
  const isSame = known?.keyVersion === keyVersion
  const since = isSame ? known.since : clock()
  const learned = clock() - since > LEARNED_AFTER_MS ? keyVersion : (known?.learned ?? 0)
  const types = known && !isWhole ? known.types : [...EntityType.options]
  const next: KeyInUse = { keyVersion, since, learned, types }
  return isDeepStrictEqual(next, known) ? undefined : next
}
