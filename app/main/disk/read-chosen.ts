import { constants, open } from 'node:fs/promises'
import { join } from 'node:path'
import { errorWithText } from '#core-model/error-text'

export function expandHome(path: string, home: string): string {
  return /^~(?:$|[/\\])/.test(path) ? join(home, path.slice(1)) : path
}

/** Reads a file that a person chose. Refuses devices and pipes, which would never end. */
export async function readChosenFile(path: string, maxBytes = Infinity): Promise<Buffer> {
  // Without O_NONBLOCK, opening a pipe would wait for a writer.
  await using file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK)
  const found = await file.stat()
  if (!found.isFile()) throw errorWithText('VALIDATION_unreadable', { path })
  if (found.size > maxBytes) throw errorWithText('VALIDATION_importSize', { mib: maxBytes / 2 ** 20 })
  const room = Buffer.alloc(found.size + 1)
  let filled = 0
  while (filled < room.length) {
    const { bytesRead } = await file.read(room, filled, room.length - filled, filled)
    if (bytesRead === 0) return room.subarray(0, filled)
    filled += bytesRead
  }
  throw errorWithText('VALIDATION_fileMoved')
}
