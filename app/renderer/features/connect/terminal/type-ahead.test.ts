/*
 * Feeds sequences of key inputs to keepTypeAhead and checks what text is left, or that nothing is.
 */
import { expect, test } from 'vitest'
import { keepTypeAhead } from './type-ahead.ts'

const BACKSPACE = '\x7f'
/**
 * Exactly as long as the limit allows, so that one more character is too many.
 */
const FULL = 'x'.repeat(256)
test.each<[string, string[], string | null]>([
  ['Backspace takes a whole character', ['a', '😀', BACKSPACE, '\r'], 'a\r'],
  ['and so does its other code', ['a', 'é', '\b', '\r'], 'a\r'],
  ['Backspace takes back no line that was entered', ['a', '\r', BACKSPACE, 'b'], 'a\rb'],
  ['nothing is left of a text that is too long', [FULL, 'y', BACKSPACE, '\r'], null],
  ['nor after an arrow key', ['ls\r', 'rm *', '\x1b[D', BACKSPACE, '\r'], null],
])('kept input: %s', (_, inputs, text) => {
  // Once a step returns null, the later inputs cannot bring the text back.
  expect(inputs.reduce(keepTypeAhead, '')).toBe(text)
})
