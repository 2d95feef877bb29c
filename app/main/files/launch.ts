import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { win32 } from 'node:path'
import { allowMemoryInDumps } from '#rpc/core-dumps'
import { userEnvironment } from '../sidecar/environment.ts'

/** Opens a file in a program, and settles once that runs. No shell reads the path. */
export async function launchApp(app: string, path: string): Promise<void> {
  const [program, ...args] = launchCommand(process.platform, app, path)
  const child = spawn(program, args, { env: userEnvironment(), detached: true, stdio: 'ignore' })
  child.unref()
  await once(child, 'spawn')
  allowMemoryInDumps(child.pid!)
}

export function launchCommand(platform: string, app: string, path: string): [string, ...string[]] {
  if (platform === 'darwin' && app.endsWith('.app')) return ['open', '-a', app, path]
  return [platform === 'win32' ? windowsProgram(app, process.env, existsSync) : app, path]
}

/** Throws for a batch file: only a shell runs one, and it would read the file's name as commands. */
export function windowsProgram(app: string, env: NodeJS.ProcessEnv, exists: (path: string) => boolean): string {
  const partsOf = (list = '') => list.split(';').filter((part) => part !== '')
  const extensions = partsOf(env['PATHEXT'] || '.COM;.EXE;.BAT;.CMD')
  const folders = /[\\/]|\.[a-z\d]+$/i.test(app) ? [] : partsOf(env['Path'] ?? env['PATH'])
  const candidates = folders.flatMap((folder) => extensions.map((ext) => win32.join(folder, app + ext.toLowerCase())))
  const file = candidates.find(exists) ?? app
  if (!/\.(?:cmd|bat)$/i.test(file)) return file
  throw new Error(
    `${file} is a script, not a program. Choose the program's .exe instead (for VS Code: Code.exe in its install folder).`,
  )
}
