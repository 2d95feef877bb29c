import { z } from 'zod'
import { SnapshotCounts, type SnapshotView } from '#contract/ipc/views/data'
import { VaultKind } from '#core-model/entities'
import { VelmarchError } from '#core-model/errors'
import { SnapshotReason } from '#core-model/snapshot-records'
import { isRecord } from '#crypto/envelope'
import { attempt } from '#crypto/provider'
import { jsonWithList } from '../backup/payload.ts'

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
  /** Each vault is sealed alone, so that one can be taken out without the key. */
  sections: z.array(z.object({ vaultId: z.string(), kind: VaultKind, counts: SnapshotCounts, sealed: z.string() })),
})
export type SnapshotFile = z.infer<typeof SnapshotFile>

export function fileNameOf({ createdAt, id }: SnapshotFile): string {
  return `snap-${String(createdAt).padStart(15, '0')}-${id}.${SNAPSHOT_FORMAT}`
}

export function isSnapshotName(name: string): boolean {
  return name.startsWith('snap-') && name.endsWith(`.${SNAPSHOT_FORMAT}`)
}

/** Joined by hand: as a member, a section's megabytes would be searched for characters to escape. */
export function encodeFile({ sections, ...head }: SnapshotFile): Uint8Array {
  const encoded = sections.map(({ sealed, ...section }) =>
    Buffer.from(`${JSON.stringify(section).slice(0, -1)},"sealed":"${sealed}"}`),
  )
  return jsonWithList(head, 'sections', encoded)
}

/** By the platform's quick decoder. What is damaged in a file is found by the seal, not by a strict reading. */
export function parseJson({ buffer, byteOffset, length }: Uint8Array): unknown {
  return JSON.parse(Buffer.from(buffer, byteOffset, length).toString())
}

export function parseFile(bytes: Uint8Array): SnapshotFile {
  const unreadable = (why: string) => new VelmarchError('SNAPSHOT_UNREADABLE', `Not a snapshot: ${why}`)
  const file = attempt(
    () => parseJson(bytes),
    () => unreadable('it is not JSON'),
  )
  if (!isRecord(file) || file.format !== SNAPSHOT_FORMAT) throw unreadable('wrong format')
  if (file.v !== SNAPSHOT_VERSION) throw unreadable(`version ${String(file.v)} is not one this build reads`)
  return attempt(
    () => SnapshotFile.parse(file),
    () => unreadable('a field is missing'),
  )
}

export function summaryOf(file: SnapshotFile, size: number): SnapshotView {
  const { id, createdAt, reason, appVersion, fromVersion, sections } = file
  const sum = (kind: keyof SnapshotCounts) => sections.reduce((total, { counts }) => total + counts[kind], 0)
  const counts = { hosts: sum('hosts'), keys: sum('keys'), snippets: sum('snippets'), total: sum('total') }
  return { id, createdAt, reason, appVersion, fromVersion, counts, size }
}

export function countsOf(records: readonly { type: string }[]): SnapshotCounts {
  const count = (type: string) => records.filter((record) => record.type === type).length
  return { hosts: count('host'), keys: count('key'), snippets: count('snippet'), total: records.length }
}
