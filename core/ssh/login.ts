import type { AnyAuthMethod } from 'ssh2'
import { messageOf } from '#core-model/errors'
import { asksForOtherSecret, isAccountPasswordPrompt } from '#core-model/connect/password-prompt'
import { RpcError } from '#rpc/errors'
import type { Params } from '#rpc/methods'
import type { AuthMethod, AuthSpec, HopSpec, LogLevel } from '#rpc/types'
import { loginAlgorithm } from './algorithms.ts'
import { isPassphraseProblem } from './identities.ts'
import { type Identity, loginAgent, type Prompt, type RoundAnswer } from './ssh2.ts'
import { SshReader } from './wire.ts'

export interface Question {
  kind: Params<'auth.prompt'>['kind']
  name?: string
  instruction?: string
  prompts: Prompt[]
  /** The two new passwords that were typed before are not the same. */
  differ?: boolean
  /** The host has refused the password that was known. */
  savedRefused?: boolean
}

/** What a login asks the person and reports to the application. */
export interface LoginCallbacks {
  /** Resolves with one answer for each prompt; rejects if the person cancels. */
  ask(question: Question): Promise<string[]>
  progress(step: 'auth' | 'auth-failed' | 'authenticated', details?: { method: AuthMethod; keyRef?: string }): void
  log(level: LogLevel, message: string): void
  /** The server says something without asking. */
  said(text: string): void
}

/** Where keys come from. Each place is read when its turn comes. */
export interface KeySources {
  /** What the host is meant to be logged in to with. */
  own: (() => Promise<Identity[]>)[]
  /** What is tried at every host. An agent holds any number of keys, most of them for other hosts. */
  usual: (() => Promise<Identity[]>)[]
}

interface Try {
  method: AuthMethod
  identity?: Identity
  password?: string
  /** The saved password was used as the answer. */
  usedSaved?: boolean
  /** The person was asked. */
  hasAsked?: boolean
}

/** OpenSSH's server accepts no more answers, and a thousand questions freeze the window for seconds. */
const MOST_PROMPTS = 100
/** OpenSSH's server ends the connection at the sixth refusal. One attempt is left for a password that is typed. */
const MOST_REFUSALS_BEFORE_QUESTION = 5
const PASSWORD: Prompt = { prompt: 'Password:', echo: false }
const NEW_PASSWORD: Prompt[] = [
  { prompt: 'New password:', echo: false },
  { prompt: 'Retype new password:', echo: false },
]

/** Chooses the authentication methods, one after the other, by what the server still accepts. */
export class Login {
  readonly methodsTried = new Set<AuthMethod>()
  serverMethods: readonly string[] | undefined
  /** The algorithms that the server has named. Old servers name none. */
  signatureAlgorithms: readonly string[] = []
  savedPassword = false
  /** The latest attempt. After the login, the one that succeeded. */
  current: Try | undefined
  readonly #spec: AuthSpec
  readonly #prefs: HopSpec['algorithms']
  readonly #callbacks: LoginCallbacks
  readonly #ownKeys: AsyncIterator<Identity, undefined>
  #usualKeys: AsyncIterator<Identity, undefined>
  readonly #offered = new Set<string>()
  #password: string | undefined
  #canInteract = true
  #isSavedRefused = false
  #refusals = 0

  constructor({ auth: spec, algorithms }: HopSpec, { own, usual }: KeySources, callbacks: LoginCallbacks) {
    this.#spec = spec
    this.#prefs = algorithms
    this.#ownKeys = this.#read(own)
    this.#usualKeys = this.#read(usual)
    this.#callbacks = callbacks
    this.#password = spec.password
  }

  get username(): string {
    return this.#spec.username
  }

  /** The machine may not be the host. Beyond the host's own key, the person decides what it gets. */
  distrust(): void {
    this.#password = undefined
    this.#usualKeys = this.#read([])
  }

