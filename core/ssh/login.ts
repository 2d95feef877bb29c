import type { AnyAuthMethod } from 'ssh2'
import { messageOf } from '#core-model/errors'
import { isAccountPasswordPrompt } from '#core-model/connect/password-prompt'
import { RpcError } from '#rpc/errors'
import type { Params } from '#rpc/methods'
import type { AuthMethod, AuthSpec, HopSpec, LogLevel } from '#rpc/types'
import { loginAlgorithm } from './algorithms.ts'
import { isPassphraseProblem } from './identities.ts'
import { type Identity, loginAgent, type Prompt } from './ssh2.ts'
import { SshReader } from './wire.ts'

export interface Question {
  kind: Params<'auth.prompt'>['kind']
  name?: string
  instruction?: string
  prompts: Prompt[]
}

/** What a login asks of the person and tells the application. */
export interface LoginTalk {
  /** One answer a prompt; fails when the person cancels. */
  ask(question: Question): Promise<string[]>
  progress(step: 'auth' | 'auth-failed' | 'authenticated', details?: { method: AuthMethod; keyRef?: string }): void
  log(level: LogLevel, message: string): void
}

interface Try {
  method: AuthMethod
  identity?: Identity
  password?: string
  /** It answered with the password that the request carried. */
  usedSaved?: boolean
  /** It put a question to the person. */
  hasAsked?: boolean
}

const PASSWORD: Prompt = { prompt: 'Password:', echo: false }
const NEW_PASSWORD: Prompt[] = [
  { prompt: 'New password:', echo: false },
  { prompt: 'Retype new password:', echo: false },
]

/** Chooses what to log in with, one step after the other, by what the server still accepts. */
export class Login {
  readonly methodsTried = new Set<AuthMethod>()
  serverMethods: readonly string[] | undefined
  /** Those that the server has named; an old one names none. */
  signatureAlgorithms: readonly string[] = []
  savedPassword = false
  /** The step that was sent last; after the login the one that succeeded. */
  current: Try | undefined
  readonly #spec: AuthSpec
  readonly #prefs: HopSpec['algorithms']
  readonly #talk: LoginTalk
  readonly #sources: (() => Promise<Identity[]>)[]
  readonly #offered = new Set<string>()
  #loaded: Identity[] = []
  #password: string | undefined
  #canInteract = true

  constructor({ auth: spec, algorithms }: HopSpec, sources: readonly (() => Promise<Identity[]>)[], talk: LoginTalk) {
    this.#spec = spec
    this.#prefs = algorithms
    this.#sources = [...sources]
    this.#talk = talk
    this.#password = spec.password
  }

  async next(): Promise<AnyAuthMethod | false> {
    const { username, allowPrompt } = this.#spec
    // The answer tells which methods there are.
    if (!this.serverMethods) return { type: 'none', username }

    const identity = this.#accepts('publickey') ? await this.#nextIdentity() : undefined
    if (identity) {
      this.#begin({ method: 'publickey', identity })
      const algorithm = loginAlgorithm(new SshReader(identity.blob).text(), this.signatureAlgorithms, this.#prefs)
      // One key a step: with more the library would go on after a partial success.
      return { type: 'agent', username, agent: loginAgent(identity, algorithm) }
    }
    const canAnswer = allowPrompt || this.#password !== undefined
    // Before "password", as it also carries codes. The other way round some servers drop the connection after it.
    if (this.#accepts('keyboard-interactive') && this.#canInteract && canAnswer) {
      this.#begin({ method: 'keyboard-interactive' })
      return {
        type: 'keyboard-interactive',
        username,
        // Rounds are answered by `answerRound`, also those without prompts, which the library keeps to itself.
        prompt: () => {},
      }
    }
    if (this.#accepts('password') && canAnswer) {
      const saved = this.#takePassword()
      const attempt = this.#begin({ method: 'password', usedSaved: saved !== undefined })
      const [password = ''] =
        saved === undefined ? await this.#talk.ask({ kind: 'password', prompts: [PASSWORD] }) : [saved]
      attempt.password = password
      return { type: 'password', username, password }
    }
    return false
  }

  /** One round of keyboard-interactive. */
  async answerRound(name: string, instruction: string, prompts: Prompt[]): Promise<string[]> {
    const [prompt] = prompts
    if (prompt && prompts.length === 1 && isAccountPasswordPrompt(prompt.prompt, prompt.echo)) {
      const saved = this.#takePassword()
      if (saved !== undefined) {
        this.current!.usedSaved = true
        return [saved]
      }
    }
    if (!this.#spec.allowPrompt) return prompts.map(() => '')
    // Some servers tell why an answer was wrong in a round without prompts.
    this.current!.hasAsked ||= prompts.length > 0
    const answers = await this.#talk.ask({ kind: 'keyboard-interactive', name, instruction, prompts })
    return prompts.map((_, index) => answers[index] ?? '')
  }

  /** The password has expired: gives the old one and a new one. */
  async changePassword(instruction: string): Promise<[old: string, next: string]> {
    const old = this.current?.password ?? ''
    if (!this.#spec.allowPrompt) throw new RpcError('AUTH_FAILED', 'The password has expired')
    for (;;) {
      const [next, again] = await this.#talk.ask({ kind: 'keyboard-interactive', instruction, prompts: NEW_PASSWORD })
      if (next && next === again) return [old, next]
    }
  }

  /** The server did not let us in yet; after a partial success it wants another method too. */
  refused(methods: readonly string[], isPartial: boolean): void {
    this.serverMethods = methods
    const { current } = this
    if (!current) return
    if (isPartial) return this.#noteSuccess()
    this.#talk.progress('auth-failed', detailsOf(current))
    // Whoever refuses without a question would do so for ever.
    if (current.method === 'keyboard-interactive' && !current.usedSaved && !current.hasAsked) this.#canInteract = false
  }

  succeeded(): void {
    this.#noteSuccess()
    this.#talk.progress('authenticated', this.current && detailsOf(this.current))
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
    this.#talk.progress('auth', detailsOf(attempt))
    return attempt
  }

  #takePassword(): string | undefined {
    const password = this.#password
    this.#password = undefined
    return password
  }

  async #nextIdentity(): Promise<Identity | undefined> {
    for (;;) {
      const identity = this.#loaded.shift()
      if (identity) {
        const blob = identity.blob.toString('base64')
        // An agent often holds a key that was offered already, and servers count the tries.
        if (this.#offered.has(blob)) continue
        this.#offered.add(blob)
        return identity
      }
      const load = this.#sources.shift()
      if (!load) return undefined
      try {
        this.#loaded = await load()
      } catch (error) {
        if (endsLogin(error)) throw error
        this.#talk.log('warn', `A key is left out: ${messageOf(error)}`)
      }
    }
  }
}

/** Whether a key's failure ends the whole login, in place of this key alone. */
export function endsLogin(error: unknown): boolean {
  return isPassphraseProblem(error) || (error instanceof RpcError && error.kind === 'AUTH_CANCELLED')
}

function detailsOf({ method, identity }: Try): { method: AuthMethod; keyRef?: string } {
  return { method, ...(identity && { keyRef: identity.keyRef }) }
}
