/*
 * Writes placed records to the store and reports what was created, updated and skipped. Ids are
 * claimed first, then the records are saved one by one in write order, all within one transaction.
 */
import { isSameWriting } from '#core-model/records/conflicts'
import { recordName } from '#core-model/records/record-name'
import { errorWithText } from '#core-model/error-text'
import type { VelmarchError } from '#core-model/errors'
import type { ImportReport } from '#core-model/records/import-records'
import { claimIds } from '#store/claim-ids'
import { yieldIfOverdue } from '#store/time-slice'
import type { EntityService } from '../context.ts'
import { sortForWrite } from '../records/write-order.ts'
import type { Placement } from './placement.ts'

/** Writes the records with their original ids and times, in one transaction. A refused record becomes a warning. */
export function restorePlacement(entities: EntityService, placement: Placement): Promise<ImportReport> {
  const { targets, claims, refused, unreadable } = placement
  // With 3 refused and 2 unreadable records, skipped starts at 5, but there are 3 warnings: one
  // for the refused together and one for each unreadable.
  const report: ImportReport = { created: {}, updated: 0, skipped: refused + unreadable.length, warnings: [] }
  const warn = (problem: VelmarchError) => report.warnings.push(problem.toJSON())
  if (refused > 0) warn(errorWithText('RESTORE_foreign', { count: refused }))
  for (const { type, id } of unreadable) warn(errorWithText('RESTORE_unreadable', { name: `${type} ${id}` }))

  return entities.transaction(async (inner) => {
    await claimIds(inner.context.store, claims)
    for (const target of sortForWrite(targets)) {
      await yieldIfOverdue()
      const stored = await inner.get(target.id)
      try {
        // A record that is already stored identically counts as neither updated nor skipped.
        if (stored && isSameWriting(stored, target)) continue
        await inner.save(target, { verbatim: true })
        if (stored) report.updated++
        else report.created[target.type] = (report.created[target.type] ?? 0) + 1
      } catch (error) {
        // Caught inside the loop, so that one failing record does not keep the remaining ones from
        // being written.
        report.skipped++
        warn(errorWithText('RESTORE_refused', { name: recordName(target) ?? target.type, cause: error }))
      }
    }
    return report
  })
}
