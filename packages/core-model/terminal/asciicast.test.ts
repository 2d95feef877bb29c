/*
 * Runs the recording parser, the playback timeline and the output search on small recordings
 * written by hand. Parser cases go through a helper that feeds all pieces to one parser, because
 * the header, the line count and the latest time are kept between calls. Timeline and search cases
 * pass event tuples directly.
 */
import { expect, test } from 'vitest'
import {
  AsciicastError,
  AsciicastParser,
  MAX_CAST_MATCHES,
  castTimeline,
  parseCastResize,
  searchCast,
  type CastEvent,
} from './asciicast.ts'

const HEADER = '{"version":2,"width":80,"height":24,"title":"web"}'
function parse(...pieces: string[]) {
  const parser = new AsciicastParser()
  const events = pieces.flatMap((piece) => parser.parse(piece))
  // The getter throws if no header was found, which is how the empty recordings below are refused.
  return { header: parser.header, events }
}
const printed = (...outputs: string[]): CastEvent[] => outputs.map((output, index) => [index, 'o', output])

test('a recording is parsed with any line breaks, and unsupported events are skipped', () => {
  // The skipped event at 2 does not count as the latest time, so the resize at 1 is raised to 1.5
  // and not to 2.
  const lines = ['', HEADER, '[0.5,"o","a\\r\\n"]', '[2,"x","?"]', '[1.5,"i","b"]', '[1,"r","120x40"]', '']
  const cast = parse(lines.join('\r\n'))
  expect(cast.header).toEqual({ version: 2, width: 80, height: 24, title: 'web' })
  expect(cast.events).toEqual([
    [0.5, 'o', 'a\r\n'],
    [1.5, 'i', 'b'],
    [1.5, 'r', '120x40'],
  ])
})

test.each([
  ['', 'The recording is empty', 1],
  [' \n\n', 'The recording is empty', 1],
  ['\n{', 'The first line is not a JSON header', 1],
  ['null', 'Not an asciicast v2 recording', 1],
  ['{"version":"2","width":80,"height":24}', 'Not an asciicast v2 recording', 1],
  ['{"version":2,"width":80.5,"height":24}', 'The header has no terminal size', 1],
  ['{"version":2,"width":80,"height":0}', 'The header has no terminal size', 1],
  [`\n\n${HEADER}\n[1,`, 'Line 4 is not JSON', 4],
  [`${HEADER}\n[1,"o"]`, 'Line 2 is not an event', 2],
  [`${HEADER}\n[-1,"o",""]`, 'Line 2 is not an event', 2],
  [`${HEADER}\n[1e999,"o",""]`, 'Line 2 is not an event', 2],
  [`${HEADER}\n[1,"x",null]`, 'Line 2 is not an event', 2],
])('%j is refused: %s', (text, message, line) => {
  // Splits after each line break and keeps it, so every line is a separate piece and the line
  // numbers must continue across calls.
  const read = () => parse(...text.split(/(?<=\n)/))
  expect(read).toThrow(AsciicastError)
  expect(read).toThrow(expect.objectContaining({ message, line }))
})

test.each([
  ['80x24', { cols: 80, rows: 24 }],
  ['0x24', undefined],
  ['80x', undefined],
  ['123456x1', undefined],
  ['80X24', undefined],
])('the size %s', (data, size) => {
  expect(parseCastResize(data)).toEqual(size)
})

test('pauses are shortened if idle time is skipped, including the first one', () => {
  const events: CastEvent[] = [5, 5.5, 9, 9.25].map((time) => [time, 'o', ''])
  expect(castTimeline(events, false)).toEqual([5, 5.5, 9, 9.25])
  // The gaps 5, 0.5, 3.5 and 0.25 become 1, 0.5, 1 and 0.25, and the results are their running
  // sums.
  expect(castTimeline(events, true)).toEqual([1, 1.5, 2.5, 2.75])
})

// The number is the event that printed the first character of the match, even if a later event
// printed the rest. An unfinished title loses just the escape character and the bracket, so its
// text stays searchable.
test.each<[string, string[], string, [index: number, preview: string][]]>([
  ['coloured text in another case', ['\x1b[1;31mERROR\x1b[0m: disk\r\n'], 'error', [[0, 'ERROR: disk']]],
  ['a text that two events printed', ['one\ner', 'ror\ntwo'], 'error', [[0, 'error']]],
  ['text behind a sequence that an earlier event began', ['a\x1b[3', '1mb'], 'b', [[1, 'ab']]],
  ['text behind a title', ['\x1b]0;find me\x07', 'find'], 'find', [[1, 'find']]],
  ['a command without an end loses only its start', ['\x1b]0;name'], 'name', [[0, '0;name']]],
  ['text between sequences of three characters', ['\x1b(Bone\x1b(0\x0f two\x07'], 'one', [[0, 'one two']]],
  ['signs of a pattern as they are', ['a.b(c)', 'axb'], '.b(', [[0, 'a.b(c)axb']]],
  ['only its surroundings', [`${'l'.repeat(50)}X${'r'.repeat(50)}`], 'x', [[0, `${'l'.repeat(40)}X${'r'.repeat(40)}`]]],
  ['nothing for no query', ['a'], '', []],
])('a search finds %s', (_, outputs, query, matches) => {
  expect(searchCast(printed(...outputs), query)).toEqual(matches.map(([index, preview]) => ({ index, preview })))
})

test('a search covers only output, returns indexes into all events, and stops at the maximum number of matches', () => {
  // The typed "hit" has index 0 and the empty output index 1, so matches begin at 2 and the 200th
  // is at 201.
  const events: CastEvent[] = [[0, 'i', 'hit'], ...printed('', ...Array.from({ length: 500 }, () => 'hit\n'))]
  const matches = searchCast(events, 'hit')
  expect(matches).toHaveLength(MAX_CAST_MATCHES)
  expect(matches.at(0)?.index).toBe(2)
  expect(matches.at(-1)?.index).toBe(201)
})
