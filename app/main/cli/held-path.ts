import { constants } from 'node:fs'
import { open, readlink, symlink } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { CliHandlerError } from '#cli/errors'
import { makePrivateFolder, removeFolder } from '../disk/private-folder.ts'

const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants

/**
 * Connecting may have taken minutes, and a script can put a link in place of its file or folder at any moment. So that is
 * opened first, `check` gets its real path, and `work` a path of the same name that leads to it whatever happens then.
 */
export async function withHeldPath<Value>(
  path: string,
  check: (path: string) => Promise<unknown>,
  work: (path: string) => Promise<Value>,
): Promise<Value> {
  await check(path)
  // Other systems cannot name what is open.
  if (process.platform !== 'linux') return work(path)
  const changed = () => new CliHandlerError('FORBIDDEN', `${path} was replaced while it was being checked`)
  const entry = await open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK).catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'EACCES' ? error : changed()
  })
  const folder = await makePrivateFolder(tmpdir(), 'velmarch-cli-')
  try {
    const held = `/proc/${process.pid}/fd/${entry.fd}`
    await check(await readlink(held))
    const stats = await entry.stat()
    if (stats.isFile() && stats.nlink > 1) throw changed()
    const link = join(folder, basename(path))
    await symlink(held, link)
    return await work(link)
  } finally {
    await removeFolder(folder)
    await entry.close()
  }
}
