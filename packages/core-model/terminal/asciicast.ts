/** The version of the asciicast format: a header line, followed by a line for each event. */
export const ASCIICAST_VERSION = 2
/** The longest pause if idle time is skipped. */
const PLAYBACK_IDLE_LIMIT_SEC = 1
/** More matches than a person would look at. */
export const MAX_CAST_MATCHES = 200

/** The number of characters around a match in its preview. */
const PREVIEW_CONTEXT = 40

interface CastHeader {
  readonly version: typeof ASCIICAST_VERSION
  readonly width: number
  readonly height: number
  readonly [member: string]: unknown
}

/** Output, typed input, a resize or a marker. */
export type CastCode = 'o' | 'i' | 'r' | 'm'

/** The time in seconds since the start, the kind of event, and its data. */
export type CastEvent = readonly [time: number, code: CastCode, data: string]

export interface Cast {
  readonly header: CastHeader
  readonly events: readonly CastEvent[]
}

export interface CastMatch {
  /** The index of the event that printed the beginning of the match. */
  readonly index: number
  readonly preview: string
}

export class AsciicastError extends Error {
  override readonly name = 'AsciicastError'
  readonly line: number

  constructor(message: string, line: number) {
    super(message)
    this.line = line
  }
}

/**
 * Parses a recording piece by piece, and throws an `AsciicastError` for the first invalid line. The times of its events
 * never decrease.
 */
export class AsciicastParser {
  #header: CastHeader | undefined
  #latest = 0
  #line = 0

