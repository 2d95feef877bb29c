// Reads and writes JSON whose large values all have the same property name. These are processed separately from the
// small rest.
import { randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { fromUtf8, utf8 } from '#core-model/bytes'
import { bufferOf, PIECE_BYTES } from './long-bytes.ts'

/** The bytes of a JSON text in several parts. */
export type JsonParts = readonly Uint8Array[]

const [QUOTE, BACKSLASH, COMMA, OPEN_LIST, CLOSE_LIST, OPEN_RECORD, CLOSE_RECORD] = utf8('"\\,[]{}')

/** Adds a string property to the JSON of a non-empty object. The text must not need escaping. */
export function jsonWithText(record: object, name: string, text: Uint8Array): JsonParts {
  return [utf8(`${upTo(record, name)}"`), text, utf8('"}')]
}

/** Adds an array property to the JSON of a non-empty object. The elements are already encoded. */
export function jsonWithList(record: object, name: string, elements: readonly JsonParts[]): JsonParts {
  const list = elements.flatMap((element) => [utf8(','), ...element]).slice(1)
  return [utf8(`${upTo(record, name)}[`), ...list, utf8(']}')]
}

/** Strings with this property name are returned as bytes. */
export function parseWithTexts(json: Uint8Array, name: string): Promise<unknown> {
  const readText: Read = async (bytes, start) => {
    // In pieces, because what a file read has just written is slow to reach this thread: 50 ms for 30 MB.
    for (let at = start; at < bytes.length; at += PIECE_BYTES) {
      const piece = await nextTurn(bytes.subarray(at, at + PIECE_BYTES))
      const length = piece.indexOf('"')
      if (piece.subarray(0, length < 0 ? piece.length : length).includes('\\')) return undefined
      const end = at + length
      if (length >= 0) return { value: new Uint8Array(bytes.buffer, bytes.byteOffset + start, end - start), end }
    }
    return undefined
  }
  // If another program has added whitespace or escapes, the normal parser handles the string.
  const asBytes = (key: string, value: unknown) => (key === name && typeof value === 'string' ? utf8(value) : value)
  return parseAround(bufferOf(json), `"${name}":"`, readText, asBytes)
}

/** Arrays with this property name are parsed in several steps. */
export function parseWithLists(json: Uint8Array, name: string): Promise<unknown> {
  return parseAround(bufferOf(json), `"${name}":[`, readList, (_key, value) => value)
}

const upTo = (record: object, name: string): string => `${JSON.stringify(record).slice(0, -1)},"${name}":`

/**
 * Called with the position after the value's first byte; `end` is the position of its last. Undefined leaves the value
 * to the normal parser.
 */
type Read = (json: Buffer, start: number) => Promise<{ value: unknown; end: number } | undefined>

/** `opening` cannot occur inside a string, because its quotes would be escaped there. */
async function parseAround(
  json: Buffer,
  opening: string,
  read: Read,
  revive: (key: string, value: unknown) => unknown,
) {
  const byMark = new Map<unknown, unknown>()
  let around = ''
  let at = 0
  for (let found = json.indexOf(opening); found >= 0; found = json.indexOf(opening, Math.max(at, found + 1))) {
    const start = found + opening.length
    const member = await read(json, start)
    if (!member) continue
    const mark = randomUUID()
    byMark.set(mark, member.value)
    around += `${fromUtf8(json.subarray(at, start - 1))}"${mark}"`
    at = member.end + 1
  }
  return JSON.parse(around + fromUtf8(json.subarray(at)), (key, value) => byMark.get(value) ?? revive(key, value))
}

const readList: Read = async (json, start) => {
  const value: unknown[] = []
  for (let at = start; ;) {
    const end = endOfRun(json, at)
    const run: unknown[] = await nextTurn(JSON.parse(`[${fromUtf8(json.subarray(at, end))}]`))
    for (const element of run) value.push(element)
    if (json[end] === CLOSE_LIST && (run.length > 0 || at === start)) return { value, end }
    if (json[end] !== COMMA || run.length === 0) throw new SyntaxError('Malformed list in JSON')
    at = end + 1
  }
}

/** The first comma between two elements after the length of a piece, or the end of the list. */
function endOfRun(json: Buffer, start: number): number {
  let depth = 0
  let isInText = false
  for (let at = start; at < json.length; at++) {
    const byte = json[at]
    if (byte === BACKSLASH) at++
    else if (byte === QUOTE) isInText = !isInText
    else if (isInText) continue
    else if (byte === OPEN_LIST || byte === OPEN_RECORD) depth++
    else if (byte === CLOSE_LIST || byte === CLOSE_RECORD) depth--
    if (depth < 0 || (byte === COMMA && depth === 0 && at - start >= PIECE_BYTES)) return at
  }
  return json.length
}
