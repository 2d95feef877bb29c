import { Emitter } from '#core-model/emitter'
import { createLogger } from '#core-model/logger'
import { asksForPassword, isSecretPromptLine, lastLine, outputTail } from '#core-model/terminal/last-line'
import { keysIn } from './keys.ts'

/** Enter, Ctrl-C and Ctrl-D. */
const ENDS_QUESTION = /[\r\n\x03\x04]/
const NO_QUESTION = { tail: '', promptTail: false, secretTail: false, remoteEchoOff: false }

const logger = createLogger('session-services:session')

export type SessionStatus = 'idle' | 'unread' | 'awaiting-input' | 'error'

interface Facts {
  visible: boolean
  unread: boolean
  error: boolean
  /** The output since the last Enter. */
  tail: string
  /** The last line asks for a password. */
  promptTail: boolean
  /** The last line asks for any hidden input. */
  secretTail: boolean
  /** A telnet server has turned off its echo for this line. */
  remoteEchoOff: boolean
}

/** Determines what each terminal is doing, from its last line and the typed text. */
export class StatusTracker {
  readonly #sessions = new Map<string, Facts>()
  readonly #changes = new Emitter<[id: string, status: SessionStatus]>(logger.warn, 'status listener threw')
  readonly #secrets = new Emitter<[id: string, isSecret: boolean]>(logger.warn, 'status listener threw')

  track(id: string, visible = true): void {
    if (!this.#sessions.has(id)) this.#sessions.set(id, { ...NO_QUESTION, visible, unread: false, error: false })
  }

  untrack(id: string): void {
    this.#sessions.delete(id)
  }

  get(id: string): SessionStatus | undefined {
    const facts = this.#sessions.get(id)
    return facts && statusOf(facts)
  }

  isAwaitingInput(id: string): boolean {
    return this.get(id) === 'awaiting-input'
  }

  isAwaitingSecret(id: string): boolean {
    const facts = this.#sessions.get(id)
    return facts !== undefined && isSecret(facts)
  }

  /** The last line on the screen. Empty after Enter, until the host prints something. */
  lastLine(id: string): string {
    return lastLine(this.#sessions.get(id)?.tail ?? '')
  }

  onChange(listener: (id: string, status: SessionStatus) => void): () => void {
    return this.#changes.on(listener)
  }

  onSecret(listener: (id: string, isSecret: boolean) => void): () => void {
    return this.#secrets.on(listener)
  }

  output(id: string, text: string): void {
    const facts = this.#sessions.get(id)
    if (!facts || text === '') return
    const tail = outputTail(facts.tail, text)
    const line = lastLine(tail)
    const isSameLine = (facts.secretTail || facts.remoteEchoOff) && !text.includes('\n')
    this.#update(id, {
      tail,
      promptTail: asksForPassword(line),
      secretTail: isSecretPromptLine(line) || (facts.secretTail && isSameLine),
      // Many servers permanently return the echo to the client after the login.
      remoteEchoOff: facts.remoteEchoOff && isSameLine,
      unread: facts.unread || !facts.visible,
    })
  }

  input(id: string, data: string): void {
    if (ENDS_QUESTION.test(keysIn(data))) this.#update(id, NO_QUESTION)
  }

  setVisible(id: string, visible: boolean): void {
    this.#update(id, visible ? { visible, unread: false } : { visible })
  }

  setRemoteEcho(id: string, remoteEcho: boolean): void {
    this.#update(id, { remoteEchoOff: !remoteEcho })
  }

  setError(id: string, error: boolean): void {
    this.#update(id, error ? { error } : { error, ...NO_QUESTION })
  }

  #update(id: string, change: Partial<Facts>): void {
    const before = this.#sessions.get(id)
    if (!before) return
    const after = { ...before, ...change }
    this.#sessions.set(id, after)
    if (isSecret(after) !== isSecret(before)) this.#secrets.emit(id, isSecret(after))
    if (statusOf(after) !== statusOf(before)) this.#changes.emit(id, statusOf(after))
  }
}

function statusOf({ error, promptTail, remoteEchoOff, unread }: Facts): SessionStatus {
  if (error) return 'error'
  if (promptTail || remoteEchoOff) return 'awaiting-input'
  return unread ? 'unread' : 'idle'
}

function isSecret({ error, secretTail, remoteEchoOff }: Facts): boolean {
  return !error && (secretTail || remoteEchoOff)
}
