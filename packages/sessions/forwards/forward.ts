import type { FwdStatus } from '#contract/ipc/views/forwards'
import { isDeepStrictEqual } from 'node:util'
import { effectiveBindAddress } from '#core-model/records/approvals'
import { internalError, isVelmarchError } from '#core-model/errors'
import type { PortForwardRule } from '#core-model/records/forwards'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'
import { RpcError } from '#rpc/errors'
import type { Params, Result } from '#rpc/methods'
import type { RpcErrorData } from '#rpc/types'
import { approveForward, mayStartByItself, pendingForward } from '#services/approvals/forwards'
import { causeOf, connectionLost, describeConnectError, errorKind, toErrorData } from '../connect/errors.ts'
import { assertSameMachine, machineOf, type MachineMarks } from '../connect/machine.ts'
import type { ConnectionPool, PoolConnection } from '../connect/pool.ts'
import type { SessionDeps } from '../connect/ports.ts'
import { NOT_RETRIED, type ReconnectPolicy } from '../connect/reconnect.ts'
import { stillLeads } from '../connect/still-leads.ts'
import { assertAllowed, readRule } from './rule.ts'
import { toForwardRule } from './binds.ts'

/** Repeated failed logins could lock the account. A terminal may still get in: its person types a code or waits. */
const NO_ENTRY = ['AUTH_FAILED', 'NEEDS_INPUT']
const RETRY_STOP = [...NOT_RETRIED, ...NO_ENTRY, 'FWD_NEEDS_APPROVAL', 'FWD_RULE_CHANGED', 'POLICY_LOCKED']
const LOST = 'Connection lost'
const NO_LOGIN = { username: '', allowPrompt: false }

const logger = createLogger('session-services:forward')

/** Shared by all forwards of a manager. */
export interface ForwardContext {
  deps: SessionDeps
  pool: ConnectionPool
  policy: ReconnectPolicy
  /** The core's latest state of forwards whose start request has not been answered yet. */
  early: Map<string, Params<'fwd.state'>>
  isOver: boolean
  isBindTaken(rule: PortForwardRule): boolean
  onStatus(status: FwdStatus): void
}

/** One rule from start to stop, including lost connections and retries. */
export class Forward {
  status: FwdStatus
  /** The rule as it was read at the last start. */
  rule: PortForwardRule | undefined
  /** The connection that this forward holds a reference to. */
  connection: PoolConnection | undefined
  readonly #context: ForwardContext
  /** Where the last connection led. */
  #machine: MachineMarks | undefined
  #starting: Promise<FwdStatus> | undefined
  /** Cancels the connect of the current start, with its questions. */
  #connect: AbortController | undefined
  #stopping: Promise<void> | undefined
  /** The scheduled or running retry. */
  #retry: { attempt: number; timer?: NodeJS.Timeout } | undefined
  #hasGivenUp = false
  #isAuto = false
  #isOutdated = false
  readonly #comparisons = new TaskQueue()

  constructor(ruleId: string, context: ForwardContext) {
    this.status = stoppedStatus(ruleId)
    this.#context = context
  }

  get isUp(): boolean {
    return this.status.state === 'active' || this.status.state === 'starting'
  }

  /** Whether it lacks only a connection to its host. */
  get isLost(): boolean {
    const { state, error } = this.status
    return state === 'reconnecting' || this.#hasGivenUp || (error !== undefined && NO_ENTRY.includes(rootKind(error)))
  }

