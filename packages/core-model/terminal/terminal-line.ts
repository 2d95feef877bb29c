import { isWide, ZERO_WIDTH, ZERO_WIDTH_JOINER } from './cell-width.ts'

/** The last column that the cursor can be moved to after the end of a line. */
export const TERMINAL_TEXT_MAX_COLUMNS = 4096

const TAB = 8
/** Far more than editing a command line needs, but limits the work for the largest log to a second. */
const TOUCHES_PER_BLANK = 64
/** Occupies the remaining cells of a wide character or a tab. */
const HALF = ''

/** What a whole text may still request, because a few bytes can request thousands of cells. */
export interface Spare {
  /** The number of spaces that cursor movements and insertions may still add. */
  blanks: number
  /** The number of cells that erasing and deleting may still change. */
  touches: number
}

export function spareOf(blanks: number): Spare {
  return { blanks, touches: blanks * TOUCHES_PER_BLANK }
}

/** A row of a terminal. Each cell has one character with its combining marks. */
export class TerminalLine {
  /** Most lines are only appended to, and need no cells. */
  #plain = ''
  #split: string[] | null = null
  #cursor = 0
  #joins = false
  readonly #spare: Spare

  constructor(spare: Spare) {
    this.#spare = spare
  }

  get cursor(): number {
    return this.#cursor
  }

  get length(): number {
    return this.#split?.length ?? this.#plain.length
  }

  beforeCursor(): string {
    return this.#cells.slice(0, this.#cursor).join('')
  }

  /** Returns the line's text, and starts the next line. */
  take(): string {
    const text = this.#split?.join('') ?? this.#plain
    this.#plain = ''
    this.#split = null
    this.#cursor = 0
    this.#joins = false
    return text
  }

  /** Appends characters from U+0020 to U+007E. */
  putPlain(text: string): void {
    this.#joins = false
    if (this.#split === null && this.#cursor === this.#plain.length) {
      this.#plain += text
      this.#cursor += text.length
    } else {
      for (const character of text) this.#put(character, 1)
    }
  }

  /** Writes a single character from U+00A0 on. */
  putCharacter(character: string): void {
    const cells = this.cellsOf(character)
    if (cells === 0) this.#join(character)
    else this.#put(character, cells)
    this.#joins = character.codePointAt(0) === ZERO_WIDTH_JOINER
  }

  /** None for a character that is added to the one before it. */
  cellsOf(character: string): number {
    const codePoint = character.codePointAt(0)!
    if (codePoint >= 0x300 && (this.#joins || ZERO_WIDTH.test(character))) return 0
    return isWide(codePoint) ? 2 : 1
  }

  putTab(): void {
    this.#fill()
    const stop = Math.min((Math.floor(this.#cursor / TAB) + 1) * TAB, Math.max(this.#reach, this.#cursor + 1))
    if (this.#cursor < this.length) this.#cursor = stop
    else this.#put('\t', stop - this.#cursor)
  }

  moveTo(column: number): void {
    this.#cursor = Math.min(Math.max(column, 0), this.#reach)
  }

  moveBy(columns: number): void {
    this.moveTo(this.#cursor + columns)
  }

  /** With mode 0 erases from the cursor on, with 1 up to the cursor, otherwise the whole line. */
  erase(mode: number): void {
    if (mode === 0) {
      if (this.#cursor >= this.length) return
      this.#splitAt(this.#cursor)
      this.#cells.length = this.#cursor
    } else if (mode === 1) {
      if (!this.#mayTouch(Math.min(this.#cursor, this.length))) return
      this.#splitAt(this.#cursor + 1)
      this.#cells.fill(' ', 0, this.#cursor + 1)
    } else {
      this.#cells.length = 0
    }
  }

  delete(count: number): void {
    if (this.#cursor >= this.length || !this.#mayTouch(this.length - this.#cursor)) return
    this.#splitAt(this.#cursor)
    this.#splitAt(this.#cursor + count)
    this.#cells.splice(this.#cursor, count)
  }

  insert(count: number): void {
    if (this.#cursor >= this.length) return
    const room = Math.max(TERMINAL_TEXT_MAX_COLUMNS - this.length, 0)
    const blanks = Math.min(count, room, this.#spare.blanks)
    this.#spare.blanks -= blanks
    this.#splitAt(this.#cursor)
    this.#cells.splice(this.#cursor, 0, ...Array<string>(blanks).fill(' '))
  }

  /** Drops what insertions have moved beyond the right edge. */
  cut(width: number): void {
    if (this.length <= width) return
    this.#splitAt(width)
    this.#cells.length = width
  }

  get #cells(): string[] {
    return (this.#split ??= this.#plain.split(''))
  }

  get #reach(): number {
    return Math.max(this.length, TERMINAL_TEXT_MAX_COLUMNS)
  }

  #mayTouch(cells: number): boolean {
    if (cells > this.#spare.touches) return false
    this.#spare.touches -= cells
    return true
  }

  #put(character: string, width: number): void {
    this.#fill()
    const cells = this.#cells
    if (this.#cursor < cells.length) {
      this.#splitAt(this.#cursor)
      this.#splitAt(this.#cursor + width)
    }
    cells[this.#cursor++] = character
    for (let half = 1; half < width; half++) cells[this.#cursor++] = HALF
  }

  #join(mark: string): void {
    let column = Math.min(this.#cursor, this.length) - 1
    while (this.#cells[column] === HALF) column--
    if (column >= 0) this.#cells[column] += mark
  }

  /** Adds spaces up to a cursor after the end of the line. */
  #fill(): void {
    const missing = this.#cursor - this.length
    if (missing <= 0) return
    if (missing > this.#spare.blanks) {
      this.#cursor = this.length
      return
    }
    this.#spare.blanks -= missing
    if (this.#split) this.#split.push(...Array<string>(missing).fill(' '))
    else this.#plain += ' '.repeat(missing)
  }

  /** Replaces a wide character by spaces if its second half begins at this column. */
  #splitAt(column: number): void {
    if (this.#cells[column] !== HALF) return
    let from = column
    while (this.#cells[from] === HALF) from--
    let to = column
    while (this.#cells[to] === HALF) to++
    this.#cells.fill(' ', from, to)
  }
}
