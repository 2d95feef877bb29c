import { setImmediate as nextTurn } from 'node:timers/promises'
import { z } from 'zod'

/** Longer than any result with a fixed limit. */
const LONG_LIST = 2000
/** Validating this many hosts takes 1 ms, and up to ten until the engine has compiled the schema. */
const SLICE_LENGTH = 100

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

async function parseRecord(schema: z.ZodObject, record: object, name: string, list: unknown[]): Promise<Parsed> {
  const around = schema.safeParse({ ...record, [name]: list.slice(0, SLICE_LENGTH) })
  if (!around.success) return around
  const whole = await parseList(schema.shape[name], list)
  return whole.success ? { success: true, data: { ...around.data, [name]: whole.data } } : whole
}

async function parseList(schema: Schema, list: unknown[]): Promise<Parsed> {
  const data: unknown[] = []
  for (let start = 0; start < list.length; start += SLICE_LENGTH) {
    await nextTurn()
    const slice = schema.safeParse(list.slice(start, start + SLICE_LENGTH))
    if (!slice.success) return slice
    data.push(slice.data)
  }
  return { success: true, data: data.flat() }
}

const isLong = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > LONG_LIST
