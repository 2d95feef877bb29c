import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { validationError } from '#services/vault-rules'

export function expandHome(path: string, home: string): string {
  return /^~(?:$|[/\\])/.test(path) ? join(home, path.slice(1)) : path
}

interface Limits {
  maxBytes?: number
  notAFile?: string
  tooLarge?: string
}

/** A file that a person named. A device or a pipe would be read for ever. */
export async function readChosenFile(path: string, limits: Limits = {}): Promise<Buffer> {
  const { maxBytes = Infinity, notAFile = 'Choose a file, not a device, a pipe or a folder', tooLarge = '' } = limits
  const found = await stat(path)
  if (!found.isFile()) throw validationError(notAFile)
  if (found.size > maxBytes) throw validationError(tooLarge)
  return readFile(path)
}
