import type { PromptKind, PromptPayload, PromptResponse } from '#core-model/connect/prompts'
import { isVelmarchError } from '#core-model/errors'
import { knownHostOf } from '#core-model/hosts/known-hosts'
import { newId } from '#core-model/ids'
import { RpcError } from '#rpc/errors'
import type { Params, Result } from '#rpc/methods'
import { AuthBroker, type AuthScope, isJump, keyLabelOf, newAuthScope } from './auth.ts'
import { throwIfCancelled, unlessCancelled } from './cancel.ts'
import { type HostKeyOutcome, HostKeyPolicy, isAccepted } from './host-keys.ts'
import type { SessionDeps } from './ports.ts'
import { type ProgressEvent, waitOfPrompt } from './progress.ts'
import type { BuiltSpec } from './spec.ts'

/**
 * OpenSSH's server turns people away once ten log in at the same time, and colleagues log in, too. It also counts those
 * who have yet to type a password.
 */
const MOST_LOGINS = 8
/** A server that is not reached by then is down, and turns nobody away. A lost packet is sent again after a second. */
const REACHED_AFTER_MS = 2000
/** A login may wait for somebody's phone. By then the server has given up on it, even if we never hear of that. */
const LONGEST_LOGIN_MS = 120_000
/** A server counts a login until it serves the connection, which is some milliseconds after the client's last step. */
const SERVED_AFTER_MS = 500

export interface AttemptOptions {
  /** If false, a connect that needs the person fails, except for the question about a host key. */
  interactive?: boolean
  /** Not even about a host key is a question asked: nobody has begun this connect, or waits for it. */
  isSilent?: boolean
  /** After a loss, without a person. It wakes no machine that somebody may have switched off. */
  isAutomatic?: boolean
  /** The id under which the progress is shown, also in the connect's questions. */
  progressId?: string
  /** The job on many hosts that the connect belongs to, also in the connect's questions. */
  jobId?: string
  onProgress?: (event: ProgressEvent) => void
  onState?: (state: Params<'conn.state'>['state'], hop?: number, label?: string) => void
  onConnId?: (connId: string) => void
  signal?: AbortSignal
}

/** One attempt to open a connection. */
export interface Attempt {
  /** The core's events and questions about the attempt carry it, and later the connection. */
  readonly connId: string
  readonly built: BuiltSpec
  readonly scope: AuthScope
  readonly options: AttemptOptions
  /** Aborts when the attempt is over, for whatever reason. */
  readonly ended: AbortSignal
  /** Lets the next one log in to the same first hop, after this time. A later call replaces an earlier one. */
  endTurn?: (afterMs?: number) => void
  /** Once the core reports detailed steps, none are derived from its connection states. */
  lastStep?: ProgressEvent
  hostKeyOutcome?: HostKeyOutcome
  /** By hop and key. If the server has to be dialled again, the person is not asked again. */
  readonly acceptedKeys: Map<string, HostKeyOutcome>
  /** Its last question got no answer in time. */
  isUnanswered?: boolean
  closed?: Params<'conn.state'>
}

/** The connects in progress, and the core's questions about them. */
export class Attempts {
  readonly hostKeys: HostKeyPolicy
  readonly auth: AuthBroker
  readonly #deps: SessionDeps
  readonly #isOpen: (connId: string) => boolean
  /** By connection id. */
  readonly #running = new Map<string, Attempt>()
  /** By the address of the first hop. */
  readonly #logins = new Set<{ server: string; ended: Promise<void> }>()
  readonly #subscriptions: (() => void)[]