  async next(): Promise<AnyAuthMethod | false> {
    const { username, allowPrompt } = this.#spec
    // The server's refusal lists the methods that it accepts.
    if (!this.serverMethods) return { type: 'none', username }

    const identity = this.#accepts('publickey') ? await this.#nextIdentity() : undefined
    if (identity) {
      this.#begin({ method: 'publickey', identity })
      const algorithm = loginAlgorithm(new SshReader(identity.blob).text(), this.signatureAlgorithms, this.#prefs)
      // One key per attempt: with more, the library would go on after a partial success.
      return { type: 'agent', username, agent: loginAgent(identity, algorithm) }
    }
    const canAnswer = allowPrompt || this.#password !== undefined
    // Tried before "password", because it also handles one-time codes. In the other order, some servers drop the
    // connection.
    if (this.#accepts('keyboard-interactive') && this.#canInteract && canAnswer) {
      this.#begin({ method: 'keyboard-interactive' })
      return {
        type: 'keyboard-interactive',
        username,
        // `answerRound` answers every round, also those without prompts, which the library does not report.
        prompt: () => {},
      }
    }
    if (this.#accepts('password') && canAnswer) {
      const saved = this.#takePassword()
      const attempt = this.#begin({ method: 'password', usedSaved: saved !== undefined })
      const [password = ''] = saved === undefined ? await this.#ask({ kind: 'password', prompts: [PASSWORD] }) : [saved]
      attempt.password = password
      return { type: 'password', username, password }
    }
    return false
  }

  /** Answers one round of keyboard-interactive. */
  async answerRound(name: string, instruction: string, prompts: Prompt[]): Promise<RoundAnswer> {
    if (prompts.length > MOST_PROMPTS)
      throw new RpcError('AUTH_FAILED', `The server asks ${prompts.length} questions at once`)
    const [prompt] = prompts
    if (prompt && prompts.length === 1 && this.#password !== undefined) {
      const isPassword = isAccountPasswordPrompt(prompt.prompt, prompt.echo)
      // The question may be in any language. This method can only mean the password.
      const isUnclear = !isPassword && !prompt.echo && !asksForOtherSecret(prompt.prompt) && this.#accepts('password')
      if (isPassword || isUnclear) {
        const password = this.#takePassword()!
        if (isPassword) this.current!.usedSaved = true
        else this.#begin({ method: 'password', usedSaved: true, password })
        return isPassword ? [password] : { username: this.#spec.username, password }
      }
    }
    if (!this.#spec.allowPrompt) return prompts.map(() => '')
    // Some servers explain a wrong answer in a round without prompts, or say what to do on a phone.
    if (prompts.length === 0) this.#callbacks.said([name, instruction].join('\n'))
    this.current!.hasAsked ||= prompts.length > 0
    const answers = await this.#ask({ kind: 'keyboard-interactive', name, instruction, prompts })
    return prompts.map((_, index) => answers[index] ?? '')
  }

  /** The password has expired: returns the old one and a new one. */
  async changePassword(instruction: string): Promise<[old: string, next: string]> {
    const old = this.current?.password ?? ''
    if (!this.#spec.allowPrompt) throw new RpcError('AUTH_FAILED', 'The password has expired')
    for (let differ = false; ;) {
      const [next = '', again = ''] = await this.#callbacks.ask({
        kind: 'keyboard-interactive',
        instruction,
        prompts: NEW_PASSWORD,
        ...(differ && { differ }),
      })
      if (next !== '' && next === again) return [old, next]
      differ = next !== again
    }
  }

  /** The server refused the attempt, or wants another method after a partial success. */
  refused(methods: readonly string[], isPartial: boolean): void {
    this.serverMethods = methods
    const { current } = this
    if (!current) return
    if (isPartial) return this.#noteSuccess()
    this.#refusals++
    this.#callbacks.progress('auth-failed', detailsOf(current))
    this.#isSavedRefused ||= current.usedSaved === true
    // A server that refuses without asking anything would do so forever.
    if (current.method === 'keyboard-interactive' && !current.usedSaved && !current.hasAsked) this.#canInteract = false
  }

  succeeded(): void {
    this.#noteSuccess()
    this.#callbacks.progress('authenticated', this.current && detailsOf(this.current))
  }

  #ask(question: Question): Promise<string[]> {
    return this.#callbacks.ask({ ...question, ...(this.#isSavedRefused && { savedRefused: true }) })
  }

  #noteSuccess(): void {
    if (this.current?.usedSaved) this.savedPassword = true
  }

  #accepts(method: AuthMethod): boolean {
    return this.serverMethods!.includes(method) && (this.#spec.methods?.includes(method) ?? true)
  }

  #begin(attempt: Try): Try {
    this.current = attempt
    this.methodsTried.add(attempt.method)
    this.#callbacks.progress('auth', detailsOf(attempt))
    return attempt
  }

  #takePassword(): string | undefined {
    const password = this.#password
    this.#password = undefined
    return password
  }

  /** The host's own login comes before the usual keys, which could use up the attempts that a server allows. */
  async #nextIdentity(): Promise<Identity | undefined> {
    const own = await this.#ownKeys.next()
    if (own.value) return own.value
    const canAsk = this.#spec.allowPrompt && this.#refusals >= MOST_REFUSALS_BEFORE_QUESTION
    const takesPassword = this.#accepts('password') || (this.#accepts('keyboard-interactive') && this.#canInteract)
    if (takesPassword && (this.#password !== undefined || canAsk)) return undefined
    return (await this.#usualKeys.next()).value
  }

  async *#read(sources: KeySources['own']): AsyncGenerator<Identity, undefined> {
    for (const load of sources) {
      let identities: Identity[] = []
      try {
        identities = await load()
      } catch (error) {
        if (endsLogin(error)) throw error
        this.#callbacks.log('warn', `A key is left out: ${messageOf(error)}`)
      }
      for (const identity of identities) {
        const blob = identity.blob.toString('base64')
        // An agent often holds a key that was already offered, and servers limit the attempts.
        if (this.#offered.has(blob)) continue
        this.#offered.add(blob)
        yield identity
      }
    }
    return undefined
  }
}

/** Whether a key's error ends the whole login, and not just the attempt with this key. */
export function endsLogin(error: unknown): boolean {
  return isPassphraseProblem(error) || (error instanceof RpcError && error.kind === 'AUTH_CANCELLED')
}

function detailsOf({ method, identity }: Try): { method: AuthMethod; keyRef?: string } {
  return { method, ...(identity && { keyRef: identity.keyRef }) }
}
