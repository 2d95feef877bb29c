import { Emitter } from '#core-model/emitter'
import { createLogger } from '#core-model/logger'
import type { Result } from '#rpc/methods'
import { throwIfCancelled } from '../connect/cancel.ts'
import { LOG_MAX_CONNS } from '../connect/connection-logs.ts'
import { connectionLost, toErrorData } from '../connect/errors.ts'
import type { ConnectionPool, OpenOptions, PoolConnection } from '../connect/pool.ts'
import type { SessionDeps } from '../connect/ports.ts'
import { assertSameMachine, isSameMachine, machineOf, type MachineMarks } from '../connect/machine.ts'
import { type ConnectTracker, connectErrorOf, type ProgressEvent } from '../connect/progress.ts'
import { routeOf } from '../connect/spec.ts'
import { keepNewest } from '../keep-newest.ts'
import type { RemoteTarget, ResolvedTarget } from '../connect/target.ts'
import type { OsDetectionService } from '../probes/os-detection.ts'
import type { ReconnectPolicy } from '../connect/reconnect.ts'
import { ReturningChannels } from './returning.ts'
import { assertPosixHost, openSftpAsRoot } from './sudo.ts'

export interface SftpChannelInfo {
  sftpId: string
  connId: string
  hostId: string | null
  label: string
  /** See `routeOf`. */
  route: string
  machine: MachineMarks
  asRoot?: true
}

export type SftpOpenOut = Result<'sftp.open'>

export interface SftpOptions {
  asRoot?: boolean
  /**
   * If its connection breaks, the channel is opened again under the same id, as terminals reconnect. With root's rights
   * it is not, since that may need a password.
   */
  returns?: boolean
  /** The id under which a file pane follows and cancels its connect. */
  progressId?: string
  /** The job on many hosts that the channel is for. */
  jobId?: string
  /** Aborting it cancels the request and its questions. No channel is left open. */
  signal?: AbortSignal
}

const logger = createLogger('session-services:session')

const FOR_FILES = { shared: true, purpose: 'files' } as const

/** The open SFTP channels. Each holds one reference to its connection. */
export class SftpChannels {
  readonly #deps: SessionDeps
  readonly #pool: ConnectionPool
  readonly #progress: ConnectTracker
  readonly #osDetect: OsDetectionService
  readonly #open = new Map<string, SftpChannelInfo>()
  /** Kept after the channel has closed, so that a transfer can find a newer one to the same machine. */
  readonly #origins = new Map<string, Omit<SftpChannelInfo, 'sftpId' | 'connId'>>()
  readonly #connects = new Map<string, AbortController>()
  readonly #connIds = new Map<string, Set<string>>()
  readonly #changes = new Emitter(logger.warn, 'sftp listener threw')
  readonly #lost = new Emitter<[sftpId: string]>(logger.warn, 'sftp listener threw')
  readonly #returned = new Emitter<[sftpId: string]>(logger.warn, 'sftp listener threw')
  readonly #returning: ReturningChannels

  constructor(
    deps: SessionDeps,
    pool: ConnectionPool,
    progress: ConnectTracker,
    osDetect: OsDetectionService,
    policy: ReconnectPolicy,
  ) {
    this.#deps = deps
    this.#pool = pool
    this.#progress = progress
    this.#osDetect = osDetect
    this.#returning = new ReturningChannels(
      deps,
      policy,
      (...lost) => this.#openAgain(...lost),
      (sftpId) => this.#lost.emit(sftpId),
    )
    pool.onClosed(({ connId }, error) => this.#handleDisconnect(connId, error !== undefined))
    pool.onConnected(({ hostId }) => {
      if (hostId) this.#returning.retryNow((sftpId) => this.#origins.get(sftpId)?.hostId === hostId)
    })
  }

  openOn(connection: PoolConnection, options: SftpOptions): Promise<SftpOpenOut> {
    this.#pool.retain(connection.connId)
    return this.#openWithRoom(connection, options)
  }

