import { readFile } from 'node:fs/promises'
import type { z } from 'zod'

/** A small JSON file whose loss costs little: one that is missing, unreadable or of another form gives nothing. */
export async function readRecord<Value>(path: string, schema: z.ZodType<Value>): Promise<Value | undefined> {
  try {
    return schema.parse(JSON.parse(await readFile(path, 'utf8')))
  } catch {
    return undefined
  }
}
