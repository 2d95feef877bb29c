import type { HistoryType } from '#core-model/records/history'
import { mapInSlices } from '#store/time-slice'
import type { RecordOf } from '#store/types'

export type HistoryRecord = RecordOf<HistoryType>

/**
 * On one host: commands by all who use it, connections by each person. All addresses without a saved host count as one.
 * Shells remember as many commands, and completion ranks one that has dropped behind 500 others last anyway. Of
 * connections, it is a year or two.
 */
export const KEPT = 500

interface Surplus {
  record: HistoryRecord
  /** The newest record of the same command, which also counts the uses of this one. */
  keptId?: string
}

/** What is above the limits. Deleted hosts share those of one place. */
export async function surplusOf(
  records: readonly HistoryRecord[],
  hostIds: ReadonlySet<string>,
  isOwn: (record: HistoryRecord) => boolean,
): Promise<Surplus[]> {
  const byPlace = new Map<string, HistoryRecord[]>()
  await mapInSlices(records, (record) => {
    const hostId = record.hostId !== null && hostIds.has(record.hostId) ? record.hostId : null
    const person = record.type === 'command_history' || isOwn(record) ? '' : record.updatedBy
    const key = `${record.type} ${record.vaultId} ${hostId} ${person}`
    const history = byPlace.get(key) ?? []
    history.push(record)
    byPlace.set(key, history)
  })
  const surplus = await mapInSlices(byPlace.values(), surplusIn)
  return surplus.flat()
}

function surplusIn(history: readonly HistoryRecord[]): Surplus[] {
  const surplus: Surplus[] = []
  const keptIds = new Map<string, string>()
  for (const record of history.toSorted(newestFirst)) {
    const text = record.type === 'command_history' ? record.command : record.id
    const keptId = keptIds.get(text)
    if (keptId !== undefined) surplus.push({ record, keptId })
    else if (keptIds.size >= KEPT) surplus.push({ record })
    else keptIds.set(text, record.id)
  }
  return surplus
}

export const newestFirst = (a: HistoryRecord, b: HistoryRecord): number => timeOf(b) - timeOf(a)

export const timeOf = (record: HistoryRecord): number =>
  record.type === 'connection_history' ? record.connectedAt : record.executedAt
