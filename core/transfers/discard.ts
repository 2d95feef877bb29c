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
  const written: { path: string; facts: Facts }[] = []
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
        const isFolder = typeOf(facts) === 'dir'
        if (!isFolder && name.includes(`.${mark}.`)) {
          if (isNeeded(path)) needed.push(path)
          else await unlessMissing(files.unlink(path))
        } else if (isWanted(path)) {
          if (isFolder) below.push(path)
          else written.push({ path, facts })
        }
      }
    })
    folders = below
  }
  if (needed.length === 0) return

  const fileOf = new Map<string, (typeof written)[number]>()
  for (const file of written) {
    for (const path of [file.path, pathAtHome(files, file.path)])
      fileOf.set(neededPath(partPath(files, path, mark)), file)
  }
  await forEachAtOnce(needed, signal, async (part) => {
    const file = fileOf.get(part)
    if (file) await writeItself(files, part, file.path, file.facts)
  })
  const lost = needed.find((part) => !fileOf.has(part))
  if (lost !== undefined)
    throw new RpcError('TRANSFER_INCOMPLETE', `Needed: ${lost}`, { variant: 'elsewhere', part: lost })
}
