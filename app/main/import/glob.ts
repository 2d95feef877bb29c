import { readdir, stat } from 'node:fs/promises'
import { join, parse } from 'node:path'
import { errorWithText } from '#core-model/error-text'
import { hasGlobChars, matchesNameGlob } from '#import/ssh-config/includes'
import { mapInSlices } from '#store/time-slice'

/** A pattern with a few stars could otherwise walk the whole disk. */
const MAX_MATCHES = 10_000

/** The regular files that match an absolute Include pattern, in the order in which ssh reads them. */
export async function globFiles(pattern: string): Promise<string[]> {
  const { root } = parse(pattern)
  let paths = [root]
  for (const segment of pattern.slice(root.length).split(/[/\\]/)) {
    const below: string[] = []
    for (const folder of paths) {
      for (const name of hasGlobChars(segment) ? await namesLike(segment, folder) : [segment])
        below.push(join(folder, name))
      if (below.length > MAX_MATCHES) throw errorWithText('VALIDATION_importFiles', { pattern, max: MAX_MATCHES })
    }
    paths = below
  }
  const files = []
  for (const path of paths) if ((await stat(path).catch(ifMissing))?.isFile()) files.push(path)
  return files
}

/** Rethrows every error except that the file does not exist. */
export function ifMissing(error: NodeJS.ErrnoException): undefined {
  if (error.code !== 'ENOENT' && error.code !== 'ENOTDIR') throw error
}

async function namesLike(glob: string, folder: string): Promise<string[]> {
  const names = (await readdir(folder).catch(ifMissing)) ?? []
  return (await mapInSlices(names, (name) => (matchesNameGlob(glob, name) ? [name] : []))).flat().sort()
}
