import { spawn } from 'node:child_process'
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
  return platform === 'win32' ? null : { runScript: runLocally }
}

function runLocally(script: string, { timeoutMs, maxBytes, signal }: ScriptOptions): Promise<ScriptAnswer> {
  return new Promise((resolve, reject) => {
    // The shell leads a process group, which is killed with everything that the script started.
    const shell = spawn('sh', { detached: true, stdio: ['pipe', 'pipe', 'ignore'] })
    const stop = (): void => {
      if (shell.pid === undefined) return
      try {
        process.kill(-shell.pid, 'SIGKILL')
      } catch {
        // The process group has already ended.
      }
    }
    const timer = setTimeout(stop, timeoutMs)
    const forget = (): void => {
      clearTimeout(timer)
      signal.removeEventListener('abort', stop)
    }
    if (signal.aborted) stop()
    else signal.addEventListener('abort', stop)

    const chunks: Buffer[] = []
    let held = 0
    let truncated = false
    shell.stdout.on('data', (chunk: Buffer) => {
      const kept = chunk.subarray(0, maxBytes - held)
      truncated ||= kept.length < chunk.length
      held += kept.length
      chunks.push(kept)
    })
    shell.once('error', (error) => {
      forget()
      reject(error)
    })
    shell.once('close', (exitCode) => {
      forget()
      resolve({ stdout: Buffer.concat(chunks).toString(), exitCode, truncated })
    })
    // A killed shell no longer reads its input.
    shell.stdin.on('error', () => {})
    shell.stdin.end(script)
  })
}
