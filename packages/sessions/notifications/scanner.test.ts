/*
 * Feeds terminal output to the scanner and requests to the parser, and compares what comes out.
 * The outputs of the first table are fed once whole and once character by character, so a sequence
 * may be cut anywhere without changing the result. Requests go to one parser in order, because
 * earlier parts decide what a later one returns.
 */
import { expect, test } from 'vitest'
import { RemoteNotificationParser } from './remote.ts'
import { type TerminalEvent, TerminalScanner } from './scanner.ts'

const brief = (event: TerminalEvent) =>
  event.type === 'line' ? event.text : event.type === 'bell' ? '(bell)' : `(${event.code} ${event.data})`

function scan(pieces: Iterable<string>) {
  const scanner = new TerminalScanner()
  const events = [...pieces].flatMap((piece) => scanner.feed(piece)).map(brief)
  return { events, partial: scanner.partial, isAlternate: scanner.isAlternate }
}

// The columns are the output, the events and the unfinished line. The long inputs go past a limit:
// of 3000 characters 2000 are kept, and after 65,536 characters of a string the `!` is swallowed
// and `lost` is text again.
test.each<[string, string[], string?]>([
  ['abc\r\ndef', ['abc'], 'def'],
  ['50%\r60%\r', ['50%', '60%']],
  ['ab\bc\td\n', ['ac d']],
  ['\x1b[1;31mred\x1b[0m\x1b[5Cx\x1b[2Jnext', ['red x'], 'next'],
  ['a\x07\x07b\x07\n', ['(bell)', 'ab']],
  ['\x1b]0;title\x07\x1b]133;D;2\x1b\\$ ', ['(0 title)', '(133 D;2)'], '$ '],
  ['\x1b]12345;x\x07\x1b]9;cut\x1b[1mbold', [], 'bold'],
  [`\x1b]9;${'x'.repeat(5000)}\x07after`, [], 'after'],
  [`\x1bP${'x'.repeat(65_536)}!lost`, [], 'lost'],
  ['\x1bPdata\x1bx\x1b\\text', [], 'text'],
  [`\x1b[${'1'.repeat(64)}?m`, [], 'm'],
  ['x'.repeat(3000), [], 'x'.repeat(2000)],
])('%j', (output, events, partial = '') => {
  const whole = scan([output])
  expect(whole).toEqual({ events, partial, isAlternate: false })
  // Chunks can end anywhere, even between two bells.
  const cut = scan(output)
  // Bells are merged only within one call of `feed`, so two in a row are two events here but one
  // in `whole`.
  expect({
    ...cut,
    events: cut.events.filter((event, at) => event !== '(bell)' || cut.events[at - 1] !== event),
  }).toEqual(whole)
})

test('a full-screen program is recognized by the alternate screen', () => {
  expect(scan(['$ top\x1b[?1049h\x1b[?1049htop -']).isAlternate).toBe(true)
  // Either mode number ends the screen that the other began, and 1049 is found behind 25.
  expect(scan(['\x1b[?47h\x1b[?25;1049l$'])).toEqual({ events: [], partial: '$', isAlternate: false })
})

test.each<[string, [number, string][], unknown]>([
  ['a sentence', [[9, 'Build done']], { title: '', body: 'Build done' }],
  ['a progress bar', [[9, '4;1;50']], null],
  ['a title and a body with semicolons', [[777, 'notify;CI;a;b\nc']], { title: 'CI', body: 'a;b\nc' }],
  ['nothing', [[777, 'notify;;']], null],
  [
    'parts, one of them encoded',
    [
      [99, 'i=1:d=0;Hel'],
      [99, 'i=1:d=0:e=1;bG8='],
      [99, 'i=1:p=body;World'],
    ],
    { title: 'Hello', body: 'World' },
  ],
  [
    'parts that were withdrawn',
    [
      [99, 'i=1:d=0;Hello'],
      [99, 'i=1:p=close'],
      [99, 'i=1:p=body;World'],
    ],
    { title: '', body: 'World' },
  ],
  [
    'more at once than are kept',
    [...Array.from({ length: 9 }, (_, id): [number, string] => [99, `i=${id}:d=0;Hello`]), [99, 'i=0:p=body;World']],
    { title: '', body: 'World' },
  ],
])('a program asks for a notification: %s', (_, requests, expected) => {
  const parser = new RemoteNotificationParser()
  // Only the last answer counts. With nine ids, the limit of 8 has dropped id 0, so its body comes
  // without `Hello`.
  expect(requests.map(([code, data]) => parser.read(code, data)).at(-1)).toEqual(expected)
})
