import type { Terminal } from '@xterm/xterm'
import { terminalCellWidth } from '#core-model/terminal/cell-width'
import { runtimes } from '../../workspace/runtime/runtimes.ts'
import { type Anchor, wordStart } from './placement.ts'

export interface CursorCell {
  left: number
  top: number
  width: number
  height: number
  /** The edges of the terminal's grid. */
  gridLeft: number
  gridRight: number
  column: number
  row: number
}

/** Null while the cursor is scrolled out of view, or nothing is laid out. */
export function cursorCell(paneId: string): CursorCell | null {
  const runtime = runtimes.get(paneId)
  const screen = runtime?.el.querySelector('.xterm-screen')?.getBoundingClientRect()
  if (!runtime || !screen?.width || !screen.height) return null
  const { buffer, cols, rows } = runtime.ctl.raw
  const { cursorX, cursorY, baseY, viewportY } = buffer.active
  const row = cursorY + baseY - viewportY
  if (row < 0 || row >= rows) return null
  const pane = runtime.el.getBoundingClientRect()
  const [width, height] = [screen.width / cols, screen.height / rows]
  const gridLeft = screen.left - pane.left
  return {
    left: gridLeft + cursorX * width,
    top: screen.top - pane.top + row * height,
    width,
    height,
    gridLeft,
    gridRight: screen.right - pane.left,
    column: cursorX,
    row,
  }
}

/** The area from the start of the word to the cursor, over all its rows. */
export function anchorOf(cell: CursorCell, cols: number, word: string): Anchor {
  const { col, rowsUp } = wordStart(cell.column, cols, terminalCellWidth(word))
  const up = Math.min(rowsUp, cell.row)
  return {
    left: cell.gridLeft + (up === rowsUp ? col : 0) * cell.width,
    top: cell.top - up * cell.height,
    height: (up + 1) * cell.height,
  }
}

/**
 * Calls `update` now, and then at most once a frame when the cursor may have moved. Returns the function that stops it.
 */
export function followTerminal(terminal: Terminal, element: HTMLElement, update: () => void): () => void {
  let frame: number | undefined
  const soon = (): void => {
    frame ??= requestAnimationFrame(() => {
      frame = undefined
      update()
    })
  }
  const resized = new ResizeObserver(soon)
  resized.observe(element)
  const subscriptions = [
    terminal.onRender(soon),
    terminal.onScroll(soon),
    terminal.onResize(soon),
    terminal.onCursorMove(soon),
  ]
  update()
  return () => {
    if (frame !== undefined) cancelAnimationFrame(frame)
    resized.disconnect()
    for (const subscription of subscriptions) subscription.dispose()
  }
}
