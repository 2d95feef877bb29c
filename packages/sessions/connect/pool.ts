import { isUtf8 } from 'node:buffer'
import type { ConnLogEntry } from '#contract/ipc/views/sessions'
import { isSharedVault } from '#core-model/records/approvals'
import { Emitter } from '#core-model/emitter'
import { internalError } from '#core-model/errors'
import type { ConnectFault } from '#core-model/connect/connect-progress'
import { decode, encode } from '#core-model/terminal/charsets'
import { createLogger } from '#core-model/logger'
import { WAKE_WAIT_DEFAULT_SEC } from '#core-model/hosts/wake'
import { decodeBase64, encodeBase64 } from '#rpc/base64'
import type { Params, Result } from '#rpc/methods'
import type { RpcErrorData } from '#rpc/types'
import { type Attempt, type AttemptOptions, Attempts } from './attempts.ts'
import { type AuthBroker, MAX_PASSWORD_ATTEMPTS } from './auth.ts'
import { sleep, throwIfCancelled, unlessCancelled } from './cancel.ts'
import { ConnectionLogs } from './connection-logs.ts'
import {
  connectionLost,
  describeConnectError,
  errorKind,
  failedHopOf,
  takesPasswordInstead,
  toErrorData,
} from './errors.ts'
import { appendHistory } from './history.ts'
import type { HostKeyOutcome } from './host-keys.ts'
import type { SessionDeps } from './ports.ts'
import { type BuiltSpec, buildConnectSpec, hostKeyAliasOf, isSameRoute, planOf } from './spec.ts'
import { addLinked } from './still-leads.ts'
import { leadsThrough, type RemoteTarget, type ResolvedTarget, resolveTarget } from './target.ts'
import { TeamHostGuard } from './team-guard.ts'
import { addUsualLogin } from './usual-login.ts'
import { findVault, scopeOf } from './vaults.ts'
import { sendWake, waitForWake } from './wake.ts'

/** Closing is retried, because a channel stays open until the server has confirmed its end. */
const CLOSE_RETRIES = 5
const CLOSE_RETRY_MS = 100
const UNANSWERED_KINDS = ['AUTH_CANCELLED', 'AUTH_FAILED', 'KEY_PASSPHRASE_REQUIRED', 'KEY_PASSPHRASE_WRONG']

/** The variant of the error's text when an unknown key was refused without a question. */
const STRICT: Partial<Record<HostKeyOutcome, ConnectFault['variant']>> = {
  'strict-unknown': 'strict',
  'strict-team': 'strictTeam',
}

const logger = createLogger('session-services:connections')

/** Shared by everybody who uses the connection. Only the pool changes it. */
export interface PoolConnection {
  readonly connId: string
  /** Changes if the host moves to another vault. */
  hostId: string | null
  readonly resolved: ResolvedTarget
  readonly built: BuiltSpec
  readonly result: Result<'conn.open'>
  /** A host key on the way was trusted for this connection only, though another one is known. It gets no saved secret. */
  readonly isUnexpected: boolean
  refs: number
  closed: boolean
  /** The person was shown where its host leads since a change, and has accepted it. */
  isAccepted?: boolean
}

export interface OpenOptions extends AttemptOptions {
  /** The result of an earlier `resolve`. */
  resolved?: ResolvedTarget
  /** Reuses an open connection to the same saved host, unless the host now leads to another machine or account. */
  shared?: boolean
  /** For the history. Terminals write their own entry, once their shell has opened. */
  purpose?: 'terminal' | 'files'
}

/**
 * All SSH connections of the session services. Every user of a connection releases its reference once; the last release
 * closes it.
 */
export class ConnectionPool {
  readonly auth: AuthBroker
  readonly teamHosts: TeamHostGuard
  readonly #deps: SessionDeps
  readonly #attempts: Attempts
  readonly #held = new Map<string, PoolConnection>()
  readonly #logs = new ConnectionLogs()
  readonly #connected = new Emitter<[PoolConnection, OpenOptions]>(logger.warn, 'connected listener failed')
  readonly #closed = new Emitter<[PoolConnection, RpcErrorData | undefined]>(logger.warn, 'closed listener failed')
  readonly #life = new AbortController()
  readonly #subscriptions: (() => void)[]

