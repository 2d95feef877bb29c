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
/** Larger than any record. What somebody without the key puts into the folder must not fill the memory. */
const MAX_FRAME = 64 * 1024 * 1024
/** Enough for most files. */
const PIECE = 1024 * 1024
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

/** Damage is reported in the status. Rejects only if `read` does. */
export async function decodeFile(folder: FolderKey, read: ReadPart): Promise<DecodedFolderFile> {
  const take = takeFrom(read)
  const magic = await take(MAGIC.length)
  if (!magic) return { status: 'partial', records: [] }
  if (MAGIC.some((byte, at) => magic[at] !== byte)) return { status: 'foreign', records: [] }
  const first = await readFrame(take)
  if (!first) return { status: 'partial', records: [] }
  const header = FolderFileHeader.safeParse(open(folder, headerContext(folder), first)).data
  if (!header) return { status: 'unreadable', records: [] }

  const records: FolderRecord[] = []
  for (let index = 1; index <= header.n; index++) {
    const pause = yieldIfOverdue()
    if (pause) await pause
    const frame = await readFrame(take)
    if (!frame) return { status: 'partial', header, records }
    const opened = open(folder, recordContext(folder, header.f, index), frame)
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

type ReadPart = (position: number, length: number) => Promise<Uint8Array>
/** Returns the next bytes of a file, or undefined if it ends before. */
type Take = (length: number) => Promise<Uint8Array | undefined>

function takeFrom(read: ReadPart): Take {
  let rest: Uint8Array = new Uint8Array()
  let position = 0
  return async (length) => {
    if (rest.length < length) {
      const more = await read(position, Math.max(PIECE, length - rest.length))
      position += more.length
      rest = Buffer.concat([rest, more])
    }
    if (rest.length < length) return undefined
    const taken = rest.subarray(0, length)
    rest = rest.subarray(length)
    return taken
  }
}

async function readFrame(take: Take): Promise<Uint8Array | undefined> {
  const head = await take(FRAME_HEAD)
  if (!head) return undefined
  const view = new DataView(head.buffer, head.byteOffset, FRAME_HEAD)
  const length = view.getUint32(0)
  const body = length > 0 && length <= MAX_FRAME ? await take(length) : undefined
  return body && crc32(body) === view.getUint32(4) ? body : undefined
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
