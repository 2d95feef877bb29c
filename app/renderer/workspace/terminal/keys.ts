import type { BackspaceMode } from '#core-model/hosts/host-config'

export type KeyPress = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'altKey' | 'metaKey'>

/** By the character and not by the key's place, so that they hold on every layout. */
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

/** What xterm sends for the keys where the widget would send something else, or nothing. */
export function keyInput({ key, ctrlKey, altKey, metaKey }: KeyPress, backspace: BackspaceMode): string | undefined {
  if (key === 'Backspace') return (altKey ? '\x1b' : '') + ((backspace === 'del') !== ctrlKey ? '\x7f' : '\b')
  // On Windows, Ctrl with Alt is AltGr, and the character is meant as it is.
  return ctrlKey && !altKey && !metaKey ? WITH_CTRL[key] : undefined
}
