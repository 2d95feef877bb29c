import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import type { ConnectionPool, PoolConnection } from '../connect/pool.ts'

interface ScriptOptions {
  timeoutMs: number
  maxBytes: number
  signal: AbortSignal
}

interface ScriptAnswer {
  stdout: string
  /** Null if the script was killed. */
  exitCode: number | null
  truncated: boolean
}

/** Runs scripts in a shell of their own on the terminal's machine. */
export interface CompletionExec {
  runScript(script: string, options: ScriptOptions): Promise<ScriptAnswer>
}

/** The charset is that of the terminal, so that a name which is typed there has the bytes that were read. */
export function sshCompletionExec(pool: ConnectionPool, connection: PoolConnection, charset: string): CompletionExec {
  return {
    runScript: (stdin, { timeoutMs, maxBytes, signal }) =>
      pool.exec(connection, { command: 'sh', stdin, charset, timeoutMs, maxOutputBytes: maxBytes }, signal),
  }
}

/** Null on Windows, which has no POSIX shell. */
export function localCompletionExec(platform: NodeJS.Platform): CompletionExec | null {
  if (platform === 'win32') return null
  const idle: LocalShell[] = []
  return {
    async runScript(script, options) {
      let shell: LocalShell
      do shell = idle.pop() ?? new LocalShell()
      while (!shell.isAlive)
      const answer = await shell.run(script, options)
      if (shell.isAlive) idle.push(shell)
      return answer
    },
  }
}

/**
 * Runs one script after the other, each in a shell of its own, until a script is killed or its signal aborts. Starting a
 * program copies the memory map of the process that does it, and would hold up ours, and so every terminal, for 50 ms
 * each time. This shell is small.
 */
class LocalShell {
  /** Leads a process group, which is killed with everything that the scripts started. */
  readonly #shell = spawn('sh', { detached: true, stdio: ['pipe', 'pipe', 'ignore'] })
  readonly #mark = `end-${randomUUID()}`
  readonly #kill = (): void => {
    if (!this.isAlive || this.#shell.pid === undefined) return
    this.isAlive = false
    try {
      process.kill(-this.#shell.pid, 'SIGKILL')
    } catch {
      // The process group has already ended.
    }
  }
  isAlive = true

  constructor() {
    // A killed shell no longer reads its input.
    this.#shell.stdin.on('error', () => {})
    this.#shell.once('close', () => (this.isAlive = false))
  }

  run(script: string, { timeoutMs, maxBytes, signal }: ScriptOptions): Promise<ScriptAnswer> {
    const { stdin, stdout } = this.#shell
    const { promise, resolve, reject } = Promise.withResolvers<ScriptAnswer>()
    const chunks: Buffer[] = []
    let held = 0
    let printed = 0
    let end = ''
    const finish = (length: number, exitCode: number | null): void =>
      resolve({
        stdout: Buffer.concat(chunks).subarray(0, length).toString(),
        exitCode,
        truncated: length > maxBytes,
      })
    const onData = (chunk: Buffer): void => {
      const kept = chunk.subarray(0, maxBytes - held)
      held += kept.length
      printed += chunk.length
      chunks.push(kept)
      // The last line may arrive in parts.
      end = (end + chunk.toString('latin1')).slice(-this.#mark.length - '255\n'.length)
      if (end.startsWith(this.#mark) && end.endsWith('\n'))
        finish(printed - end.length, Number(end.slice(this.#mark.length)))
    }
    const onClose = (): void => finish(printed, null)
    const timer = setTimeout(this.#kill, timeoutMs)
    stdout.on('data', onData)
    this.#shell.once('error', reject).once('close', onClose)
    // Stays as long as the shell, so that an idle one ends as well.
    signal.addEventListener('abort', this.#kill)
    if (signal.aborted) this.#kill()
    stdin.write(`sh <<'${this.#mark}'\n${script}\n${this.#mark}\nprintf '${this.#mark}%3d\\n' $?\n`)
    return promise.finally(() => {
      clearTimeout(timer)
      if (!this.isAlive) signal.removeEventListener('abort', this.#kill)
      stdout.off('data', onData)
      this.#shell.off('error', reject).off('close', onClose)
    })
  }
}
