import { faultError } from '#core-model/connect/connect-fault'
import { errorWithText } from '#core-model/error-text'
import type { ConnectFault } from '#core-model/connect/connect-progress'
import { newId } from '#core-model/ids'
import { effective } from '#core-model/policy/policy'
import type { SerialParams, SessionOpenRequest } from '#core-model/connect/session-request'
import { RpcError } from '#rpc/errors'
import type { StreamState } from '#rpc/stream'
import type { AttemptOptions } from '../connect/attempts.ts'
import { throwIfCancelled, unlessCancelled } from '../connect/cancel.ts'
import { connectionLost, describeConnectError } from '../connect/errors.ts'
import { machineOf, type MachineMarks } from '../connect/machine.ts'
import type { ConnectionPool, PoolConnection } from '../connect/pool.ts'
import type { SessionDeps } from '../connect/ports.ts'
import type { ProgressEvent } from '../connect/progress.ts'
import { assertMoshAllowed, connectTimeoutMs, plannedProxy, routeOf, telnetSpec } from '../connect/spec.ts'
import type { RemoteTarget, ResolvedTarget } from '../connect/target.ts'

const NO_LOGIN = { username: '', allowPrompt: false }

/** One attempt to open a session's stream. */
export interface Opening extends AttemptOptions {
  deps: SessionDeps
  pool: ConnectionPool
  request: SessionOpenRequest
  signal: AbortSignal
  /** Called as late as possible, because a login can take minutes. */
  size: () => Promise<{ cols: number; rows: number }>
  onProgress: (event: ProgressEvent) => void
  onResolved: (resolved: ResolvedTarget) => void
}

export interface Opened {
  stream: StreamState
  /** Has one reference, which the caller must release. */
  connection?: PoolConnection
  /** The process of a local shell. */
  shellPid?: number | undefined
  /** Undefined for this computer and its serial lines. */
  machine?: MachineMarks
  /** The person has just accepted where the host leads. */
  isAccepted?: boolean | undefined
}

/** If it fails or is cancelled, nothing is left open. */
export async function openStream(opening: Opening): Promise<Opened> {
  const { target, protocol } = opening.request
  if ('local' in target) return openLocal(opening, target.local)
  if ('serial' in target) return { stream: await openSerial(opening, target.serial) }
  // Resolved again for each attempt, because the host may have been changed or deleted.
  const resolved = await opening.pool.resolve(target)
  throwIfCancelled(opening.signal)
  opening.onResolved(resolved)
  if (protocol === 'telnet') return openTelnet(opening, target, resolved)
  return openOverSsh(opening, target, resolved)
}

export function assertLocalShellAllowed(deps: SessionDeps): void {
  if (effective(deps.policy({ teams: [], personal: true }), 'localShell.allowed')?.value === false)
    throw errorWithText('POLICY_LOCKED_localShell')
}

export function charsetOf(resolved: ResolvedTarget | undefined): string {
  return resolved?.ctx.resolved.charset.value ?? 'UTF-8'
}

export async function discardStream(stream: StreamState): Promise<void> {
  // Rejects if the stream has ended by itself, or with the core.
  await stream.close().catch(() => {})
  await stream.exited
}

async function openOverSsh(opening: Opening, target: RemoteTarget, resolved: ResolvedTarget): Promise<Opened> {
  const { deps, pool, request, size, isAutomatic, progressId, onProgress, onState, onConnId, signal } = opening
  const { core } = deps
  const { hostId, ctx } = resolved
  const isMosh = request.protocol === 'mosh'
  if (isMosh) assertMoshAllowed(ctx, hostId === null ? null : await deps.linkedConnect(hostId))
  const connection = await pool.open(target, {
    resolved,
    purpose: 'terminal',
    isAutomatic,
    progressId,
    onProgress,
    onState,
    onConnId,
    signal,
  })
  const { connId } = connection
  const { env, moshServerCommand, moshPortRange } = ctx.resolved
  const openMosh = async () =>
    core.request('mosh.open', {
      connId,
      ...(await size()),
      serverCommand: moshServerCommand.value || undefined,
      portRange: moshPortRange.value || undefined,
    })
  const openShell = async () =>
    core.request('shell.open', {
      connId,
      ...(await size()),
      termType: termTypeOf(deps, resolved),
      charsetHint: charsetOf(resolved),
      env: env.value && Object.keys(env.value).length > 0 ? env.value : undefined,
    })
  try {
    const stream = await streamOf(opening, isMosh ? openMosh : openShell)
    return { stream, connection, machine: machineOf(connection), isAccepted: connection.isAccepted }
  } catch (error) {
    // The core no longer knows the connection then, and its "NOT_FOUND" would end the reconnecting.
    const isLost = connection.closed
    await pool.release(connId)
    throw isLost ? connectionLost() : describeConnectError(error, connection.built.spec)
  }
}

