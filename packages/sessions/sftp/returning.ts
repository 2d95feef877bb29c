import { RpcErrorData } from '#rpc/types'
import { causeOf, toErrorData } from '../connect/errors.ts'
import { LASTING_MS, NOT_RETRIED, reconnectsByItself, type ReconnectPolicy } from '../connect/reconnect.ts'
import type { SessionDeps } from '../connect/ports.ts'
import { leadsThrough, type ResolvedTarget } from '../connect/target.ts'

/** A host that is starting up may refuse a valid login, but repeated attempts could lock the account. */
const RETRIED_ONCE = ['AUTH_FAILED', 'SFTP_UNAVAILABLE']

/** Opens the channel again under its id. */
type OpenAgain = (sftpId: string, before: ResolvedTarget, signal: AbortSignal) => Promise<unknown>

interface Kept {
  resolved: ResolvedTarget
  openedAt: number
  /** The number of the last attempt. Zero once a connection has lasted. */
  attempt: number
  /** The host has refused the login, or its files, since the loss. */
  isRefused?: true
  /** From the loss until the channel is open again or closed for good. */
  waiting?: { timer?: NodeJS.Timeout | undefined; connect?: AbortController }
}

/**
 * Opens lost channels again, when terminals would reconnect too. It asks nothing: a terminal does so in its own place,
 * or the file pane after a click. Any new connection to the host then brings its channels back.
 */
export class ReturningChannels {
  readonly #deps: SessionDeps
  readonly #policy: ReconnectPolicy
  readonly #open: OpenAgain
  readonly #onGivenUp: (sftpId: string) => void
  readonly #kept = new Map<string, Kept>()

  constructor(deps: SessionDeps, policy: ReconnectPolicy, open: OpenAgain, onGivenUp: (sftpId: string) => void) {
    this.#deps = deps
    this.#policy = policy
    this.#open = open
    this.#onGivenUp = onGivenUp
  }

  /** From now on, or again. */
  keep(sftpId: string, resolved: ResolvedTarget): void {
    const attempt = this.#kept.get(sftpId)?.attempt ?? 0
    this.#kept.set(sftpId, { resolved, openedAt: performance.now(), attempt })
  }

  /** Whether the channel would be opened again if it were lost now. */
  returns(sftpId: string): boolean {
    const kept = this.#kept.get(sftpId)
    return kept !== undefined && reconnectsByItself(kept.resolved, this.#deps.settings())
  }

  /** Whether the channel would be opened again to a host of the vault, or through one. */
  isIn(sftpId: string, vaultId: string): boolean {
    const kept = this.#kept.get(sftpId)
    return kept !== undefined && leadsThrough(kept.resolved, vaultId)
  }

  /** Whether the channel is lost, and will be tried again without anybody's doing. */
  isReturning(sftpId: string): boolean {
    const waiting = this.#kept.get(sftpId)?.waiting
    return waiting?.timer !== undefined || waiting?.connect !== undefined
  }

  handleLoss(sftpId: string): void {
    const kept = this.#kept.get(sftpId)
    if (!kept) return
    if (!this.returns(sftpId)) return this.forget(sftpId)
    if (performance.now() - kept.openedAt >= LASTING_MS) kept.attempt = 0
    kept.waiting = {}
    this.#schedule(sftpId, kept)
  }

  /** Called when the network changes or a host has been reached. */
  retryNow(isMeant: (sftpId: string) => boolean = () => true): void {
    for (const [sftpId, kept] of this.#kept)
      if (kept.waiting && !kept.waiting.connect && isMeant(sftpId)) this.#schedule(sftpId, kept, 0)
  }

  forget(sftpId: string): void {
    const waiting = this.#kept.get(sftpId)?.waiting
    clearTimeout(waiting?.timer)
    waiting?.connect?.abort()
    this.#kept.delete(sftpId)
  }

  dispose(): void {
    for (const sftpId of this.#kept.keys()) this.forget(sftpId)
  }

  #schedule(sftpId: string, kept: Kept, delayMs = this.#policy.delayMs(++kept.attempt)): void {
    const { waiting } = kept
    if (!waiting) return
    clearTimeout(waiting.timer)
    waiting.timer = delayMs === undefined ? undefined : setTimeout(() => void this.#try(sftpId, kept), delayMs)
  }

  async #try(sftpId: string, kept: Kept): Promise<void> {
    const connect = new AbortController()
    kept.waiting = { connect }
    try {
      await this.#open(sftpId, kept.resolved, connect.signal)
    } catch (failure) {
      if (connect.signal.aborted) return
      kept.waiting = {}
      const error = toErrorData(failure)
      const { kind, details } = causeOf(error) ?? error
      const cause = RpcErrorData.safeParse(details?.['cause']).data
      // After a refused key, the server would take a password, which nobody is asked for here.
      const isUnasked = kind === 'NEEDS_INPUT' && cause && (causeOf(cause) ?? cause).kind.startsWith('AUTH_')
      const isRefused = isUnasked || RETRIED_ONCE.includes(kind)
      if (isRefused ? kept.isRefused : NOT_RETRIED.includes(kind)) return this.#onGivenUp(sftpId)
      if (isRefused) {
        kept.isRefused = true
        // From now on at long intervals.
        kept.attempt = Math.max(kept.attempt, this.#policy.maxAttempts)
      }
      this.#schedule(sftpId, kept)
    }
  }
}
