import { terminalCellWidth } from '#core-model/terminal/cell-width'
import { asksForLogin, isSecretPromptLine, isShellPrompt } from '#core-model/terminal/last-line'
import {
  asksForOwnPassword,
  isFirstPrompt,
  leadsElsewhere,
  namesSameOwner,
  problemAtPrompt,
  promptBeforeCursor,
  tellsLogin,
  tellsReturn,
  type TypingGoal,
  type TypingProblem,
  ZSH_PROMPT,
} from '#core-model/terminal/prompt'
import { lineBeforeCursor } from '#core-model/terminal/terminal-text'
import { CTRL_C, ERASE_LINE, keysIn } from './keys.ts'
import { OSC_133_A } from './prompt-watch.ts'
import { ScreenModes } from './screen-modes.ts'
import type { TypedLine } from './typed-line.ts'

/** How much output is kept to read the cursor's line. Colours can make a prompt of forty characters this long. */
export const SHOWN_TAIL = 4096
const CONTINUATION_PROMPT = '> '
/** Names what is unfinished, as in "for heredoc> ". With any other word, it is a prompt like "prod> ", or a question. */
const ZSH_CONTINUATION_PROMPT =
  /^(?:(?:for|foreach|while|until|repeat|select|case|if|then|elif|elif-then|else|always|function|cond|math|array|subsh|cursh|pipe|errpipe|cmdand|cmdor|quote|dquote|bquote|cmdsubst|mathsubst|heredocd?|brace|braceparam)[ >])+ $/
