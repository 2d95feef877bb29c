import type { IBuffer, Terminal } from '@xterm/xterm'
import { MAX_LINE_LENGTH } from './engine.ts'
import { isDiffBody, isDiffHunkHeader } from './sets/diff.ts'

/** Rows above and below the viewport that are coloured in advance for scrolling. */
const MARGIN_ROWS = 24
const MAX_WRAP_ROWS = 40
const DIFF_LOOKBACK_ROWS = 400

/** A logical line: a row and those that it wraps into. */
export interface ReadLine {
  first: number
  last: number
  text: string
  /** One for each UTF-16 unit of the text. `isPlain`: the program left it in the default colours. */
  cells: { row: number; column: number; width: number; isPlain: boolean }[]
}

/** The lines in and around the viewport. */
export function readWindow({ buffer: { active: buffer }, rows, cols }: Terminal): ReadLine[] {
  const top = firstRowOfLine(buffer, Math.max(0, buffer.viewportY - MARGIN_ROWS))
  const bottom = Math.min(buffer.length - 1, buffer.viewportY + rows - 1 + MARGIN_ROWS)
  const end = Math.min(buffer.length - 1, bottom + MAX_WRAP_ROWS)
  const lines: ReadLine[] = []
  for (let first = top, last = top; first <= bottom; first = ++last) {
    while (last < end && buffer.getLine(last + 1)?.isWrapped) last++
    lines.push(readLine(buffer, first, last, cols))
  }
  return lines
}

export function firstRowOfLine(buffer: IBuffer, row: number): number {
  let first = row
  while (first > Math.max(0, row - MAX_WRAP_ROWS) && buffer.getLine(first)?.isWrapped) first--
  return first
}

export function startsInDiff(buffer: IBuffer, first: number): boolean {
  for (let row = first - 1; row >= Math.max(0, first - DIFF_LOOKBACK_ROWS); row--) {
    const line = buffer.getLine(row)!
    // The rest of a wrapped line cannot be matched without its start.
    if (line.isWrapped) continue
    const text = line.translateToString(true)
    if (!isDiffBody(text)) return isDiffHunkHeader(text)
  }
  return false
}

function readLine(buffer: IBuffer, first: number, last: number, cols: number): ReadLine {
  const cell = buffer.getNullCell()
  const cells: ReadLine['cells'] = []
  let text = ''
  for (let row = first; row <= last && text.length <= MAX_LINE_LENGTH; row++) {
    const line = buffer.getLine(row)!
    const isBlank = (column: number) => line.getCell(column, cell)!.getChars().trim() === '' && cell.isBgDefault()
    let end = Math.min(cols, line.length)
    if (row === last) while (end > 0 && isBlank(end - 1)) end--

    for (let column = 0; column < end; column++) {
      const width = line.getCell(column, cell)!.getWidth()
      if (width === 0) continue
      const isPlain = cell.isFgDefault() && cell.isBgDefault() && !cell.isInverse() && !cell.isInvisible()
      text += cell.getChars() || ' '
      while (cells.length < text.length) cells.push({ row, column, width, isPlain })
    }
  }
  return { first, last, text, cells }
}
