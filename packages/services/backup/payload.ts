import { z } from 'zod'
import { ENTITY_TYPES } from '#core-model/base'
import { canonicalJson } from '#core-model/canonical-json'
import { type Entity, Vault } from '#core-model/records/entities'
import { type JsonParts, jsonWithList } from '#crypto/long-json'
import { stripRowMeta, visibleVaults } from '../vault-rules.ts'
import { mapInSlices } from '#store/time-slice'
import type { EntityService } from '../context.ts'

/** Some 2 ms of work. */
const RUN_RECORDS = 200

/** What a backup or a snapshot holds. Its records may be another build's: each is checked when it is restored. */
export const BackupPayload = z.object({
  exportedAt: z.number(),
  vaults: z.array(z.object({ vault: Vault, entities: z.custom<unknown[]>(Array.isArray) })),
  /** What the device keeps beside the vaults. */
  device: z.unknown().optional(),
})
export type BackupPayload = z.infer<typeof BackupPayload>

export interface VaultContent {
  vault: Vault
  entities: Entity[]
}

/** The vaults in use as they are at one moment, with their secrets, all in the order of their ids. */
export function readVaults(entities: EntityService, vaultIds?: readonly string[]): Promise<VaultContent[]> {
  return entities.transaction(async (inner) => {
    const vaults = (await visibleVaults(inner.context)).filter(({ id }) => vaultIds?.includes(id) ?? true)
    const contents = []
    for (const vault of vaults.sort(byId)) {
      const lists = []
      for (const type of ENTITY_TYPES) lists.push(await inner.list(type, vault.id))
      contents.push({ vault, entities: await mapInSlices(lists.flat().sort(byId), stripRowMeta) })
    }
    return contents
  })
}

/** Its JSON. Canonical, so that equal vaults have equal bytes; and in runs, since terminals go on meanwhile. */
export async function encodeVault({ vault, entities }: BackupPayload['vaults'][number]): Promise<JsonParts> {
  const starts = Array.from({ length: Math.ceil(entities.length / RUN_RECORDS) }, (_, run) => run * RUN_RECORDS)
  const encodeRun = (start: number) =>
    Buffer.from(
      entities
        .slice(start, start + RUN_RECORDS)
        .map(canonicalJson)
        .join(),
    )
  return jsonWithList({ vault }, 'entities', await mapInSlices(starts, (start) => [encodeRun(start)]))
}

export async function encodePayload({ vaults, ...rest }: BackupPayload): Promise<JsonParts> {
  return jsonWithList(rest, 'vaults', await Promise.all(vaults.map(encodeVault)))
}

const byId = (a: { id: string }, b: { id: string }): number => (a.id < b.id ? -1 : 1)
