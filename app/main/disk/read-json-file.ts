import { readFile } from 'node:fs/promises'
import type { z } from 'zod'

/** Reads a small JSON file that may be lost: if it is missing, unreadable or invalid, the result is undefined. */
export async function readJsonFile<Value>(path: string, schema: z.ZodType<Value>): Promise<Value | undefined> {
  try {
    return schema.parse(JSON.parse(await readFile(path, 'utf8')))
  } catch {
    return undefined
  }
}
