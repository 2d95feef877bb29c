/*
 * Converts snapshots between objects and the bytes of a JSON file, and names and summarizes them.
 * The contents of the vaults stay sealed throughout: counts are stored in the clear next to each
 * sealed section, so a summary needs no key. `parseFile` checks the format, then the version, then
 * the fields, and each failure becomes a SNAPSHOT_UNREADABLE error.
 */
import { z } from 'zod'
import { SnapshotCounts, type SnapshotView } from '#contract/ipc/views/data'
import { VaultKind } from '#core-model/records/entities'
import { internalError } from '#core-model/errors'
import { SnapshotReason } from '#core-model/records/snapshot-records'
import { isRecord } from '#crypto/envelope'
import { joinLong } from '#crypto/long-bytes'
import { jsonWithList, jsonWithText, parseWithTexts } from '#crypto/long-json'
import { attempt } from '#crypto/provider'

export const SNAPSHOT_FORMAT = 'velmarchsnapshot'
export const SNAPSHOT_VERSION = 1

const SnapshotFile = z.object({
  format: z.literal(SNAPSHOT_FORMAT),
  v: z.literal(SNAPSHOT_VERSION),
  id: z.string(),
  createdAt: z.number(),
  reason: SnapshotReason,
  appVersion: z.string().default(''),
  fromVersion: z.string().nullable().default(null),
  /**
   * Each vault is encrypted separately, so that one can be removed without the key. `sealed` is Base64url text, as
   * bytes.
   */
  sections: z.array(
    z.object({
      vaultId: z.string(),
      kind: VaultKind,
      counts: SnapshotCounts,
      sealed: z.custom<Uint8Array>((text) => text instanceof Uint8Array),
    }),
  ),
})
export type SnapshotFile = z.infer<typeof SnapshotFile>

/**
 * Padding makes names sort by time as text: 1750000000000 has 13 digits and becomes
 * 001750000000000.
 */
export function fileNameOf({ createdAt, id }: SnapshotFile): string {
  return `snap-${String(createdAt).padStart(15, '0')}-${id}.${SNAPSHOT_FORMAT}`
}

export function isSnapshotName(name: string): boolean {
  return name.startsWith('snap-') && name.endsWith(`.${SNAPSHOT_FORMAT}`)
}

/**
 * Takes `sealed` out of each section and passes it on as bytes, the form in which `parseFile` must
 * get it back for the schema to accept it.
 */
export function encodeFile({ sections, ...head }: SnapshotFile): Promise<Uint8Array> {
  const encoded = sections.map(({ sealed, ...section }) => jsonWithText(section, 'sealed', sealed))
  return joinLong(jsonWithList(head, 'sections', encoded))
}

export async function parseFile(bytes: Uint8Array): Promise<SnapshotFile> {
  const file = await parseWithTexts(bytes, 'sealed').catch(() => Promise.reject(unreadable('it is not JSON')))
  if (!isRecord(file) || file.format !== SNAPSHOT_FORMAT) throw unreadable('wrong format')
  // Checked before the schema, so that a file of another version is reported as such and not as
  // one with a missing field.
  if (file.v !== SNAPSHOT_VERSION) throw unreadable(`version ${String(file.v)} is not one this build reads`)
  return attempt(
    () => SnapshotFile.parse(file),
    () => unreadable('a field is missing'),
  )
}

export const unreadable = (why: string) => internalError('SNAPSHOT_UNREADABLE', `Not a snapshot: ${why}`)

export function summaryOf(file: SnapshotFile, size: number): SnapshotView {
  const { id, createdAt, reason, appVersion, fromVersion, sections } = file
  const sum = (kind: keyof SnapshotCounts) => sections.reduce((total, { counts }) => total + counts[kind], 0)
  const counts = { hosts: sum('hosts'), keys: sum('keys'), snippets: sum('snippets'), total: sum('total') }
  return { id, createdAt, reason, appVersion, fromVersion, counts, size }
}

/**
 * `total` includes types without a count of their own: one host and two tags give 1 host and a
 * total of 3.
 */
export function countsOf(records: readonly { type: string }[]): SnapshotCounts {
  const count = (type: string) => records.filter((record) => record.type === type).length
  return { hosts: count('host'), keys: count('key'), snippets: count('snippet'), total: records.length }
}
