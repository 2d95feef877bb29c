import { expect, test } from 'vitest'
import { BACKSPACE, NOTHING_TYPED, keepTypeAhead, typeAheadKey } from './type-ahead.ts'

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
test.each<[string, (string | null)[], string]>([
  ['Backspace takes a whole character', ['a', '😀', BACKSPACE, '\r'], 'a\r'],
  ['a line that lost a key is not run', ['rm *', null, '\r'], 'rm *'],
  ['nor one that was too long', [FULL, 'y', BACKSPACE, '\r'], FULL.slice(1)],
  ['until it has been erased', ['a', null, BACKSPACE, 'b', '\r'], 'b\r'],
  ['an arrow key is no text', ['ls', '\x1b[D', '\r'], 'ls'],
])('kept input: %s', (_, inputs, text) => {
  expect(inputs.reduce(keepTypeAhead, NOTHING_TYPED).text).toBe(text)
})
