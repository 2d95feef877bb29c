import type { Terminal } from '@xterm/xterm'
import { BOX_CHARACTERS, glyphStyle, isStretchable } from './box-glyphs.ts'
import { innerParts } from './inner.ts'

const BOX = new RegExp(`[${BOX_CHARACTERS}]`)
/** Splits a text alternately into other characters and box characters. */
const BOX_RUNS = new RegExp(`([${BOX_CHARACTERS}]+)`)
/** A light line is one pixel for each of these pixels of the font size, like in the fonts themselves. */
const SIZE_PER_STROKE = 14

/**
 * The lines in a font are as high as the font, so in a taller cell they are broken. In each row that the widget draws,
 * this replaces them with images of exactly the cell's size.
 */
export function joinBoxLines(terminal: Terminal): void {
  const { renderer } = innerParts(terminal)
  const factory = renderer._rowFactory
  const createRow = factory.createRow.bind(factory)

  factory.createRow = (line, row, ...rest) => {
    const spans = createRow(line, row, ...rest)
    const boxed = spans.filter(({ textContent }) => BOX.test(textContent))
    const columns = boxed.length > 0 ? boxColumns(terminal, row) : []
    for (const span of boxed) {
      const pieces = span.textContent.split(BOX_RUNS)
      span.classList.add('velmarch-has-box')
      span.replaceChildren(...pieces.map((text, at) => (at % 2 ? drawRun(text, columns.splice(0, text.length)) : text)))
    }
    return spans
  }

  function drawRun(text: string, [first = 0]: number[]): HTMLElement {
    const { width, height } = renderer.dimensions.css.cell
    const pixels = (length: number) => Math.round(length * devicePixelRatio)
    const stroke = Math.max(1, pixels((terminal.options.fontSize ?? 0) / SIZE_PER_STROKE))
    const run = Object.assign(document.createElement('span'), { className: 'velmarch-box', textContent: text })

    for (let start = 0, end = 1; start < text.length; start = end++) {
      const character = text.charAt(start)
      while (text[end] === character && isStretchable(character)) end++
      const left = pixels((first + start) * width)
      const cell = { width: pixels((first + end) * width) - left, height: pixels(height), stroke }
      run.appendChild(document.createElement('i')).style.cssText = glyphStyle(character, left, cell, devicePixelRatio)
    }
    return run
  }
}

/** The text of a row is not enough, because a character may take two cells or none. */
function boxColumns({ buffer, cols }: Terminal, row: number): number[] {
  const line = buffer.active.getLine(row)
  const cell = buffer.active.getNullCell()
  const columns: number[] = []
  for (let column = 0; column < cols; column++)
    if (line?.getCell(column, cell) && BOX.test(cell.getChars()) && !cell.isInvisible()) columns.push(column)
  return columns
}
