import { spawn } from 'node:child_process'
import { LocalShells, type ScriptAnswer, type ScriptOptions } from '#rpc/local-shells'
import type { ConnectionPool, PoolConnection } from '../connect/pool.ts'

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
  return new LocalShells(() => spawn('sh', { detached: true, stdio: ['pipe', 'pipe', 'ignore'] }))
}
