/*
 * Runs the same output through two terminals, one of them with printPlainTextFast() installed, and
 * demands identical buffers. The output is every ordered triple of the pieces, so each mode,
 * colour or cursor move occurs before, between and after runs of text.
 */
import { Terminal } from '@xterm/xterm'
import { expect, onTestFinished, test } from 'vitest'
import { innerParts } from './inner.ts'
import { printPlainTextFast } from './plain-text.ts'

const PIECES = {
  text: 'plain text',
  'a text of more than two rows': 'abcdefghijklmnopqrstuvwxyz'.repeat(2),
  'accents and marks': 'Grüße, cafe\u0301 olé, naïve\u0301',
  'wide characters': '漢字 and 漢字漢 or 😀',
  'a step back': '\x1b[3D',
  'the middle of the row': '\x1b[7G',
  'the next row': '\r\n',
  'a row above': '\x1b[2A',
  colours: '\x1b[1;38;2;1;2;3;44m',
  'a coloured underline': '\x1b[4;58;5;9m',
  'no attributes': '\x1b[m',
  'a link': '\x1b]8;;http://a\x07',
  'the end of a link': '\x1b]8;;\x07',
  'line drawing': '\x1b(0',
  'normal characters': '\x1b(B',
  'inserted characters': '\x1b[4h',
  'replaced characters': '\x1b[4l',
  'no wrapping': '\x1b[?7l',
  wrapping: '\x1b[?7h',
}

test('plain text leaves the same cells as the widget alone, whatever stands before and after it', async () => {
  const pieces = Object.values(PIECES)
  // 19 pieces give 19 * 19 * 19 = 6859 triples. Nothing is reset between them, so attributes and
  // modes last until a later piece changes them.
  const output = pieces.flatMap((first) => pieces.flatMap((second) => pieces.map((third) => first + second + third)))
  const [alone, fast] = [openTerminal(), openTerminal()]
  printPlainTextFast(fast)
  await Promise.all(
    [alone, fast].map((terminal) => new Promise<void>((done) => terminal.write(output.join('the end\r\n'), done))),
  )
  // Guards against an empty comparison: there must be more rows than triples.
  expect(alone.buffer.active.length).toBeGreaterThan(output.length)
  expect(cellsOf(fast)).toEqual(cellsOf(alone))
})

function openTerminal(): Terminal {
  // At 17 columns, the 52 letters fill three rows and one cell of a fourth.
  const terminal = new Terminal({ cols: 17, rows: 6, scrollback: 100_000 })
  const element = document.body.appendChild(document.createElement('div'))
  terminal.open(element)
  onTestFinished(() => {
    terminal.dispose()
    element.remove()
  })
  return terminal
}

function cellsOf(terminal: Terminal) {
  const { buffer } = innerParts(terminal).core
  const rows = Array.from({ length: terminal.buffer.active.length }, (_, row) => buffer.lines.get(row))
  // The raw words include colours and widths, not just characters.
  return { x: buffer.x, y: buffer.y, rows: rows.map(({ isWrapped, _data }) => [isWrapped, _data.join()]) }
}
