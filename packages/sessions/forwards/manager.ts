import type { FwdStatus } from '#contract/ipc/views/forwards'
import type { FwdApproval } from '#core-model/records/approvals'
import { Emitter } from '#core-model/emitter'
import { createLogger } from '#core-model/logger'
import type { Params } from '#rpc/methods'
import type { RpcErrorData } from '#rpc/types'
import { approveShown, pendingForward } from '#services/approvals/forwards'
import { toErrorData } from '../connect/errors.ts'
import type { ConnectionPool, PoolConnection } from '../connect/pool.ts'
import type { SessionDeps } from '../connect/ports.ts'
import { keepNewest } from '../keep-newest.ts'
import { type ReconnectOptions, ReconnectPolicy } from '../connect/reconnect.ts'
import { readRule } from './rule.ts'
import { bindOverlaps } from './binds.ts'
import { Forward, stoppedStatus, type ForwardContext } from './forward.ts'

/** Five minutes in total. After that a forward waits for a network change or a person. */
const RETRY: ReconnectOptions = { initialDelaySec: 1, capSec: 60, maxAttempts: 10 }
const MAX_EARLY = 256

const logger = createLogger('session-services:forward')

export interface ForwardOptions {
  retry?: ReconnectOptions
}

/** Runs the port forwarding rules on the pool's connections, and starts those with automatic start. */
export class ForwardManager {
  readonly #deps: SessionDeps
  readonly #context: ForwardContext
  readonly #forwards = new Map<string, Forward>()
  readonly #changes = new Emitter<[FwdStatus]>(logger.warn, 'forward listener threw')
  readonly #subscriptions: (() => void)[]

