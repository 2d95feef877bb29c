import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

/**
 * Losing the focus, the widget builds all its rows anew, which is most of what a switch of tab or pane costs. Without a
 * selection only the cursor looks different, and the widget redraws that row anyway.
 */
export function blurCheaply(terminal: Terminal): void {
  const { renderer } = innerParts(terminal)
  const handleBlur = renderer.handleBlur.bind(renderer)
  renderer.handleBlur = () =>
    terminal.hasSelection() ? handleBlur() : renderer._rowContainer.classList.remove('xterm-focus')
}