  constructor(deps: SessionDeps) {
    this.#deps = deps
    this.#attempts = new Attempts(deps, (connId) => this.#held.has(connId))
    this.auth = this.#attempts.auth
    this.teamHosts = new TeamHostGuard(deps)
    this.#subscriptions = [
      deps.core.onNotification('conn.state', (note) => this.#onState(note)),
      deps.core.onNotification('conn.log', (entry) => this.#logs.append(entry)),
    ]
  }

  resolve(target: RemoteTarget): Promise<ResolvedTarget> {
    return resolveTarget(this.#deps, target)
  }

  /** The caller gets a reference, and has to release it. */
  async open(target: RemoteTarget, options: OpenOptions = {}): Promise<PoolConnection> {
    const resolved = options.resolved ?? (await this.resolve(target))
    throwIfCancelled(options.signal)
    const live = options.shared ? await this.#find(resolved) : undefined
    // It may have been released while it was looked for.
    if (!live || live.closed) {
      const connection = await this.#openNew(resolved, options)
      const { purpose, isAutomatic } = options
      if (resolved.hostId !== null && purpose !== 'terminal' && !isAutomatic)
        void appendHistory(this.#deps, resolved, { protocol: purpose === 'files' ? 'sftp' : 'ssh' })
      return connection
    }
    live.refs++
    options.onProgress?.({ type: 'plan', label: resolved.label, plan: planOf(live.built) })
    return live
  }

  /**
   * For work that needs a channel. If the server allows no more of them on a connection with other users, the work is
   * done on a new one. Each time, it takes over a reference: first the caller's, then that of the new connection.
   */
  async withRoom<Value>(
    connection: PoolConnection,
    work: (connection: PoolConnection) => Promise<Value>,
    options: OpenOptions = {},
  ): Promise<Value> {
    const isShared = connection.refs > 1
    try {
      return await work(connection)
    } catch (error) {
      if (!isShared || errorKind(error) !== 'CHANNEL_OPEN_FAILED') throw error
    }
    return work(await this.#openNew(connection.resolved, options))
  }

  retain(connId: string): void {
    const connection = this.#held.get(connId)
    if (connection) connection.refs++
  }

  /** Never rejects. */
  async release(connId: string): Promise<void> {
    const connection = this.#held.get(connId)
    if (!connection || --connection.refs > 0) return
    this.#drop(connection)
    for (let retries = 0; retries <= CLOSE_RETRIES; retries++) {
      if (retries > 0) await sleep(CLOSE_RETRY_MS)
      if ((await this.#close(connId, false)) === 'done') return
    }
    // There are no references left, so nothing else would ever close this connection.
    await this.#close(connId, true)
  }

  /** Holds a reference during the work, so that the connection is not closed if others release theirs. */
  async holding<Value>(connection: PoolConnection, work: () => Promise<Value>): Promise<Value> {
    this.retain(connection.connId)
    try {
      return await work()
    } finally {
      await this.release(connection.connId)
    }
  }

  /**
   * Runs a command on a channel of its own, with text as input and output. After its timeout, a command ends without an
   * exit code. `isText` is false if the output has bytes that are no UTF-8: other characters replace them.
   */
  exec(
    connection: PoolConnection,
    { stdin = '', charset = 'UTF-8', ...command }: Omit<Params<'exec.run'>, 'connId'> & { charset?: string },
    signal?: AbortSignal,
  ): Promise<Result<'exec.run'> & { isText: boolean }> {
    const params = { ...command, connId: connection.connId, stdin: encodeBase64(encode(charset, stdin)) }
    return this.holding(connection, async () => {
      const { stdout, stderr, ...end } = await this.#deps.core.request('exec.run', params, { signal })
      const [output, errors] = [decodeBase64(stdout), decodeBase64(stderr)]
      const isText = isUtf8(output) && isUtf8(errors)
      return { stdout: decode(charset, output), stderr: decode(charset, errors), isText, ...end }
    })
  }

  get(connId: string): PoolConnection | undefined {
    return this.#held.get(connId)
  }

  /** The oldest connection to where the host leads now: nowhere if its route is incomplete. */
  async forHost(hostId: string): Promise<PoolConnection | undefined> {
    const resolved = await this.resolve({ hostId }).catch(() => undefined)
    return resolved && this.#find(resolved)
  }

  follow(newIds: ReadonlyMap<string, string>): void {
    for (const connection of this.#held.values())
      connection.hostId = newIds.get(connection.hostId ?? '') ?? connection.hostId
  }

  list(): PoolConnection[] {
    return [...this.#held.values()]
  }

  /** Not called when a shared connection is reused. */
  onConnected(listener: (connection: PoolConnection, options: OpenOptions) => void): () => void {
    return this.#connected.on(listener)
  }

  /** Called when a connection breaks, not when it is released. */
  onClosed(listener: (connection: PoolConnection, error?: RpcErrorData) => void): () => void {
    return this.#closed.on(listener)
  }

  /**
   * In another network, a connection from the last one would swallow what is typed until its keepalives fail. Any other
   * interruption may end before they do.
   */
  checkAll(): void {
    // The core may have crashed, and all connections with it.
    this.#deps.core.request('conn.check', {}).catch(() => {})
  }

  connectionLog(connIds: Iterable<string>): ConnLogEntry[] {
    return this.#logs.read(connIds)
  }

  /** Whoever uses these connections hears that they have broken. */
  async closeVault(vaultId: string): Promise<void> {
    const inVault = this.list().filter(({ resolved }) => leadsThrough(resolved, vaultId))
    await Promise.all(inVault.map(({ connId }) => this.#close(connId, true)))
  }

  /**
   * Closes all connections and cancels all connects, whoever uses them, and allows no new ones: the core outlives the
   * profile.
   */
  async closeAll(): Promise<void> {
    this.#life.abort()
    const connections = this.list()
    for (const connection of connections) this.#drop(connection)
    await Promise.all(connections.map(({ connId }) => this.#close(connId, true)))
  }

  dispose(): void {
    this.#life.abort()
    this.#attempts.dispose()
    for (const unsubscribe of this.#subscriptions) unsubscribe()
  }

  async #find(resolved: ResolvedTarget): Promise<PoolConnection | undefined> {
    const { hostId } = resolved
    const toHost = () => this.#held.values().filter((connection) => connection.hostId === hostId)
    if (hostId === null || toHost().next().done) return undefined
    const now = await this.#build(resolved)
    return toHost().find(({ built, isUnexpected }) => !isUnexpected && isSameRoute(now, built))
  }

  async #openNew(resolved: ResolvedTarget, options: OpenOptions): Promise<PoolConnection> {
    const { interactive = true } = options
    const signal = AbortSignal.any([this.#life.signal, ...(options.signal ? [options.signal] : [])])
    const isAccepted = await this.teamHosts.check(resolved.saved, { interactive, signal })
    const built = await this.#build(resolved)
    await addUsualLogin(this.#deps, built, resolved, await this.#deps.vaults())
    throwIfCancelled(signal)
    const connection = await this.#attempts.run(built, { ...options, signal }, (attempt) =>
      this.#connect(attempt, resolved),
    )
    // Others who wait for the same connection were not asked again.
    if (isAccepted) connection.isAccepted = true
    return connection
  }

  async #build(target: ResolvedTarget): Promise<BuiltSpec> {
    const deps = this.#deps
    const vaults = await deps.vaults()
    const settings = deps.settings()
    const options = {
      passphrases: this.auth.passphrases,
      sharedVault: isSharedVault(findVault(vaults, target.vaultId)),
      agentPath: settings['ssh.systemAgent'] ? deps.agentPath?.() : undefined,
      policyFor: (vaultIds: (string | null)[]) => deps.policy(scopeOf(vaults, vaultIds)),
    }
    const built = buildConnectSpec(target.ctx, settings, target, options, deps.clock())
    await addLinked(deps, built, target.quick)
    for (const [index, meta] of built.hops.entries()) {
      const hop = built.spec.hops[index]!
      if (meta.hostId) hop.label = meta.label = await deps.hostName({ id: meta.hostId, label: meta.label })
      const alias = hostKeyAliasOf(built.spec, index)
      const known = await this.#attempts.hostKeys.known({ ...hop.endpoint, alias }, meta)
      hop.hostKeyAlias = known.alias
      meta.knownKeys = new Set(known.all.map(({ fingerprintSha256 }) => fingerprintSha256))
      // The server is asked for one of these first, so that it presents a known key if it has several.
      const knownKeyTypes = [...new Set(known.own.map(({ keyType }) => keyType))]
      hop.algorithms = { ...hop.algorithms, knownKeyTypes }
      hop.auth.username ||= this.auth.rememberedUsername(built, index) ?? ''
    }
    return built
  }

  async #connect(attempt: Attempt, resolved: ResolvedTarget): Promise<PoolConnection> {
    const { built, options } = attempt
    const showPlan = (): void => options.onProgress?.({ type: 'plan', label: resolved.label, plan: planOf(built) })
    showPlan()
    for (const [hop, { label, missingLogin }] of built.hops.entries()) {
      if (!missingLogin) continue
      const { type, holder } = missingLogin
      const message = `The ${type} for logging in to ${label} no longer exists in its vault. Choose another login.`
      const missing = internalError(type === 'key' ? 'MISSING_KEY' : 'MISSING_IDENTITY', message, { hop, label })
      throw describeConnectError(
        missing,
        built.spec,
        hop,
        holder ? { variant: 'inherited', credential: holder } : undefined,
      )
    }
    for (const [index, { auth }] of built.spec.hops.entries()) {
      if (auth.username !== '') continue
      auth.username = await this.#askUsername(attempt, index)
      showPlan()
    }
    await this.#wake(attempt, resolved)

    const { connId } = attempt
    const result = await this.#dial(attempt).catch((error: unknown) => this.#fail(attempt, error))
    // The connection closed in the same chunk as the response, before anybody could use it.
    if (attempt.closed) throw connectionLost(attempt.closed.error?.message)
    const isUnexpected = attempt.scope.unexpectedHops.size > 0
    const connection = {
      connId,
      hostId: resolved.hostId,
      resolved,
      built,
      result,
      isUnexpected,
      refs: 1,
      closed: false,
    }
    this.#held.set(connId, connection)
    options.onProgress?.({ type: 'connected' })
    await this.auth.commitSaves(attempt.scope)
    if (options.signal?.aborted) {
      await this.release(connId)
      throwIfCancelled(options.signal)
    }
    this.#connected.emit(connection, options)
    return connection
  }

  /**
   * A server ends the connection after a few refusals. If the usual keys have used them up, it is dialled again without
   * these, so that they take away none of the person's attempts to type the password.
   */
  async #dial(attempt: Attempt): Promise<Result<'conn.open'>> {
    const { built, scope } = attempt
    for (const [index, { auth }] of built.spec.hops.entries())
      // If a policy now requires keys, a password that was typed earlier must not be used.
      if (auth.allowPrompt) auth.password ??= this.auth.rememberedPassword(built, index)
    try {
      return await this.#attempts.dial(attempt)
    } catch (error) {
      const hop = failedHopOf(error) ?? -1
      const auth = built.spec.hops[hop]?.auth
      const hadUsual = (auth?.useSystemAgent && !auth.identitiesOnly) || auth?.keys?.some(({ isUsual }) => isUsual)
      const canAsk = auth?.allowPrompt && (scope.passwordAsks.get(hop) ?? 0) < MAX_PASSWORD_ATTEMPTS
      if (!hadUsual || !canAsk || !takesPasswordInstead(error)) throw error
      auth.keys = auth.keys?.filter(({ isUsual }) => !isUsual)
      auth.identitiesOnly = true
      attempt.closed = undefined
      return this.#dial(attempt)
    }
  }

  async #askUsername({ connId, scope, options }: Attempt, hop: number): Promise<string> {
    const { label } = scope.hops[hop]!
    if (!scope.interactive) throw internalError('NEEDS_INPUT', `A username is required for ${label}`, { hop })
    const username = await unlessCancelled(this.auth.promptUsername(connId, scope, hop), options.signal)
    if (username === null) throw internalError('AUTH_CANCELLED', 'Authentication cancelled', { hop, label })
    return username
  }

  /** Connects even if this fails: the host may have been awake all along. */
  async #wake({ built: { spec }, options }: Attempt, { ctx: { resolved }, label }: ResolvedTarget): Promise<void> {
    if (options.isAutomatic || !resolved.wakeBeforeConnect.value || !resolved.wakeMac.value) return
    const { core } = this.#deps
    const { onProgress, signal } = options
    onProgress?.({ type: 'step', hop: 0, step: 'wake' })
    try {
      await sendWake(core, resolved, label)
    } catch (error) {
      return logger.warn('sending the wake-on-lan packet failed', { error: toErrorData(error) })
    }
    const isDirect = spec.hops.length === 1 && !spec.proxy && !spec.proxyCommand
    const waitMs = (resolved.wakeWaitSec.value ?? WAKE_WAIT_DEFAULT_SEC) * 1000
    try {
      const probe = isDirect ? spec.hops[0]!.endpoint : undefined
      await waitForWake(core, { probe, waitMs, clock: () => performance.now(), signal })
    } catch (error) {
      if (signal?.aborted) throw error
      logger.warn('waiting for the woken host failed', { error: toErrorData(error) })
    }
  }

  async #fail(attempt: Attempt, error: unknown): Promise<never> {
    const { built, scope, hostKeyOutcome } = attempt
    const failedHop = failedHopOf(error)
    const kind = errorKind(error) ?? ''
    if (failedHop !== undefined) await this.auth.commitSaves(scope, failedHop)
    if (kind === 'AUTH_FAILED' || kind === 'AUTH_CANCELLED') {
      for (const index of built.hops.keys()) if (index === (failedHop ?? index)) this.auth.forgetTyped(built, index)
    }
    const details = { cause: toErrorData(error) }
    const { expiredKey } = built.hops[failedHop ?? built.hops.length - 1]!
    const describe = (failure: unknown, variant?: ConnectFault['variant']) => {
      const isExpired = !variant && expiredKey !== undefined && UNANSWERED_KINDS.includes(kind)
      const expired = isExpired ? { variant: 'expired' as const, credential: expiredKey } : undefined
      return describeConnectError(failure, built.spec, failedHop, variant ? { variant } : expired)
    }
    if (attempt.isUnanswered) throw describe(internalError('AUTH_CANCELLED', 'Nobody answered', details), 'unanswered')
    if (kind === 'HOSTKEY_REJECTED' && hostKeyOutcome === 'revoked')
      throw describe(internalError('HOSTKEY_REVOKED', 'The server presented a revoked host key', details))
    if (scope.needsInput && UNANSWERED_KINDS.includes(kind))
      throw describe(internalError('NEEDS_INPUT', 'A passphrase or password is required', details))
    throw describe(error, hostKeyOutcome && STRICT[hostKeyOutcome])
  }

  async #close(connId: string, force: boolean): Promise<'in-use' | 'done'> {
    try {
      await this.#deps.core.request('conn.close', { connId, force })
    } catch (error) {
      const kind = errorKind(error)
      if (kind === 'IN_USE') return 'in-use'
      if (kind !== 'NOT_FOUND') logger.warn('conn.close failed', { connId, error: toErrorData(error) })
    }
    return 'done'
  }

  #drop(connection: PoolConnection): void {
    connection.closed = true
    this.#held.delete(connection.connId)
  }

  #onState({ connId, state, error }: Params<'conn.state'>): void {
    const connection = this.#held.get(connId)
    if (!connection || state !== 'closed') return
    this.#drop(connection)
    this.#closed.emit(connection, error)
  }
}
