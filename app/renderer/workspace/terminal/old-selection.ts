import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

/** At every new size, the widget paints its last selection again, even if that has gone: it would lie on other text. */
export function forgetOldSelection(terminal: Terminal): void {
  const { renderer } = innerParts(terminal)
  const paint = renderer.handleSelectionChanged.bind(renderer)
  renderer.handleSelectionChanged = (start, end, isColumn) => {
    paint(start, end, isColumn)
    if (!start || !end) renderer._selectionRenderModel.clear()
  }
}
