// Random terminal output with many broken sequences, for the parsers that extract text. Pass a seed as argument to
// repeat a run.
import assert from 'node:assert/strict'
import { isSecretPromptLine, lastLine } from '#core-model/terminal/last-line'
import { terminalText } from '#core-model/terminal/terminal-text'
import { TerminalTextStream } from '#core-model/terminal/terminal-text-stream'
import { TerminalScanner } from '#sessions/notifications/scanner'
import { random } from '../shared/random.ts'

const CASES = 50_000
const PIECES = [
  ...Array.from('\x1b\x1b\x07\b\t\n\r\x18\x1a\x7f\x90\x9b\x9c\x9d[]()\\;?PX^_CDGK@hlm019a 漢😀\u0301'),
  ...'\x1b[ \x1b[ \x1b] \x1b[4096 \x1b[?1049 99999999999 \ud83d Password:'.split(' '),
]
/**
 * Leaves out tab and line feed, which the text may contain.
 */
const CONTROL = /[\x00-\x08\x0b-\x1f\x7f-\x9f]/

const randomOutput = (pieces: number) => Array.from({ length: pieces }, () => PIECES[random(PIECES.length)]).join('')

/** Without bells: several in a row are reported once for each piece. */
function eventsOf(...pieces: string[]) {
  const scanner = new TerminalScanner()
  return pieces.flatMap((piece) => scanner.feed(piece)).filter(({ type }) => type !== 'bell')
}

function check(raw: string): void {
  const lines = terminalText(raw)
  assert.doesNotMatch(lines, CONTROL)
  // 100 characters may become at most 800 + 131,072; the fixed part leaves room for short
  // sequences with a large effect.
  assert.ok(lines.length <= raw.length * 8 + 2 ** 17, 'the text is out of proportion to the output')

  const whole = new TerminalTextStream().feed(raw)
  const stream = new TerminalTextStream()
  // The cut may fall at either end, within a sequence or between the halves of a pair, so both
  // stream and scanner have to carry unfinished input over to the next piece.
  const cut = random(raw.length + 1)
  assert.doesNotMatch(whole, CONTROL)
  assert.equal(stream.feed(raw.slice(0, cut)) + stream.feed(raw.slice(cut)), whole)

  const events = eventsOf(raw)
  assert.deepEqual(eventsOf(raw.slice(0, cut), raw.slice(cut)), events)
  for (const event of events) if (event.type === 'line') assert.doesNotMatch(event.text, CONTROL)

  const last = lastLine(raw)
  assert.doesNotMatch(last, /[\r\n]/)
  // Its answer is not judged; it only must not throw.
  isSecretPromptLine(last)
}

for (let count = 0; count < CASES; count++) check(randomOutput(random(60)))
console.log(`${CASES} outputs: no control character left, the same text wherever the output is cut`)

// Repeating a few pieces shows which parsers need more than linear time.
let slowest = { ms: 0, unit: '' }
for (let count = 0; count < 500; count++) {
  // At least one piece, since the length of the unit is a divisor below.
  const unit = randomOutput(1 + random(6))
  const start = performance.now()
  // A unit of 3 characters is repeated 43,691 times, which gives 131,073.
  check(unit.repeat(Math.ceil(2 ** 17 / unit.length)))
  const ms = performance.now() - start
  if (ms > slowest.ms) slowest = { ms, unit }
}
console.log(`slowest 128 KB: ${slowest.ms.toFixed(0)} ms, of ${JSON.stringify(slowest.unit)}`)
