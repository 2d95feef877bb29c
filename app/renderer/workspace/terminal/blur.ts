import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

/** Its colour is that of the rule for an unfocused terminal, yet it has every row restyled when the focus comes or goes. */
const FOCUSED_SELECTION_RULE = /[^{}]+\.focus \.xterm-selection div \{[^}]*\}/

/**
 * Losing the focus, the widget builds all its rows anew, which is most of what a switch of tab or pane costs. Without a
 * selection only the cursor looks different, and the widget redraws that row anyway.
 */
export function blurCheaply(terminal: Terminal): void {
  const { renderer } = innerParts(terminal)
  const handleBlur = renderer.handleBlur.bind(renderer)
  renderer.handleBlur = () =>
    terminal.hasSelection() ? handleBlur() : renderer._rowContainer.classList.remove('xterm-focus')

  const { _themeStyleElement: style } = renderer
  const dropRule = () => (style.textContent = style.textContent.replace(FOCUSED_SELECTION_RULE, ''))
  const injectCss = renderer._injectCss.bind(renderer)
  renderer._injectCss = (colours) => {
    injectCss(colours)
    dropRule()
  }
  dropRule()
}
