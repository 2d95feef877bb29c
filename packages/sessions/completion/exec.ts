import { spawn } from 'node:child_process'
import type { ConnectionPool, PoolConnection } from '../connect/pool.ts'

interface ScriptOptions {
  timeoutMs: number
  maxBytes: number
  signal: AbortSignal
}

interface ScriptAnswer {
  stdout: string
  /** Null for a script that was ended. */
  exitCode: number | null
  truncated: boolean
}

/** Runs a script in a shell beside the terminal. */
export interface CompletionExec {
  runScript(script: string, options: ScriptOptions): Promise<ScriptAnswer>
}

export function sshCompletionExec(pool: ConnectionPool, connection: PoolConnection): CompletionExec {
  return {
    runScript: (stdin, { timeoutMs, maxBytes, signal }) =>
      pool.exec(connection, { command: 'sh', stdin, timeoutMs, maxOutputBytes: maxBytes }, signal),
  }
}

/** Null on Windows, which has no such shell. */
export function localCompletionExec(platform: NodeJS.Platform): CompletionExec | null {
  return platform === 'win32' ? null : { runScript: runLocally }
}

function runLocally(script: string, { timeoutMs, maxBytes, signal }: ScriptOptions): Promise<ScriptAnswer> {
  return new Promise((resolve, reject) => {
    // It leads a group of its own, which is killed with all that the script has started.
    const shell = spawn('sh', { detached: true, stdio: ['pipe', 'pipe', 'ignore'] })
    const stop = (): void => {
      if (shell.pid === undefined) return
      try {
        process.kill(-shell.pid, 'SIGKILL')
      } catch {
        // It has ended already.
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
    // A shell that was killed reads no more of it.
    shell.stdin.on('error', () => {})
    shell.stdin.end(script)
  })
}
