import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

/** Ends a selection once other text stands in its place, which would be highlighted, and copied, instead. */
export function forgetOldSelection(terminal: Terminal): void {
  forgetPaintedSelection(terminal)
  forgetOverwrittenSelection(terminal)
  forgetReflowedSelection(terminal)
}

/** At every new size, the widget paints its last selection again, even if that has gone. */
function forgetPaintedSelection(terminal: Terminal): void {
  const { renderer } = innerParts(terminal)
  const paint = renderer.handleSelectionChanged.bind(renderer)
  renderer.handleSelectionChanged = (start, end, isColumn) => {
    paint(start, end, isColumn)
    if (!start || !end) renderer._selectionRenderModel.clear()
  }
}

/** Programs such as `top` draw over their own text. */
function forgetOverwrittenSelection(terminal: Terminal): void {
  let selected: string[] = []
  // While somebody drags, nothing is selected yet, and ending the selection would end the drag.
  terminal.element!.addEventListener('mousedown', () => (selected = []), true)
  terminal.onSelectionChange(() => (selected = selectedOnScreen(terminal)))
  terminal.onWriteParsed(() => {
    if (selected.length === 0) return
    const isSame = selectedOnScreen(terminal).every((row, index) => row === selected[index])
    if (!isSame) terminal.clearSelection()
  })
}

/** The selected part of each row, from the last row up. Above the screen, no text changes. */
function selectedOnScreen(terminal: Terminal): string[] {
  const range = terminal.getSelectionPosition()
  if (!range) return []
  const { start, end } = range
  const { active } = terminal.buffer
  const rows: string[] = []
  for (let y = end.y; y >= Math.max(start.y, active.baseY); y--) {
    const line = active.getLine(y)
    rows.push(line?.translateToString(true, y === start.y ? start.x : 0, y === end.y ? end.x : undefined) ?? '')
  }
  return rows
}

/**
 * At a new width, the widget moves the text but not the selection. Even a click beyond the new edge, which selects
 * nothing, would become one.
 */
function forgetReflowedSelection(terminal: Terminal): void {
  const resize = terminal.resize.bind(terminal)
  terminal.resize = (columns, rows) => {
    const selected = terminal.getSelection()
    resize(columns, rows)
    if (terminal.getSelection() !== selected) terminal.clearSelection()
  }
}
