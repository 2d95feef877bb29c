import { type Spare, TerminalLine } from './terminal-line.ts'

/** A longer line is no command that somebody edits, and continues in its last row. */
const ROWS_MAX = 1000

/** A line that continues in the next row of the terminal when it reaches the right edge. Line editors rely on that. */
export class WrappedLine {
  /** The columns of the terminal. Unlimited if they are unknown. */
  width = Infinity
  readonly #spare: Spare
  #rows: TerminalLine[]
  #at = 0

  constructor(spare: Spare) {
    this.#spare = spare
    this.#rows = [new TerminalLine(spare)]
  }

  get isEmpty(): boolean {
    return this.#rows.every(({ length }) => length === 0)
  }

  beforeCursor(): string {
    return this.#row.beforeCursor()
  }

  /** Returns the line's text, and starts the next line. */
  take(): string {
    const text = this.#rows.length === 1 ? this.#row.take() : this.#rows.map((row) => row.take()).join('')
    this.#rows.length = 1
    this.#at = 0
    return text
  }

  putPlain(text: string): void {
    let start = 0
    while (text.length - start > this.#room) {
      const end = start + Math.max(this.#room, 0)
      if (end > start) this.#row.putPlain(text.slice(start, end))
      this.#wrap()
      start = end
    }
    this.#row.putPlain(start === 0 ? text : text.slice(start))
  }

  putCharacter(character: string): void {
    if (this.#row.cellsOf(character) > this.#room) this.#wrap()
    this.#row.putCharacter(character)
  }

  putTab(): void {
    this.#row.putTab()
  }

  moveTo(column: number): void {
    this.#row.moveTo(Math.min(column, this.width - 1))
  }

  moveBy(columns: number): void {
    this.moveTo(Math.min(this.#row.cursor, this.width - 1) + columns)
  }

  /** Returns false if the line does not reach that row. The cursor then stays where it is. */
  moveRows(rows: number): boolean {
    const { cursor } = this.#row
    const next = this.#rows[this.#at + rows]
    if (!next) return false
    this.#at += rows
    next.moveTo(cursor)
    return true
  }

  erase(mode: number): void {
    this.#row.erase(mode)
  }

  /** Erases what follows the cursor in all rows. A line of a single row stays as it is. */
  eraseBelow(): void {
    if (this.#rows.length === 1) return
    this.#row.erase(0)
    this.#rows.length = this.#at + 1
  }

  delete(count: number): void {
    this.#row.delete(count)
  }

  insert(count: number): void {
    this.#row.insert(count)
    this.#row.cut(this.width)
  }

  get #row(): TerminalLine {
    return this.#rows[this.#at]!
  }

  /** The cells up to the right edge. */
  get #room(): number {
    return this.#at === ROWS_MAX - 1 ? Infinity : this.width - this.#row.cursor
  }

  #wrap(): void {
    this.#at++
    if (this.#at === this.#rows.length) this.#rows.push(new TerminalLine(this.#spare))
    this.#row.moveTo(0)
  }
}
