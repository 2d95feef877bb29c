import { DAY_MS } from '../expiry.ts'

const MB = 1_048_576

/** A recording that reaches this size continues in a new part. */
export const RECORDING_MAX_SIZE_MB = { min: 1, max: 100 } as const
/** The total space for all recordings on this device. */
export const RECORDING_STORAGE_MB = { min: 16, max: 65_536 } as const
/** 0 keeps recordings of any age. */
export const RECORDING_RETENTION_DAYS = { min: 0, max: 3650 } as const
/** A recorder writes a chunk when it reaches this size. */
export const RECORDING_CHUNK_MAX_BYTES = 65_536

export interface RecordingSize {
  id: string
  startedAt: number
  byteLength: number
  /** Whether the recording is in progress. */
  live: boolean
}

export interface RetentionOptions {
  now: number
  retentionDays: number
  storageBytes: number
}

/** The ids of the recordings to delete, oldest first. The newest complete one is never deleted to save space. */
export function recordingsToPrune(recordings: readonly RecordingSize[], options: RetentionOptions): string[] {
  const { now, retentionDays, storageBytes } = options
  const finished = recordings.filter(({ live }) => !live).toSorted((a, b) => a.startedAt - b.startedAt)
  const newest = finished.at(-1)
  const cutOff = retentionDays > 0 ? now - retentionDays * DAY_MS : -Infinity
  let total = recordings.reduce((sum, { byteLength }) => sum + byteLength, 0)
  const pruned: string[] = []
  for (const recording of finished) {
    if (recording.startedAt >= cutOff && (recording === newest || total <= storageBytes)) continue
    pruned.push(recording.id)
    total -= recording.byteLength
  }
  return pruned
}

/** The maximum size of one part of a recording. */
export function recordingPartBytes({ maxSizeMb, storageMb }: { maxSizeMb: number; storageMb: number }): number {
  return Math.min(maxSizeMb, storageMb) * MB
}
