import { z } from 'zod'

/** By device: a hybrid clock value. */
const ClockValues = z.record(z.string(), z.number())

/** One version of an item. Each member is one letter, since a folder holds thousands of them. */
export const FolderRecord = z.object({
  /** The record's own id. */
  r: z.string(),
  /** The item's id and type. */
  i: z.string(),
  t: z.string(),
  /** The device that made it. */
  o: z.string(),
  /** Its hybrid clock value: the higher one wins. */
  h: z.int(),
  /** What its maker had seen of the item, by device. */
  v: ClockValues,
  d: z.boolean(),
  /** The sealed item; null for a deletion. */
  x: z.string().nullable(),
})
export type FolderRecord = z.infer<typeof FolderRecord>

export const FORMAT_VERSION = 1

/** Whatever of this cannot be made sense of costs a line of the status, not the records that follow it. */
export const FolderFileHeader = z.object({
  f: z.string(),
  /** "log": what a device wrote, in numbered segments. "snap": the newest of everything. "seen": a sign of life. */
  kind: z.enum(['log', 'snap', 'seen']).catch('seen'),
  dev: z.string(),
  devName: z.string().catch(''),
  at: z.number().catch(0),
  readAt: z.number().nullable().catch(null),
  seq: z.int().catch(0),
  /** Of a snapshot: by device, up to which segment it holds all records. */
  covers: ClockValues.optional().catch(undefined),
  v: z.literal(FORMAT_VERSION),
  n: z.int(),
})
export type FolderFileHeader = z.infer<typeof FolderFileHeader>

/** A total order, so that all devices with the same records pick the same winners. */
export function wins(a: FolderRecord, b: FolderRecord): boolean {
  if (a.h !== b.h) return a.h > b.h
  return a.o === b.o ? a.r > b.r : a.o > b.o
}

/** Whether the maker of `head` knew `record`. */
export const descendsFrom = (head: FolderRecord, record: FolderRecord): boolean =>
  head.r === record.r || (head.v[record.o] ?? -1) >= record.h
