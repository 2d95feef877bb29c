import type { Terminal } from '@xterm/xterm'
import { type InnerCell, innerParts } from './inner.ts'

export interface ColourRun {
  x: number
  width: number
  /** "#rrggbb". */
  color: string
  underline: boolean
}

// In the widget's attribute words.
const COLOUR_BITS = 0x3ffffff
const RGB_MODE = 0x3000000
const UNDERLINE = 0x10000000

/**
 * Makes the widget draw parts of rows in other colours, without changing its content. Its own decorations could do
 * that, but they draw each cell separately and all rows again for each: sixteen busy panes would then be three times as
 * slow. Returns the function that ends it.
 */
export function colourRows(terminal: Terminal, runsOfRow: (row: number) => readonly ColourRun[]): () => void {
  const factory = innerParts(terminal).renderer._rowFactory
  const createRow = factory.createRow.bind(factory)
  const cell = terminal.buffer.normal.getNullCell() as InnerCell

  factory.createRow = (line, row, ...rest) => {
    const runs = runsOfRow(row)
    const drawn = runs.length > 0 ? line.clone() : line
    for (const { x, width, color, underline } of runs) {
      const rgb = Number.parseInt(color.slice(1), 16)
      for (let column = x; column < Math.min(x + width, line.length); column++) {
        line.loadCell(column, cell)
        const text = cell.isInverse() ? 'bg' : 'fg'
        cell[text] = (cell[text] & ~COLOUR_BITS) | RGB_MODE | rgb
        if (underline) cell.fg |= UNDERLINE
        drawn.setCell(column, cell)
      }
    }
    return createRow(drawn, row, ...rest)
  }
  return () => void (factory.createRow = createRow)
}
