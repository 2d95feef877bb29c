/*
 * Gives each terminal at most one completion session, opened on demand and kept until the terminal
 * closes, completion is turned off for it or its key changes. When the terminal sessions are made,
 * `#follow` sets up a new service and listens to their manager; when they are dropped, the service
 * and all that is kept go too. `of` serves the early work here as well as callers: it checks
 * settings, host and session, and leaves reuse to `#open`.
 */
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { localCompletionExec } from '#sessions/completion/exec'
import { AutocompleteService, forgetDeletedHosts, ONE_CHANNEL_NOTICE } from '#sessions/completion/service'
import type { CompletionSession } from '#sessions/completion/session'
import type { Session } from '#sessions/session/session'
import type { ProfileContext, SessionWiring } from '../context/context.ts'

interface Kept {
  /** Changes with the shell, its charset and whether the host may be queried; a new key needs a new session. */
  key: string
  completion: CompletionSession
}

/** One completion session for each terminal. */
export class CompletionSessions {
  readonly #context: ProfileContext
  readonly #kept = new Map<string, Kept>()
  /**
   * Set while there are terminal sessions; without it `of` answers null and `probe` finds no
   * channel.
   */
  #service: AutocompleteService | undefined

  constructor(context: ProfileContext) {
    this.#context = context
    context.on('shown', ({ store }) => forgetDeletedHosts(store))
    context.on('sessionsMade', (wiring) => this.#follow(wiring))
    context.on('sessionsDropped', () => {
      // Deleting the current key while walking a Map is allowed and skips none.
      for (const sessionId of this.#kept.keys()) this.drop(sessionId)
      this.#service = undefined
    })
    context.on('entitiesChanged', ({ types }) => {
      if (types.includes('command_history')) this.#service?.noteHistoryChanged()
      if (types.includes('snippet')) this.#service?.noteSnippetsChanged()
    })
  }

  /** Null when completion is turned off, or the session has closed. */
  async of(sessionId: string): Promise<CompletionSession | null> {
    const sessions = await this.#context.sessions()
    // Read only after the wait: the service is set when the sessions are made, so an earlier read
    // could find none.
    const service = this.#service
    const session = sessions.find(sessionId)
    const preferences = session && (await this.#preferencesFor(session))
    const isMarked = session?.hostId && (await service?.isDisabledForHost(session.hostId, connIdOf(session)))
    // The session may have been closed meanwhile.
    if (!service || !session || !preferences?.completes || isMarked || !sessions.find(sessionId)) {
      // Also ends a session that was opened before completion was turned off.
      this.drop(sessionId)
      return null
    }
    return this.#open(service, session, preferences.hostLookup)
  }

  /** Whether completion works in a session, and if not, why. */
  async probe(sessionId: string): Promise<InvokeAnswer<'session.probeAutocomplete'>> {
    const session = (await this.#context.sessions()).session(sessionId)
    const refuse = (reason: string) => ({ enabled: false, reason })
    if (!this.#context.app.settings.get().autocomplete) return refuse('Autocomplete is turned off in settings')
    if (!(await this.#preferencesFor(session)).completes) return refuse('Autocomplete is turned off for this host')
    // Only an SSH session depends on the channel that is probed below.
    if (session.request.protocol !== 'ssh') return { enabled: true }
    const connId = connIdOf(session)
    if (!connId) return refuse('The session is not connected')
    const hasChannel = await this.#service?.probeConnection(connId, session.hostId)
    return hasChannel ? { enabled: true } : refuse(ONE_CHANNEL_NOTICE)
  }

  /**
   * Does nothing for an id that is not kept, so callers need not check.
   */
  drop(sessionId: string): void {
    this.#kept.get(sessionId)?.completion.dispose()
    this.#kept.delete(sessionId)
  }

  #follow({ manager, deps, offs }: SessionWiring): void {
    const service = new AutocompleteService(manager, deps)
    this.#service = service
    offs.push(
      manager.onState(({ sessionId, state }) => {
        if (state === 'ready') ignoreFailure(this.of(sessionId).then((completion) => completion?.warm()))
      }),
      manager.onSession((session) => {
        if (session.request.protocol === 'ssh')
          session.hooks.atPrompt.on(() => ignoreFailure(this.#probeEarly(session)))
      }),
      manager.onSessionRemoved((sessionId) => this.drop(sessionId)),
    )
  }

  /** Starts early, so that the first letters need not wait. */
  async #probeEarly(session: Session): Promise<void> {
    // Comes first, so that a terminal with completion turned off does not probe its host.
    const completion = await this.of(session.id)
    const connId = connIdOf(session)
    if (completion && connId) await this.#service?.probeConnection(connId, session.hostId)
  }

  #open(service: AutocompleteService, session: Session, hostLookup: boolean): CompletionSession {
    const { sessionId, protocol, hostId, sid, charset, ...info } = session.info()
    const connId = protocol === 'ssh' ? info.connId : null
    // A null becomes an empty part: with no connection, sid 7, charset utf-8 and lookup on, the
    // key is `:7:utf-8:true`. A different connection id thus means a new session.
    const key = [connId, sid, charset, hostLookup].join(':')
    const kept = this.#kept.get(sessionId)
    if (kept?.key === key) return kept.completion
    this.drop(sessionId)
    const { target } = session.request
    const isLocal = protocol === 'local'
    // A local terminal gets a way to run queries of its own, and all local ones share one cache
    // key. For the others both are null.
    const completion = service.open({
      session,
      hostId,
      connId,
      exec: isLocal ? localCompletionExec(this.#context.options.platform) : null,
      hostLookup,
      cacheKey: isLocal ? 'local' : null,
      folder: 'local' in target ? target.local.cwd : undefined,
    })
    this.#kept.set(sessionId, { key, completion })
    return completion
  }

  /**
   * Without a host id `host` is undefined, and `undefined !== false` leaves the decision to the
   * general settings. A host can turn off what is on in general, but not turn on what is off.
   */
  async #preferencesFor({ hostId }: Session): Promise<{ completes: boolean; hostLookup: boolean }> {
    const { settings, hosts } = this.#context.app
    const { autocomplete, autocompleteHostLookup } = settings.get()
    const host = autocomplete && hostId ? await hosts.resolve(hostId) : undefined
    return {
      completes: autocomplete && host?.autocomplete.value !== false,
      hostLookup: autocompleteHostLookup && host?.autocompleteHostLookup.value !== false,
    }
  }
}

const connIdOf = ({ connection }: Session): string | null => connection?.connId ?? null

/** Early work only saves time: on failure, the window's own request tries again and reports it. */
const ignoreFailure = (work: Promise<unknown>): void => void work.catch(() => {})
