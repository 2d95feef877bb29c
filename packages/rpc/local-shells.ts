import type { ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import type { Readable, Writable } from 'node:stream'

export interface ScriptOptions {
  timeoutMs: number
  maxBytes: number
  signal: AbortSignal
}

export interface ScriptAnswer {
  stdout: string
  /** Null if the script was killed. */
  exitCode: number | null
  truncated: boolean
}

/** Has to lead a process group, which is killed with everything that the scripts started. */
type ShellProcess = ChildProcess & { stdin: Writable; stdout: Readable }

/**
 * Runs scripts on this computer. Starting a program copies the memory map of the process that does it, and would hold up
 * ours, and so every terminal, for up to 50 ms each time. The shells that start these scripts are small, and are kept.
 */
export class LocalShells {
  readonly #start: () => ShellProcess
  readonly #idle: LocalShell[] = []

  constructor(start: () => ShellProcess) {
    this.#start = start
  }

  async runScript(script: string, options: ScriptOptions): Promise<ScriptAnswer> {
    let shell: LocalShell
    do shell = this.#idle.pop() ?? new LocalShell(this.#start())
    while (!shell.isAlive)
    const answer = await shell.run(script, options)
    if (shell.isAlive) this.#idle.push(shell)
    return answer
  }
}

/** Runs one script after the other, each in a shell of its own, until a script is killed or its signal aborts. */
class LocalShell {
  readonly #shell: ShellProcess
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

  constructor(shell: ShellProcess) {
    this.#shell = shell
    // A killed shell no longer reads its input.
    shell.stdin.on('error', () => {})
    shell.once('close', () => (this.isAlive = false))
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
