/*
 * Checks that nobody can notice what was left out: the full and the shortened output are written
 * to two equal terminals, whose serialized contents and modes must be the same. Each case also
 * tells whether the output may get shorter, so that a rule that never cuts fails too.
 */
import { SerializeAddon } from '@xterm/addon-serialize'
import { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'
import { withoutScrolledOut } from './scrolled-out.ts'

const [ROWS, SCROLLBACK] = [4, 6]
const lines = (count: number, text = '\x1b]0;title\x07\x1b[32mline\x1b[m ') =>
  Array.from({ length: count }, (_, at) => `${text}${at}\x1b[K\r\n`).join('')
/**
 * 6 + 2 * 4 = 14, the same sum that the player uses for its own terminal.
 */
const ENOUGH = SCROLLBACK + 2 * ROWS

async function shownBy(output: string): Promise<string> {
  const terminal = new Terminal({ rows: ROWS, cols: 30, scrollback: SCROLLBACK, allowProposedApi: true })
  const serializer = new SerializeAddon()
  terminal.loadAddon(serializer)
  // The terminal parses later than `write` returns, so serializing has to wait for the callback.
  await new Promise<void>((parsed) => terminal.write(output, parsed))
  return serializer.serialize()
}

// In "too few lines", the 13 plain lines at the end are one short of 14, and the cursor jumps
// before them end the count.
test.each([
  ['plain lines', true, lines(200)],
  [
    'lines behind text and colours of their own',
    true,
    `${lines(99)}\x1b[1;31mred\r\n${lines(ENOUGH, 'still red ')}end`,
  ],
  [
    'line drawing and modes that are left on',
    true,
    `${lines(99)}\x1b(0\x1b[4h\x1b[?7l\r\n${lines(ENOUGH, 'q')}abc\x1b[3Dd`,
  ],
  ['a program that draws the screen at the end', true, `${lines(99)}\x1b[?1049h\x1b[2;3Hvi\x1b[?1049l\x1b[2Aup`],
  ['too few lines', false, `${lines(99, '\x1b[Hx')}${lines(ENOUGH - 1)}`],
  ['lines before a very long one', false, `${lines(99)}${' '.repeat(9e6)}\r\n`],
  ['lines that go up again', false, lines(200, 'a\x1b[2A')],
  ['lines within margins', false, `top\x1b[2;4r\x1b[2H${lines(200)}`],
  ['lines on the alternate screen', false, `main\x1b[?1049h${lines(200)}\x1b[?1049l`],
  ['colours that came back with the cursor', false, `${lines(9)}\x1b[31m\x1b7\x1b[0m\x1b[32m\x1b8${lines(99, 'red ')}`],
])('shortened output leaves the terminal in the same state: %s', async (_, isShorter, output) => {
  const shortened = withoutScrolledOut(output, ENOUGH)
  expect(shortened.length < output.length).toBe(isShorter)
  expect(await shownBy(shortened)).toBe(await shownBy(output))
})