  /** Resolves also if it is stopped before it runs. */
  async start(interactive: boolean): Promise<FwdStatus> {
    if (this.#stopping) await Promise.allSettled([this.#stopping])
    if (this.#starting) return this.#starting
    if (this.status.state === 'active') return this.status
    this.#isAuto = !interactive
    this.#hasGivenUp = false
    clearTimeout(this.#retry?.timer)
    if (interactive) this.#retry = undefined
    return (this.#starting = this.#start(interactive))
  }

  stop(): Promise<void> {
    return (this.#stopping ??= this.#stop().finally(() => (this.#stopping = undefined)))
  }

  /** Starts again if a retry is scheduled or all have failed. */
  retryNow(): void {
    if (this.#starting || !(this.#retry || this.#hasGivenUp)) return
    this.cancelRetry()
    this.#retry = { attempt: 1 }
    this.#try()
  }

  cancelRetry(): void {
    clearTimeout(this.#retry?.timer)
    this.#retry = undefined
    this.#hasGivenUp = false
  }

  async stopIfForbidden(): Promise<void> {
    if (!this.isUp || !this.rule) return
    const refusal: unknown = await assertAllowed(this.#context.deps, this.rule).catch((error: unknown) => error)
    if (!isVelmarchError(refusal, 'POLICY_LOCKED')) return
    await this.stop()
    this.#update({ state: 'error', error: toErrorData(refusal) })
  }

  /** The core has crashed, and the forward with it. */
  fail(error: RpcErrorData): void {
    this.cancelRetry()
    if (this.status.state !== 'stopped') this.#update({ state: 'error', error })
  }

  /** The rule and its host have moved to another vault. */
  follow(newIds: ReadonlyMap<string, string>): void {
    const { ruleId } = this.status
    // Otherwise windows would count it twice.
    this.#context.onStatus(stoppedStatus(ruleId))
    this.status = { ...this.status, ruleId: newIds.get(ruleId) ?? ruleId }
    const { rule } = this
    if (rule) this.rule = { ...rule, id: this.status.ruleId, hostId: newIds.get(rule.hostId) ?? rule.hostId }
    this.#context.onStatus(this.status)
  }

  /** Marks a running forward whose rule or host has been edited, since it goes on as it was started. */
  async compareWithSaved(): Promise<void> {
    const isOutdated = await this.#comparisons.run(() => this.#differsFromSaved())
    if (this.status.state !== 'active' || isOutdated === this.#isOutdated) return
    this.#isOutdated = isOutdated
    this.#update({ ...this.status, state: 'active' })
  }

  handleState({ state, error, activeConnections }: Params<'fwd.state'>): void {
    const { fwdId, boundPort } = this.status
    if (state === 'active') {
      const lastError = error && { error: this.#unreached(error), at: this.#context.deps.clock() }
      this.#update({ state, fwdId, boundPort, activeConnections, lastError })
    }
    if (state === 'error') this.handleDisconnect(error)
  }

  /** Ignored while the forward is starting, because the start will fail by itself. */
  handleDisconnect(error = connectionLost(LOST).toData()): void {
    if (this.status.state !== 'active') return
    void this.#release()
    this.#isAuto = true
    this.#update({ state: 'reconnecting', error })
    const dropped = this.status
    void this.#mayRetry().then((mayRetry) => {
      if (this.status !== dropped || this.#starting || this.#stopping || this.#retry) return
      if (mayRetry) this.#schedule(1, error)
      else this.#update({ state: 'error', error })
    })
  }

  /** The destination is reached from the host, or from this computer if the host listens. */
  #unreached(error: RpcErrorData): RpcErrorData {
    const { rule, connection } = this
    const { destHost: host = '', destPort: port = 0 } = rule ?? {}
    const destination = { label: host, endpoint: { host, port }, auth: NO_LOGIN }
    const hops = rule?.kind === 'local' && connection ? [...connection.built.spec.hops, destination] : [destination]
    return toErrorData(describeConnectError(RpcError.fromData(error), { hops }))
  }

  async #start(interactive: boolean): Promise<FwdStatus> {
    let started: Result<'fwd.start'>
    const { signal } = (this.#connect = new AbortController())
    try {
      started = await this.#listen(interactive, signal)
    } catch (failure) {
      const error = toErrorData(failure)
      this.#starting = undefined
      if (signal.aborted) {
        this.#update({ state: 'stopped' })
        return this.status
      }
      if (this.#retry) this.#schedule(this.#retry.attempt + 1, error)
      // If the rule was deleted or a policy forbids it, no status was set and no retry is scheduled.
      if (!this.#retry && this.status.state === 'reconnecting') this.#update({ state: 'error', error })
      throw failure
    }
    this.#starting = undefined
    this.#retry = undefined
    this.#update({ state: 'active', ...started })
    // The core may have sent a newer state together with its response.
    const note = this.#context.early.get(started.fwdId)
    if (note) this.handleState(note)
    if (this.connection?.closed) this.handleDisconnect()
    // Its rule may have been edited while the connection asked for a password.
    this.compareWithSaved().catch((error: unknown) =>
      logger.warn('comparing a forward with its rule failed', { error: toErrorData(error) }),
    )
    return this.status
  }

  async #differsFromSaved(): Promise<boolean> {
    const { rule, connection } = this
    if (!rule || !connection) return false
    const saved = await this.#context.deps.entities.get(rule.id)
    if (saved?.type !== 'port_forward_rule') return false
    const [now, then] = [saved, rule].map((one) => ({ ...toForwardRule(one), hostId: one.hostId }))
    const { hostId, built } = connection
    return !isDeepStrictEqual(now, then) || (await stillLeads(this.#context.deps, hostId, built)) === false
  }

  async #listen(interactive: boolean, signal: AbortSignal): Promise<Result<'fwd.start'>> {
    const { deps, pool } = this.#context
    const rule = (this.rule = await readRule(deps.entities, this.status.ruleId))
    await assertAllowed(deps, rule)
    const approval = await pendingForward(deps, rule)
    if (approval || !(interactive || (await mayStartByItself(deps, rule)))) {
      this.#update({ state: 'needs-approval' })
      const message = 'Approve this port forwarding rule on this device before it starts.'
      throw internalError('FWD_NEEDS_APPROVAL', message, { approval })
    }
    if (interactive) await approveForward(deps, rule)
    try {
      if (this.#context.isBindTaken(rule)) {
        const details = { address: effectiveBindAddress(rule), port: rule.bindPort }
        throw new RpcError('FWD_BIND_IN_USE', `Port ${rule.bindPort} is already in use`, details)
      }
      this.#update({ state: 'starting' })
      const options = { shared: true, interactive, isAutomatic: this.#retry !== undefined, signal }
      this.connection = await pool.open({ hostId: rule.hostId }, options)
      const machine = machineOf(this.connection)
      if (this.#retry) assertSameMachine(this.connection.resolved.label, machine, this.#machine)
      this.#machine = machine
      return await deps.core.request('fwd.start', { connId: this.connection.connId, rule: toForwardRule(rule) })
    } catch (failure) {
      // For a connection that has just broken, the core returns "NOT_FOUND", which would end the retries.
      const thrown = this.connection?.closed ? connectionLost(LOST) : failure
      const error = toErrorData(thrown)
      await this.#release()
      if (!signal.aborted && (!this.#retry || endsRetries(error)))
        this.#update({ state: error.kind === 'NEEDS_INPUT' ? 'needs-input' : 'error', error })
      throw thrown
    }
  }

  async #stop(): Promise<void> {
    this.cancelRetry()
    this.#connect?.abort()
    if (this.#starting) await Promise.allSettled([this.#starting])
    const { fwdId } = this.status
    try {
      if (fwdId) await this.#context.deps.core.request('fwd.stop', { fwdId })
    } catch (error) {
      if (errorKind(error) !== 'NOT_FOUND') throw error
    }
    this.cancelRetry()
    await this.#release()
    this.#update({ state: 'stopped' })
  }

  /**
   * Releases the connection only once: a second release would take away the reference of a terminal on the same
   * connection.
   */
  async #release(): Promise<void> {
    const { connection } = this
    this.connection = undefined
    if (connection) await this.#context.pool.release(connection.connId)
  }

  async #mayRetry(): Promise<boolean> {
    const { deps } = this.#context
    // If the host was deleted, the retry reports that.
    const context = await deps.connectContext(this.rule!.hostId).catch(() => undefined)
    if (this.#context.isOver) return false
    return context?.resolved.autoReconnect.value ?? deps.settings()['ssh.autoReconnect']
  }

  #schedule(attempt: number, error: RpcErrorData): void {
    const { deps, policy, isOver } = this.#context
    this.cancelRetry()
    if (isOver || endsRetries(error)) return
    const delayMs = policy.delayMs(attempt)
    if (delayMs === undefined) {
      this.#hasGivenUp = true
      return this.#update({ state: 'error', error })
    }
    this.#retry = { attempt, timer: setTimeout(() => this.#try(), delayMs) }
    const { maxAttempts } = policy
    this.#update({ state: 'reconnecting', error, attempt, maxAttempts, retryAt: deps.clock() + delayMs })
  }

  #try(): void {
    const { ruleId } = this.status
    this.start(false).catch((error: unknown) =>
      logger.warn('forward retry failed', { ruleId, error: toErrorData(error) }),
    )
  }

  #update(fields: Pick<FwdStatus, 'state'> & Partial<FwdStatus>): void {
    const { error } = fields
    const lastError = error ? { error, at: this.#context.deps.clock() } : (fields.lastError ?? this.status.lastError)
    this.status = { ...stoppedStatus(this.status.ruleId), ...fields, ...(lastError && { lastError }) }
    if (this.#isAuto && this.isUp) this.status.auto = true
    if (fields.state !== 'active') this.#isOutdated = false
    this.status.outdated = this.#isOutdated || undefined
    this.#context.onStatus(this.status)
  }
}

export function stoppedStatus(ruleId: string): FwdStatus {
  return { ruleId, state: 'stopped', activeConnections: 0 }
}

const endsRetries = (error: RpcErrorData): boolean => RETRY_STOP.includes(rootKind(error))

/** The host may be behind a jump host. */
const rootKind = (error: RpcErrorData): string => (causeOf(error) ?? error).kind
