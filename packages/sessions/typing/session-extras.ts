import { randomBytes } from 'node:crypto'
import { Emitter } from '#core-model/emitter'
import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { unlessCancelled } from '../connect/cancel.ts'
import { toErrorData } from '../connect/errors.ts'
import type { SessionDeps } from '../connect/ports.ts'
import type { ResolvedTarget } from '../connect/target.ts'
import type { SessionManager } from '../session/manager.ts'
import type { Session } from '../session/session.ts'
import { tmuxAttachCommand } from '../tmux/scripts.ts'
import { probeTmux, tmuxExecRunner } from '../tmux/tmux.ts'
import { CommandCapture } from './command-capture.ts'
import { type Plan, planSession } from './plan.ts'
import { detectShell, forgottenKeys, integrationKeys, readyMark, type ShellKind } from './shell-integration.ts'
import { type FilledScript, SnippetRunner } from './snippet-runner.ts'
import { type Typed, Typist } from './typist.ts'

const logger = createLogger('session-services.extras')

export interface SessionExtrasOptions {
  /** Whether to apply the host's tmux setting. A session that was opened for a tmux session always attaches. */
  tmux?: boolean
}

/** After "absent" and "failed" the session is a plain shell. */
type TmuxResult = 'attached' | 'created' | 'absent' | 'failed'

interface Entry {
  readonly session: Session
  readonly capture: CommandCapture
  readonly subscriptions: (() => void)[]
  /** Null if the session has no host to plan for. */
  plan: Promise<Plan | null>
  /** Set if the session was opened to run a snippet. Called when the shell of a stream is ready for it. */
  onPrepared?: (stream: AbortSignal) => void
  /** Ends the login of the current stream, see `Login`. */
  login: AbortController
  /** What the windows were told to wait for the prompt. */
  waiting: string | null
  /** The tmux session to attach to at the first prompt of each stream. If undefined, the plan decides. */
  tmux?: string | null
}

/** What each session does besides its terminal: recording the command history, and typing at the first prompt. */
export class SessionExtras {
  readonly #options: SessionExtrasOptions
  readonly #sessions: SessionManager
  readonly #deps: SessionDeps
  readonly #runner: SnippetRunner
  readonly #entries = new Map<string, Entry>()
  readonly #saves = new Set<Promise<void>>()
  readonly #waits = new Emitter<[sessionId: string, name: string | null]>(logger.warn, 'startup listener threw')
  readonly #subscriptions: (() => void)[]