async function openTelnet(opening: Opening, target: RemoteTarget, resolved: ResolvedTarget): Promise<Opened> {
  const { deps, pool, size, signal, onProgress } = opening
  const { host, hostId, label } = resolved
  const config = resolved.ctx.resolved
  const hops = host ? [{ host, resolved: config }] : []
  const isAccepted = await pool.teamHosts.check(hops, { interactive: true, signal })
  const spec = telnetSpec(resolved, 'quick' in target ? target.quick.port : undefined)
  const { proxy } = spec
  const { endpoint } = spec.hops[0]!
  const { host: address, port } = endpoint
  const plan = { hops: [{ label, address, port, username: '', hostId }], proxy: plannedProxy(proxy) }
  onProgress({ type: 'plan', label, plan })
  const params = {
    endpoint,
    proxy,
    termType: termTypeOf(deps, resolved),
    connectTimeoutMs: connectTimeoutMs(config, deps.settings()),
  }
  const sid = newId()
  const open = async () => deps.core.request('telnet.open', { ...params, ...(await size()), sid }, { signal })
  const stream = await streamOf(opening, open).catch((error: unknown) => {
    // The core may have opened it before it heard of the cancel. Usually there is nothing to close.
    if (signal.aborted) deps.core.request('stream.close', { sid }).catch(() => {})
    throw describeConnectError(error, spec)
  })
  return { stream, machine: [routeOf({ spec })], isAccepted }
}

async function openLocal(opening: Opening, { shell, cwd }: { shell?: string; cwd?: string }): Promise<Opened> {
  const { deps, size } = opening
  // Checked again on each reconnect, because the policy may have changed since the session was opened.
  assertLocalShellAllowed(deps)
  const { localShellPath, defaultTermType: termType } = deps.settings()
  // A workspace from another device must not be able to start arbitrary programs on this one.
  const detectedOnly = shell && shell !== localShellPath ? true : undefined
  const params = { ...(await size()), termType, shell: shell || localShellPath || undefined, detectedOnly }
  let shellPid: number | undefined
  const stream = await streamOf(opening, async () => {
    const opened = await deps.core.request('pty.open', { ...params, cwd }).catch((error: unknown) => {
      const field = error instanceof RpcError && error.details?.['field']
      if (field === 'shell') {
        const fault: ConnectFault = { kind: 'SHELL_MISSING', host: params.shell ?? '' }
        throw faultError(fault)
      }
      if (field !== 'cwd' || cwd === undefined) throw error
      return deps.core.request('pty.open', params)
    })
    shellPid = opened.pid
    return opened
  })
  return { stream, shellPid }
}

function openSerial(opening: Opening, line: SerialParams): Promise<StreamState> {
  const hop = { label: line.path, address: line.path, port: 0, username: '' }
  opening.onProgress({ type: 'plan', label: line.path, plan: { hops: [hop] } })
  const route = { hops: [{ label: line.path, endpoint: { host: line.path, port: 0 }, auth: NO_LOGIN }] }
  return streamOf(opening, () => opening.deps.core.request('serial.open', line)).catch((error: unknown) => {
    throw describeConnectError(error, route)
  })
}

async function streamOf(
  { deps: { core }, signal, onProgress }: Opening,
  request: () => Promise<{ sid: string }>,
): Promise<StreamState> {
  throwIfCancelled(signal)
  onProgress({ type: 'opening' })
  const stream = request().then(({ sid }) => core.stream(sid))
  try {
    return await unlessCancelled(stream, signal)
  } catch (error) {
    // After a cancel, the stream may still open. If it fails, that error is the one thrown here, or no longer matters.
    stream.then(discardStream).catch(() => {})
    throw error
  }
}

function termTypeOf(deps: SessionDeps, { ctx }: ResolvedTarget): string {
  return ctx.resolved.termType.value ?? deps.settings().defaultTermType
}
