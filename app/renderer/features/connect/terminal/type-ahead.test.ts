import { expect, test } from 'vitest'
import { BACKSPACE, keepTypeAhead, typeAheadKey } from './type-ahead.ts'

test.each<[key: string, held: string[], platform: string, input: string | null]>([
  ['😀', [], 'linux', '😀'],
  ['Enter', [], 'linux', '\r'],
  ['x', ['Alt'], 'linux', null],
  ['a', ['Control'], 'darwin', null],
  ['v', ['Meta'], 'darwin', null],
  ['|', ['Alt'], 'darwin', '|'],
  ['~', ['Control', 'Alt', 'AltGraph'], 'win32', '~'],
  ['Dead', [], 'linux', null],
])('the input for %s with %j on %s', (key, held, platform, input) => {
  const isHeld = (name: string) => held.includes(name)
  const event = {
    key,
    ctrlKey: isHeld('Control'),
    altKey: isHeld('Alt'),
    metaKey: isHeld('Meta'),
    getModifierState: isHeld,
  }
  expect(typeAheadKey(event, platform)).toBe(input)
})

const FULL = 'x'.repeat(256)
test.each<[string, (string | null)[], string | null]>([
  ['Backspace takes a whole character', ['a', '😀', BACKSPACE, '\r'], 'a\r'],
  ['Backspace takes back no line that was entered', ['a', '\r', BACKSPACE, 'b'], 'a\rb'],
  ['nothing is left after a lost key', ['ls\r', 'rm *', null, BACKSPACE, '\r'], null],
  ['nor of a text that is too long', [FULL, 'y', BACKSPACE, '\r'], null],
  ['an arrow key is lost', ['ls', '\x1b[D', '\r'], null],
])('kept input: %s', (_, inputs, text) => {
  expect(inputs.reduce(keepTypeAhead, '')).toBe(text)
})
