import { unlessMissing } from '#core-model/errors'
import { RpcError } from '#rpc/errors'
import { type FileSystem, hasKind, typeOf } from '../files/file-system.ts'
import { Lister } from '../files/listing.ts'
import { forEachAtOnce } from '../files/walk.ts'
import { isNeeded, neededPath, partPath, writeItself } from './put-in-place.ts'

const MOST_ENTRIES = 1_000_000

/**
 * Deletes what a copy has begun beside `paths`, which it was to write, and below them. All that has its mark is its own.
 * A file that it has written in part gets the rest.
 */
export async function discardBegun(files: FileSystem, paths: readonly string[], mark: string): Promise<void> {
  const { signal } = new AbortController()
  const lister = new Lister(files, MOST_ENTRIES, signal)
  let incomplete: RpcError | undefined
  let folders = [...new Set([files.home, ...paths.map((path) => files.paths.dirname(path))])]
  for (let isWanted = (path: string): boolean => paths.includes(path); folders.length > 0; isWanted = () => true) {
    const below: string[] = []
    await forEachAtOnce(folders, signal, async (folder) => {
      const children = await lister.list(folder).catch((error: unknown) => {
        if (hasKind(error, 'SFTP_NO_SUCH_FILE') || hasKind(error, 'SFTP_PERMISSION_DENIED')) return []
        throw error
      })
      const pathOf = ({ name }: { name: string }): string => files.paths.join(folder, name)
      for (const child of children) {
        const path = pathOf(child)
        const isBegun = child.name.includes(`.${mark}.`)
        if (typeOf(child.facts) === 'dir') {
          if (isWanted(path)) below.push(path)
        } else if (isBegun && isNeeded(path)) {
          const written = children.find((other) => neededPath(partPath(files, pathOf(other), mark)) === path)
          if (written) await writeItself(files, path, pathOf(written), written.facts)
          else incomplete = new RpcError('TRANSFER_INCOMPLETE', `Needed: ${path}`, { variant: 'elsewhere', part: path })
        } else if (isBegun) await unlessMissing(files.unlink(path))
      }
    })
    folders = below
  }
  if (incomplete) throw incomplete
}
