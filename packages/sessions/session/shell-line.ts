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
import { keysIn } from './keys.ts'
import { OSC_133_A } from './prompt-watch.ts'
import { ScreenModes } from './screen-modes.ts'
import { TypedLine } from './typed-line.ts'

/** How much output is kept to read the cursor's line. Colours can make a prompt of forty characters this long. */
export const SHOWN_TAIL = 4096
const CONTINUATION_PROMPT = '> '
const ENDS_LINE = /[\r\n\x03\x04]/
export const CTRL_C = '\x03'
export const ERASE_LINE = '\x15'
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
  mark?: number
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

/** What others may use of the line. Keys go through the session's keyboard, which keeps it up to date. */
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
  | 'beginAnew'
  | 'goOn'
>

/** What stands at the cursor of one session. It decides whether keys, and text for the person, may go there. */
export class ShellLine {
  readonly #typed: TypedLine
  readonly #onCut: (isCut: boolean) => void
  /** Sessions that get the same keys have the same line id, if they have that line from its beginning. */
  #lineId = Symbol('line')
  /** The person types a line in another session, and this one does not have it from the beginning. */
  #isLeftOut = false
  #modes = new ScreenModes()
  /** The output since the last Enter, and the output before that with the entered line. */
  #tail = ''
  #entered = ''
  /** The prompt of the shell in which this stream began. */
  #first: string | undefined
  #isFirstCertain = false
  /** Whether the host says that a shell reads what stands at the cursor now. Undefined before it was asked. */
  #isShellReading: boolean | null | undefined
  /** The last prompt of this machine at which a line was started. */
  #prompt: string | undefined
  /** What stood before the line that is being typed, and before the entered one. */
  #startedAt = ''
  #enteredAt = ''
  /** What the person has typed since the last Enter, and before that. The host may show it much later, or never. */
  #keys = ''
  #enteredKeys = ''
  /** How many other machines the person had gone on to before the last command. */
  #distance = 0
  /** The prompt at which the person left this machine, unless a line was typed at the same one elsewhere. */
  #leftAt: string | undefined
  /** What was entered last was a command, and no answer to the login. */
  #isCommand = false
  /** Whether the full-screen program shows shells, if a line has been entered in it. */
  #isInShells: boolean | undefined
  #isEchoed = false
  /** There is text behind the cursor, which cannot be told from what some prompts draw there. */
  #isInside = false
  #mark = 0

