import { createDecoder, type TextStreamDecoder } from '#core-model/terminal/charsets'
import { TerminalTextStream } from '#core-model/terminal/terminal-text-stream'
import type { LinearRegex } from '#core-model/text/linear-regex'
import { sleep, unlessCancelled } from '../connect/cancel.ts'

/**
 * A host may print for minutes between two waits. Only the end is kept, because that is where an expected prompt is.
 */
const KEPT_MAX = 65_536

/** The output of a terminal as plain text, for the waits of a macro. Every wait rejects once the signal aborts. */
export class MacroOutput {
  readonly #signal: AbortSignal
  readonly #decoder: TextStreamDecoder
  readonly #plain = new TerminalTextStream()
  #kept: string
  #heardAt = performance.now()
  #hasNewLine = false
  #echo: Echo | undefined
  #onText: (() => void) | undefined

  constructor(charset: string, lastLine: string, signal: AbortSignal) {
    this.#decoder = createDecoder(charset)
    this.#kept = lastLine
    this.#signal = signal
  }

  /** The text that no wait has searched yet. */
  get kept(): string {
    return this.#kept
  }

  /** Whether a line break has arrived since the last match. */
  get hasNewLine(): boolean {
    return this.#hasNewLine
  }

  feed(bytes: Uint8Array): void {
    const text = this.#plain.feed(this.#decoder.write(bytes))
    if (text === '') return
    this.#heardAt = performance.now()
    this.#hasNewLine ||= text.includes('\n')
    this.#kept += text
    this.#onText?.()
    if (this.#kept.length > KEPT_MAX) this.#kept = this.#kept.slice(-KEPT_MAX)
  }

  /** `typed` is the line that is typed now at `prompt`, if the terminal will show it. */
  forget(typed?: { text: string; prompt: string }): void {
    this.#kept = ''
    this.#echo = typed && new Echo(typed.text, typed.prompt)
  }

  /** The text after the match is kept for the next wait. */
  find(regex: LinearRegex, timeoutMs: number): Promise<'found' | 'too-complex' | undefined> {
    const matcher = regex.matcher()
    // Otherwise the echo needs no attention, and no output is held back.
    const echo = this.#echo && regex.matcher().feed(this.#echo.line) >= 0 ? this.#echo : undefined
    return this.#until(timeoutMs, () => {
      const [answer, held] = echo?.split(this.#kept) ?? [this.#kept, '']
      const end = matcher.feed(answer)
      this.#kept = (end < 0 ? '' : answer.slice(end)) + held
      if (end < 0) return matcher.tooComplex ? 'too-complex' : undefined
      this.#hasNewLine = this.#kept.includes('\n')
      return 'found'
    })
  }

  /** Like `find`, but keeps all of the text. */
  async shows(pattern: RegExp, timeoutMs: number): Promise<boolean> {
    return (await this.#until(timeoutMs, () => pattern.test(this.#kept) || undefined)) ?? false
  }

  /** Returns whether the host paused for `quietMs` within `maxMs`. */
  async pauses(quietMs: number, maxMs: number): Promise<boolean> {
    const latest = performance.now() + maxMs
    const left = () => Math.min(this.#heardAt + quietMs, latest) - performance.now()
    while (left() > 0) await sleep(left(), this.#signal)
    return performance.now() >= this.#heardAt + quietMs
  }

  async #until<Value>(timeoutMs: number, look: () => Value | undefined): Promise<Value | undefined> {
    const seen = look()
    if (seen !== undefined) return seen
    const { promise, resolve } = Promise.withResolvers<Value | undefined>()
    this.#onText = () => {
      const value = look()
      if (value === undefined) return
      // Removed immediately: later output belongs to the next wait.
      this.#onText = undefined
      resolve(value)
    }
    const timer = setTimeout(resolve, timeoutMs, undefined)
    try {
      return await unlessCancelled(promise, this.#signal)
    } finally {
      clearTimeout(timer)
      this.#onText = undefined
    }
  }
}

/**
 * Tells a typed line that the terminal shows from what the host answers. The line appears twice if it was typed before
 * the shell was ready for it, and some shells draw it several times.
 */
class Echo {
  /** How the line looks. */
  readonly line: string
  readonly #typed: string
  readonly #prompt: string
  /** The first line break belongs to the typed Enter. */
  #isEntered = false

  constructor(text: string, prompt: string) {
    this.line = prompt + text
    this.#typed = withoutBlanks(text)
    this.#prompt = withoutBlanks(prompt)
  }

  /** Returns the answer in the output, and an incomplete line that may turn out to be the echo. */
  split(output: string): [answer: string, held: string] {
    const lines = output.split('\n')
    const last = lines.pop()!
    this.#isEntered ||= lines.length > 0
    const answer = lines.map((line) => (this.#isIn(line) ? '\n' : `${line}\n`)).join('')
    return this.#isEntered && !this.#mayBegin(last) ? [answer + last, ''] : [answer, last]
  }

  #isIn(line: string): boolean {
    const shown = withoutBlanks(line)
    // To "y", an answer may end in the same letter. Only shells draw a line in several ways.
    const isAnswer = /[?:)\]]$/.test(this.#prompt)
    return isAnswer ? [this.#typed, this.#prompt + this.#typed].includes(shown) : shown.endsWith(this.#typed)
  }

  #mayBegin(line: string): boolean {
    const shown = withoutBlanks(line)
    for (let length = Math.min(shown.length, this.#typed.length); length > 0; length--)
      if (shown.endsWith(this.#typed.slice(0, length))) return true
    return false
  }
}

/** Terminals add blanks where a long line wraps. */
const withoutBlanks = (text: string): string => text.replace(/\s/g, '')
