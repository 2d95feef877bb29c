import { lineBeforeCursor } from '#core-model/terminal/terminal-text'
import { cutText } from '#core-model/text/cut-text'
import { keysIn } from '../session/keys.ts'
import type { SessionHooks } from '../session/hooks.ts'
import type { Session } from '../session/session.ts'
import type { ShownLine } from '../session/shell-line.ts'

const MAX_COMMAND_CHARS = 8192
/** The share of a typed line that the host must echo. */
const ECHO_RATIO = 0.9
const PENDING_ECHO_CHARS = 16_384
const MAX_PENDING_LINES = 64
/** A longer paste is data, and parsing it key by key would block every terminal. */
const MAX_PASTE_CHARS = 65_536

const MARK_START = '\x1b]133;E;'
const COMMAND_MARK = /\x1b\]133;E;([^\x07\x1b;]*);([^\x07\x1b]*)(?:\x07|\x1b\\)/g
/** A longer mark has no end. */
const MAX_MARK_CHARS = 65_536

type OnCommand = (command: string) => void
type Typed = Pick<Session, 'isAwaitingSecret'> & { line: Pick<ShownLine, 'isInProgram' | 'startedAt' | 'isPrompt'> }

/**
 * Detects the commands that are run in a session: from the marks of its shell, or otherwise from the echo of the typed
 * text.
 */
export class CommandCapture {
  readonly #onCommand: OnCommand
  readonly #subscriptions: (() => void)[]
  readonly #session: Typed
  #reader: EchoReader | MarkReader

