/*
 * Looks for the snapshot that was taken when this version first opened the profile, restores it,
 * and compares the number of records of each type before and after. If there is no such snapshot,
 * what is known of the last opening decides whether that is expected or an error.
 */
import { ENTITY_TYPES } from '#core-model/base'
import type { VelmarchApp } from '#services/app'

const NO_RECORD = 'a build that kept no record'

/**
 * Checks that a snapshot was taken before this version first opened the profile, and that restoring it changes nothing.
 */
export async function checkUpgradeSnapshot(app: VelmarchApp, appVersion: string): Promise<string> {
  const { versionAtOpen: opened } = app.snapshots
  const snapshots = await app.snapshots.list()
  const snapshot = snapshots.find((taken) => taken.reason === 'update' && taken.appVersion === appVersion)
  if (!snapshot) {
    if (opened?.fresh) return 'none (a new profile: there was nothing to keep)'
    // The strict comparison matters: without any record of the opening the value is undefined, and
    // the missing snapshot is then an error.
    if (opened?.changed === false) return `none (no update: ${appVersion} already opened this profile)`
    throw new Error(
      `no snapshot was taken before ${appVersion} first opened this profile ` +
        `(it was last opened by ${opened?.previous ?? NO_RECORD})`,
    )
  }

  // Counted ahead of the restore, which writes to this same profile.
  const before = JSON.stringify(await countsByType(app))
  const { added, changed, removed } = await app.snapshots.restore(snapshot.id)
  const counts = await countsByType(app)
  const after = JSON.stringify(counts)
  // Equal counts would not reveal a record that was edited or swapped for another, so the
  // restore's own tallies have to be zero too.
  if (before !== after || added + changed + removed > 0)
    throw new Error(
      `restoring the snapshot taken before the update changed the profile: ${before} before, ${after} after ` +
        `(${added} added, ${changed} changed, ${removed} removed)`,
    )
  const { total, hosts, keys } = snapshot.counts
  const restored = Object.values(counts).reduce((sum, count) => sum + count, 0)
  return (
    `ok (before update to ${appVersion} from ${snapshot.fromVersion ?? NO_RECORD}: ` +
    `${total} items, ${hosts} hosts, ${keys} keys; restored: ${restored} items, the same counts)`
  )
}

async function countsByType({ entities }: VelmarchApp): Promise<Record<string, number>> {
  const counts: Record<string, number> = {}
  // The fixed order of the types makes equal counts give equal JSON text. Types without records
  // are left out, as in `{"host":2}`.
  for (const type of ENTITY_TYPES) {
    const { length } = await entities.listAll(type)
    if (length > 0) counts[type] = length
  }
  return counts
}