  constructor(deps: SessionDeps, isOpen: (connId: string) => boolean) {
    this.#deps = deps
    this.#isOpen = isOpen
    const ports: SessionDeps = {
      ...deps,
      prompts: { request: (...question) => this.#ask(...question) },
    }
    this.hostKeys = new HostKeyPolicy(ports)
    this.auth = new AuthBroker(ports)
    const { core } = deps
    core.setReverseHandler('hostkey.verify', (key) => this.#verify(key))
    core.setReverseHandler('auth.prompt', (round) => {
      const scope = this.#scopeOf(round.connId)
      return scope ? this.auth.authPrompt(round, scope) : { cancel: true }
    })
    core.setReverseHandler('auth.passphrase', (request) => {
      const scope = this.#scopeOf(request.connId)
      return scope ? this.auth.passphrase(request, scope) : { cancel: true }
    })
    this.#subscriptions = [
      core.onNotification('conn.state', (note) => this.#onState(note)),
      core.onNotification('conn.said', ({ connId, ...words }) =>
        this.#running.get(connId)?.options.onProgress?.({ type: 'said', ...words }),
      ),
      core.onNotification('conn.progress', (note) => void this.#onProgress(note)),
    ]
  }

  async run<Value>(
    built: BuiltSpec,
    options: AttemptOptions,
    body: (attempt: Attempt) => Promise<Value>,
  ): Promise<Value> {
    const life = new AbortController()
    const connId = newId()
    const scope = newAuthScope(built, options.interactive)
    const attempt: Attempt = { connId, built, options, scope, acceptedKeys: new Map(), ended: life.signal }
    this.#running.set(connId, attempt)
    try {
      return await body(attempt)
    } finally {
      this.#running.delete(connId)
      attempt.endTurn?.()
      life.abort()
    }
  }

  async dial(attempt: Attempt): Promise<Result<'conn.open'>> {
    const { connId, built, options } = attempt
    const { signal, onConnId } = options
    const { core } = this.#deps
    await this.#takeTurn(attempt)
    throwIfCancelled(signal)
    onConnId?.(connId)
    try {
      return await core.request('conn.open', { ...built.spec, connId }, { signal })
    } catch (failure) {
      // The core may have opened the connection before it heard of the cancel. Usually there is nothing to close.
      if (signal?.aborted) core.request('conn.close', { connId, force: true }).catch(() => {})
      throw failure
    }
  }

  dispose(): void {
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    for (const method of ['hostkey.verify', 'auth.prompt', 'auth.passphrase'] as const)
      this.#deps.core.setReverseHandler(method)
  }

  /** Waits while others log in to the same first hop. */
  async #takeTurn(attempt: Attempt): Promise<void> {
    // If the server has to be dialled again, the first login is over.
    attempt.endTurn?.()
    const { host, port } = attempt.built.spec.hops[0]!.endpoint
    const server = `${host}:${port}`
    const others = () => [...this.#logins].filter((login) => login.server === server)
    if (others().length >= MOST_LOGINS) attempt.options.onProgress?.({ type: 'step', hop: 0, step: 'queue' })
    while (others().length >= MOST_LOGINS)
      await unlessCancelled(Promise.race(others().map(({ ended }) => ended)), attempt.options.signal)
    const { promise: ended, resolve } = Promise.withResolvers<void>()
    const login = { server, ended }
    this.#logins.add(login)
    void ended.then(() => this.#logins.delete(login))
    let timer: NodeJS.Timeout | undefined
    attempt.endTurn = (afterMs = 0) => {
      clearTimeout(timer)
      timer = setTimeout(resolve, afterMs)
    }
    attempt.endTurn(REACHED_AFTER_MS)
  }

  /** Undefined if the connect was cancelled: its questions are not shown. */
  #scopeOf(connId = ''): AuthScope | undefined {
    return this.#running.get(connId)?.scope ?? (this.#isOpen(connId) ? newAuthScope() : undefined)
  }

  async #verify(key: Params<'hostkey.verify'>): Promise<Result<'hostkey.verify'>> {
    const scope = this.#scopeOf(key.connId)
    if (!scope) return { accept: false }
    const attempt = this.#running.get(key.connId)
    const id = `${key.hop} ${key.publicKey}`
    const place = {
      hostId: scope.hops[key.hop]?.hostId,
      vaultId: scope.hops[key.hop]?.vaultId,
      knownKeys: scope.hops[key.hop]?.knownKeys,
      jump: isJump(scope, key.hop),
      vaultIds: attempt && scope.hops.map(({ vaultId }) => vaultId),
    }
    const outcome = attempt?.acceptedKeys.get(id) ?? (await this.hostKeys.verify(key, place))
    if (attempt) attempt.hostKeyOutcome = outcome
    if (isAccepted(outcome)) attempt?.acceptedKeys.set(id, outcome)
    const isUnexpected = outcome === 'accepted-unexpected'
    if (isUnexpected) scope.unexpectedHops.add(key.hop)
    const isForOther = outcome === 'accepted-apart' && this.#setApart(scope, key)
    return { accept: isAccepted(outcome), isUnexpected: isUnexpected || isForOther }
  }

  /** Returns whether the password that the hop would get was typed for the other machine at its address. */
  #setApart({ built, hops }: AuthScope, { hop: index, alias }: Params<'hostkey.verify'>): boolean {
    const [hop, meta] = [built?.spec.hops[index], hops[index]]
    if (!hop || !meta?.hostId) return false
    hop.hostKeyAlias = knownHostOf(meta.hostId, alias)
    return hop.auth.password !== (meta.resolved.effectivePassword.value || undefined)
  }

  /** Shows a question, and the wait for it in the progress of its connect. Withdraws it when the attempt ends. */
  async #ask<Kind extends PromptKind>(
    kind: Kind,
    payload: PromptPayload<Kind>,
    signal?: AbortSignal,
  ): Promise<PromptResponse<Kind>> {
    const { prompts } = this.#deps
    const { connId = '', hop }: { connId?: string; hop?: number } = 'connId' in payload ? payload : {}
    const attempt = this.#running.get(connId)
    // Cancelled while the question was being prepared. Nothing would withdraw it any more.
    if (!attempt && !this.#isOpen(connId)) throw new RpcError('CANCELLED', 'the connection was cancelled')
    if (attempt?.options.isSilent) throw new RpcError('NEEDS_INPUT', 'The connection has a question')
    const { progressId, jobId } = attempt?.options ?? {}
    const question = { ...payload, progressId, jobId }
    const wait = waitOfPrompt(kind, payload)
    if (!attempt || !wait) return prompts.request(kind, question, signal)
    const event = { type: 'wait', kind: wait, hop: hop ?? attempt.built.hops.length - 1 } as const
    attempt.options.onProgress?.({ ...event, open: true })
    try {
      return await prompts.request(kind, question, signal ? AbortSignal.any([attempt.ended, signal]) : attempt.ended)
    } catch (error) {
      attempt.isUnanswered = isVelmarchError(error, 'PROMPT_TIMEOUT')
      throw error
    } finally {
      if (this.#running.has(connId)) attempt.options.onProgress?.({ ...event, open: false })
    }
  }

  #onState(note: Params<'conn.state'>): void {
    const { connId, state, hop, label } = note
    const attempt = this.#running.get(connId)
    if (!attempt) return
    if (state === 'closed') attempt.closed = note
    attempt.options.onState?.(state, hop, label)
    if (attempt.lastStep || hop === undefined || (state !== 'hop' && state !== 'authenticating')) return
    attempt.options.onProgress?.({ type: 'step', hop, step: state === 'hop' ? 'start' : 'hostkey-ok' })
  }

  async #onProgress({ connId, hop, step, via, method, keyRef }: Params<'conn.progress'>): Promise<void> {
    const attempt = this.#running.get(connId)
    if (!attempt) return
    const last = attempt.built.hops.length - 1
    if (step === 'transport' && hop === 0) attempt.endTurn?.(LONGEST_LOGIN_MS)
    // The jump hosts have led there, so they serve the connection. Others may share no more than these.
    else if (step === 'transport' && hop === last) attempt.endTurn?.()
    if (step === 'authenticated') {
      this.auth.remember(attempt.scope, hop)
      if (hop === last - 1) attempt.endTurn?.(SERVED_AFTER_MS)
    }
    const report = attempt.options.onProgress
    if (!report) return
    const isAgent = keyRef === 'system-agent'
    const event = { type: 'step', hop, step, via, method, ...(isAgent && { agent: true }) } as const
    attempt.lastStep = event
    report(event)
    const keyLabel = keyRef === undefined || isAgent ? undefined : await keyLabelOf(this.#deps, keyRef)
    // After a later step, this event would set the progress back.
    if (keyLabel && this.#running.has(connId) && attempt.lastStep === event) report({ ...event, keyLabel })
  }
}