  constructor(deps: SessionDeps, pool: ConnectionPool, { retry }: ForwardOptions = {}) {
    this.#deps = deps
    this.#context = {
      deps,
      pool,
      policy: new ReconnectPolicy({ ...RETRY, ...retry }),
      early: new Map(),
      isOver: false,
      isBindTaken: (rule) => this.#forwards.values().some((other) => other.isUp && bindOverlaps(rule, other.rule!)),
      onStatus: (status) => this.#changes.emit(status),
    }
    this.#subscriptions = [
      deps.core.onNotification('fwd.state', (note) => this.#handleState(note)),
      pool.onConnected((connection, { isAutomatic = false }) => {
        this.#startOn(connection, isAutomatic).catch((error: unknown) => {
          logger.warn('auto-start lookup failed', { error: toErrorData(error) })
        })
      }),
      pool.onClosed((connection, error) => {
        for (const forward of this.#forwards.values())
          if (forward.connection === connection) forward.handleDisconnect(error)
      }),
    ]
  }

  async start(ruleId: string, { interactive = true } = {}): Promise<FwdStatus> {
    const forward = this.#forwards.get(ruleId) ?? new Forward(ruleId, this.#context)
    this.#forwards.set(ruleId, forward)
    return structuredClone(await forward.start(interactive))
  }

  /** Waits for a start in progress. */
  async stop(ruleId: string): Promise<void> {
    await this.#forwards.get(ruleId)?.stop()
  }

  async stopAll(): Promise<void> {
    for (const [ruleId, forward] of this.#forwards)
      await forward.stop().catch((error: unknown) => {
        logger.warn('stopping forward failed', { ruleId, error: toErrorData(error) })
      })
  }

  /**
   * Stops the forwards of deleted rules. Otherwise they would keep their ports, without a row in the list to stop them.
   */
  async stopDeleted(): Promise<void> {
    const stopIfDeleted = async ([ruleId, forward]: [string, Forward]) => {
      if (await this.#deps.entities.get(ruleId)) return
      await forward.stop()
      // The rule may have been restored meanwhile by an undo.
      if (!(await this.#deps.entities.get(ruleId))) this.#forwards.delete(ruleId)
    }
    await Promise.all([...this.#forwards].map(stopIfDeleted))
  }

  /** Stops the forwards that a changed policy does not allow any more. */
  async stopForbidden(): Promise<void> {
    await Promise.all([...this.#forwards.values()].map((forward) => forward.stopIfForbidden()))
  }

  /** A running forward goes on under the new id of its rule. */
  follow(newIds: ReadonlyMap<string, string>): void {
    for (const [ruleId, forward] of this.#forwards) {
      const newId = newIds.get(ruleId)
      if (newId === undefined) continue
      this.#forwards.delete(ruleId)
      this.#forwards.set(newId, forward)
      forward.follow(newIds)
    }
  }

  failAll(error: RpcErrorData): void {
    for (const forward of this.#forwards.values()) forward.fail(error)
  }

  /** For changes of rules, and of anything that decides where a host leads. */
  async compareWithSaved(): Promise<void> {
    await Promise.all([...this.#forwards.values()].map((forward) => forward.compareWithSaved()))
  }

  async startAppRules(): Promise<FwdStatus[]> {
    const statuses: FwdStatus[] = []
    for (const { id, autoStart } of await this.#deps.entities.listAll('port_forward_rule'))
      if (autoStart === 'on-app-start')
        statuses.push(await this.start(id, { interactive: false }).catch(() => this.get(id)))
    return statuses
  }

  async approval(ruleId: string): Promise<FwdApproval | null> {
    return pendingForward(this.#deps, await readRule(this.#deps.entities, ruleId))
  }

  async approve(ruleId: string, key: string): Promise<void> {
    await approveShown(this.#deps, await readRule(this.#deps.entities, ruleId), key)
  }

  /** In the order of their first start. */
  status(): FwdStatus[] {
    return [...this.#forwards.keys()].map((ruleId) => this.get(ruleId))
  }

  get(ruleId: string): FwdStatus {
    return structuredClone(this.#forwards.get(ruleId)?.status) ?? stoppedStatus(ruleId)
  }

  connIdOf(ruleId: string): string | undefined {
    return this.#forwards.get(ruleId)?.connection?.connId
  }

  onStatus(listener: (status: FwdStatus) => void): () => void {
    return this.#changes.on((status) => listener(structuredClone(status)))
  }

  onNetworkChange(): void {
    if (!this.#context.isOver) for (const forward of this.#forwards.values()) forward.retryNow()
  }

  /** Cancels all retries. Running forwards are not stopped. */
  dispose(): void {
    this.#context.isOver = true
    for (const forward of this.#forwards.values()) forward.cancelRetry()
    for (const unsubscribe of this.#subscriptions) unsubscribe()
  }

  #handleState(note: Params<'fwd.state'>): void {
    const forward = this.#forwards.values().find(({ status }) => status.fwdId === note.fwdId)
    if (forward) forward.handleState(note)
    else keepNewest(this.#context.early.set(note.fwdId, note), MAX_EARLY)
  }

  /**
   * Starts the rules on this connection only. If a rule opened a connection of its own and failed, that connection
   * would start it again, forever. When a lost connection returns by itself, only forwards that were lost with it start:
   * others would undo a stop, or take the port of a forward to another machine that has not returned yet.
   */
  async #startOn(connection: PoolConnection, isReturning: boolean): Promise<void> {
    const { host } = connection.resolved
    if (!host) return
    const rules = (await this.#deps.entities.list('port_forward_rule', host.vaultId)).filter(
      ({ hostId, autoStart }) => hostId === connection.hostId && autoStart === 'on-connect',
    )
    if (rules.length === 0) return
    await this.#context.pool.holding(connection, async () => {
      for (const { id: ruleId } of rules) {
        const forward = this.#forwards.get(ruleId)
        if (connection.closed || forward?.isUp || (isReturning && forward && !forward.isLost)) continue
        await this.start(ruleId, { interactive: false }).catch((error: unknown) => {
          logger.warn('auto-start forward failed', { ruleId, error: toErrorData(error) })
        })
      }
    })
  }
}