const ENDS_LINE = /[\r\n\x03\x04]/
const BACKSPACE = ['\x7f', '\b']
/** To the left or the beginning of a line that has one: Ctrl-A, Ctrl-B, cursor keys, Escape b, and the keys of vi. */
const MOVES_BACK = /[^](?:[\x01\x02]|\x1b(?:[[O][\d;]*[DH]|\[[17]~|\w*[0^Bbh]))$/
/** To its end, or deletes what is there. */
const MOVES_TO_END = /(?:[\r\n\x03\x05\x0b]|\x1b(?:[[O][\d;]*F|\[[48]~|\w*[$A]))$/
const LEAVES_SHELL = /^(?:\s*(?:exit|logout)\s*|\x04)$/
/** What tmux and screen take for themselves: a key or an arrow after Ctrl-A or Ctrl-B. */
const WINDOW_KEYS = /[\x01\x02](?:\x1b\[[\d;]*[A-Z]|[^])?/g
/** How much of a typed line is kept. */
const MAX_COMMAND = 4096

/** Called when nothing prevents the typing. */
export type TypedKeys = (shell: Pick<ShellLine, 'takesPaste' | 'isZsh' | 'isContinued'>) => string

export interface TypingPlace {
  /**
   * The text before the cursor. Only a window knows it in a full-screen program, which may show a shell, as tmux does.
   */
  row?: string
  /** A program like that has just started this shell, so whatever it shows is its first prompt. */
  isNewShell?: boolean
  /** From `mark`: the line may have been started, if nothing was typed since. */
  mark?: symbol
  /** Whole lines are typed, which need no beginning that was lost with a connection. */
  isWhole?: boolean
  /** After an entered line, the prompt for its next part will do too. */
  isContinued?: boolean
  /** "prompt" by default. */
  goal?: TypingGoal
}

interface LineInput {
  hasStream: boolean
  isShared: boolean
  /** The session in which the person types. */
  source?: ShellLine | undefined
  /** See `TypingPlace`. */
  isWhole?: boolean | undefined
}

/** What others may use of it. Keys go through the session's keyboard, which keeps it up to date. */
export type ShownLine = Pick<
  ShellLine,
  | 'isFullScreen'
  | 'isInProgram'
  | 'takesPaste'
  | 'command'
  | 'mark'
  | 'isOwnPrompt'
  | 'isForProgram'
  | 'startedAt'
  | 'isPrompt'
  | 'asksForPasswordOf'
>

interface Line {
  /** What stood before it. */
  prompt: string
  /** The output since the Enter before it. */
  output: string
  /** What the person has typed since then. The host may show it much later, or never. */
  keys: string
}

/**
 * What stands at the cursor of one stream, which begins with a new shell. It decides whether keys, and text for the person,
 * may go there.
 */
export class ShellLine {
  readonly #typed: TypedLine
  readonly #modes = new ScreenModes()
  /** The line that is being typed, and the one before it. */
  #line: Line = { prompt: '', output: '', keys: '' }
  #entered: Line = { prompt: '', output: '', keys: '' }
  /** The host has shown something since the last key. */
  #isEchoed = false
  /** There is text behind the cursor, which cannot be told from what some prompts draw there. */
  #isInside = false
  #mark = Symbol('mark')
  /** The prompt of the shell in which this stream began. */
  #first: string | undefined
  /** Whether the host says that a shell reads what stands at the cursor now. Undefined before it was asked. */
  #isShellReading: boolean | null | undefined
  /** The last prompt of this machine at which a line was started. */
  #prompt: string | undefined
  /** How many other machines the person had gone on to before the last command. */
  #distance = 0
  /** The prompt at which the person left this machine, unless a line was typed at the same one elsewhere. */
  #leftAt: string | undefined
  /** What was entered last was a command, and no answer to the login. */
  #isCommand = false
  /** Whether the full-screen program shows shells, like tmux, which a command or the login itself has started. */
  #showsShells = false

  constructor(typed: TypedLine) {
    this.#typed = typed
  }

  /** Whether the running program takes a paste as one text, instead of running each line of it. */
  get takesPaste(): boolean {
    return this.#modes.takesPaste
  }

  get isFullScreen(): boolean {
    return this.#modes.isFullScreen
  }

  /** Whether the keys go to a full-screen program such as an editor, and not to a shell that it shows. */
  get isInProgram(): boolean {
    return this.#modes.isFullScreen && !this.#showsShells
  }

  /** How many rows the prompt's last line takes at this width. */
  rowsAt(cols: number): number {
    return Math.max(Math.ceil(terminalCellWidth(this.#shown) / cols), 1)
  }

  /**
   * Whether a command runs. It is certain where the screen shows a known prompt again: any other line may be a prompt that
   * has changed, or what a command prints.
   */
  get command(): { isRunning: boolean; isCertain: boolean } {
    if (this.#modes.isFullScreen) return { isRunning: !this.#showsShells, isCertain: !this.#showsShells }
    const shown = this.#shown
    if (this.#entered.keys === '') return { isRunning: false, isCertain: true }
    // The shell has only begun if something was typed ahead of its prompt.
    const first = this.#first ?? (isFirstPrompt(shown, this.#isEdited) ? shown : '')
    if (isSecretPromptLine(shown)) return { isRunning: first !== '', isCertain: true }
    const line = this.#typed.isStarted ? this.#line.prompt : shown
    const isPrompt = isShellPrompt(line)
    const isKnown = line !== '' && (line === this.#prompt || (isPrompt && namesSameOwner(line, first)))
    const isRunning = !isKnown && !asksForLogin(line) && !(isPrompt && mayBeShell(line, first))
    return { isRunning, isCertain: isKnown }
  }

  /** Changes with each key and with each shell. */
  get mark(): symbol {
    return this.#mark
  }

  /** Whether a POSIX shell waits for the rest of a command, such as a here-document. */
  get isContinued(): boolean {
    const shown = this.#shown
    return shown === CONTINUATION_PROMPT || (this.isZsh && ZSH_CONTINUATION_PROMPT.test(shown))
  }

  get isZsh(): boolean {
    return this.#line.output.includes(ZSH_PROMPT)
  }

  output(bytes: Uint8Array, text: string): void {
    const wasFullScreen = this.isFullScreen
    this.#modes.output(bytes)
    this.#line.output = (this.#line.output + text.slice(-SHOWN_TAIL)).slice(-SHOWN_TAIL)
    if (this.isFullScreen && !wasFullScreen) this.#showsShells = this.#entered.keys === '' || this.#hasLeft
    this.#isEchoed = true
    // Pagers turn pages with the same keys.
    if (text.includes('\n')) this.#isInside = false
    this.#isShellReading = undefined
  }

  /**
   * If only the host knows whether its shell reads what stands at the cursor: takes its answer, null if it cannot tell. That
   * may be the first prompt, or the prompt of another machine, which can show any name.
   */
  get openQuestion(): ((isShellReading: boolean | null) => void) | undefined {
    if (this.#isShellReading !== undefined || this.isFullScreen || this.#typed.isStarted) return undefined
    const [shown, first] = [this.#shown, this.#first]
    const isOpen =
      first === undefined
        ? !this.#isEdited && isFirstPrompt(shown, true)
        : this.#distanceNow > 0 && !problemAtPrompt(shown, first, true)
    if (!isOpen) return undefined
    const { output } = this.#line
    return (isShellReading) => {
      if (this.#line.output !== output || this.#typed.isStarted) return
      this.#isShellReading = isShellReading
      if (isShellReading) this.#first ??= this.#shown
    }
  }

  /** Returns whether the session may get the input. */
  take(input: string, how: LineInput): boolean {
    const keys = keysIn(input)
    const { source } = how
    const isBegun = source !== undefined && (source.#isStarted || this.#isStarted)
    if (keys !== '' && !this.#typed.follow(keys, source && source.#typed, isBegun)) return false
    if (keys !== '' && how.hasStream && (!this.#typed.isStarted || this.#hasLeftProgram())) this.#learnPrompt()
    if (how.isWhole ? !how.hasStream : !this.#typed.take(input, how)) return false
    if (keys === '') return true
    this.#isEchoed = false
    this.#mark = Symbol('mark')
    const before = this.#line.keys
    this.#line.keys = BACKSPACE.includes(keys) ? before.slice(0, -1) : (before + keys).slice(-MAX_COMMAND)
    const line = this.#keysForShell
    this.#isInside = !this.isInProgram && (MOVES_BACK.test(line) || (this.#isInside && !MOVES_TO_END.test(line)))
    if (ENDS_LINE.test(keys)) this.#enter()
    else if (keys === ERASE_LINE) this.#line.keys = ''
    return true
  }

  /** Whether nothing that was typed would be lost with the stream. */
  get isEmpty(): boolean {
    return this.isInProgram || (!this.#isInside && this.#isErased(this.#shown))
  }

  /** Why nothing may be typed for the person. */
  problem({ row, isNewShell, isWhole, isContinued, mark, goal }: TypingPlace = {}): TypingProblem | undefined {
    if (this.#typed.isCut && !isWhole) return 'line'
    if (goal === 'anywhere' || mark === this.#mark) return undefined
    const shown = this.#modes.isFullScreen ? row : this.#shown
    if (this.#isInside || (this.#typed.isStarted && !this.#isErased(shown))) return 'line'
    if (isNewShell) return undefined
    if (shown === undefined) return 'program'
    if (isContinued && this.isContinued) return undefined
    if (goal === 'view' && isShellPrompt(shown) && !this.isContinued && !this.isInProgram) return undefined
    const first = this.#firstPrompt(shown)
    if (first === undefined) return 'login'
    return this.#isShellReading === false ? 'elsewhere' : problemAtPrompt(shown, first, this.#distanceNow > 0)
  }

  /**
   * Whether the session's own machine asks for the password of this account. `isChosen`: the person has chosen that
   * password for this question.
   */
  asksForPasswordOf(account: string | null, { isChosen = false } = {}): boolean {
    return (
      !this.#modes.isFullScreen &&
      asksForOwnPassword({
        line: this.#shown,
        command: this.#command,
        typed: this.#entered.keys,
        prompt: this.#entered.prompt,
        first: this.#first,
        isAway: this.#distance > 0,
        account,
        isChosen,
      })
    )
  }

  /**
   * Whether the line that is being typed is certainly for a shell of the machine and the account that the session began
   * with. Many prompts name neither.
   */
  get isOwnPrompt(): boolean {
    const [{ prompt }, first] = [this.#line, this.#first]
    return first !== undefined && namesSameOwner(prompt, first) && !problemAtPrompt(prompt, first)
  }

  /** Whether the line that is being typed seems to be for a program, such as a database client. */
  get isForProgram(): boolean {
    // The shell of another machine or a container may have any prompt.
    return this.#first !== undefined && !mayBeShell(this.#promptInView, this.#first) && this.#distanceNow === 0
  }

  /** What stood before the line that is being typed. Undefined in a full-screen program that shows a shell. */
  get startedAt(): string | undefined {
    return this.#modes.isFullScreen ? undefined : this.#line.prompt
  }

  /** Whether a shell reads the line after this text, here or on another machine, and not a program. */
  isPrompt(text: string): boolean {
    // Some prompts look like a question.
    if (this.#first === undefined) return text !== '' && !asksForLogin(text)
    const problem = problemAtPrompt(text, this.#first)
    return problem === undefined || problem === 'elsewhere'
  }

  get #shown(): string {
    return promptBeforeCursor(this.#line.output)
  }

  /** What stands before the line now. Its first key may have ended a pager, or have come before the prompt. */
  get #promptInView(): string {
    const [shown, keys, known] = [this.#shown, this.#line.keys.trimEnd(), this.#prompt]
    if (keys !== '' && shown.trimEnd().endsWith(keys)) return shown.slice(0, shown.lastIndexOf(keys))
    return known !== undefined && shown.startsWith(known) ? known : this.#line.prompt
  }

  /** The entered line as the host has shown it, in part after the Enter. */
  get #enteredOutput(): string {
    return this.#entered.output + this.#line.output.split('\n', 1)[0]!.replace(/\r+$/, '')
  }

  /** The entered command, with what completion and history have added. The end of a long one covers its beginning. */
  get #command(): string {
    const { prompt, keys } = this.#entered
    const line = lineBeforeCursor(this.#enteredOutput)
    return line.startsWith(prompt) ? line.slice(prompt.length) : keys
  }

  /** The entered command leads to another machine. */
  get #hasLeft(): boolean {
    return leadsElsewhere(this.#command) || leadsElsewhere(this.#entered.keys)
  }

  /** A container's shell ends without a word. */
  get #hasReturned(): boolean {
    return this.#distance > 0 && this.#shown === this.#leftAt && LEAVES_SHELL.test(this.#entered.keys)
  }

  get #distanceNow(): number {
    if (this.#hasReturned) return 0
    const { output } = this.#line
    const hasLeft = this.#hasLeft || (this.#isCommand && tellsLogin(output))
    return Math.max(this.#distance + Number(hasLeft) - Number(tellsReturn(output)), 0)
  }

  /** What the person has typed, without what tmux and screen take for themselves. */
  get #keysForShell(): string {
    const { keys } = this.#line
    return this.isFullScreen ? keys.replace(WINDOW_KEYS, '') : keys
  }

  /** Text for a full-screen program is no line, unless the program shows a shell. */
  get #isStarted(): boolean {
    if (this.#isInside) return true
    if (!this.#typed.isStarted) return false
    return this.isFullScreen ? this.#showsShells && this.#keysForShell !== '' : !this.#isErased(this.#shown)
  }

  #enter(): void {
    const prompt = this.#promptInView
    const interrupted = this.#line.keys.endsWith(CTRL_C) && { output: '', keys: CTRL_C }
    if (isSecretPromptLine(this.#shown)) {
      // The answer belongs to the command that asks, unless it ends that command.
      this.#entered = { ...this.#entered, output: this.#enteredOutput, ...interrupted }
    } else {
      this.#distance = this.#distanceNow
      if (this.#distance === 0) this.#leftAt = prompt || undefined
      else if (prompt === this.#leftAt) this.#leftAt = undefined
      this.#isCommand = this.#first !== undefined
      this.#entered = { ...this.#line, prompt, ...interrupted }
    }
    this.#line = { ...this.#line, output: '', keys: '' }
  }

  #learnPrompt(): void {
    const shown = this.#shown
    if (this.#hasReturned) this.#distance = 0
    if (!isSecretPromptLine(shown)) this.#line.prompt = shown
    const first = (this.#first = this.#firstPrompt(shown))
    if (first !== undefined && !problemAtPrompt(shown, first, this.#distanceNow > 0)) this.#prompt = shown
  }

  #firstPrompt(shown: string): string | undefined {
    if (this.#first !== undefined) return this.#first
    return this.#isShellReading !== false && isFirstPrompt(shown, this.#isEdited) ? shown : undefined
  }

  /** Shells turn on marked pastes for their line editor, and some mark their prompts. */
  get #isEdited(): boolean {
    return this.#modes.takesPaste || this.#line.output.includes(OSC_133_A)
  }

  /** The host has shown the result of the last key, and that is the empty prompt again. */
  #isErased(shown: string | undefined): boolean {
    return this.#isEchoed && shown !== undefined && (shown === this.#prompt || this.#hasLeftProgram())
  }

  /** The keys went to what the login has started, such as a pager, and the first prompt shows none of them. */
  #hasLeftProgram(): boolean {
    if (!this.#typed.isStarted || this.#first !== undefined || !this.#isEchoed) return false
    const [shown, keys] = [this.#shown, this.#line.keys.trimEnd()]
    if (!isShellPrompt(shown) || this.#firstPrompt(shown) === undefined) return false
    return keys === '' || !shown.trimEnd().endsWith(keys)
  }
}

/** Any shell's prompt will do, such as that of another account, but not that of an interpreter. */
const mayBeShell = (line: string, first: string): boolean =>
  [first, '$ '].some((prompt) => problemAtPrompt(line, prompt) !== 'program')
