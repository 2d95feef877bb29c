import type { MacroFailure } from '#contract/ipc/views/fleet'
import { messageOf } from '#core-model/errors'
import { type MacroStep, type MacroWait, waitRegex } from '#core-model/snippets/macro'
import { isSecretPromptLine } from '#core-model/terminal/secret-prompt'
import { sleep, throwIfCancelled } from '../connect/cancel.ts'
import { keysOf } from '#core-model/snippets/script-keys'
import type { SessionManager } from '../session/manager.ts'
import { MacroOutput } from './output.ts'
import type { FoundSecret, SecretKind } from './secret.ts'

/** A program that prints its prompt and goes on at once asks for nothing. */
const PROMPT_QUIET_MS = 300
const PROMPT_MAX_MS = 5000
/** A login that fails is slow to say so: PAM alone takes two seconds. */
const ANSWER_MAX_MS = 30_000
const ANSWER_QUIET_MS = 500
/** The output of what the secret has let in may go on for ever. */
const ANSWER_READ_MS = 2000
/** Beyond blanks, and what some programs echo for the characters typed. */
const ANSWER = /[^\s*•●]/

export interface MacroScript {
  /** A step's text with its variables and built-ins. */
  render(text: string): Promise<string>
  secret(kind: SecretKind, name: string): Promise<FoundSecret>
}

/** Why a step ends its macro. It carries nothing of what was typed. */
export class MacroStop extends Error {
  readonly failure: MacroFailure

  constructor(failure: MacroFailure) {
    super(failure.code)
    this.failure = failure
  }
}

/** Does the steps of one macro in one terminal. After every wait it looks at the signal before it types. */
export class MacroSteps {
  readonly #sessions: SessionManager
  readonly #sessionId: string
  readonly #script: MacroScript
  readonly #signal: AbortSignal
  readonly #output: MacroOutput
  readonly #unsubscribe: () => void

  constructor(sessions: SessionManager, sessionId: string, script: MacroScript, signal: AbortSignal) {
    this.#sessions = sessions
    this.#sessionId = sessionId
    this.#script = script
    this.#signal = signal
    const { charset = 'UTF-8' } = sessions.info(sessionId) ?? {}
    // The prompt that a first wait is for may be there already.
    this.#output = new MacroOutput(charset, sessions.status.lastLine(sessionId), signal)
    this.#unsubscribe = sessions.onOutput(sessionId, (bytes) => this.#output.feed(bytes))
  }

  dispose(): void {
    this.#unsubscribe()
  }

  perform(step: MacroStep): Promise<void> {
    switch (step.op) {
      case 'send':
        return this.#send(step)
      case 'wait':
        return this.#wait(step)
      case 'secret':
        return this.#sendSecret(step)
      case 'pause':
        return sleep(step.ms, this.#signal)
    }
  }

  async #send({ line, text }: Extract<MacroStep, { op: 'send' }>): Promise<void> {
    const rendered = await this.#script.render(text).catch((error: unknown) => {
      throwIfCancelled(this.#signal)
      throw new MacroStop({ code: 'render', line, message: messageOf(error) })
    })
    throwIfCancelled(this.#signal)
    this.#output.forget()
    const keys = keysOf(rendered, this.#sessions.status.takesPaste(this.#sessionId), ' ')
    await this.#sessions.write([this.#sessionId], `${keys}\r`)
  }

  async #wait(step: MacroWait): Promise<void> {
    const { line, pattern, timeoutS: seconds } = step
    const result = await this.#output.find(waitRegex(step), seconds * 1000)
    if (result === 'too-complex') throw new MacroStop({ code: result, line, pattern })
    if (!result) throw new MacroStop({ code: 'timeout', line, pattern, seconds })
  }

  async #sendSecret({ line, kind, name }: Extract<MacroStep, { op: 'secret' }>): Promise<void> {
    const found = await this.#script.secret(kind, name)
    if ('refusal' in found) throw new MacroStop({ ...found.refusal, line, kind, name })
    const hasPaused = await this.#output.pauses(PROMPT_QUIET_MS, PROMPT_MAX_MS)
    throwIfCancelled(this.#signal)
    // From here to the typing nothing else happens, or the shell could get the secret.
    if (!hasPaused || !this.#isAskedForSecret()) throw new MacroStop({ code: 'not-secret-prompt', line })
    this.#output.forget()
    this.#sessions.writeSecret(this.#sessionId, `${found.secret}\r`)

    if (!(await this.#output.shows(ANSWER, ANSWER_MAX_MS))) throw new MacroStop({ code: 'secret-unanswered', line })
    await this.#output.pauses(ANSWER_QUIET_MS, ANSWER_READ_MS)
    // A next step must not type into it what was meant for a shell.
    if (this.#output.kept.split('\n').some(isSecretPromptLine)) throw new MacroStop({ code: 'secret-refused', line })
  }

  /** On the very line that the wait before has found. */
  #isAskedForSecret(): boolean {
    const prompt = this.#sessions.status.lastLine(this.#sessionId)
    return !this.#output.hasNewLine && isSecretPromptLine(prompt) && /[:：]\s*$/.test(prompt)
  }
}