  constructor(onCut: (isCut: boolean) => void) {
    this.#onCut = onCut
    this.#typed = new TypedLine((isCut) => this.#isLeftOut || onCut(isCut))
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
    if (this.#entered === '' && this.#enteredKeys === '') return { isRunning: false, isCertain: true }
    // The shell has only begun if something was typed ahead of its prompt.
    const first = this.#first ?? (isFirstPrompt(shown, this.#isEdited) ? shown : '')
    if (isSecretPromptLine(shown)) return { isRunning: first !== '', isCertain: true }
    const line = this.#typed.isStarted ? this.#startedAt : shown
    const isPrompt = isShellPrompt(line)
    const isKnown =
      line !== '' && (line === this.#prompt || (isPrompt && (line === this.#enteredAt || namesSameOwner(line, first))))
    const isRunning = !isKnown && !asksForLogin(line) && (!isPrompt || problemAtPrompt(line, first) === 'program')
    return { isRunning, isCertain: isKnown }
  }

  /** Whether anything was typed since the last Enter. */
  get isBegun(): boolean {
    return this.#typed.isStarted
  }

  /** Changes with each key and with each shell. */
  get mark(): number {
    return this.#mark
  }

  /** Whether a POSIX shell waits for the rest of a command, such as a here-document. */
  get isContinued(): boolean {
    return this.#shown === CONTINUATION_PROMPT
  }

  get isZsh(): boolean {
    return this.#tail.includes(ZSH_PROMPT)
  }

  output(bytes: Uint8Array, text: string): void {
    this.#modes.output(bytes)
    this.#tail = (this.#tail + text.slice(-SHOWN_TAIL)).slice(-SHOWN_TAIL)
    this.#isEchoed = true
    if (text.includes('\n')) this.#isInside = false
    this.#isShellReading = undefined
  }

  /** If only the host knows whether the cursor stands at the first prompt: takes its answer, null if it cannot tell. */
  get openQuestion(): ((isShellReading: boolean | null) => void) | undefined {
    const isKnown = this.#isFirstCertain || this.#isEdited || this.#isShellReading !== undefined
    if (isKnown || this.isFullScreen || this.#typed.isStarted || !isFirstPrompt(this.#shown, true)) return undefined
    const tail = this.#tail
    return (isShellReading) => {
      if (this.#tail !== tail || this.#typed.isStarted) return
      this.#isShellReading = isShellReading
      if (!isShellReading) return
      this.#first = this.#shown
      this.#isFirstCertain = true
    }
  }

  /** Returns whether the session may get the input. */
  take(input: string, how: LineInput): boolean {
    const keys = keysIn(input)
    if (keys !== '' && !this.#follow(how.source, keys)) return false
    const hasLeftProgram = this.#hasLeftProgram()
    if (keys !== '' && how.hasStream && (hasLeftProgram || !this.#typed.isStarted)) this.#learnPrompt()
    if (how.isWhole ? !how.hasStream : !this.#typed.take(input, how)) return false
    if (keys === '') return true
    this.#isEchoed = false
    this.#mark++
    // A paste of several lines may leave the last one unfinished.
    if (!this.#typed.isStarted) this.#lineId = Symbol('line')
    if (hasLeftProgram) this.#keys = ''
    this.#keys = BACKSPACE.includes(keys) ? this.#keys.slice(0, -1) : (this.#keys + keys).slice(-MAX_COMMAND)
    const line = this.#modes.isFullScreen ? this.#keys.replace(WINDOW_KEYS, '') : this.#keys
    this.#isInside = !this.isInProgram && (MOVES_BACK.test(line) || (this.#isInside && !MOVES_TO_END.test(line)))
    if (ENDS_LINE.test(keys)) this.#enter()
    else if (keys === ERASE_LINE) this.#keys = ''
    return true
  }

  /** The stream has ended, and the next one has another shell. */
  end(): void {
    this.#typed.cut(this.isInProgram || (!this.#isInside && this.#isErased(this.#shown)))
    this.#mark++
    this.#modes = new ScreenModes()
    this.#tail = this.#entered = this.#startedAt = this.#enteredAt = ''
    this.#keys = this.#enteredKeys = ''
    this.#distance = 0
    this.#isCommand = this.#isInside = false
    this.#isFirstCertain = false
    this.#first = this.#prompt = this.#leftAt = this.#isInShells = this.#isShellReading = undefined
  }

  beginAnew(): void {
    this.#typed.beginAnew()
  }

  beginAfterAnswer(): void {
    this.#typed.beginAfterAnswer()
  }

  beginAtPrompt(): void {
    this.#typed.beginAtPrompt()
  }

  goOn(): void {
    this.#typed.goOn()
  }

  dispose(): void {
    this.#typed.dispose()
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
    return first === undefined ? 'login' : problemAtPrompt(shown, first, this.#distanceNow > 0)
  }

  /**
   * Whether the session's own machine asks for the password of this account. `isChosen`: the person has chosen that
   * password for this question.
   */
  asksForPasswordOf(account: string | null, { isChosen = false } = {}): boolean {
    const entered = lineBeforeCursor(this.#enteredOutput)
    return (
      !this.#modes.isFullScreen &&
      asksForOwnPassword({
        line: this.#shown,
        // The end of a command that is longer than a row covers its beginning.
        entered: entered.startsWith(this.#startedAt) ? entered : this.#startedAt + this.#enteredKeys,
        typed: this.#enteredKeys,
        prompt: this.#startedAt,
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
    const [shown, first] = [this.#startedAt, this.#first]
    return first !== undefined && namesSameOwner(shown, first) && !problemAtPrompt(shown, first, this.#distance > 0)
  }

  /** Whether the line that is being typed seems to be for a program, such as a database client. */
  get isForProgram(): boolean {
    // The shell of another machine or a container may have any prompt.
    return this.#first !== undefined && this.#distance === 0 && !this.isPrompt(this.#startedAt)
  }

  /** What stood before the line that is being typed. Undefined in a full-screen program that shows a shell. */
  get startedAt(): string | undefined {
    return this.#modes.isFullScreen ? undefined : this.#startedAt
  }

  /** Whether a shell reads the line after this text, here or on another machine, and not a program. */
  isPrompt(text: string): boolean {
    // Some prompts look like a question.
    if (this.#first === undefined) return text !== '' && !asksForLogin(text)
    const problem = problemAtPrompt(text, this.#first, this.#distance > 0)
    return problem === undefined || problem === 'elsewhere'
  }

  get #shown(): string {
    return promptBeforeCursor(this.#tail)
  }

  /** The entered line as the host has shown it, in part after the Enter. */
  get #enteredOutput(): string {
    return this.#entered + this.#tail.split('\n', 1)[0]!.replace(/\r+$/, '')
  }

  get #distanceNow(): number {
    if (this.#hasReturned) return 0
    const hasLeft = this.#hasLeft || (this.#isCommand && tellsLogin(this.#tail))
    return Math.max(this.#distance + Number(hasLeft) - Number(tellsReturn(this.#tail)), 0)
  }

  /** The entered command leads to another machine. */
  get #hasLeft(): boolean {
    const line = lineBeforeCursor(this.#enteredOutput)
    const command = line.startsWith(this.#enteredAt) ? line.slice(this.#enteredAt.length) : ''
    return leadsElsewhere(command) || leadsElsewhere(this.#enteredKeys)
  }

  /** A container's shell ends without a word. */
  get #hasReturned(): boolean {
    return this.#distance > 0 && this.#shown === this.#leftAt && LEAVES_SHELL.test(this.#enteredKeys)
  }

  /** Returns whether this session may get keys that the person types in `source`. */
  #follow(source: ShellLine | undefined, keys: string): boolean {
    const isOther =
      source !== undefined &&
      source.#lineId !== this.#lineId &&
      (source.#isStarted || source.#typed.hasGap || this.#isStarted)
    // A connection that drops has its own rule. Ctrl-C and Ctrl-U run nothing.
    const isLeftOut = isOther && !this.#typed.isCut && keys !== CTRL_C && keys !== ERASE_LINE
    const isTold = isLeftOut && !ENDS_LINE.test(keys)
    if (isTold !== this.#isLeftOut) {
      this.#isLeftOut = isTold
      if (!this.#typed.isCut) this.#onCut(isTold)
    }
    if (source && !isOther) this.#lineId = source.#lineId
    return !isLeftOut
  }

  /** Text for a full-screen program is no line, unless the program shows a shell. */
  get #isStarted(): boolean {
    if (this.#isInside) return true
    if (!this.#typed.isStarted) return false
    if (this.#modes.isFullScreen) return this.#showsShells && this.#keys.replace(WINDOW_KEYS, '') !== ''
    return !this.#isErased(this.#shown)
  }

  /** Like tmux, which a command or the login itself has started. */
  get #showsShells(): boolean {
    return this.#isInShells ?? (this.#entered === '' || this.#hasLeft)
  }

  #enter(): void {
    const isInterrupted = this.#keys.endsWith(CTRL_C)
    this.#isInShells = this.#modes.isFullScreen ? this.#showsShells : undefined
    if (isSecretPromptLine(this.#shown)) {
      // The answer belongs to the command that asks, unless it ends that command.
      this.#entered = isInterrupted ? '' : this.#enteredOutput
      if (isInterrupted) this.#enteredKeys = ''
    } else {
      this.#distance = this.#distanceNow
      if (this.#distance === 0) this.#leftAt = this.#startedAt || undefined
      else if (this.#startedAt === this.#leftAt) this.#leftAt = undefined
      this.#isCommand = this.#first !== undefined
      this.#entered = this.#tail
      this.#enteredAt = this.#startedAt
      this.#enteredKeys = isInterrupted ? '' : this.#keys
    }
    this.#tail = this.#keys = ''
  }

  #learnPrompt(): void {
    const shown = this.#shown
    if (this.#hasReturned) this.#distance = 0
    if (!isSecretPromptLine(shown)) this.#startedAt = shown
    const first = this.#firstPrompt(shown)
    if (first !== this.#first) {
      this.#first = first
      this.#isFirstCertain = first !== undefined && isShellPrompt(first)
    }
    if (first === undefined || problemAtPrompt(shown, first, this.#distanceNow > 0)) return
    this.#prompt = shown
    // A line editor asks for marked pastes only at its prompt, but may do so after showing it.
    this.#isFirstCertain ||= this.#modes.takesPaste
  }

  /** A line that only might be a prompt gives way to one that certainly is. */
  #firstPrompt(shown: string): string | undefined {
    if (this.#first !== undefined && (this.#isFirstCertain || !isShellPrompt(shown))) return this.#first
    return this.#isShellReading !== false && isFirstPrompt(shown, this.#isEdited) ? shown : undefined
  }

  /** Shells turn on marked pastes for their line editor, and some mark their prompts. */
  get #isEdited(): boolean {
    return this.#modes.takesPaste || this.#tail.includes(OSC_133_A)
  }

  /** The host has shown the result of the last key, and that is the empty prompt again. */
  #isErased(shown: string | undefined): boolean {
    return this.#isEchoed && shown !== undefined && (shown === this.#prompt || this.#hasLeftProgram())
  }

  /** The keys went to what the login has started, such as a pager, and the first prompt shows none of them. */
  #hasLeftProgram(): boolean {
    if (!this.#typed.isStarted || this.#first !== undefined || !this.#isEchoed) return false
    const [shown, keys] = [this.#shown, this.#keys.trimEnd()]
    if (!isShellPrompt(shown) || this.#firstPrompt(shown) === undefined) return false
    return keys === '' || !shown.trimEnd().endsWith(keys)
  }
}
