import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { RpcError } from '#rpc/errors'
import { findProgram, spawnProgram } from '../programs.ts'
import { securityKeyError } from './security-key-errors.ts'

// OpenSSH's own programs access the security keys: they support the devices of every vendor and platform.

const ASKPASS = fileURLToPath(new URL('./askpass.sh', import.meta.url))

export interface ToolOptions {
  folder: string
  pin?: string | undefined
  signal: AbortSignal
  /** Called when the program prints its first output. */
  onOutput?: () => void
}

/** Runs the work with a temporary folder that only this user can read, and always removes it afterwards. */
export async function inOwnFolder<Value>(work: (folder: string) => Promise<Value>): Promise<Value> {
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-key-'))
  const remove = (): void => rmSync(folder, { recursive: true, force: true })
  process.once('exit', remove)
  try {
    return await work(folder)
  } finally {
    process.off('exit', remove)
    remove()
  }
}

/** Runs an OpenSSH program to its end and returns its log. The PIN is the only prompt that is answered. */
export async function runTool(name: string, args: readonly string[], options: ToolOptions): Promise<string> {
  const { folder, pin = '', signal, onOutput } = options
  const program = findProgram(name)
  if (!program) throw new RpcError('KEY_UNSUPPORTED', `The program ${name} is not installed`)
  signal.throwIfAborted()
  const env = {
    ...process.env,
    SSH_ASKPASS: ASKPASS,
    SSH_ASKPASS_REQUIRE: 'force',
    VELMARCH_KEY_FOLDER: folder,
    VELMARCH_KEY_PIN: pin,
  }
  // A process group of its own: the helper process that waits for the touch must end too.
  const child = spawnProgram(program, args, { cwd: folder, env, detached: true })
  child.stdin.destroy()
  const stop = (): void => {
    try {
      process.kill(-child.pid!)
    } catch {
      // The process has already ended.
    }
  }
  let log = ''
  child.stderr.setEncoding('utf8').on('data', (text: string) => (log += text))
  child.stdout.once('data', () => onOutput?.()).resume()
  const ended = new Promise((resolve, reject) => child.once('error', reject).once('close', resolve))
  signal.addEventListener('abort', stop)
  process.once('exit', stop)
  try {
    if ((await ended) === 0) return log
    const wasPinAsked = existsSync(join(folder, 'asked'))
    throw securityKeyError(log, wasPinAsked ? (pin ? 'pinInvalid' : 'pinRequired') : undefined)
  } finally {
    signal.removeEventListener('abort', stop)
    process.off('exit', stop)
  }
}
