import { setImmediate as nextTurn } from 'node:timers/promises'
import { z } from 'zod'

/** Longer than any result with a fixed limit. */
const LONG_LIST = 2000
/** Validating this many hosts takes 1 ms, and up to ten until the engine has compiled the schema. */
const SLICE_LENGTH = 100
/** As long as other long work has each turn, so that neither waits several times as long as the other. */
const TURN_MS = 3

/** The beginning of a response. Other messages must be processed in their order. */
const RESPONSE = /^\{"jsonrpc":"2\.0","id":\d+,"result":\{/
/** The first list of records, with the first name in it. In a string, the quotes would be escaped. */
const RECORDS = /"(\w+)":\[(\{"\w+":)/
/** Parsing this much text takes 2 ms. */
const PIECE_LENGTH = 256 * 1024

type Parsed = z.ZodSafeParseResult<unknown>
interface Schema {
  safeParse(value: unknown): Parsed
}

/**
 * Validates a long list, or a record that contains one, in several turns of the event loop: in one go, a large library
 * or folder would block every terminal. Returns undefined for any other value.
 */
export function parseIfLong(schema: Schema, value: unknown): Promise<Parsed> | undefined {
  if (isLong(value)) return parseList(schema, value)
  if (!(schema instanceof z.ZodObject)) return undefined
  for (const [name, list] of Object.entries(Object(value)))
    if (isLong(list) && Object.hasOwn(schema.shape, name)) return parseRecord(schema, Object(value), name, list)
  return undefined
}

/**
 * Parses the text of a long response in several turns of the event loop. Returns undefined for any other message. A
 * folder of 40,000 files takes 40 ms in one go.
 */
export function parseTextIfLong(text: string): Promise<unknown> | undefined {
  if (text.length <= 2 * PIECE_LENGTH || !RESPONSE.test(text)) return undefined
  // Fails if the bulk of it is not one list of records.
  return parsePieces(text).catch(() => JSON.parse(text))
}

async function parsePieces(text: string): Promise<unknown> {
  const { 0: opening, 1: name, 2: first, index } = RECORDS.exec(text.slice(0, PIECE_LENGTH))!
  const start = index + opening.length - first!.length
  const end = text.lastIndexOf('}]') + 1
  const message = JSON.parse(text.slice(0, start) + text.slice(end)) as { result: Record<string, unknown[]> }
  const records = message.result[name!]!
  for (let from = start; from < end;) {
    await nextTurn()
    const next = text.indexOf(`},${first}`, from + PIECE_LENGTH) + 1
    const pieceEnd = next > 0 && next < end ? next : end
    for (const record of JSON.parse(`[${text.slice(from, pieceEnd)}]`) as unknown[]) records.push(record)
    from = pieceEnd + 1
  }
  return message
}

async function parseRecord(schema: z.ZodObject, record: object, name: string, list: unknown[]): Promise<Parsed> {
  const around = schema.safeParse({ ...record, [name]: list.slice(0, SLICE_LENGTH) })
  if (!around.success) return around
  const whole = await parseList(schema.shape[name], list)
  return whole.success ? { success: true, data: { ...around.data, [name]: whole.data } } : whole
}

async function parseList(schema: Schema, list: unknown[]): Promise<Parsed> {
  const data: unknown[] = []
  let turnEnd = 0
  for (let start = 0; start < list.length; start += SLICE_LENGTH) {
    if (performance.now() > turnEnd) {
      await nextTurn()
      turnEnd = performance.now() + TURN_MS
    }
    const slice = schema.safeParse(list.slice(start, start + SLICE_LENGTH))
    if (!slice.success) return slice
    data.push(slice.data)
  }
  return { success: true, data: data.flat() }
}

const isLong = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > LONG_LIST
