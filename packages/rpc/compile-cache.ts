import { mkdirSync, statSync } from 'node:fs'
import { enableCompileCache } from 'node:module'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'

const WRITABLE_BY_OTHERS = 0o022

/**
 * For the main process and the core, before the rest loads: from the cache their modules come up in half the time.
 * What lies there is run, so it is never Node's own choice, a folder that any user can lay out under the temporary one.
 */
export function enablePrivateCompileCache(): void {
  try {
    const folder = join(cacheFolder(), 'velmarch')
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    const { uid, mode } = statSync(folder)
    // Under sudo the home folder may be another user's. Windows has no such numbers, and guards the folder itself.
    if (!process.getuid || (uid === process.getuid() && !(mode & WRITABLE_BY_OTHERS))) enableCompileCache(folder)
  } catch {
    // Without a cache the start is only slower.
  }
}

function cacheFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Caches')
  const named = process.env[process.platform === 'win32' ? 'LOCALAPPDATA' : 'XDG_CACHE_HOME']
  return named && isAbsolute(named) ? named : join(homedir(), '.cache')
}
