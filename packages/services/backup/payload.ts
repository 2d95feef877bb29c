import { z } from 'zod'
import { ENTITY_TYPES, type EntityType } from '#core-model/base'
import { canonicalJson } from '#core-model/canonical-json'
import { type Entity, Vault } from '#core-model/records/entities'
import { type JsonParts, jsonWithList } from '#crypto/long-json'
import { isHeld, stripRowMeta } from '../vaults/vault-rules.ts'
import { mapInSlices } from '#store/time-slice'
import type { EntityService } from '../context.ts'

/** Takes about 2 ms. */
const RUN_RECORDS = 200

/**
 * The content of a backup or a snapshot. The records may be from another version, so each is validated when it is
 * restored.
 */
export const BackupPayload = z.object({
  exportedAt: z.number(),
  vaults: z.array(
    z.object({
      vault: Vault,
      entities: z.custom<unknown[]>(Array.isArray),
      /** Proves that the content comes from this vault. */
      origin: z.string().optional(),
    }),
  ),
  /** Data of the device that is not part of a vault. */
  device: z.unknown().optional(),
})
export type BackupPayload = z.infer<typeof BackupPayload>

export interface VaultContent {
  vault: Vault
  entities: Entity[]
}

/**
 * A consistent copy of the visible vaults with their secrets, and with the ids that all devices know. One that was
 * deleted elsewhere is included if it is named: this may be the last copy.
 */
export function readVaults(
  entities: EntityService,
  vaultIds?: readonly string[],
  types: readonly EntityType[] = ENTITY_TYPES,
): Promise<VaultContent[]> {
  return entities.transaction(async (inner) => {
    const vaults = (await inner.context.store.listVaults()).filter((vault) =>
      vaultIds ? vaultIds.includes(vault.id) && vault.held !== 'pending' : !isHeld(vault),
    )
    const { toOriginal } = inner.context.store.localIds
    const contents = []
    for (const { held: _, ...vault } of vaults.sort(byId)) {
      const lists = []
      for (const type of types) lists.push(await inner.listEvenHeld(type, vault.id))
      contents.push({
        vault,
        entities: await mapInSlices(lists.flat().sort(byId), (record) => toOriginal(stripRowMeta(record))),
      })
    }
    return contents
  })
}

/**
 * Encodes a vault as canonical JSON, so that equal vaults have equal bytes. Works in small steps, because terminals
 * keep running meanwhile.
 */
export async function encodeVault({ vault, origin, entities }: BackupPayload['vaults'][number]): Promise<JsonParts> {
  const starts = Array.from({ length: Math.ceil(entities.length / RUN_RECORDS) }, (_, run) => run * RUN_RECORDS)
  const encodeRun = (start: number) =>
    Buffer.from(
      entities
        .slice(start, start + RUN_RECORDS)
        .map(canonicalJson)
        .join(),
    )
  return jsonWithList({ vault, origin }, 'entities', await mapInSlices(starts, (start) => [encodeRun(start)]))
}

export async function encodePayload({ vaults, ...rest }: BackupPayload): Promise<JsonParts> {
  return jsonWithList(rest, 'vaults', await Promise.all(vaults.map(encodeVault)))
}

const byId = (a: { id: string }, b: { id: string }): number => (a.id < b.id ? -1 : 1)
