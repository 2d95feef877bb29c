import { z } from 'zod'
import { fromB64U, toB64U } from '#core-model/bytes'
import { internalError, VelmarchError } from '#core-model/errors'
import { Entity } from '#core-model/records/entities'
import type { ItemWire } from '#contract/api/sync'
import { isRecord, openItem, sealItem } from '#crypto/envelope'
import type { CryptoProvider } from '#crypto/provider'
import type { LocalIds } from '#store/local-ids'
import { withUnknownFieldsOf } from '#store/unknown-fields'
import { toVelmarchError } from '../client/errors.ts'
import type { EngineContext } from './context.ts'
import { Deletion, loginOf, Origin, type Version } from './versions.ts'

/** An item from the server, after decryption. */
export interface ServedItem {
  entity: Entity
  /** Missing if an older version of the application sent the item. */
  origin?: Origin | undefined
}

/** What the server has of an item: a version, its deletion, or something that this device cannot read. */
export type Served = { wire: ItemWire } & (ServedItem | { deletion: Deletion | undefined } | { failure: VelmarchError })

/** The code of what was sent in place of an item that stays on the device of its author. */
export const SYNC_WITHHELD = 'SYNC_WITHHELD'

const Withheld = z.object({
  withheld: z.literal(true),
  /** The author would like to have the item again. Earlier versions of the application send it only then. */
  isWanted: z.boolean(),
})
type Withheld = z.infer<typeof Withheld>

export const versionOf = ({ entity, origin }: ServedItem): Version => ({
  updatedAt: entity.updatedAt,
  seq: entity.seq,
  past: origin?.past,
  login: loginOf(entity),
  kept: origin?.kept,
})

export function encodeItem(
  crypto: CryptoProvider,
  { key, keyVersion }: { key: Uint8Array; keyVersion: number },
  ids: LocalIds,
  { entity, origin }: ServedItem,
): string {
  const original = ids.toOriginal(entity)
  const { id, type, vaultId } = original
  return toB64U(sealItem(crypto, key, keyVersion, { id, type, vaultId }, { ...original, origin }))
}

/**
 * Seals what the server gets in place of an item. Versions of the application that do not know `Withheld` cannot read
 * it, and keep the item.
 */
export function encodeReplacement(
  crypto: CryptoProvider,
  { key, keyVersion }: { key: Uint8Array; keyVersion: number },
  ids: LocalIds,
  { id, type, vaultId }: Pick<Entity, 'id' | 'type' | 'vaultId'>,
  content: Deletion | Withheld,
): string {
  return toB64U(sealItem(crypto, key, keyVersion, { id: ids.original(vaultId, id), type, vaultId }, content))
}

export async function openServed(context: EngineContext, wire: ItemWire): Promise<Served> {
  if (wire.deleted) return { wire, deletion: await decodeDeletion(context, wire) }
  try {
    return { wire, ...(await decodeWire(context, wire)) }
  } catch (error) {
    return { wire, failure: toVelmarchError(error) }
  }
}

/** Undefined if the author or the server is an older version of the application. */
async function decodeDeletion(
  { crypto, session, store }: EngineContext,
  { id: localId, type, vaultId, data }: ItemWire,
): Promise<Deletion | undefined> {
  if (data === null) return undefined
  try {
    const ids = store.localIds
    const id = ids.original(vaultId, localId)
    const ring = await session.ring(vaultId)
    const deletion = Deletion.parse(openItem(crypto, ring, { id, type, vaultId }, fromB64U(data)))
    const { movedTo, movedToVaultId } = deletion
    return { ...deletion, movedTo: movedTo && ids.local(movedToVaultId, movedTo) }
  } catch {
    // The item is deleted all the same.
    return undefined
  }
}

/** Decrypts and validates an item, and keeps the fields that only a newer version knows. */
export async function decodeWire({ crypto, session, store }: EngineContext, wire: ItemWire): Promise<ServedItem> {
  const { type, vaultId, data, writtenBy } = wire
  const ids = store.localIds
  const id = ids.original(vaultId, wire.id)
  if (data === null) throw internalError('SYNC_INVALID_ITEM', 'Missing data')
  const opened = openItem(crypto, await session.ring(vaultId), { id, type, vaultId }, fromB64U(data))
  if (Withheld.safeParse(opened).success) throw internalError(SYNC_WITHHELD, 'The item stays on another device')
  const { origin, ...content } = isRecord(opened) ? opened : {}
  const checked = Entity.safeParse(content)
  if (!checked.success) {
    const issues = checked.error.issues.slice(0, 5).map(({ path, message }) => ({ path: path.join('.'), message }))
    throw internalError('SYNC_INVALID_ITEM', 'Item failed schema validation', { issues })
  }
  const entity = withUnknownFieldsOf(checked.data, [content])
  if (entity.id !== id || entity.type !== type || entity.vaultId !== vaultId)
    throw internalError('SYNC_INVALID_ITEM', 'Item envelope metadata mismatch')
  // The record itself names whomever its writer has chosen.
  if (writtenBy) entity.updatedBy = writtenBy
  return { entity: ids.toLocal(entity), origin: Origin.safeParse(origin).data }
}
