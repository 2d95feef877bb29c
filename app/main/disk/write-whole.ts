import { hash } from 'node:crypto'
import { type FileHandle, mkdir, open, rename, rm } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { isVelmarchError } from '#core-model/errors'
import { TaskQueue } from '#core-model/task-queue'

type PutInPlace = (temporary: string, file: string) => Promise<void>

/** Pending writes by file: two at once would share the temporary name. */
const writing = new Map<string, { queue: TaskQueue; count: number }>()

/**
 * Replaces a file of the application atomically: after any failure or power cut it has either all of its old content or
 * all of the new. For a file of the person's own, there is `writeChosenFile`.
 * Creates a missing folder. Only this user can read either, unless `mode` says otherwise.
 */
export function writeWhole(
  path: string,
  content: string | Uint8Array | AsyncIterable<string | Uint8Array>,
  mode = 0o600,
): Promise<void> {
  return replaceWhole(path, (file) => file.writeFile(content), mode)
}

/**
 * Like `writeWhole`, but `fill` writes the empty file beside the final one. A writer that needs its path is safe only in
 * a folder of our own: elsewhere, somebody could put a link to another file there meanwhile. `putInPlace` moves the
 * complete file to its final name.
 */
export async function replaceWhole(
  path: string,
  fill: (file: FileHandle, temporary: string) => Promise<unknown>,
  mode = 0o600,
  putInPlace: PutInPlace = rename,
): Promise<void> {
  const file = resolve(path)
  const writes = writing.get(file) ?? { queue: new TaskQueue(), count: 0 }
  writing.set(file, writes)
  writes.count++
  try {
    await writes.queue.run(() => replace(file, fill, mode, putInPlace))
  } finally {
    if (--writes.count === 0) writing.delete(file)
  }
}

/**
 * A name that no user file has. It is the same each time, so that the next write replaces what a crash has left, and
 * its length does not depend on the file's name.
 */
export function temporaryPathOf(file: string): string {
  return join(dirname(file), `velmarch-${hash('sha256', basename(file)).slice(0, 32)}.tmp`)
}

/** Makes renames in a folder survive a power cut. */
export async function syncDir(folder: string): Promise<void> {
  // Windows cannot open a folder; some file systems elsewhere cannot flush one, and say so with EINVAL.
  if (process.platform === 'win32') return
  await flushAfter(await open(folder, 'r')).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EINVAL') throw error
  })
}

async function replace(
  file: string,
  fill: Parameters<typeof replaceWhole>[1],
  mode: number,
  putInPlace: PutInPlace,
): Promise<void> {
  const temporary = temporaryPathOf(file)
  await mkdir(dirname(file), { recursive: true, mode: 0o700 })
  // A leftover under that name may be readable by others, or be a link to another file.
  await rm(temporary, { force: true })
  const handle = await open(temporary, 'wx', mode)
  try {
    await flushAfter(handle, () => fill(handle, temporary))
    await putInPlace(temporary, file)
  } catch (error) {
    // The first failure is the one to report. After this one, only the temporary file has all of the new content.
    if (!isVelmarchError(error, 'TRANSFER_INCOMPLETE')) await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
  await syncDir(dirname(file))
}

async function flushAfter(handle: FileHandle, write?: () => Promise<unknown>): Promise<void> {
  try {
    await write?.()
    await handle.sync()
  } finally {
    await handle.close()
  }
}