  get header(): CastHeader {
    if (!this.#header) throw new AsciicastError('The recording is empty', 1)
    return this.#header
  }

  /** Returns the events of the next complete lines. */
  parse(piece: string): CastEvent[] {
    const events: CastEvent[] = []
    for (const line of linesOf(piece)) {
      this.#line++
      if (!/\S/.test(line)) continue
      if (!this.#header) {
        this.#header = parseHeader(line)
        continue
      }
      const [time, code, data] = parseEvent(line, this.#line)
      if (!isKept(code)) continue
      this.#latest = Math.max(this.#latest, time)
      events.push([this.#latest, code, data])
    }
    return events
  }
}

function parseHeader(line: string): CastHeader {
  const header = parseJson(line)
  if (header === undefined) throw new AsciicastError('The first line is not a JSON header', 1)
  if (!isVersion2(header)) throw new AsciicastError('Not an asciicast v2 recording', 1)
  if (!hasSize(header)) throw new AsciicastError('The header has no terminal size', 1)
  return header
}

/** Also returns events with unknown codes. */
function parseEvent(line: string, number: number): [time: number, code: string, data: string] {
  const event = parseJson(line)
  if (event === undefined) throw new AsciicastError(`Line ${number} is not JSON`, number)
  if (Array.isArray(event) && event.length === 3) {
    const [time, code, data]: unknown[] = event
    const isTime = typeof time === 'number' && Number.isFinite(time) && time >= 0
    if (isTime && typeof code === 'string' && typeof data === 'string') return [time, code, data]
  }
  throw new AsciicastError(`Line ${number} is not an event`, number)
}

export function parseCastResize(data: string): { cols: number; rows: number } | undefined {
  const match = /^(\d{1,5})x(\d{1,5})$/.exec(data)
  const cols = Number(match?.[1])
  const rows = Number(match?.[2])
  return cols > 0 && rows > 0 ? { cols, rows } : undefined
}

/** The time at which each event is played, in seconds. */
export function castTimeline(
  events: readonly CastEvent[],
  skipIdle: boolean,
  limit: number = PLAYBACK_IDLE_LIMIT_SEC,
): number[] {
  let recorded = 0
  let played = 0
  return events.map(([time]) => {
    const gap = Math.max(0, time - recorded)
    recorded = time
    played += skipIdle ? Math.min(gap, limit) : gap
    return played
  })
}

/** The last index of a sorted list whose value is not greater than the given one, or -1. */
export function lastAtOrBefore(sorted: ArrayLike<number>, value: number): number {
  let low = 0
  let high = sorted.length
  while (low < high) {
    const middle = (low + high) >>> 1
    if (sorted[middle]! <= value) low = middle + 1
    else high = middle
  }
  return low - 1
}

/** Searches the output of a recording. Ignores case and colours. */
export function searchCast(events: readonly CastEvent[], query: string, max: number = MAX_CAST_MATCHES): CastMatch[] {
  if (query === '') return []
  const { plain, starts, indexes } = printedText(events)
  const matches: CastMatch[] = []
  const pattern = new RegExp(query.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'), 'giu')
  while (matches.length < max) {
    const match = pattern.exec(plain)
    if (!match) break
    const index = indexes[lastAtOrBefore(starts, match.index)]!
    matches.push({ index, preview: preview(plain, match.index, pattern.lastIndex) })
  }
  return matches
}

interface PrintedText {
  /** The whole output without control sequences. */
  readonly plain: string
  /** The position in `plain` where the output of each event begins. */
  readonly starts: readonly number[]
  /** The index of each of these events among all events. */
  readonly indexes: readonly number[]
}

/**
 * Cached, because the search runs again for each key press, and removing the control sequences from 50 MB takes too
 * long for that.
 */
const printedTexts = new WeakMap<readonly CastEvent[], PrintedText>()

function printedText(events: readonly CastEvent[]): PrintedText {
  const known = printedTexts.get(events)
  if (known) return known
  const text = stripOutput(events)
  printedTexts.set(events, text)
  return text
}

/**
 * Control sequences, string sequences, other escape sequences, and control characters. The alternatives
 * share their first character: with one for each kind of sequence, the search takes four times as long.
 */
const NOT_PRINTED =
  /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[P^_][^\x1b]*\x1b\\|[ -/]*[0-Z\\-~])|[\x00-\x08\x0b-\x1f]/g

function stripOutput(events: readonly CastEvent[]): PrintedText {
  const starts: number[] = []
  const indexes: number[] = []
  const outputs: string[] = []
  let length = 0
  events.forEach(([, code, data], index) => {
    if (code !== 'o' || data === '') return
    starts.push(length)
    indexes.push(index)
    outputs.push(data)
    length += data.length
  })

  // An event may begin inside a sequence of an earlier one. Its text then begins after the sequence.
  const raw = outputs.join('')
  let removed = 0
  let next = 0
  for (let match = NOT_PRINTED.exec(raw); match; match = NOT_PRINTED.exec(raw)) {
    const end = match.index + match[0].length
    for (; starts[next]! < end; next++) starts[next] = Math.min(starts[next]!, match.index) - removed
    removed += match[0].length
  }
  for (; next < starts.length; next++) starts[next]! -= removed
  return { plain: raw.replace(NOT_PRINTED, ''), starts, indexes }
}

/** The match with the surrounding text of its line. */
function preview(plain: string, start: number, end: number): string {
  const before = plain.slice(Math.max(0, start - PREVIEW_CONTEXT), start)
  const after = plain.slice(end, end + PREVIEW_CONTEXT)
  const lineEnd = after.indexOf('\n')
  return (
    before.slice(before.lastIndexOf('\n') + 1) +
    plain.slice(start, end) +
    (lineEnd < 0 ? after : after.slice(0, lineEnd))
  ).trim()
}

function* linesOf(text: string): Generator<string> {
  let start = 0
  for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
    yield text.slice(start, end)
    start = end + 1
  }
  if (start < text.length) yield text.slice(start)
}

function parseJson(line: string): unknown {
  try {
    return JSON.parse(line)
  } catch {
    return undefined
  }
}

function isVersion2(value: unknown): value is { version: typeof ASCIICAST_VERSION } {
  return typeof value === 'object' && value !== null && 'version' in value && value.version === ASCIICAST_VERSION
}

function hasSize(header: { version: typeof ASCIICAST_VERSION }): header is CastHeader {
  return 'width' in header && 'height' in header && isSize(header.width) && isSize(header.height)
}

function isSize(value: unknown): boolean {
  return Number.isInteger(value) && Number(value) > 0
}

function isKept(code: string): code is CastCode {
  return code === 'o' || code === 'i' || code === 'r' || code === 'm'
}
