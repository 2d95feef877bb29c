import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

/**
 * A key that follows a composed text, such as an "á", makes the widget send that text first. But the widget notes in a
 * timer how long it is, and in a busy window the key comes before that: the text would be missing in the command.
 */
export function keepComposedText(terminal: Terminal): void {
  const { core } = innerParts(terminal)
  const field = terminal.textarea!
  field.addEventListener('compositionend', () => {
    core._compositionHelper._compositionPosition.end = field.value.length
  })
}
