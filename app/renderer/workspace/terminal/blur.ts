import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

/**
 * This rule has the same colour as that for an unfocused terminal, but makes the browser restyle every row when the
 * focus changes.
 */
const FOCUSED_SELECTION_RULE = /[^{}]+\.focus \.xterm-selection div \{[^}]*\}/

/**
 * When it loses the focus, the widget rebuilds all its rows, which is most of the cost of switching a tab or pane.
 * Without a selection only the cursor looks different, and the widget redraws that row anyway.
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
