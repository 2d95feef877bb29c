import { isSecretPromptLine, isShellPrompt } from '#core-model/terminal/last-line'
import { asksForOwnPassword, isFirstPrompt, problemAtPrompt, type TypingProblem } from '#core-model/terminal/prompt'
import { lineBeforeCursor } from '#core-model/terminal/terminal-text'
import { keysIn } from './keys.ts'
import { ScreenModes } from './screen-modes.ts'
import { TypedLine } from './typed-line.ts'

/** How much output is kept to read the cursor's line. Colours can make a prompt of forty characters this long. */
export const SHOWN_TAIL = 4096
/** What zsh sends before each prompt. */
const ZSH_PROMPT = '\x1b[0m\x1b[27m\x1b[24m\x1b[J'
const CONTINUATION_PROMPT = '> '
const ENDS_LINE = /[\r\n\x03\x04]/

/** Called when nothing prevents the typing. */
export type TypedKeys = (shell: Pick<ShellLine, 'takesPaste' | 'isZsh'>) => string

export interface TypingPlace {
  /**
   * The text before the cursor. Only a window knows it in a full-screen program, which may show a shell, as tmux does.
   */
  row?: string
  /** A program like that has just started this shell, so whatever it shows is its first prompt. */
  isNewShell?: boolean
  /** From `mark`: the line may have been started, if nothing was typed since. */
  mark?: number
  /** After an entered line, the prompt for its next part will do too. */
  isContinued?: boolean
}

/** What stands at the cursor of one session. It decides whether keys, and text for the person, may go there. */
export class ShellLine {
  readonly #typed: TypedLine
  #modes = new ScreenModes()
  /** The output since the last Enter, and the output before that with the entered line. */
  #tail = ''
  #entered = ''
  /** The prompt of the shell in which this stream began. */
  #first: string | undefined
  /** The last prompt of this machine at which a line was started. */
  #prompt: string | undefined
  /** What stood before the last command. */
  #startedAt = ''
  #isEchoed = false
  #mark = 0

  constructor(onCut: (isCut: boolean) => void) {
    this.#typed = new TypedLine(onCut)
  }

  /** Whether the running program takes a paste as one text, instead of running each line of it. */
  get takesPaste(): boolean {
    return this.#modes.takesPaste
  }

  /** Changes with each key and with each shell. */
  get mark(): number {
    return this.#mark
  }

  get isZsh(): boolean {
    return this.#tail.includes(ZSH_PROMPT)
  }

  output(bytes: Uint8Array, text: string): void {
    this.#modes.output(bytes)
    this.#tail = (this.#tail + text.slice(-SHOWN_TAIL)).slice(-SHOWN_TAIL)
    this.#isEchoed = true
  }

  /** Returns whether the session may get the input. */
  take(input: string, how: { hasStream: boolean; isShared: boolean }): boolean {
    const keys = keysIn(input)
    if (keys !== '' && how.hasStream && !this.#typed.isStarted) this.#learnPrompt()
    if (!this.#typed.take(input, how)) return false
    if (keys === '') return true
    this.#isEchoed = false
    this.#mark++
    if (ENDS_LINE.test(keys)) {
      this.#entered = this.#tail
      this.#tail = ''
    }
    return true
  }

  /** The stream has ended, and the next one has another shell. */
  end(): void {
    this.#typed.cut(this.#isErased(this.#shown))
    this.#mark++
    this.#modes = new ScreenModes()
    this.#tail = this.#entered = this.#startedAt = ''
    this.#first = this.#prompt = undefined
  }

  beginAnew(): void {
    this.#typed.beginAnew()
  }

  dispose(): void {
    this.#typed.dispose()
  }

  /** Why nothing may be typed for the person. */
  problem({ row, isNewShell, isContinued, mark }: TypingPlace = {}): TypingProblem | undefined {
    if (this.#typed.isCut) return 'line'
    if (mark === this.#mark) return undefined
    const shown = this.#modes.isFullScreen ? row : this.#shown
    if (this.#typed.isStarted && !this.#isErased(shown)) return 'line'
    if (isNewShell) return undefined
    if (shown === undefined) return 'program'
    if (isContinued && shown === CONTINUATION_PROMPT) return undefined
    const first = this.#firstPrompt(shown)
    return first === undefined ? 'login' : problemAtPrompt(shown, first)
  }

  /** Whether the session's own machine asks for the password of this account. */
  asksForPasswordOf(account: string | null): boolean {
    const entered = lineBeforeCursor(this.#entered + this.#tail.split('\n', 1)[0]!.replace(/\r$/, ''))
    const question = { line: this.#shown, entered, prompt: this.#startedAt, first: this.#first, account }
    return !this.#modes.isFullScreen && asksForOwnPassword(question)
  }

  get #shown(): string {
    return lineBeforeCursor(this.#tail)
  }

  #learnPrompt(): void {
    const shown = this.#shown
    if (!isSecretPromptLine(shown)) this.#startedAt = shown
    this.#first = this.#firstPrompt(shown)
    if (this.#first !== undefined && !problemAtPrompt(shown, this.#first)) this.#prompt = shown
  }

  /** A line that only might be a prompt gives way to one that certainly is. */
  #firstPrompt(shown: string): string | undefined {
    if (this.#first !== undefined && (isShellPrompt(this.#first) || !isShellPrompt(shown))) return this.#first
    return isFirstPrompt(shown) ? shown : undefined
  }

  /** The host has shown the result of the last key, and that is the empty prompt again. */
  #isErased(shown: string | undefined): boolean {
    return this.#isEchoed && shown !== undefined && shown === this.#prompt
  }
}
