/*
 * Checks the input that keyInput returns for keys with modifiers in both Backspace modes, and that
 * it returns undefined for keys it leaves to the widget.
 */
import { expect, test } from 'vitest'
import { keyInput } from './keys.ts'

test.each([
  ['Backspace', 'del', '\x7f'],
  ['Ctrl Backspace', 'del', '\b'],
  ['Alt Backspace', 'ctrl-h', '\x1b\b'],
  ['Ctrl Backspace', 'ctrl-h', '\x7f'],
  ['Ctrl 2', 'del', '\x00'],
  ['Ctrl ^', 'del', '\x1e'],
  ['Ctrl ]', 'del', '\x1d'],
  ['Ctrl \\', 'del', '\x1c'],
  ['Ctrl Alt \\', 'del', undefined],
  ['/', 'del', undefined],
] as const)('%s with Backspace as %s', (keys, backspace, sent) => {
  const held = keys.split(' ')
  // The last word is the key.
  const press = { key: held.at(-1)!, ctrlKey: held.includes('Ctrl'), altKey: held.includes('Alt'), metaKey: false }
  expect(keyInput(press, backspace)).toBe(sent)
})
