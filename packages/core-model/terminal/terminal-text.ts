import { LOG_RECONNECT_MARKER, LOG_TRUNCATION_MARKER } from './session-log.ts'
import { spareOf, TERMINAL_TEXT_MAX_COLUMNS } from './terminal-line.ts'
import { WrappedLine } from './wrapped-line.ts'

/** The longest control string that is skipped completely. */
const TERMINAL_TEXT_MAX_STRING = 1_048_576
const FULL_SCREEN_OMITTED = '[full-screen program output omitted]'

/** The longest incomplete line that is removed where a log was truncated. */
const PARTIAL_LINE_MAX = 4096
/** The number of spaces that the output may request beyond its own length. */
const SPARE_BLANKS = 65_536
const MAX_PARAMETERS = 64
const FULL_SCREEN_MODES = ['47', '1047', '1049']

/** From this position of the text on, the terminal has that many columns. */
export interface WidthChange {
  at: number
  cols: number
}

interface TerminalTextOptions {
  /** Whether U+009B begins a control sequence, which is only right for output that was UTF-8. */
  c1?: boolean
  fullScreenNote?: string | undefined
  /** In order. Without them, no line wraps, and one that was edited across rows is garbled. */
  widths?: readonly WidthChange[]
}

/**
 * The lines that a terminal would display for recorded output. The output of a full-screen program is replaced by a
 * single line.
 */
export function terminalText(raw: string, options: TerminalTextOptions = {}): string {
  return new Replay(raw, options).lines().join('\n')
}

