/*
 * Runs the tmux scripts on a host and returns their parsed answers. A caller first gets a runner
 * for a terminal or a host, then passes it to the functions that probe, list, change or search;
 * each of these runs one script and hands its output to the parsers. The runner is valid only as
 * long as its connection, which may be opened just for the work.
 */
import { errorWithText } from '#core-model/error-text'
import type { TmuxChange, TmuxListing, TmuxPlace } from '#contract/ipc/views/tmux'
import type { ConnectionPool, PoolConnection } from '../connect/pool.ts'
import { withHostConnection } from '../session/host-ops.ts'
import type { SessionManager } from '../session/manager.ts'
import {
  parseTmuxCapture,
  parseTmuxList,
  parseTmuxProbe,
  hasMarker,
  searchTmuxCapture,
  type TmuxHit,
  type TmuxProbe,
} from './answers.ts'
import { tmuxCaptureScript, tmuxChangeScript, tmuxListScript, tmuxProbeScript } from './scripts.ts'

const SCRIPT_TIMEOUT_MS = 10_000
const SCRIPT_MAX_BYTES = 256 * 1024

/** Runs a script on the terminal's host, in a channel of its own, and returns the output. */
export type TmuxRunner = (script: string) => Promise<string>

export function tmuxExecRunner(pool: ConnectionPool, connection: PoolConnection): TmuxRunner {
  // The script goes to the standard input of `sh`, so it needs no quoting as a command line.
  return async (stdin) => {
    const { stdout, exitCode } = await pool.exec(connection, {
      command: 'sh',
      stdin,
      timeoutMs: SCRIPT_TIMEOUT_MS,
      maxOutputBytes: SCRIPT_MAX_BYTES,
    })
    // An incomplete output would look like a host without sessions.
    if (exitCode === null) throw errorWithText('TIMEOUT_tmux')
    return stdout
  }
}

/** For a terminal that is not connected, uses another connection to its host, or opens one for the work. */
export async function withTmuxRunner<Value>(
  sessions: SessionManager,
  place: TmuxPlace,
  work: (run: TmuxRunner) => Promise<Value>,
): Promise<Value> {
  const pool = sessions.connections
  const workOn = (connection: PoolConnection) => work(tmuxExecRunner(pool, connection))
  // The terminal's own connection comes first. Without one, its host id is used, and a terminal
  // that has no host id either cannot be served.
  const session = 'sessionId' in place ? sessions.find(place.sessionId) : undefined
  if (session?.connection) return workOn(session.connection)
  const hostId = 'hostId' in place ? place.hostId : session?.hostId
  if (!hostId) throw errorWithText('NOT_CONNECTED_session')
  return withHostConnection(pool, hostId, workOn)
}

export async function probeTmux(run: TmuxRunner, name: string): Promise<TmuxProbe> {
  return parseTmuxProbe(await run(tmuxProbeScript(name)))
}

export async function listTmuxSessions(run: TmuxRunner): Promise<TmuxListing> {
  return parseTmuxList(await run(tmuxListScript))
}

/**
 * The script prints "done" only if its check and the tmux command both succeeded. A host without
 * tmux prints no "done" either, so "absent" must be tested first to give the right error.
 */
export async function changeTmux(run: TmuxRunner, change: TmuxChange): Promise<void> {
  const stdout = await run(tmuxChangeScript(change))
  if (hasMarker(stdout, 'absent')) throw new Error('tmux is not installed on this host')
  if (!hasMarker(stdout, 'done')) throw new Error('tmux did not do it (it may have ended or been renamed meanwhile)')
}

/**
 * The script is the same for each query. The matching happens here, so the query needs no shell
 * quoting.
 */
export async function searchTmux(run: TmuxRunner, query: string): Promise<TmuxHit[]> {
  return searchTmuxCapture(parseTmuxCapture(await run(tmuxCaptureScript)), query)
}