  constructor(session: Typed & { hooks: Pick<SessionHooks, 'input' | 'output'> }, onCommand: OnCommand) {
    this.#onCommand = (line) => line.trim() && onCommand(cutText(line.trim(), MAX_COMMAND_CHARS))
    this.#session = session
    this.#reader = new EchoReader(session, this.#onCommand)
    this.#subscriptions = [
      session.hooks.output.on((bytes) => this.#reader.output(bytes)),
      session.hooks.input.on((text) => {
        // The text in an editor is no command, and the key that closes a pager does not begin the next one.
        if (this.#reader instanceof EchoReader && !session.line.isInProgram) this.#reader.input(text)
      }),
    ]
  }

  /** From now on, only marks with this token count. */
  followMarks(token: string): void {
    this.#reader = new MarkReader(token, this.#onCommand)
  }

  /** For a new shell, which prints no marks yet. */
  followEcho(): void {
    this.#reader = new EchoReader(this.#session, this.#onCommand)
  }

  dispose(): void {
    for (const unsubscribe of this.#subscriptions) unsubscribe()
  }
}

class MarkReader {
  readonly #token: string
  readonly #onCommand: OnCommand
  /** The end of the output so far, if it might be the beginning of a mark. */
  #carry = ''

  constructor(token: string, onCommand: OnCommand) {
    this.#token = token
    this.#onCommand = onCommand
  }

  output(bytes: Uint8Array): void {
    const chunk = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    // Most output has no marks, and is neither copied nor decoded.
    const isPlain = this.#carry === '' && !chunk.includes(MARK_START)
    const text = this.#carry + chunk.toString('latin1', isPlain ? Math.max(chunk.length - MARK_START.length, 0) : 0)
    let end = 0
    for (const { 0: mark, 1: command = '', 2: token, index } of text.matchAll(COMMAND_MARK)) {
      if (token === this.#token) this.#onCommand(Buffer.from(command, 'base64').toString())
      end = index + mark.length
    }
    this.#carry = openMarkOf(text.slice(end))
  }
}

function openMarkOf(text: string): string {
  const open = /\x1b\]133;E;[^\x07\x1b]*\x1b?$/.exec(text)?.[0]
  if (open && open.length <= MAX_MARK_CHARS) return open
  const end = text.slice(text.lastIndexOf('\x1b'))
  return MARK_START.startsWith(end) ? end : ''
}

interface Line {
  typed: string
  /** The output since the line's first key. */
  echo: string
  /** The line is a secret, or was edited in a way that only the shell understands. */
  isLost: boolean
}

class EchoReader {
  readonly #session: Typed
  readonly #onCommand: OnCommand
  readonly #decoder = new TextDecoder()
  /** Lines that were entered and whose echo has not arrived completely. */
  readonly #pending: Line[] = []
  /**
   * Lines that were not begun at a shell's prompt. Some other program has read them, or they were typed ahead: then a
   * shell shows them again, at its prompt.
   */
  #ahead: string[] = []
  /** The last row of the output, while there are such lines. */
  #row = ''
  #line = newLine()

  constructor(session: Typed, onCommand: OnCommand) {
    this.#session = session
    this.#onCommand = onCommand
  }

  input(text: string): void {
    const keys = keysIn(text)
    const { isAwaitingSecret } = this.#session
    if (this.#line.typed === '' && this.#isAtPrompt) this.#ahead = []
    const isLong = keys.length > MAX_PASTE_CHARS
    for (const key of isLong ? keys.slice(-1) : keys) {
      const line = this.#line
      line.isLost ||= isAwaitingSecret || isLong
      if (key === '\r' || key === '\n') this.#endLine()
      else if (key === '\x03' || key === '\x15') this.#line = newLine()
      else if (key === '\x7f' || key === '\b') line.typed = cutText(line.typed, Math.max(line.typed.length - 1, 0))
      // Ctrl-L only redraws the screen, and Ctrl-D without text ends a program or a shell.
      else if (key < ' ') line.isLost ||= key !== '\f' && (key !== '\x04' || line.typed !== '')
      else if (line.typed.length < MAX_COMMAND_CHARS) line.typed += key
    }
  }

  output(bytes: Uint8Array): void {
    const line = this.#line
    const isTyping = line.typed !== '' && !line.isLost
    if (!isTyping && this.#pending.length === 0 && this.#ahead.length === 0) return
    let text = this.#decoder.decode(bytes.subarray(0, PENDING_ECHO_CHARS), { stream: true })
    if (this.#ahead.length > 0) this.#readAhead(text)
    if (isTyping) line.echo = (line.echo + text).slice(-PENDING_ECHO_CHARS)
    while (this.#pending[0] && text !== '') {
      const waiting = this.#pending[0]
      const lineEnd = text.indexOf('\n')
      waiting.echo += lineEnd < 0 ? text : text.slice(0, lineEnd)
      if (isEchoed(waiting)) this.#onCommand(waiting.typed)
      else if (lineEnd < 0 && waiting.echo.length <= PENDING_ECHO_CHARS) return
      this.#pending.shift()
      text = lineEnd < 0 ? '' : text.slice(lineEnd + 1)
    }
  }

  get #isAtPrompt(): boolean {
    const { line } = this.#session
    return line.startedAt === undefined || line.isPrompt(line.startedAt)
  }

  #readAhead(text: string): void {
    const rows = (this.#row + text).split('\n')
    this.#row = rows.pop()!.slice(-PENDING_ECHO_CHARS)
    for (const row of rows) {
      const [typed] = this.#ahead
      const shown = lineBeforeCursor(row.replace(/\r+$/, ''))
      if (typed === undefined || !shown.endsWith(typed)) continue
      const prompt = shown.slice(0, -typed.length)
      if (!this.#session.line.isPrompt(prompt)) continue
      this.#ahead.shift()
      this.#onCommand(typed)
    }
  }

  #endLine(): void {
    const line = this.#line
    this.#line = newLine()
    // As in a shell, a line that begins with a space is not recorded.
    if (line.isLost || !/^\S/.test(line.typed)) return
    if (!this.#isAtPrompt) {
      // The prompt may have come while the line was being typed.
      if (this.#ahead.length === 0) this.#row = line.echo.slice(line.echo.lastIndexOf('\n') + 1)
      if (this.#ahead.length < MAX_PENDING_LINES) this.#ahead.push(line.typed)
      return
    }
    if (isEchoed(line)) this.#onCommand(line.typed)
    else if (this.#pending.length < MAX_PENDING_LINES) this.#pending.push(line)
  }
}

function newLine(): Line {
  return { typed: '', echo: '', isLost: false }
}

/**
 * Whether the typed characters appear in the output in order, with anything between them: shells colour and redraw the
 * line.
 */
function isEchoed({ typed, echo }: Line): boolean {
  let position = 0
  let echoed = typed.length
  for (const character of typed) {
    const found = echo.indexOf(character, position)
    if (found >= 0) position = found + 1
    else if (--echoed / typed.length < ECHO_RATIO) return false
  }
  return true
}
