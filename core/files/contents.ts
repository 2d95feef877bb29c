import { createHash, hash } from 'node:crypto'
import { unlessMissing } from '#core-model/errors'
import {
  type Facts,
  fileError,
  type FileSystem,
  type OpenFile,
  type Opening,
  PERMISSION_BITS,
  typeOf,
} from './file-system.ts'

/** Up to this size, reading a file back is faster than computing its hash on the host. */
const READ_BACK_BYTES = 256 * 1024
const LARGEST_PIECE = 16 * 1024 * 1024

/** SHA-256 of the first `maxBytes` bytes, in hex. Read here if the host cannot compute it. */
export async function checksum(
  files: FileSystem,
  path: string,
  maxBytes: number,
  signal: AbortSignal = new AbortController().signal,
): Promise<string> {
  const { size } = await files.stat(path)
  const length = Math.min(size, maxBytes)
  if (length <= READ_BACK_BYTES) return hash('sha256', (await readContents(files, path, 0, maxBytes)).bytes)
  const known = await files.sha256(path, length, signal)
  if (known) return known
  const read = createHash('sha256')
  for (let at = 0; at < length; at += LARGEST_PIECE) {
    signal.throwIfAborted()
    read.update((await readContents(files, path, at, Math.min(LARGEST_PIECE, length - at))).bytes)
  }
  return read.digest('hex')
}

/** Of the first `size` bytes, in hex. Undefined if the host cannot tell. */
export async function hashOf(
  files: FileSystem,
  path: string,
  size: number,
  signal: AbortSignal = new AbortController().signal,
): Promise<string | undefined> {
  if (size > READ_BACK_BYTES) return files.sha256(path, size, signal)
  const { bytes } = await readContents(files, path, 0, size)
  return hash('sha256', bytes)
}

export async function readContents(
  files: FileSystem,
  path: string,
  offset: number,
  maxBytes: number,
): Promise<{ bytes: Buffer; truncated: boolean }> {
  const { size } = requireFile(path, await files.stat(path))
  // One byte more than asked for shows whether the file goes on.
  const end = offset + maxBytes + 1
  const bytes = await withFile(files.open(path, 'read'), async (file) => {
    const pieces: Buffer[] = []
    // The reported size is read in parallel. Reading then goes on to the real end: files in /proc report a size of 0.
    for (let position = offset, isAtEnd = false; position < end && !isAtEnd;) {
      const reads: Promise<Buffer>[] = []
      do {
        const length = Math.min(files.chunkBytes, end - position)
        reads.push(readFully(file, position, length, size))
        position += length
      } while (position < Math.min(size, end))
      pieces.push(...(await Promise.all(reads)))
      isAtEnd = pieces.at(-1)!.length < files.chunkBytes
    }
    return Buffer.concat(pieces)
  })
  return { bytes: bytes.subarray(0, maxBytes), truncated: bytes.length > maxBytes }
}

export async function writeContents(
  files: FileSystem,
  path: string,
  bytes: Buffer,
  opening: Extract<Opening, 'create' | 'replace' | 'append'>,
  mode?: number,
): Promise<void> {
  const existing = opening === 'create' ? undefined : await unlessMissing(files.stat(path))
  if (existing) requireFile(path, existing)
  // Only the owner may change the mode. This comes first, so that a refusal leaves the content untouched, and only if
  // the mode differs.
  if (existing && mode !== undefined && (existing.mode & PERMISSION_BITS) !== mode) await files.change(path, { mode })
  const start = opening === 'append' ? (existing?.size ?? 0) : 0
  await withFile(files.open(path, opening, mode), (file) => writeAll(files, file, start, bytes))
  if (!existing && mode !== undefined) await files.change(path, { mode })
}

/** For a file that we have made. */
export async function appendTo(files: FileSystem, path: string, bytes: Buffer): Promise<void> {
  const facts = await files.lstat(path)
  await withFile(files.openFound({ path, facts }, 'write'), (file) => writeAll(files, file, facts.size, bytes))
}

async function writeAll(files: FileSystem, file: OpenFile, start: number, bytes: Buffer): Promise<void> {
  const writes: Promise<void>[] = []
  for (let at = 0; at < bytes.length; at += files.chunkBytes) {
    writes.push(file.write(start + at, bytes.subarray(at, at + files.chunkBytes)))
  }
  await Promise.all(writes)
}

/**
 * Returns fewer than `length` bytes only at the end of the file. A short read that reaches `size` counts as the end: a
 * log may grow faster than a distant host replies. Files in /proc have a size of 0.
 */
export async function readFully(
  file: Pick<OpenFile, 'read'>,
  position: number,
  length: number,
  size: number,
): Promise<Buffer> {
  const first = await file.read(position, length)
  const reached = position + first.length
  if (first.length === length || first.length === 0 || (size > 0 && reached >= size)) return first
  return Buffer.concat([first, await readFully(file, reached, length - first.length, size)])
}

/** Always closes the file. Some file systems report a failed write only on close. */
export async function withFile<Value>(
  opening: Promise<OpenFile>,
  work: (file: OpenFile) => Promise<Value>,
): Promise<Value> {
  const file = await opening
  const value = await work(file).catch(async (error: unknown) => {
    // The error of the work matters more than one on close.
    await file.close().catch(() => {})
    throw error
  })
  await file.close()
  return value
}

/** Refuses anything but a file: opening a pipe would block until somebody writes to it. */
function requireFile(path: string, facts: Facts): Facts {
  if (typeOf(facts) !== 'file') throw fileError('SFTP_FAILURE', path, 'Not a file')
  return facts
}
