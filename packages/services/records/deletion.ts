/*
 * Reverses a deletion in one transaction, from the records, secrets and unknown fields that the
 * deletion kept. Deleted records are saved again unless they exist by now, while records that the
 * deletion merely changed are merged with their present state. Unknown fields and secrets follow
 * once the records are back.
 */
import { errorWithText } from '#core-model/error-text'
import { mergeFields } from '#core-model/records/merge'
import { mapInSlices, yieldIfOverdue } from '#store/time-slice'
import { withUnknownFieldsOf } from '#store/unknown-fields'
import { mergeTags } from '../backup/placement.ts'
import type { Deletion, EntityService } from '../context.ts'
import { stripRowMeta } from '../vaults/vault-rules.ts'
import { sortForWrite } from './write-order.ts'

/**
 * What others have restored or edited since stays as they left it, and a rule whose host is gone stays deleted. Fails if
 * nothing is left to undo.
 */
export function undoDeletion(entities: EntityService, deletion: Deletion): Promise<void> {
  const { deleted, whole, changed, secrets } = deletion
  return entities.transaction(async (inner) => {
    const { context } = inner
    const updatedAt = context.clock()
    const isLocal = new Map(deleted.map(({ id, localOnly }) => [id, localOnly]))
    // Holds what the deletion made of the surviving records. An id found here means merge, any
    // other means restore.
    const changedTo = new Map(changed.map(({ after }) => [after.id, after]))
    const records = await mapInSlices([...deleted, ...changed.map(({ before }) => before)], stripRowMeta)
    const restored: string[] = []
    let isUndone = false
    // A tag with the same name may have been created since.
    for (const record of sortForWrite(mergeTags(records, await inner.listAll('tag')))) {
      await yieldIfOverdue()
      const now = await inner.get(record.id)
      const after = changedTo.get(record.id)
      if (after) {
        // The state after the deletion is the common base, so a field changed since then keeps its
        // present value. A record that is gone by now is skipped.
        const { merged } = now ? mergeFields(after, record, now) : {}
        if (!merged) continue
        await inner.save(merged)
      } else {
        if (now) continue
        // Looks inside the transaction, so a host from the same deletion counts if it was written
        // earlier in this loop.
        if (record.type === 'port_forward_rule' && !(await inner.find('host', record.hostId, record.vaultId))) continue
        const { seq: _seq, updatedBy: _updatedBy, ...content } = record
        await inner.save({ ...content, updatedAt }, { verbatim: true, localOnly: isLocal.get(record.id) })
        restored.push(record.id)
      }
      isUndone = true
    }
    if (!isUndone) throw errorWithText('CONFLICT_undo')
    // Limited to the records saved anew above; merged ones are left out.
    await context.store.rewriteItems(restored, (entity) => withUnknownFieldsOf(entity, [whole.get(entity.id)]))
    for (const [name, secret] of secrets) await context.store.secrets.set(name, secret)
  })
}
