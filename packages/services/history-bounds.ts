import type { HistoryType } from '#core-model/records/history'
import { mapInSlices } from '#store/time-slice'
import type { RecordOf } from '#store/types'

export type HistoryRecord = RecordOf<HistoryType>

/**
 * On one host, by all who use it. Shells remember as many, and completion ranks a command that has dropped behind 500
 * others last anyway.
 */
export const COMMANDS_KEPT = 500
/**
 * To one host, by one person. The hosts screen shows the last one, and the list of past connections a few more. The texts
 * about exporting one's activity name the number.
 */
const CONNECTIONS_KEPT = 5
/** To all addresses without a saved host, by one person: they are remembered nowhere else. */
const QUICK_CONNECTIONS_KEPT = 200

export const connectionsKept = (hostId: string | null): number =>
  hostId === null ? QUICK_CONNECTIONS_KEPT : CONNECTIONS_KEPT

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
  const byPlace = new Map<string, { hostId: string | null; history: HistoryRecord[] }>()
  await mapInSlices(records, (record) => {
    const hostId = record.hostId !== null && hostIds.has(record.hostId) ? record.hostId : null
    const person = record.type === 'command_history' || isOwn(record) ? '' : record.updatedBy
    const key = `${record.type} ${record.vaultId} ${hostId} ${person}`
    const place = byPlace.get(key) ?? { hostId, history: [] }
    place.history.push(record)
    byPlace.set(key, place)
  })
  const surplus = await mapInSlices(byPlace.values(), ({ hostId, history }) => surplusIn(history, hostId))
  return surplus.flat()
}

function surplusIn(history: readonly HistoryRecord[], hostId: string | null): Surplus[] {
  const surplus: Surplus[] = []
  const keptIds = new Map<string, string>()
  for (const record of history.toSorted(newestFirst)) {
    const isCommand = record.type === 'command_history'
    const text = isCommand ? record.command : record.id
    const keptId = keptIds.get(text)
    if (keptId !== undefined) surplus.push({ record, keptId })
    else if (keptIds.size >= (isCommand ? COMMANDS_KEPT : connectionsKept(hostId))) surplus.push({ record })
    else keptIds.set(text, record.id)
  }
  return surplus
}

export const newestFirst = (a: HistoryRecord, b: HistoryRecord): number => timeOf(b) - timeOf(a)

export const timeOf = (record: HistoryRecord): number =>
  record.type === 'connection_history' ? record.connectedAt : record.executedAt
