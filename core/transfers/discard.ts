import { unlessMissing } from '#core-model/errors'
import { type FileSystem, hasKind, typeOf } from '../files/file-system.ts'
import { Lister } from '../files/listing.ts'
import { forEachAtOnce } from '../files/walk.ts'

const MOST_ENTRIES = 1_000_000

/**
 * Deletes what a copy has begun beside `paths`, which it was to write, and below them. All that has its mark is its own,
 * and nothing else is touched.
 */
export async function discardBegun(files: FileSystem, paths: readonly string[], mark: string): Promise<void> {
  const { signal } = new AbortController()
  const lister = new Lister(files, MOST_ENTRIES, signal)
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
        } else if (name.includes(`.${mark}.`)) await unlessMissing(files.unlink(path))
      }
    })
    folders = below
  }
}
