import { mkdir, open, readdir, rename, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { randomBytes } from 'node:crypto'
import { isKeyFileName } from '#sync/folder/file-names'
import type { FolderIo } from '#sync/folder/folder-io'

/** Keeps our files apart from the person's own in the chosen folder. */
const SUBFOLDER = 'Velmarch Sync'

/**
 * If the person chooses our subfolder itself, its parent is meant: other devices would not find a second one inside.
 */
export async function sharedFolderOf(chosen: string): Promise<string> {
  if (basename(chosen) !== SUBFOLDER) return chosen
  // Another folder may have the same name.
  const names = await readdir(chosen).catch(() => [])
  return names.some(isKeyFileName) ? dirname(chosen) : chosen
}

/** The shared folder on this computer. Files appear under their names only when completely written. */
export function nodeFolderIo(root: string): FolderIo {
  const folder = join(root, SUBFOLDER)

  /** Never creates the chosen folder itself: it is missing while its drive is not connected. */
  async function makeFolder(): Promise<void> {
    if (!(await stat(root)).isDirectory()) throw new Error(`${root} is not a folder`)
    await mkdir(folder).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error
    })
  }

  return {
    async list() {
      await makeFolder()
      const entries = (await readdir(folder, { withFileTypes: true })).filter((entry) => entry.isFile())
      const described = entries.map(({ name }) =>
        stat(join(folder, name)).then(
          ({ size, mtimeMs }) => ({ name, size, modifiedAt: mtimeMs }),
          // The program that syncs the folder has deleted the file meanwhile.
          () => undefined,
        ),
      )
      return (await Promise.all(described)).filter((entry) => entry !== undefined)
    },

    async read(name, position, length) {
      await using file = await open(join(folder, name))
      const bytes = new Uint8Array(Math.min(length, Math.max(0, (await file.stat()).size - position)))
      let filled = 0
      while (filled < bytes.length) {
        const { bytesRead } = await file.read(bytes, filled, bytes.length - filled, position + filled)
        if (bytesRead === 0) break
        filled += bytesRead
      }
      return bytes.subarray(0, filled)
    },

    async write(name, bytes) {
      await makeFolder()
      // Not `writeWhole`: it flushes the folder too, which network shares and cloud drives refuse in many ways.
      const temporary = join(folder, `.${name}.${randomBytes(4).toString('hex')}.tmp`)
      try {
        const file = await open(temporary, 'wx', 0o600)
        try {
          await file.writeFile(bytes)
          await file.sync()
        } finally {
          await file.close()
        }
        await rename(temporary, join(folder, name))
      } catch (error) {
        // The first error is the one to report.
        await rm(temporary, { force: true }).catch(() => {})
        throw error
      }
    },

    remove: (name) => rm(join(folder, name), { force: true }),
  }
}
