import { z } from 'zod'

/** Hybrid clock values, by device. */
const ClockValues = z.record(z.string(), z.number())

/** A version of an item. The names are one letter each, since a folder holds thousands of records. */
export const FolderRecord = z.object({
  /** The id of this record. */
  r: z.string(),
  /** The item's id and type. */
  i: z.string(),
  t: z.string(),
  /** The device that wrote it. */
  o: z.string(),
  /** The hybrid clock value of the version. The highest one wins. */
  h: z.int(),
  /** The versions of the item that its author had seen, by device. */
  v: ClockValues,
  d: z.boolean(),
  /** The encrypted item, or what a deletion says about itself; null if that was written by an older version. */
  x: z.string().nullable(),
})
export type FolderRecord = z.infer<typeof FolderRecord>

export const FORMAT_VERSION = 1

/** Invalid fields fall back to defaults, so that they do not make the file's records unusable. */
export const FolderFileHeader = z.object({
  f: z.string(),
  /**
   * "log": changes of a device, in numbered segments. "snap": the newest version of every item. "seen": shows that the
   * device is active.
   */
  kind: z.enum(['log', 'snap', 'seen']).catch('seen'),
  dev: z.string(),
  devName: z.string().catch(''),
  at: z.number().catch(0),
  readAt: z.number().nullable().catch(null),
  seq: z.int().catch(0),
  /** In a snapshot: the last segment of each device whose records it includes completely. */
  covers: ClockValues.optional().catch(undefined),
  v: z.literal(FORMAT_VERSION),
  n: z.int(),
})
export type FolderFileHeader = z.infer<typeof FolderFileHeader>

/** A total order, so that all devices with the same records choose the same version. */
export function wins(a: FolderRecord, b: FolderRecord): boolean {
  if (a.h !== b.h) return a.h > b.h
  return a.o === b.o ? a.r > b.r : a.o > b.o
}

/** Whether the author of `head` had seen `record`. */
export const descendsFrom = (head: FolderRecord, record: FolderRecord): boolean =>
  head.r === record.r || (head.v[record.o] ?? -1) >= record.h
