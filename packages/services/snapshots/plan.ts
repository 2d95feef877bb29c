/*
 * Compares the records placed from a snapshot with the stored ones, and sorts the differences into
 * records to add, change and remove. Equal records appear in none of the three lists.
 */
import type { Entity } from '#core-model/records/entities'
import { visibleVaults } from '../vault-rules.ts'
import { yieldIfOverdue } from '#store/time-slice'
import type { BackupPayload } from '../backup/payload.ts'
import { isRestorable, place, type Placement } from '../backup/placement.ts'
import { differs } from '../backup/restore.ts'
import type { EntityService } from '../context.ts'

export interface RestorePlan extends Placement {
  add: Entity[]
  change: Entity[]
  remove: Entity[]
}

/** The changes that restore the snapshot's vaults to their earlier state. Other vaults are not affected. */
export async function planRestore(entities: EntityService, payload: BackupPayload): Promise<RestorePlan> {
  const plan: RestorePlan = { ...(await place(entities, payload)), add: [], change: [], remove: [] }
  for (const target of plan.targets) {
    await yieldIfOverdue()
    const stored = await entities.get(target.id)
    if (!stored) plan.add.push(target)
    else if (differs(stored, target)) plan.change.push(target)
  }

  // Entries that could not be read count as kept. Their ids are in the snapshot, so the stored
  // records must not be taken for later additions.
  const keptIds = new Set([...plan.targets, ...plan.unreadable].map(({ id }) => id))
  for (const { id, permission } of await visibleVaults(entities.context)) {
    // Nothing is removed from vaults that can only be viewed, or that the snapshot does not
    // contain.
    if (permission === 'view' || !payload.vaults.some(({ vault }) => vault.id === id)) continue
    for (const record of await entities.context.store.listItems({ vaultId: id }))
      if (!keptIds.has(record.id) && isRestorable(record)) plan.remove.push(record)
  }
  return plan
}
