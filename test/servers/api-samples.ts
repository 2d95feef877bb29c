/*
 * Builds a valid value for a Zod schema by walking down its structure and, at the leaves, trying a
 * fixed list of candidates. sampleOf and its helpers call each other, so nested objects and lists
 * are filled in the same way.
 */
import { z } from 'zod'
import { toB64U } from '#core-model/bytes'

/** For every kind of text that the account server accepts, one of these is valid. */
const TEXTS = [
  'some/text & more',
  '11111111-1111-4111-8111-111111111111',
  'ada@example.com',
  'https://example.com/path',
  '123456',
  toB64U(new Uint8Array(32)),
  toB64U(new Uint8Array(16)),
  'short',
  'a'.repeat(64),
]
const NUMBERS = [1, 8 * 1024 * 1024, 1024]

/** A valid value for the schema, with every optional member. */
export function sampleOf(schema: z.core.$ZodType | undefined): unknown {
  if (!(schema instanceof z.ZodType)) return undefined
  if (schema instanceof z.ZodObject) return recordOf(schema)
  if (schema instanceof z.ZodArray) return Array.from({ length: lengthOf(schema) }, () => sampleOf(schema.element))
  if (schema instanceof z.ZodOptional || schema instanceof z.ZodNullable) return sampleOf(schema.unwrap())
  if (schema instanceof z.ZodRecord) return { [String(sampleOf(schema.keyType))]: sampleOf(schema.valueType) }
  if (schema instanceof z.ZodPipe) return sampleOf(schema.out)
  if (schema instanceof z.ZodUnion) return sampleOf(schema.options[0])
  if (schema instanceof z.ZodEnum) return schema.options[0]
  if (schema instanceof z.ZodLiteral) return schema.value
  // The first match wins, texts before numbers before true. A candidate that the schema accepts
  // but changes, say by trimming, does not count.
  const value = [...TEXTS, ...NUMBERS, true].find((candidate) => {
    const read = schema.safeParse(candidate)
    return read.success && read.data === candidate
  })
  if (value === undefined) throw new Error(`no sample for ${schema.type}`)
  return value
}

/**
 * A list that needs three items fails with 1 and gets 10. If neither length fits, it stays empty.
 */
const lengthOf = (list: z.ZodArray): number => [1, 10].find((length) => fits(list, length)) ?? 0
const fits = (list: z.ZodArray, length: number): boolean =>
  list.safeParse(Array.from({ length }, () => sampleOf(list.element))).success

function recordOf(schema: z.ZodObject): unknown {
  const members = Object.entries(schema.shape).map(([name, member]) => [name, sampleOf(member)] as const)
  // Some members exclude each other.
  const without = members.map(([left]) => members.filter(([name]) => name !== left))
  // Tries the full record first, then each one with a single member left out. If none is valid,
  // the result is undefined.
  return [members, ...without].map(Object.fromEntries).find((record) => schema.safeParse(record).success)
}