  async openFor(target: RemoteTarget, options: SftpOptions = {}): Promise<SftpOpenOut> {
    const { progressId, jobId } = options
    if (progressId === undefined)
      return this.#openWithRoom(await this.#pool.open(target, { ...FOR_FILES, jobId, signal: options.signal }), options)
    const connect = new AbortController()
    const signal = options.signal ? AbortSignal.any([connect.signal, options.signal]) : connect.signal
    this.#connects.get(progressId)?.abort()
    this.#connects.set(progressId, connect)
    const onProgress = (event: ProgressEvent): void => {
      if (!signal.aborted) this.#progress.apply(progressId, event)
    }
    const onConnId = (connId: string): void => {
      const connIds = this.#connIds.get(progressId) ?? new Set()
      keepNewest(this.#connIds.set(progressId, connIds.add(connId)), LOG_MAX_CONNS)
    }
    try {
      onProgress({ type: 'begin', protocol: 'sftp', label: '' })
      const connecting = { progressId, signal, onProgress, onConnId }
      const connection = await this.#pool.open(target, { ...connecting, ...FOR_FILES })
      onProgress({ type: 'opening' })
      const channel = await this.#openWithRoom(connection, { ...options, signal }, connecting)
      onProgress({ type: 'ready' })
      return channel
    } catch (error) {
      onProgress({ type: 'failed', error: connectErrorOf(toErrorData(error)) })
      throw error
    } finally {
      if (this.#connects.get(progressId) === connect) this.#connects.delete(progressId)
    }
  }

  async close(sftpId: string): Promise<void> {
    this.#returning.forget(sftpId)
    const channel = this.#open.get(sftpId)
    if (this.#open.delete(sftpId)) this.#changes.emit()
    try {
      await this.#deps.core.request('sftp.close', { sftpId })
    } finally {
      if (channel) await this.#pool.release(channel.connId)
    }
  }

  cancelConnect(progressId: string): void {
    this.#connects.get(progressId)?.abort()
    this.#connIds.delete(progressId)
    this.#progress.forget(progressId)
  }

  connIdsOf(progressId: string): Iterable<string> {
    return this.#connIds.get(progressId) ?? []
  }

  list(): SftpChannelInfo[] {
    return [...this.#open.values()].map((channel) => ({ ...channel }))
  }

  follow(newIds: ReadonlyMap<string, string>): void {
    for (const channel of this.#open.values()) channel.hostId = newIds.get(channel.hostId ?? '') ?? channel.hostId
    for (const origin of this.#origins.values()) origin.hostId = newIds.get(origin.hostId ?? '') ?? origin.hostId
  }

  /** The newest channel to the host with these rights. With a route, only one that leads there. */
  liveSftpForHost(hostId: string, asRoot?: true, route?: string): string | undefined {
    return [...this.#open.values()].findLast(
      (channel) =>
        channel.hostId === hostId && channel.asRoot === asRoot && (route === undefined || channel.route === route),
    )?.sftpId
  }

  /** Where a channel leads, or led before it closed. */
  originOf(sftpId: string): Omit<SftpChannelInfo, 'sftpId' | 'connId'> | undefined {
    return this.#origins.get(sftpId)
  }

  /** The name of the host that a channel leads to, or led to before it closed. */
  labelOf(sftpId: string): string | undefined {
    return this.#origins.get(sftpId)?.label
  }

  /** The channel itself while it is open, otherwise the newest one to the same machine with the same rights. */
  resolveSftp(sftpId: string): string | undefined {
    if (this.#open.has(sftpId)) return sftpId
    const origin = this.#origins.get(sftpId)
    if (!origin) return undefined
    return [...this.#open.values()].findLast(
      ({ asRoot, machine }) => asRoot === origin.asRoot && isSameMachine(machine, origin.machine),
    )?.sftpId
  }

  /** Whether the channel would be opened again if it were lost now. */
  returns(sftpId: string): boolean {
    return this.#returning.returns(sftpId)
  }

  /** Whether the channel would be opened again to a host of the vault, or through one. */
  isIn(sftpId: string, vaultId: string): boolean {
    return this.#returning.isIn(sftpId, vaultId)
  }

  /** Whether the channel is lost, and will be tried again without anybody's doing. */
  isReturning(sftpId: string): boolean {
    return this.#returning.isReturning(sftpId)
  }

  /** Called when the network changes or the device wakes up. */
  retryNow(): void {
    this.#returning.retryNow()
  }

  dispose(): void {
    this.#returning.dispose()
  }

  onChange(listener: () => void): () => void {
    return this.#changes.on(listener)
  }

  /** Called when the core has crashed. */
  failAll(): void {
    this.dispose()
    for (const sftpId of this.#open.keys()) this.#lost.emit(sftpId)
  }

  /** Called when a channel ends with its connection, not when it is closed, and when it is no longer tried again. */
  onLost(listener: (sftpId: string) => void): () => void {
    return this.#lost.on(listener)
  }

  /** Called when a lost channel is open again. */
  onReturned(listener: (sftpId: string) => void): () => void {
    return this.#returned.on(listener)
  }

  async #openAgain(sftpId: string, { quick }: ResolvedTarget, signal: AbortSignal): Promise<void> {
    const { hostId, machine } = this.#origins.get(sftpId)!
    const target = hostId === null ? { quick: quick! } : { hostId }
    const options = { ...FOR_FILES, interactive: false, isSilent: true, isAutomatic: true, signal }
    const connection = await this.#pool.open(target, options)
    try {
      if (!connection.isAccepted) assertSameMachine(connection.resolved.label, machineOf(connection), machine)
    } catch (error) {
      await this.#pool.release(connection.connId)
      throw error
    }
    await this.#openWithRoom(connection, { returns: true, signal }, options, sftpId)
    this.#returned.emit(sftpId)
  }

  #openWithRoom(
    connection: PoolConnection,
    options: SftpOptions,
    connecting: OpenOptions = options,
    lostId?: string,
  ): Promise<SftpOpenOut> {
    return this.#pool.withRoom(connection, (roomy) => this.#openChannel(roomy, options, connecting, lostId), connecting)
  }

  /** Takes over the caller's reference: the channel keeps it, and a failure releases it. */
  async #openChannel(
    connection: PoolConnection,
    options: SftpOptions,
    connecting: OpenOptions,
    lostId?: string,
  ): Promise<SftpOpenOut> {
    const { core } = this.#deps
    const { connId, hostId, resolved, built } = connection
    try {
      if (options.asRoot) assertPosixHost((await this.#osDetect.requireShell(connection)).login)
      const channel = options.asRoot
        ? await openSftpAsRoot(this.#deps, this.#pool.auth, connection, connecting)
        : await core.request('sftp.open', { connId, sftpId: lostId })
      const { sftpId, asRoot } = channel
      if (connection.closed) throw connectionLost()
      // The caller is gone, so nobody else would close the channel.
      if (options.signal?.aborted) await core.request('sftp.close', { sftpId })
      throwIfCancelled(options.signal)
      const origin = {
        hostId,
        label: resolved.label,
        route: routeOf(built),
        machine: machineOf(connection),
        ...(asRoot && { asRoot }),
      }
      this.#open.set(sftpId, { sftpId, connId, ...origin })
      this.#origins.set(sftpId, origin)
      if (!asRoot && options.returns) this.#returning.keep(sftpId, resolved)
      this.#changes.emit()
      return channel
    } catch (error) {
      await this.#pool.release(connId)
      throw error
    }
  }

  /** `isLost`: the connection was not closed on purpose, as when the access to a vault ends. */
  #handleDisconnect(connId: string, isLost: boolean): void {
    const lost = this.list().filter((channel) => channel.connId === connId)
    for (const { sftpId } of lost) this.#open.delete(sftpId)
    if (lost.length > 0) this.#changes.emit()
    for (const { sftpId } of lost) {
      if (isLost) this.#returning.handleLoss(sftpId)
      else this.#returning.forget(sftpId)
      this.#lost.emit(sftpId)
    }
  }
}
