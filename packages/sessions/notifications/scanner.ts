/** The longest line that is kept. */
const LINE_MAX = 2000
const CSI_MAX = 64
const OSC_MAX = 4096
/** If a string sequence is longer, its end is missing, and what follows is treated as text. */
const STRING_MAX = 65_536

const BEL = 7
const BACKSPACE = 8
const TAB = 9
const LF = 10
const CR = 13
const ESC = 27
/** CSI commands that move the cursor to another line or clear the screen. What follows is another line. */
const LEAVES_LINE = 'HfABEFdGJ'
const ALTERNATE_SCREENS = ['1049', '1047', '47']

export type TerminalEvent =
  | { type: 'line'; text: string }
  /** One or several bells in a row. */
  | { type: 'bell' }
  | { type: 'osc'; code: number; data: string }

type State = 'text' | 'escape' | 'csi' | 'osc' | 'osc-escape' | 'string' | 'string-escape'

/**
 * Extracts lines, bells and operating system commands from a terminal's output, wherever its chunks are split. It does
 * not emulate the screen, and its memory is limited whatever a host prints. The output of all watched sessions passes
 * through here on the event loop, so plain text is processed in long runs.
 */
export class TerminalScanner {
  #state: State = 'text'
  /**
   * The pieces of the line, none of them empty. Kept separately, because a host may delete each character that it
   * prints.
   */
  #line: string[] = []
  #lineLength = 0
  /** The sequence that is being parsed. */
  #buffer = ''
  #isTooLong = false
  #stringLength = 0
  #isAlternate: boolean

  constructor(isAlternate = false) {
    this.#isAlternate = isAlternate
  }

  /** The unfinished line. Prompts have no line break. */
  get partial(): string {
    // Much faster than `join`, which matters for a flood of short lines.
    return this.#line.reduce((line, piece) => line + piece, '')
  }

  /** Whether the alternate screen is active, which full-screen programs use. */
  get isAlternate(): boolean {
    return this.#isAlternate
  }

  feed(text: string): TerminalEvent[] {
    const events: TerminalEvent[] = []
    for (let at = 0; at < text.length;) at = this.#read(text, at, events)
    return events
  }

  /** Returns the position to continue from. */
  #read(text: string, at: number, events: TerminalEvent[]): number {
    const code = text.charCodeAt(at)
    switch (this.#state) {
      case 'text': {
        const end = endOfText(text, at)
        if (end > at) {
          this.#write(text, at, end)
          return end
        }
        this.#control(code, events)
        return at + 1
      }
      case 'escape':
        this.#escape(text[at]!)
        return at + 1
      case 'csi':
        if (code >= 64 && code <= 126) this.#handleControlSequence(text[at]!, events)
        else if (code === ESC) this.#state = 'escape'
        else if (this.#buffer.length === CSI_MAX) this.#state = 'text'
        else this.#buffer += text[at]
        return at + 1
      case 'osc': {
        const end = endOfPayload(text, at)
        const room = OSC_MAX - this.#buffer.length
        this.#isTooLong ||= end - at > room
        this.#buffer += text.slice(at, Math.min(end, at + room))
        if (end === text.length) return end
        if (text.charCodeAt(end) === BEL) this.#endOsc(events)
        else this.#state = 'osc-escape'
        return end + 1
      }
      case 'osc-escape':
        if (text[at] === '\\') {
          this.#endOsc(events)
          return at + 1
        }
        // Another sequence has begun.
        this.#state = 'escape'
        return at
      case 'string': {
        const end = Math.min(endOfPayload(text, at), at + STRING_MAX - this.#stringLength)
        this.#stringLength += end - at
        if (end === text.length) return end
        this.#state = text.charCodeAt(end) === ESC ? 'string-escape' : 'text'
        return end + 1
      }
      case 'string-escape':
        this.#state = text[at] === '\\' ? 'text' : 'string'
        return at + 1
    }
  }

  #write(text: string, at: number, end: number): void {
    const length = Math.min(end - at, LINE_MAX - this.#lineLength)
    if (length === 0) return
    this.#line.push(text.slice(at, at + length))
    this.#lineLength += length
  }

  #takeBack(): void {
    const last = this.#line.pop()
    if (last === undefined) return
    this.#lineLength--
    if (last.length > 1) this.#line.push(last.slice(0, -1))
  }

  #control(code: number, events: TerminalEvent[]): void {
    if (code === ESC) this.#state = 'escape'
    else if (code === LF || code === CR) this.#endLine(events)
    else if (code === TAB) this.#write(' ', 0, 1)
    else if (code === BACKSPACE) this.#takeBack()
    else if (code === BEL && events.at(-1)?.type !== 'bell') events.push({ type: 'bell' })
  }

  #escape(character: string): void {
    this.#buffer = ''
    this.#isTooLong = false
    this.#stringLength = 0
    if (character === '[') this.#state = 'csi'
    else if (character === ']') this.#state = 'osc'
    else if ('PX^_'.includes(character)) this.#state = 'string'
    else if (character !== '\x1b') this.#state = 'text'
  }

  #endLine(events: TerminalEvent[]): void {
    if (this.#lineLength > 0) events.push({ type: 'line', text: this.partial })
    this.#line = []
    this.#lineLength = 0
  }

  #handleControlSequence(final: string, events: TerminalEvent[]): void {
    this.#state = 'text'
    if (LEAVES_LINE.includes(final)) this.#endLine(events)
    else if (final === 'C') this.#write(' ', 0, 1)
    else if ((final === 'h' || final === 'l') && this.#buffer.startsWith('?')) {
      const isSwitch = this.#buffer
        .slice(1)
        .split(';')
        .some((mode) => ALTERNATE_SCREENS.includes(mode))
      if (!isSwitch || this.#isAlternate === (final === 'h')) return
      this.#isAlternate = final === 'h'
      this.#endLine(events)
    }
  }

  #endOsc(events: TerminalEvent[]): void {
    this.#state = 'text'
    const number = this.#isTooLong ? undefined : /^(\d{1,4})(?:;|$)/.exec(this.#buffer)?.[1]
    if (number !== undefined)
      events.push({ type: 'osc', code: Number(number), data: this.#buffer.slice(number.length + 1) })
  }
}

function endOfText(text: string, at: number): number {
  let end = at
  for (; end < text.length; end++) {
    const code = text.charCodeAt(end)
    if (code < 32 || (code >= 127 && code < 160)) break
  }
  return end
}

/** Only these characters end a string or a command. */
function endOfPayload(text: string, at: number): number {
  let end = at
  for (; end < text.length; end++) {
    const code = text.charCodeAt(end)
    if (code === ESC || code === BEL) break
  }
  return end
}
