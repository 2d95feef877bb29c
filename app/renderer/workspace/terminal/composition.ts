import type { Terminal } from '@xterm/xterm'
import { isComposing } from '../../commands/accelerators.ts'
import { innerParts } from './inner.ts'

/**
 * Sends composed text, such as an "á" or what an input method offers, as soon as the browser has it. The widget itself
 * looks at its field in timers: in a busy window, it sends text late, twice or not at all.
 */
export function sendComposedText(terminal: Terminal): void {
  const { core } = innerParts(terminal)
  const helper = core._compositionHelper
  const field = terminal.textarea!
  /** Whether the text that comes next is that of a key press, which the widget sends. */
  let isOfKey = false

  core._inputEvent = () => false
  helper.keydown = (event) => !isComposing(event)
  helper.compositionend = () => {
    helper._isComposing = false
    helper._compositionView.classList.remove('active')
  }
  field.addEventListener('keydown', () => (isOfKey = false))
  field.addEventListener('keypress', () => (isOfKey = true))
  field.addEventListener('compositionend', ({ data }) => terminal.input(data))
  field.addEventListener('input', (event) => {
    const { data, inputType } = event as InputEvent
    // Text of a composition is not final yet.
    if (data && inputType === 'insertText' && !isOfKey) terminal.input(data)
    isOfKey = false
  })
}
