import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

/**
 * When it loses the focus, the widget rebuilds all its rows, which is most of the cost of switching a tab or pane.
 * Without a selection only the cursor looks different, and the widget redraws that row anyway.
 */
export function blurCheaply(terminal: Terminal): void {
  const { renderer } = innerParts(terminal)
  const handleBlur = renderer.handleBlur.bind(renderer)
  renderer.handleBlur = () =>
    terminal.hasSelection() ? handleBlur() : renderer._rowContainer.classList.remove('xterm-focus')
}
