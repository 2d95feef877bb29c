// JSON whose megabytes stand in members of one name: those are written and read apart from the little around them.
import { randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { fromUtf8, utf8 } from '#core-model/bytes'
import { bufferOf, PIECE_BYTES } from './long-bytes.ts'

/** The bytes of a JSON text, not yet joined. */
export type JsonParts = readonly Uint8Array[]

const [QUOTE, BACKSLASH, COMMA, OPEN_LIST, CLOSE_LIST, OPEN_RECORD, CLOSE_RECORD] = utf8('"\\,[]{}')

/** A record that is not empty, with one more member: a text in which nothing needs escaping. */
export function jsonWithText(record: object, name: string, text: Uint8Array): JsonParts {
  return [utf8(`${upTo(record, name)}"`), text, utf8('"}')]
}

/** A record that is not empty, with one more member: a list whose elements are JSON already. */
export function jsonWithList(record: object, name: string, elements: readonly JsonParts[]): JsonParts {
  const list = elements.flatMap((element) => [utf8(','), ...element]).slice(1)
  return [utf8(`${upTo(record, name)}[`), ...list, utf8(']}')]
}

/** Texts under this name come as their bytes. */
export function parseWithTexts(json: Uint8Array, name: string): Promise<unknown> {
  const readText: Read = async (bytes, start) => {
    const end = bytes.indexOf('"', start)
    const text = bytes.subarray(start, end)
    return end < 0 || text.includes('\\')
      ? undefined
      : { value: new Uint8Array(text.buffer, text.byteOffset, text.length), end }
  }
  // With blanks or escapes, as another program may have written it, a text goes the slow way.
  const asBytes = (key: string, value: unknown) => (key === name && typeof value === 'string' ? utf8(value) : value)
  return parseAround(bufferOf(json), `"${name}":"`, readText, asBytes)
}

/** Lists under this name are parsed a run of elements at a time. */
export function parseWithLists(json: Uint8Array, name: string): Promise<unknown> {
  return parseAround(bufferOf(json), `"${name}":[`, readList, (_key, value) => value)
}

const upTo = (record: object, name: string): string => `${JSON.stringify(record).slice(0, -1)},"${name}":`

/** From behind a value's first byte; `end` is the place of its last. Gives nothing to leave it to the parser. */
type Read = (json: Buffer, start: number) => Promise<{ value: unknown; end: number } | undefined>

/** No text can be taken for the `opening` of a member, since its quotes would be escaped there. */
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

/** The first comma between two elements after a piece's length, or where the list ends. */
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
