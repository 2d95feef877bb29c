import { internalError } from '#core-model/errors'
import { errorWithText } from '#core-model/error-text'
import { constants, open } from 'node:fs/promises'
import { join } from 'node:path'

export function expandHome(path: string, home: string): string {
  return /^~(?:$|[/\\])/.test(path) ? join(home, path.slice(1)) : path
}

interface Limits {
  maxBytes?: number
  notAFile?: string
  tooLarge?: string
}

/** Reads a file that a person chose. Refuses devices and pipes, which would never end. */
export async function readChosenFile(path: string, limits: Limits = {}): Promise<Buffer> {
  const { maxBytes = Infinity, notAFile = 'Choose a file, not a device, a pipe or a folder', tooLarge = '' } = limits
  // Without O_NONBLOCK, opening a pipe would wait for a writer.
  await using file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK)
  const found = await file.stat()
  if (!found.isFile()) throw internalError('VALIDATION', notAFile)
  if (found.size > maxBytes) throw internalError('VALIDATION', tooLarge, { max: maxBytes })
  const room = Buffer.alloc(found.size + 1)
  let filled = 0
  while (filled < room.length) {
    const { bytesRead } = await file.read(room, filled, room.length - filled, filled)
    if (bytesRead === 0) return room.subarray(0, filled)
    filled += bytesRead
  }
  throw errorWithText('VALIDATION_fileMoved')
}