  constructor(sessions: SessionManager, deps: SessionDeps, options: SessionExtrasOptions = {}) {
    this.#deps = deps
    this.#options = options
    this.#sessions = sessions
    this.#runner = new SnippetRunner(sessions.osDetect)
    this.#subscriptions = [
      sessions.onSession((session) => this.#attach(session)),
      sessions.onSessionRemoved((sessionId) => this.#remove(sessionId)),
    ]
  }

  /**
   * Runs a snippet, once, at the first prompt of a session that was just started for it, and returns what became of it.
   * The session gets no startup command and no tmux: those could show another machine, where the snippet would run.
   */
  async runOnReady(
    sessionId: string,
    snippet: FilledScript,
    { cancelled, onBegun }: { cancelled: AbortSignal; onBegun?: () => void },
  ): Promise<Typed> {
    const entry = this.#entries.get(sessionId)
    if (!entry) return { problem: 'disconnected', hasBegun: false }
    const { session } = entry
    const { promise: prepared, resolve } = Promise.withResolvers<AbortSignal | undefined>()
    entry.onPrepared = resolve
    const unsubscribe = session.hooks.closed.on(() => resolve(undefined))
    try {
      const stream = await unlessCancelled(prepared, cancelled)
      if (!stream) return { problem: 'disconnected', hasBegun: false }
      const typist = new Typist(session, AbortSignal.any([stream, cancelled]), { isOver: entry.login.signal, onBegun })
      const typed = await this.#runner.run(typist, snippet).catch((error: unknown): Typed => {
        if (!stream.aborted) throw error
        return { problem: 'disconnected', hasBegun: false }
      })
      return typed.problem && cancelled.aborted ? { ...typed, problem: 'interrupted' } : typed
    } catch (error) {
      if (!cancelled.aborted) throw error
      return { problem: 'interrupted', hasBegun: false }
    } finally {
      unsubscribe()
    }
  }

  /** Listens to which startup command waits for the prompt of a session; null once it no longer does. */
  onWait(listener: (sessionId: string, name: string | null) => void): () => void {
    return this.#waits.on(listener)
  }

  /** The person says that the terminal is at its prompt. */
  endLogin(sessionId: string): void {
    this.#entries.get(sessionId)?.login.abort()
  }

  /** Vaults have new ids. */
  follow(newIds: ReadonlyMap<string, string>): void {
    for (const entry of this.#entries.values())
      entry.plan = entry.plan.then((plan) => plan && { ...plan, vaultId: newIds.get(plan.vaultId) ?? plan.vaultId })
  }

  /** Resolves when the detected commands are saved. Only then may the store be closed. */
  async dispose(): Promise<void> {
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    for (const sessionId of this.#entries.keys()) this.#remove(sessionId)
    await Promise.all(this.#saves)
  }

  #attach(session: Session): void {
    const { id: sessionId, request, hooks } = session
    const entry: Entry = {
      session,
      login: new AbortController(),
      waiting: null,
      plan: this.#plan(session),
      tmux: request.protocol === 'ssh' ? request.tmuxSession : null,
      capture: new CommandCapture(session, (command) => {
        const save = this.#saveCommand(entry, command).finally(() => this.#saves.delete(save))
        this.#saves.add(save)
      }),
      subscriptions: [
        // Uses the resolved host that is actually dialled, with the changes that the person has approved.
        hooks.resolved.on((target) => (entry.plan = this.#plan(session, target))),
        hooks.nextShell.on(() => {
          entry.capture.followEcho()
          this.#tellWait(entry, null)
        }),
        hooks.atPrompt.on((signal) => {
          entry.login = new AbortController()
          this.#prepare(entry, signal)
            .catch((error: unknown) => {
              if (!signal.aborted) logger.warn('session ready actions failed', { sessionId, error: messageOf(error) })
            })
            .finally(() => signal.aborted || this.#tellWait(entry, null))
        }),
      ],
    }
    this.#entries.set(sessionId, entry)
  }

  #remove(sessionId: string): void {
    const entry = this.#entries.get(sessionId)
    this.#entries.delete(sessionId)
    for (const unsubscribe of entry?.subscriptions ?? []) unsubscribe()
    entry?.capture.dispose()
  }

  #plan({ id: sessionId, request }: Session, target?: ResolvedTarget): Promise<Plan | null> {
    return planSession(this.#deps, request.protocol, target).catch((error: unknown) => {
      logger.warn('session extras skipped', { sessionId, error: messageOf(error) })
      return null
    })
  }

  #tellWait(entry: Entry, name: string | null): void {
    if (entry.waiting === name) return
    entry.waiting = name
    this.#waits.emit(entry.session.id, name)
  }

  async #prepare(entry: Entry, signal: AbortSignal): Promise<void> {
    const plan = await entry.plan
    const startup = entry.onPrepared ? undefined : plan?.startup
    const typist = new Typist(entry.session, signal, {
      isOver: entry.login.signal,
      onWait: () => startup && this.#tellWait(entry, startup.name),
    })
    signal.throwIfAborted()
    if (entry.onPrepared) {
      if (plan?.shellIntegration)
        await this.#integrate(entry, typist).catch((error: unknown) => {
          signal.throwIfAborted()
          logger.warn('shell integration skipped', { sessionId: entry.session.id, error: messageOf(error) })
        })
      return entry.onPrepared(signal)
    }
    if (entry.tmux === undefined) entry.tmux = (this.#options.tmux && plan?.tmux) || null

    const tmux = entry.tmux === null ? undefined : await this.#attachTmux(typist, entry.tmux)
    const isInTmux = tmux === 'attached' || tmux === 'created'
    if (isInTmux) {
      await typist.settle()
      if (tmux === 'attached') entry.session.typedLine.goOn()
    } else if (plan?.shellIntegration) await this.#integrate(entry, typist)
    // The prompt of the new shell in tmux cannot be read here.
    const place = { isNewShell: tmux === 'created' }
    // An existing tmux session has already run its startup command.
    if (plan?.startup && tmux !== 'attached' && !entry.session.keepsBreaking) {
      const verb = plan.startup.isNote ? 'paste' : 'run'
      await this.#runner[verb](typist, plan.startup, place).catch((error: unknown) => {
        if (!signal.aborted) logger.warn('startup snippet not run', { code: toErrorData(error).kind })
      })
    }
  }

  async #integrate({ capture }: Entry, typist: Typist): Promise<void> {
    const token = randomBytes(8).toString('hex')
    if (await this.#typeHidden(typist, token, integrationKeys)) capture.followMarks(token)
  }

  /** Types at the next prompt, if the shell can be kept from remembering it. `command` is what goes on running. */
  async #typeHidden(
    typist: Typist,
    token: string,
    keysFor: (shell: ShellKind, token: string) => string,
    command?: string,
  ): Promise<boolean> {
    const { session } = typist
    const isReady = async () => command ?? (await typist.atPrompt({ isWhole: true }))
    for (;;) {
      await typist.atPrompt({ isWhole: true })
      if (session.keyboard.typingProblem({ isWhole: true })) return false
      const { connection } = session
      const shell = connection && (await detectShell(this.#sessions.connections, connection))
      if (!shell) return false
      const keys = keysFor(shell, token)
      if (await session.keyboard.typeHidden({ keys, command, mark: readyMark(token), isReady })) return true
      await typist.settle()
    }
  }

  /** Never rejects. */
  async #attachTmux(typist: Typist, name: string): Promise<TmuxResult> {
    const { id: sessionId, connection } = typist.session
    if (!connection) return 'failed'
    try {
      const found = await probeTmux(tmuxExecRunner(this.#sessions.connections, connection), name)
      if (found === 'absent') return found
      const command = tmuxAttachCommand(name)
      const keysFor = (shell: ShellKind, token: string) => forgottenKeys(shell, token, command)
      const isTyped = await this.#typeHidden(typist, randomBytes(8).toString('hex'), keysFor, command)
      if (!isTyped) await typist.type(() => ` ${command}\r`, { isWhole: true })
      return found === 'exists' ? 'attached' : 'created'
    } catch (error) {
      logger.warn('tmux attach skipped', { sessionId, error: messageOf(error) })
      return 'failed'
    }
  }

  async #saveCommand(entry: Entry, command: string): Promise<void> {
    const { history, entities } = this.#deps
    const plan = await entry.plan
    if (!plan?.keepsCommands || !this.#deps.settings().autocomplete) return
    // The host may have moved to another vault since.
    const hostId = entry.session.hostId ?? plan.hostId
    const moved = hostId !== plan.hostId && hostId !== null ? await entities.get(hostId) : undefined
    const { vaultId } = moved ?? plan
    await history.addCommand({ vaultId, hostId, command }).catch((error: unknown) => {
      logger.warn('failed to save captured command', { error: messageOf(error) })
    })
  }
}
