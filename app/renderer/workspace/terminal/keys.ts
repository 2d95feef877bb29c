import type { BackspaceMode } from '#core-model/hosts/host-config'

export type KeyPress = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'altKey' | 'metaKey'>

/** By character and not by physical key, so that they work on every layout. */
const WITH_CTRL: Record<string, string> = {
  '2': '\x00',
  '@': '\x00',
  '[': '\x1b',
  '\\': '\x1c',
  ']': '\x1d',
  '^': '\x1e',
  '~': '\x1e',
  '/': '\x1f',
  _: '\x1f',
  '?': '\x7f',
}

/** The input for keys for which the widget sends nothing, or something other than xterm. */
export function keyInput({ key, ctrlKey, altKey, metaKey }: KeyPress, backspace: BackspaceMode): string | undefined {
  if (key === 'Backspace') return (altKey ? '\x1b' : '') + ((backspace === 'del') !== ctrlKey ? '\x7f' : '\b')
  // On Windows, Ctrl with Alt is AltGr, which types the character itself.
  return ctrlKey && !altKey && !metaKey ? WITH_CTRL[key] : undefined
}