/** What is drawn before the cursor returns to where it was saved, such as the time at the end of a row. */
const DRAWN_ASIDE = /\x1b(?:7[^]*?\x1b8|\[s[^]*?\x1b\[u)/g
const LINE_CHANGE = /\x1b(?:\[(?:[\d;]*[ABEFHdf]|\?(?:47|104[79])[hl])|[Mc])/g

/** The cursor's line as the terminal would display it after this output, up to the cursor. */
export function lineBeforeCursor(raw: string): string {
  const line = raw.replace(DRAWN_ASIDE, '').replace(LINE_CHANGE, '\n')
  return new Replay(line.slice(line.lastIndexOf('\n') + 1), {}).beforeCursor()
}

class Replay {
  readonly #raw: string
  readonly #c1: boolean
  readonly #fullScreenNote: string
  readonly #widths: readonly WidthChange[]
  #nextWidth = 0
  readonly #line: WrappedLine
  readonly #lines: string[] = []
  #at = 0
  #isFullScreen = false
  /** The position of the next end of a control string, searched once for all strings that begin before it. */
  #stringEnd = -1

  constructor(raw: string, { c1 = true, fullScreenNote = FULL_SCREEN_OMITTED, widths = [] }: TerminalTextOptions) {
    this.#raw = raw
    this.#c1 = c1
    this.#fullScreenNote = fullScreenNote
    this.#widths = widths
    this.#line = new WrappedLine(spareOf(raw.length + SPARE_BLANKS))
  }

  lines(): string[] {
    this.#skipCutLine()
    while (this.#at < this.#raw.length) this.#text()
    if (this.#isFullScreen) this.#leaveFullScreen()
    else this.#lines.push(this.#line.take())
    return this.#lines
  }

  beforeCursor(): string {
    while (this.#at < this.#raw.length) this.#text()
    return this.#line.beforeCursor()
  }

  #skipCutLine(): void {
    if (!this.#raw.startsWith(LOG_TRUNCATION_MARKER)) return
    const lineEnd = this.#raw.indexOf('\n', LOG_TRUNCATION_MARKER.length)
    if (lineEnd < 0 || lineEnd - LOG_TRUNCATION_MARKER.length > PARTIAL_LINE_MAX) return
    this.#lines.push('', LOG_TRUNCATION_MARKER.trim())
    this.#at = lineEnd + 1
  }

  #text(): void {
    const start = this.#at
    const end = this.#followWidth()
    while (this.#at < end && isBetween(this.#unit, 0x20, 0x7e)) this.#at++
    if (this.#at > start && !this.#isFullScreen) this.#line.putPlain(this.#raw.slice(start, this.#at))

    if (this.#at === end) return

    const character = this.#take()
    if (character === '\x1b') this.#escape()
    else if (character === '\x9b' && this.#c1) this.#sequence()
    else if (this.#isFullScreen) {
      // Logs of earlier versions do not end the program that was lost with its connection.
      if (character === '\n' && this.#raw.startsWith(LOG_RECONNECT_MARKER, this.#at)) this.#leaveFullScreen()
    } else if (character === '\n') this.#feedLine()
    else if (character === '\r') this.#line.moveTo(0)
    else if (character === '\b') this.#line.moveBy(-1)
    else if (character === '\t') this.#line.putTab()
    else if (character >= '\xa0') this.#line.putCharacter(character)
  }

  /** Returns the position up to which the width stays the same. */
  #followWidth(): number {
    let next = this.#widths[this.#nextWidth]
    for (; next && next.at <= this.#at; next = this.#widths[++this.#nextWidth]) this.#line.width = next.cols
    return next?.at ?? this.#raw.length
  }

  /** Line editors go down within a long command like this, too. */
  #feedLine(): void {
    if (!this.#line.moveRows(1)) this.#lines.push(this.#line.take())
  }

  #escape(): void {
    // These two are processed again as text.
    if (this.#unit === 0x1b || this.#unit === 0x0a) return
    switch (this.#take()) {
      case '[':
        return this.#sequence()
      case ']':
        return this.#skipCommand()
      case 'P':
      case 'X':
      case '^':
      case '_':
        return this.#skipString()
      case '(':
      case ')':
      case '*':
      case '+':
        this.#take()
    }
  }

  /** Some programs omit the end of a string sequence. It then ends at the next line or sequence. */
  #skipCommand(): void {
    this.#at = this.#find(/[\x07\x18\x1a\x1b\n]/g)
  }

  #skipString(): void {
    if (this.#stringEnd < this.#at) this.#stringEnd = this.#find(/\x1b\\|[\x18\x1a]/g)
    const isEnded = this.#stringEnd < this.#raw.length && this.#stringEnd - this.#at <= TERMINAL_TEXT_MAX_STRING
    this.#at = isEnded ? this.#stringEnd : this.#find(/\n/g)
  }

  #sequence(): void {
    const start = this.#at
    while (isBetween(this.#unit, 0x20, 0x3f)) this.#at++
    const parameters = this.#raw.slice(start, Math.min(this.#at, start + MAX_PARAMETERS))
    if (isBetween(this.#unit, 0x40, 0x7e)) this.#perform(this.#take(), parameters)
  }

  #perform(final: string, parameters: string): void {
    if ((final === 'h' || final === 'l') && parameters.startsWith('?')) {
      const modes = parameters.slice(1).split(';')
      if (!FULL_SCREEN_MODES.some((mode) => modes.includes(mode))) return
      if (final === 'h') this.#isFullScreen = true
      else if (this.#isFullScreen) this.#leaveFullScreen()
    } else if (!this.#isFullScreen) {
      this.#edit(final, parameters)
    }
  }

  #edit(final: string, parameters: string): void {
    const number = Number.parseInt(parameters.replace(/^\?/, ''), 10)
    const count = number > 0 ? Math.min(number, TERMINAL_TEXT_MAX_COLUMNS) : 1
    switch (final) {
      case 'A':
        return void this.#line.moveRows(-count)
      case 'B':
        return void this.#line.moveRows(count)
      case 'C':
        return this.#line.moveBy(count)
      case 'D':
        return this.#line.moveBy(-count)
      case 'G':
        return this.#line.moveTo(count - 1)
      case 'J':
        return Number.parseInt(parameters, 10) > 0 ? undefined : this.#line.eraseBelow()
      case 'K':
        return this.#line.erase(Number.parseInt(parameters, 10) || 0)
      case 'P':
        return this.#line.delete(count)
      case '@':
        return this.#line.insert(count)
    }
  }

  #leaveFullScreen(): void {
    this.#isFullScreen = false
    if (!this.#line.isEmpty) this.#lines.push(this.#line.take())
    this.#lines.push(this.#fullScreenNote)
  }

  get #unit(): number {
    return this.#raw.charCodeAt(this.#at)
  }

  /** The next character; empty at the end. */
  #take(): string {
    const codePoint = this.#raw.codePointAt(this.#at)
    if (codePoint === undefined) return ''
    this.#at += codePoint > 0xffff ? 2 : 1
    return String.fromCodePoint(codePoint)
  }

  #find(pattern: RegExp): number {
    pattern.lastIndex = this.#at
    return pattern.exec(this.#raw)?.index ?? this.#raw.length
  }
}

function isBetween(unit: number, from: number, to: number): boolean {
  return unit >= from && unit <= to
}
