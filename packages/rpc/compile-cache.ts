import { mkdirSync, statSync } from 'node:fs'
import { enableCompileCache } from 'node:module'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'

const WRITABLE_BY_OTHERS = 0o022

/**
 * Makes modules load in half the time. The main process and the core call this before loading the others. Cached code
 * is executed, so it must not be in Node's default folder: any user could have created that in the temporary folder.
 */
export function enablePrivateCompileCache(): void {
  try {
    const folder = join(cacheFolder(), 'velmarch')
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    const { uid, mode } = statSync(folder)
    // With sudo, the home folder may belong to another user. On Windows there are no such ids, and the system protects
    // the folder.
    if (!process.getuid || (uid === process.getuid() && !(mode & WRITABLE_BY_OTHERS))) enableCompileCache(folder)
  } catch {
    // Without the cache, starting only takes longer.
  }
}

function cacheFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Caches')
  const named = process.env[process.platform === 'win32' ? 'LOCALAPPDATA' : 'XDG_CACHE_HOME']
  return named && isAbsolute(named) ? named : join(homedir(), '.cache')
}
