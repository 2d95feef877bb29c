import type { Stats } from 'node:fs'
import { chmod, lstat } from 'node:fs/promises'

/**
 * Checks for folders and files that only this user can access. Windows protects the user's folders itself, and has no
 * such ids.
 */

export const isOwnedByOther = ({ uid }: Stats): boolean => process.getuid !== undefined && uid !== process.getuid()

export const isOpenToOthers = ({ mode }: Stats): boolean => process.platform !== 'win32' && (mode & 0o077) !== 0

export async function closeToOthers(path: string, entry: Stats): Promise<void> {
  if (isOpenToOthers(entry)) await chmod(path, 0o700)
}

/** The entry itself: links are not followed. */
export async function entryAt(path: string): Promise<Stats | undefined> {
  return lstat(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT' || error.code === 'ENOTDIR') return undefined
    throw error
  })
}
