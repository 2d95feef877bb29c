import { z } from 'zod'
import { ENTITY_TYPES } from '#core-model/base'
import { type Entity, Vault } from '#core-model/entities'
import { stripRowMeta, visibleVaults } from '#store/service-rules'
import type { EntityService } from '../context.ts'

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
      const lists = await Promise.all(ENTITY_TYPES.map((type) => inner.list(type, vault.id)))
      contents.push({ vault, entities: lists.flat().map(stripRowMeta).sort(byId) })
    }
    return contents
  })
}

const byId = (a: { id: string }, b: { id: string }): number => (a.id < b.id ? -1 : 1)
