import { unlessMissing } from '#core-model/errors'
import { RpcError } from '#rpc/errors'
import { type Facts, type FileSystem, hasKind, typeOf } from '../files/file-system.ts'
import { Lister } from '../files/listing.ts'
import { forEachAtOnce } from '../files/walk.ts'
import { isNeeded, neededPath, partPath, pathAtHome, writeItself } from './put-in-place.ts'

const MOST_ENTRIES = 1_000_000

/**
 * Deletes what a copy has begun beside `paths`, which it was to write, and below them. All that has its mark is its own.
 * A file that it has written in part gets the rest.
 */
export async function discardBegun(files: FileSystem, paths: readonly string[], mark: string): Promise<void> {
  const { signal } = new AbortController()
  const lister = new Lister(files, MOST_ENTRIES, signal)
  const needed: string[] = []
  const others: { path: string; facts: Facts }[] = []
  let folders = [...new Set([files.home, ...paths.map((path) => files.paths.dirname(path))])]
  for (let isWanted = (path: string): boolean => paths.includes(path); folders.length > 0; isWanted = () => true) {
    const below: string[] = []
    await forEachAtOnce(folders, signal, async (folder) => {
      const children = await lister.list(folder).catch((error: unknown) => {
        if (hasKind(error, 'SFTP_NO_SUCH_FILE') || hasKind(error, 'SFTP_PERMISSION_DENIED')) return []
        throw error
      })
      for (const { name, facts } of children) {
        const path = files.paths.join(folder, name)
        if (typeOf(facts) === 'dir') {
          if (isWanted(path)) below.push(path)
        } else if (!name.includes(`.${mark}.`)) others.push({ path, facts })
        else if (isNeeded(path)) needed.push(path)
        else await unlessMissing(files.unlink(path))
      }
    })
    folders = below
  }
  if (needed.length > 0) await complete(files, needed, others, mark)
}

async function complete(
  files: FileSystem,
  needed: readonly string[],
  others: readonly { path: string; facts: Facts }[],
  mark: string,
): Promise<void> {
  const partOf = (path: string): string => neededPath(partPath(files, path, mark))
  const written = new Map(others.map((file) => [partOf(file.path), file]))
  for (const file of others) written.set(partOf(pathAtHome(files, file.path)), file)
  await forEachAtOnce(needed, new AbortController().signal, async (part) => {
    const file = written.get(part)
    if (file) await writeItself(files, part, file.path, file.facts)
  })
  const lost = needed.find((part) => !written.has(part))
  if (lost === undefined) return
  throw new RpcError('TRANSFER_INCOMPLETE', `Needed: ${lost}`, { variant: 'elsewhere', part: lost })
}
