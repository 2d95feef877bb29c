import { realpath, rename, stat } from 'node:fs/promises'
import type { ProfileContext } from '../context/context.ts'
import { replaceWhole } from './write-whole.ts'

/**
 * Writes a file of the person's own. Links to an existing one stay, and all else that hangs on it, such as its owner and
 * access lists, unless it allows more than `mode`: then a new file takes its place.
 */
export async function writeChosenFile(
  context: Pick<ProfileContext, 'core'>,
  path: string,
  content: string | Uint8Array | AsyncIterable<string | Uint8Array>,
  mode = 0o600,
): Promise<void> {
  const existing = await stat(path).catch(() => undefined)
  const isFile = existing?.isFile() === true
  // Whoever may read more than `mode` allows may have the old file open, and would read the new content.
  const isKept = isFile && (existing.mode & 0o777 & ~mode) === 0
  const replaceContent = async (part: string, file: string): Promise<void> => {
    const target = { kind: 'local' } as const
    await (await context.core()).request('fs.replace', { target, path: file, part: { target, path: part } })
  }
  const file = isFile ? await realpath(path) : path
  await replaceWhole(file, (part) => part.writeFile(content), mode, isKept ? replaceContent : rename)
}
