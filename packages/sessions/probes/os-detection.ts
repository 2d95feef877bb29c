import { DETECTED_FIELDS, type Host } from '#core-model/hosts/hosts'
import { createLogger } from '#core-model/logger'
import type { LoginShell } from '#core-model/snippets/snippet-template'
import { errorKind, toErrorData } from '../connect/errors.ts'
import type { ConnectionPool, PoolConnection } from '../connect/pool.ts'
import type { SessionDeps } from '../connect/ports.ts'
import { stillLeads } from '../connect/still-leads.ts'
import { type DetectedOs, loginShellFromProbe, parsePosixProbe, parseWindowsProbe } from './os-answers.ts'
import { bannerHint, POSIX_PROBE, WINDOWS_PROBE } from './os-probes.ts'

const EXEC_TIMEOUT_MS = 4000
const MAX_OUTPUT_BYTES = 8192

const logger = createLogger('session-services:osDetect')

interface ProbeResult {
  found: DetectedOs | null
  login: LoginShell
  /**
   * What the host has printed in place of any answer. If it prints just this for another command, it has not run that
   * either: its startup files may end or replace the shell.
   */
  ignored?: string | undefined
}
const NOTHING: ProbeResult = { found: null, login: null }

/** Detects a host's operating system from its SSH banner and one command, on a connection that is already open. */
export class OsDetectionService {
  readonly #deps: SessionDeps
  readonly #pool: ConnectionPool
  readonly #detected = new WeakSet<PoolConnection>()
  readonly #probes = new WeakMap<PoolConnection, Promise<ProbeResult>>()

  constructor(deps: SessionDeps, pool: ConnectionPool) {
    this.#deps = deps
    this.#pool = pool
  }

  /** Runs once for each connection to a saved host. Never rejects. */
  async detectAndStore(connection: PoolConnection): Promise<string | null> {
    const { hostId, result } = connection
    if (hostId === null || this.#detected.has(connection)) return null
    this.#detected.add(connection)
    const hint = bannerHint(result.serverVersion)
    const { found } = await this.#probeOnce(connection).catch(() => NOTHING)
    // The profile may be closing, and a mere guess can wait for the next connection.
    if (!found && connection.closed) return null
    let osId: string | null = null
    try {
      if ((await stillLeads(this.#deps, hostId, connection.built)) === false) return null
      // Reads the host again, because it may have been edited while the probe was running.
      await this.#deps.writer.note(hostId, (host) => {
        if (host.type !== 'host') return undefined
        // A banner is less precise than the result of an earlier probe.
        const guess = hint.osId && (hint.probe === 'none' || !host.osId) ? { osId: hint.osId } : null
        const detected = found ?? guess
        osId = detected?.osId ?? null
        return detected ? withSystem(host, detected) : undefined
      })
      return osId
    } catch (error) {
      logger.warn('OS detection failed', { error: toErrorData(error) })
      return null
    }
  }

  /** Null also if the server has no room for the question. */
  async loginShell(connection: PoolConnection | undefined): Promise<LoginShell> {
    return connection ? (await this.requireShell(connection).catch(() => NOTHING)).login : null
  }

  /** For work that goes on where there is room: see `ConnectionPool.withRoom`. */
  requireShell(connection: PoolConnection): Promise<Pick<ProbeResult, 'login' | 'ignored'>> {
    return this.#probeOnce(connection)
  }

  #probeOnce(connection: PoolConnection): Promise<ProbeResult> {
    const probe =
      this.#probes.get(connection) ??
      this.#probe(connection).catch((error: unknown) => {
        this.#probes.delete(connection)
        if (errorKind(error) === 'CHANNEL_OPEN_FAILED') throw error
        // If the connection has ended, that is reported elsewhere, or it was closed on purpose.
        if (!connection.closed) logger.warn('exec-based OS detection failed', { error: toErrorData(error) })
        return NOTHING
      })
    this.#probes.set(connection, probe)
    return probe
  }

  async #probe(connection: PoolConnection): Promise<ProbeResult> {
    const { probe } = bannerHint(connection.result.serverVersion)
    if (probe === 'none') return NOTHING
    const { stdout, exitCode } = await this.#pool.exec(connection, {
      command: probe === 'windows' ? WINDOWS_PROBE : POSIX_PROBE,
      timeoutMs: EXEC_TIMEOUT_MS,
      maxOutputBytes: MAX_OUTPUT_BYTES,
    })
    // After a timeout, the host is probed again with the next connection.
    if (exitCode === null) throw new Error('The probe did not come to its end')
    if (exitCode !== 0) return NOTHING
    if (probe === 'windows') return { found: parseWindowsProbe(stdout), login: null }
    const ignored = stdout.includes('\n@os') ? undefined : stdout
    return { found: parsePosixProbe(stdout), login: loginShellFromProbe(stdout), ignored }
  }
}

/** Undefined if the host already has these values. */
function withSystem(host: Host, detected: DetectedOs): Host | undefined {
  const known = detected.osId === host.osId ? host : undefined
  const system = {
    ...detected,
    osVersion: detected.osVersion ?? known?.osVersion,
    osArch: detected.osArch ?? known?.osArch,
  }
  if (DETECTED_FIELDS.every((name) => system[name] === host[name])) return undefined
  const changed = { ...host }
  for (const name of DETECTED_FIELDS) {
    if (system[name] === undefined) delete changed[name]
    else changed[name] = system[name]
  }
  return changed
}
