import { execFile, spawn } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import { promisify } from 'node:util'

const ANSWER_TIMEOUT_MS = 10_000
/** An opener may run as long as what it opened. One that finds nothing to open with fails well within this time. */
const OPENER_TIMEOUT_MS = 2000

/** The first of these programs that is installed. */
export function findProgram(...names: string[]): string | undefined {
  const folders = (process.env['PATH'] ?? '').split(delimiter).filter(Boolean)
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).find(isProgram)
}

/** The output of a short program. */
export async function outputOf(program: string, ...args: string[]): Promise<string> {
  const { stdout } = await promisify(execFile)(program, args, { timeout: ANSWER_TIMEOUT_MS })
  return stdout.trim()
}

/** Opens an address or an absolute path in the system's program for it, which outlives this process. */
export function openOutside(target: string): Promise<void> {
  const [program, ...args] = openerOf(process.platform)
  return new Promise((resolve, reject) => {
    const child = spawn(program, [...args, target], { detached: true, stdio: 'ignore' })
    const timer = setTimeout(resolve, OPENER_TIMEOUT_MS)
    child.unref()
    child.once('error', (cause) => reject(new Error(`${program} could not be started`, { cause })))
    child.once('close', (status) => {
      clearTimeout(timer)
      if (status === 0) resolve()
      else reject(new Error(`No program could open it (${program} ended with status ${status})`))
    })
  })
}

function openerOf(platform: string): [string, ...string[]] {
  if (platform === 'win32') return ['rundll32', 'url.dll,FileProtocolHandler']
  return [platform === 'darwin' ? 'open' : 'xdg-open']
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}
