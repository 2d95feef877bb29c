import type { MacroFailure } from '#contract/ipc/views/fleet'
import { type MacroStep, type MacroWait, waitRegex } from '#core-model/snippets/macro'
import { asksForPassword, isSecretPromptLine } from '#core-model/terminal/last-line'
import { sleep, throwIfCancelled, unlessCancelled } from '../connect/cancel.ts'
import { toErrorData } from '../connect/errors.ts'
import { keysOf } from '#core-model/snippets/script-keys'
import type { Session } from '../session/session.ts'
import { MacroOutput } from './output.ts'
import type { FoundSecret, SecretKind } from './secret.ts'

/** A program that continues immediately after its prompt is not waiting for input. */
const PROMPT_QUIET_MS = 300
const PROMPT_MAX_MS = 5000
/** A failed login takes a while to be reported: PAM alone waits two seconds. */
const ANSWER_MAX_MS = 30_000
const ANSWER_QUIET_MS = 500
/** If the secret was accepted, the program that starts may print endlessly. */
const ANSWER_READ_MS = 2000
/** Anything except spaces and the characters that some programs echo for a typed secret. */
const ANSWER = /[^\s*•●]/

export interface MacroScript {
  /** Replaces the variables and built-ins in a step's text. */
  render(text: string): Promise<string>
  secret(kind: SecretKind, name: string): Promise<FoundSecret>
}

/** Why a step ended the macro. Contains nothing that was typed. */
export class MacroStop extends Error {
  readonly failure: MacroFailure

  constructor(failure: MacroFailure) {
    super(failure.code)
    this.failure = failure
  }
}

/**
 * Holds a macro that would type while the application is locked. It goes on when the person says so: what it was about to
 * answer may have changed while they were away.
 */
export class LockGate {
  readonly #onChange: (isHeld: boolean) => void
  #held: PromiseWithResolvers<void> | undefined
  isLocked: boolean

  constructor(isLocked: boolean, onChange: (isHeld: boolean) => void) {
    this.isLocked = isLocked
    this.#onChange = onChange
  }

  continue(): void {
    this.#held?.resolve()
  }

  async pass(signal: AbortSignal): Promise<void> {
    while (this.isLocked) {
      this.#held = Promise.withResolvers()
      this.#onChange(true)
      await unlessCancelled(this.#held.promise, signal)
      this.#onChange(false)
    }
  }
}

/** Runs the steps of a macro in a terminal. After every wait, it checks the signal and the lock before it types. */
export class MacroSteps {
  readonly #session: Session
  readonly #script: MacroScript
  readonly #signal: AbortSignal
  readonly #lock: LockGate
  readonly #output: MacroOutput
  readonly #unsubscribe: () => void
  /** A step has typed something, or has found the output that it waited for. */
  #hasBegun = false
  /** After a secret, the host has asked for another one, which no wait has found yet. */
  #isAskedForAnother = false

  constructor(session: Session, script: MacroScript, signal: AbortSignal, lock: LockGate) {
    this.#session = session
    this.#script = script
    this.#signal = signal
    this.#lock = lock
    // The prompt that the first step waits for may already be on the screen.
    this.#output = new MacroOutput(session.charset, session.lastLine, signal)
    this.#unsubscribe = session.hooks.output.on((bytes) => this.#output.feed(bytes))
  }

  dispose(): void {
    this.#unsubscribe()
  }

  async perform(step: MacroStep): Promise<void> {
    await this.#perform(step)
    this.#hasBegun ||= step.op !== 'pause'
  }

  #perform(step: MacroStep): Promise<void> {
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

  /** Prepares what is typed next, and does so again if the application was locked meanwhile. */
  async #beforeTyping<Value>(prepare: () => Promise<Value>): Promise<Value> {
    for (;;) {
      await this.#lock.pass(this.#signal)
      const prepared = await prepare()
      throwIfCancelled(this.#signal)
      if (!this.#lock.isLocked) return prepared
    }
  }

  async #send({ line, text }: Extract<MacroStep, { op: 'send' }>): Promise<void> {
    const rendered = await this.#beforeTyping(() =>
      this.#script.render(text).catch((error: unknown) => {
        throwIfCancelled(this.#signal)
        throw new MacroStop({ code: 'render', line, error: toErrorData(error) })
      }),
    )
    if (this.#isAskedForAnother) throw new MacroStop({ code: 'not-at-prompt', line })
    const problem = this.#session.keyboard.typingProblem()
    // Once the macro has begun, it also answers what its own steps have brought up.
    if (problem && (!this.#hasBegun || problem === 'line')) throw new MacroStop({ code: 'not-at-prompt', line })
    this.#output.forget({ text: rendered, prompt: this.#session.lastLine })
    const keys = ({ takesPaste }: { takesPaste: boolean }) => `${keysOf(rendered, takesPaste)}\r`
    const isRefused = this.#session.keyboard.type(keys, { mark: this.#session.line.mark })
    // A question for a code may look like one for a password.
    if (isRefused) this.#session.keyboard.write(keys({ takesPaste: false }))
  }

  async #wait(step: MacroWait): Promise<void> {
    const { line, pattern, timeoutS: seconds } = step
    const result = await this.#output.find(waitRegex(step), seconds * 1000)
    if (result === 'too-complex') throw new MacroStop({ code: result, line, pattern })
    if (!result) throw new MacroStop({ code: 'timeout', line, pattern, seconds })
    this.#isAskedForAnother = false
  }

  async #sendSecret({ line, kind, name }: Extract<MacroStep, { op: 'secret' }>): Promise<void> {
    const [found, hasPaused, isOwn] = await this.#beforeTyping(async () => {
      const secret = await this.#script.secret(kind, name)
      if ('refusal' in secret) throw new MacroStop({ ...secret.refusal, line, kind, name })
      const hasPaused = await this.#output.pauses(PROMPT_QUIET_MS, PROMPT_MAX_MS)
      return [secret, hasPaused, await this.#session.keyboard.mayAskForSecret()] as const
    })
    // Must run without interruption from here until the secret is typed, or the shell could receive it.
    if (!hasPaused || !this.#isAskedForSecret()) throw new MacroStop({ code: 'not-secret-prompt', line })
    if (!isOwn || !this.#session.line.asksForPasswordOf(found.account, { isChosen: true }))
      throw new MacroStop({ code: 'secret-not-for-this-prompt', line, kind, name })
    this.#output.forget()
    const prompt = this.#session.lastLine.trim()
    this.#session.keyboard.writeSecret(`${found.secret}\r`)

    if (!(await this.#output.shows(ANSWER, ANSWER_MAX_MS))) throw new MacroStop({ code: 'secret-unanswered', line })
    await this.#output.pauses(ANSWER_QUIET_MS, ANSWER_READ_MS)
    const prompts = this.#output.kept.split('\n').filter(isSecretPromptLine)
    if (prompts.some((next) => next.trim().startsWith(prompt))) throw new MacroStop({ code: 'secret-refused', line })
    this.#isAskedForAnother = prompts.length > 0
  }

  /** Whether the line that the last wait matched asks for a secret. */
  #isAskedForSecret(): boolean {
    return !this.#output.hasNewLine && asksForPassword(this.#session.lastLine)
  }
}
