import { localCompletionExec, sshCompletionExec } from '../completion/exec.ts'
import { foregroundPrograms } from '../completion/folder.ts'
import type { ConnectionPool } from '../connect/pool.ts'
import type { Session } from './session.ts'

/** Whoever closes a terminal waits for this answer. Without it, what the screen shows decides. */
const ANSWER_MS = 1500
const MAX_BYTES = 4096

/** These show the prompt of another shell, of which this machine knows nothing. */
const SHOW_SHELLS =
  /^(?:ssh|slogin|mosh.*|telnet|su|sudo|doas|run0|docker|podman|nerdctl|kubectl|oc|lxc|incus|machinectl|tmux.*|screen|zellij|dtach|abduco)$/

/** Whether closing the terminal would end a command. A shell at its prompt runs none, wherever it is. */
export async function runsCommand(session: Session, pool: ConnectionPool): Promise<boolean> {
  // Nothing ends with a serial line. A full-screen program would be hard to find again.
  if (!session.isAttached || (session.request.protocol === 'serial' && !session.line.isInProgram)) return false
  const { isRunning, isCertain } = session.line.command
  if (isCertain) return isRunning
  const programs = await programsOf(session, pool).catch(() => undefined)
  if (!programs || programs.some((name) => SHOW_SHELLS.test(name))) return isRunning
  if (programs.every((name) => name === '')) return false
  // Several terminals share the connection, and the host cannot say which of them runs something.
  return programs.length === 1 || isRunning
}

/** What runs in the foreground of the terminals: an empty name stands for a shell at its prompt. */
async function programsOf({ shellPid, connection, charset }: Session, pool: ConnectionPool) {
  const life = new AbortController()
  const exec = connection
    ? sshCompletionExec(pool, connection, charset)
    : shellPid !== undefined && localCompletionExec(process.platform)
  if (!exec) return undefined
  const options = { timeoutMs: ANSWER_MS, maxBytes: MAX_BYTES, signal: life.signal }
  const late = new Promise<undefined>((resolve) => setTimeout(resolve, ANSWER_MS, undefined).unref())
  try {
    const answer = await Promise.race([exec.runScript(foregroundPrograms(shellPid), options), late])
    return answer?.exitCode === 0 ? answer.stdout.split('\n').slice(0, -1) : undefined
  } finally {
    life.abort()
  }
}
