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
  let selected = ''
  // While somebody drags, nothing is selected yet, and ending the selection would end the drag.
  terminal.element!.addEventListener('mousedown', ({ button }) => button === 0 && (selected = ''), true)
  terminal.onSelectionChange(() => (selected = terminal.getSelection()))
  terminal.onWriteParsed(() => {
    if (selected !== '' && canChange(terminal) && terminal.getSelection() !== selected) terminal.clearSelection()
  })
}

/** Above the screen, no text changes. What is new belongs to a selection of everything. */
function canChange(terminal: Terminal): boolean {
  const range = terminal.getSelectionPosition()
  if (!range) return false
  const { start, end } = range
  const { baseY, length } = terminal.buffer.active
  const isEverything = start.x === 0 && start.y === 0 && end.y === length - 1
  return end.y >= baseY && !isEverything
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
