import type { FolderSyncDevice, FolderSyncStatus } from '#core-model/account/sync-records'
import { yieldIfOverdue } from '#store/time-slice'
import type { DecodedFolderFile } from './data-file.ts'
import type { FolderEntry } from './folder-io.ts'
import { type FolderFileHeader, type FolderRecord, wins } from './records.ts'

/** `modifiedAt` is null for a file that this device has just written. */
export type ReadFile = Omit<FolderEntry, 'modifiedAt'> & { modifiedAt: number | null } & DecodedFolderFile

/** The content of the folder at one moment. */
export interface FolderView {
  /** The winning version of each item, which may be a deletion. */
  heads: Map<string, FolderRecord>
  /** All records by their id, including versions that lost. */
  records: Map<string, FolderRecord>
  /** The highest hybrid clock value. */
  maxH: number
  files: readonly ReadFile[]
  devices: Omit<FolderSyncDevice, 'current' | 'clockAheadMs'>[]
  problems: FolderSyncStatus['problems']
  /** For each device, the last segment of its log up to which nothing is missing. */
  covers: Record<string, number>
}

/**
 * A hybrid clock value is a time in milliseconds, multiplied by this, plus a counter for versions within the same
 * millisecond.
 */
export const STEPS_PER_MS = 1000

export async function merge(files: readonly ReadFile[], keyFiles: number): Promise<FolderView> {
  const heads = new Map<string, FolderRecord>()
  const records = new Map<string, FolderRecord>()
  const devices = new Map<string, FolderView['devices'][number]>()
  const segments = new Map<string, Set<number>>()
  const problems = { partial: 0, unreadable: 0, duplicates: 0, keyFiles }
  const covers: Record<string, number> = {}
  const seen = new Set<string>()
  let maxH = 0
  // Ignores values from a clock in the distant future, which would push later ones beyond the safe integers.
  const raise = (value: number) => (maxH = Number.isSafeInteger(value) ? Math.max(maxH, value) : maxH)

  for (const { status, header, records: held } of files) {
    if (status === 'partial' || status === 'unreadable') problems[status]++
    if (!header) continue
    const { f, kind, dev, seq } = header
    const segment = `${dev} ${seq}`
    if (seen.has(f) || (kind === 'log' && seen.has(segment))) problems.duplicates++
    seen.add(f)
    if (kind === 'log') seen.add(segment)

    devices.set(dev, describe(devices.get(dev), header))
    raise(Math.floor(header.at * STEPS_PER_MS))
    if (status === 'ok' && kind === 'log') segments.set(dev, (segments.get(dev) ?? new Set()).add(seq))
    if (status === 'ok' && kind === 'snap')
      for (const [id, end] of Object.entries(header.covers ?? {})) covers[id] = Math.max(covers[id] ?? 0, end)
    for (const record of held) {
      const pause = yieldIfOverdue()
      if (pause) await pause
      records.set(record.r, record)
      raise(record.h)
      const head = heads.get(record.i)
      if (!head || wins(record, head)) heads.set(record.i, record)
    }
  }
  for (const [dev, whole] of segments) {
    let end = covers[dev] ?? 0
    while (whole.has(end + 1)) end++
    if (end > 0) covers[dev] = end
  }
  return { heads, records, maxH, files, devices: [...devices.values()], problems, covers }
}

function describe(
  known: FolderView['devices'][number] | undefined,
  { kind, dev, devName, at, readAt }: FolderFileHeader,
): FolderView['devices'][number] {
  const device = known ? { ...known } : { id: dev, name: devName, lastWriteAt: null, lastReadAt: null, files: 0 }
  device.files++
  if (kind !== 'seen' && at > (device.lastWriteAt ?? -1)) {
    device.lastWriteAt = at
    device.name = devName
  }
  const read = kind === 'seen' ? at : readAt
  if (read !== null && read > (device.lastReadAt ?? -1)) device.lastReadAt = read
  return device
}
