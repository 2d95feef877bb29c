/*
 * Tests two ways of turning terminal output into text. `terminalText` replays the cursor moves and
 * edits of a whole log, while `TerminalTextStream` only strips sequences and keeps its state
 * between chunks. The replay also has a budget for blanks and changed cells, which two tests
 * exhaust.
 */
import { expect, test } from 'vitest'
import { terminalText } from './terminal-text.ts'
import { TerminalTextStream } from './terminal-text-stream.ts'

const NOTE = '[full-screen program output omitted]'

// The cursor counts cells: 漢 takes two, so one `\b` lands on its second half, and overwriting that
// blanks the first.
test.each([
  ['a carriage return overwrites', 'abc\rX', 'Xbc'],
  ['a tab at the end stays a tab', 'a\tb', 'a\tb'],
  ['a tab inside the line moves', 'abcdefghij\r\tX', 'abcdefghXj'],
  ['half of a wide character takes the whole with it', '漢\bx', ' x'],
  ['also from its first half', '漢\rx', 'x '],
  ['a mark joins the character before it', 'e\u0301x\b\by', 'yx'],
  ['a joined emoji is one character', '👩\u200d🚀\b\b!', '! '],
  ['a move past the end adds blanks', '\x1b[5Cx', '     x'],
  ['up to a limit', '\x1b[5000Cx', `${' '.repeat(4096)}x`],
  ['erasing from the cursor', 'abc\r\x1b[C\x1b[K', 'a'],
  ['erasing up to the cursor', 'abc\r\x1b[1Kx', 'xbc'],
  ['erasing the line', 'abc\x1b[2K\rx', 'x'],
  ['deleting half a wide character leaves its neighbour', 'ab漢c\r\x1b[C\x1b[2P', 'a c'],
  ['inserting before a wide character keeps it', '漢b\r\x1b[2@', '  漢b'],
  ['colours and vertical moves', '\x1b[1;31mred\x1b[0m\x1b[3Aup', 'redup'],
  ['a window title', '\x1b]0;title\x07a\x1b]0;title\x1b\\b', 'ab'],
  ['a command without end takes the rest of its line', 'a\x1b]8;;x\nb\x07', 'a\nb'],
  ['a palette without end stops at the next sequence', '\x1b]P0222222\x1b]P1803232\x1b[Hlogin: ', 'login: '],
  ['a picture with line ends in it', 'a\x1bPq12\n34\x1b\\b', 'ab'],
  ['a string without end takes the rest of its line', 'a\x1bPq12\nb', 'a\nb'],
  ['a charset choice', '\x1b(Bx', 'x'],
  ['the 8-bit introducer', 'a\x9b31mb', 'ab'],
  ['the last line end gives a last line', 'a\r\n', 'a\n'],
  ['a full-screen program', 'a\x1b[?1049hxx\r\nxx\x1b[?1049lb', `a\n${NOTE}\nb`],
  ['one that was never left', 'a\n\x1b[?25;47hxx', `a\n${NOTE}`],
  ['a cut log drops the broken line', '\r\n[... log truncated ...]\r\nrest\r\nb', '\n[... log truncated ...]\nb'],
])('%s', (_, raw, text) => expect(terminalText(raw)).toBe(text))

test('the caller chooses the note and the meaning of U+009B', () => {
  // Without `c1`, U+009B itself is still dropped, but what follows is plain text.
  expect(terminalText('a\x9b31mb', { c1: false })).toBe('a31mb')
  expect(terminalText('\x1b[?47h', { fullScreenNote: 'vim' })).toBe('vim')
})

test('cursor moves cannot make a small log huge', () => {
  const lines = 10_000
  // Each line has 9 characters, so 90,000 + 65,536 blanks may be added; with `x` and line ends
  // that gives at most 175,536 characters.
  expect(terminalText('\x1b[4096Cx\n'.repeat(lines)).length).toBeLessThan(lines * 20 + 65_536)
})

test('edits of one long line cannot take forever', () => {
  const line = 'x'.repeat(500_000)
  // An erase costs 500,000 touches, so the budget ends after 123 of them; the first has already
  // blanked the line.
  expect(terminalText(`${line}${'\x1b[1K'.repeat(100_000)}`)).toBe(' '.repeat(line.length))
  // Deletions beyond the budget are ignored, so the number of `x` left is not fixed here.
  expect(terminalText(`${line}\r${'\x1b[P'.repeat(400_000)}\ny`)).toMatch(/^x+\ny$/)
})

test.each([
  ['a line', 'a\tb\r\n', 'a\tb\n'],
  ['sequences', '\x1b[1;31mred\x1b[0m \x1b(B\x9b2Jx\x1b7', 'red x'],
  ['strings', '\x1b]0;title\x07a\x1b]0;title\x1b\\b\x1bPq1\x1b2\n3\x1b\\c\x90q\x9cd', 'abcd'],
  ['a cancelled string', '\x1bPq12\x18a\x1b_x\x1ab\x1bPq\x1b\x18c\x1bPq\x1b\x1b\\d', 'abcd'],
  ['commands without end', '\x1b]P0222222\nlogin: \x1b]P1803232\x1b[0m$ ', '\nlogin: $ '],
])('%s is removed from a stream, however that is split', (_, raw, text) => {
  for (let size = 1; size <= raw.length; size++) {
    // State persists between calls, so each chunk size needs a new stream.
    const stream = new TerminalTextStream()
    const pieces = raw.match(new RegExp(`[^]{1,${size}}`, 'g')) ?? []
    expect(pieces.map((piece) => stream.feed(piece)).join('')).toBe(text)
  }
})
