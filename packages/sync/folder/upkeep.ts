import { wins } from './records.ts'
import type { SharedFolder } from './shared-folder.ts'
import type { ReadFile } from './view.ts'

export interface UpkeepTiming {
  /** The number of log segments after which this device writes a snapshot. */
  compactAfter: number
  /** How long files are kept after a snapshot has replaced them, for devices that receive the snapshot late. */
  removeAfterMs: number
  /** The longest interval without a file that shows this device's activity. */
  seenEveryMs: number
}

/** Merges the files of this device, and leaves those of others alone. */
export async function tidyFolder(
  folder: SharedFolder,
  { compactAfter, removeAfterMs, seenEveryMs }: UpkeepTiming,
  save: () => Promise<void>,
): Promise<void> {
  const { state } = folder
  const view = await folder.read()
  const now = folder.clock()
  // An incomplete file may be in the middle of being renamed by the sync program.
  const own = view.files.filter(({ status, header }) => status === 'ok' && header?.dev === state.deviceId)
  const snapshots = own.filter(isSnapshot).toSorted((a, b) => b.header!.at - a.header!.at)

  const settled = snapshots.find(({ header }) => header!.at <= now - removeAfterMs)
  if (settled) for (const { name } of heldBy(settled, own)) await folder.remove(name)

  if (state.looseSegments >= compactAfter) {
    await folder.write('snap', [...view.heads.values()], { seq: state.nextSnap, covers: view.covers })
    state.nextSnap++
    state.looseSegments = 0
    return save()
  }

  const lastReadAt = view.devices.find(({ id }) => id === state.deviceId)?.lastReadAt ?? 0
  if (now - Math.max(state.lastWriteAt ?? 0, lastReadAt) < seenEveryMs) return
  const former = state.seenFile
  state.seenFile = await folder.write('seen')
  await save()
  if (former) await folder.remove(former)
}

/**
 * The older files whose records are all in the snapshot. The segment numbers alone are not enough: after a crash two
 * segments may have the same number, and a segment may have been missing when the snapshot was made, because the sync
 * program was renaming it.
 */
function heldBy(snapshot: ReadFile, own: readonly ReadFile[]): ReadFile[] {
  const { dev, at, covers } = snapshot.header!
  const end = covers?.[dev] ?? 0
  const older = own.filter((file) => (isSnapshot(file) ? file.header!.at < at : isLog(file) && file.header!.seq <= end))
  if (older.length === 0) return []
  const held = new Map(snapshot.records.map((record) => [record.i, record]))
  return older.filter(({ records }) =>
    records.every((record) => {
      const newest = held.get(record.i)
      return newest !== undefined && !wins(record, newest)
    }),
  )
}

const isSnapshot = ({ header }: ReadFile): boolean => header?.kind === 'snap'
const isLog = ({ header }: ReadFile): boolean => header?.kind === 'log'
