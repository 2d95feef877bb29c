import { crc32 } from 'node:zlib'
import { utf8 } from '#core-model/bytes'
import { parseForeignJson } from '#core-model/foreign-json'
import { openWithSingleKey, sealEnvelope } from '#crypto/envelope'
import { CONTEXTS } from '#crypto/labels'
import type { CryptoProvider } from '#crypto/provider'
import { mapInSlices, yieldIfOverdue } from '#store/time-slice'
import { FolderFileHeader, FolderRecord } from './records.ts'

/** The folder has a single key, which never changes. */
export const FOLDER_KEY_VERSION = 1

/** What is needed to decrypt the files of a folder. */
export interface FolderKey {
  crypto: CryptoProvider
  key: Uint8Array
  vaultId: string
}

/**
 * "partial": a frame is missing or damaged, so the file may still be arriving. "foreign": not a file of this format.
 * "unreadable": encrypted with another key.
 */
type FileStatus = 'ok' | 'partial' | 'foreign' | 'unreadable'
export interface DecodedFolderFile {
  status: FileStatus
  header?: FolderFileHeader
  records: FolderRecord[]
}

const MAGIC = utf8('VLFS1\n')
/** The length of the body, and its checksum. */
const FRAME_HEAD = 8
/** File sizes are padded to powers of two, starting with this one, so that they reveal little about the content. */
const MIN_BUCKET = 4096

export async function encodeFile(
  folder: FolderKey,
  header: FolderFileHeader,
  records: readonly FolderRecord[],
): Promise<Uint8Array> {
  const seal = (context: string, value: unknown) =>
    sealEnvelope(folder.crypto, folder.key, FOLDER_KEY_VERSION, utf8(context), utf8(JSON.stringify(value)))
  let index = 0
  const bodies = [
    seal(headerContext(folder), header),
    ...(await mapInSlices(records, (record) => seal(recordContext(folder, header.f, ++index), record))),
  ]
  const file = new Uint8Array(bucketSize(bodies.reduce((at, body) => at + FRAME_HEAD + body.length, MAGIC.length)))
  const view = new DataView(file.buffer)
  file.set(MAGIC)
  let at = MAGIC.length
  await mapInSlices(bodies, (body) => {
    view.setUint32(at, body.length)
    view.setUint32(at + 4, crc32(body))
    file.set(body, at + FRAME_HEAD)
    at += FRAME_HEAD + body.length
  })
  return file
}

/** Never rejects: damage is reported in the status. */
export async function decodeFile(folder: FolderKey, file: Uint8Array): Promise<DecodedFolderFile> {
  if (file.length < MAGIC.length) return { status: 'partial', records: [] }
  if (MAGIC.some((byte, at) => file[at] !== byte)) return { status: 'foreign', records: [] }
  let frame = readFrame(file, MAGIC.length)
  if (!frame) return { status: 'partial', records: [] }
  const header = FolderFileHeader.safeParse(open(folder, headerContext(folder), frame.body)).data
  if (!header) return { status: 'unreadable', records: [] }

  const records: FolderRecord[] = []
  for (let index = 1; index <= header.n; index++) {
    const pause = yieldIfOverdue()
    if (pause) await pause
    frame = readFrame(file, frame.end)
    if (!frame) return { status: 'partial', header, records }
    const opened = open(folder, recordContext(folder, header.f, index), frame.body)
    if (opened === undefined) return { status: 'unreadable', records: [] }
    const record = FolderRecord.safeParse(opened).data
    if (record) records.push(record)
  }
  return { status: 'ok', header, records }
}

export function bucketSize(length: number): number {
  let size = MIN_BUCKET
  while (size < length) size *= 2
  return size
}

function readFrame(file: Uint8Array, at: number): { body: Uint8Array; end: number } | undefined {
  if (file.length - at < FRAME_HEAD) return undefined
  const head = new DataView(file.buffer, file.byteOffset + at, FRAME_HEAD)
  const start = at + FRAME_HEAD
  const end = start + head.getUint32(0)
  if (end === start || end > file.length) return undefined
  const body = file.subarray(start, end)
  return crc32(body) === head.getUint32(4) ? { body, end } : undefined
}

/** Undefined if it cannot be decrypted. */
function open({ crypto, key }: FolderKey, context: string, body: Uint8Array): unknown {
  try {
    return parseForeignJson(openWithSingleKey(crypto, key, FOLDER_KEY_VERSION, utf8(context), body))
  } catch {
    return undefined
  }
}

const headerContext = ({ vaultId }: FolderKey): string => `${CONTEXTS.folderFile}|${vaultId}`
/** Binds a record to its position, so that nobody can reorder a file or combine two. */
const recordContext = ({ vaultId }: FolderKey, fileId: string, index: number): string =>
  `${CONTEXTS.folderRecord}|${vaultId}|${fileId}|${index}`
