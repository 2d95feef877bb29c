import type { z } from 'zod'
import { fromUtf8, utf8 } from './bytes.ts'

/** Parsing takes a microsecond and a hundred bytes for each open bracket: megabytes of them would stop the process. */
const MAX_DEPTH = 200
const [QUOTE, BACKSLASH, OPEN_LIST, CLOSE_LIST, OPEN_RECORD, CLOSE_RECORD] = utf8('"\\[]{}')

/**
 * For validating what another computer has written: to describe a million wrong members would take ten seconds. The
 * library itself sets `abortEarly` in `validate`, which describes nothing.
 */
export const FIRST_PROBLEM = { reportInput: false, abortEarly: true }
/** Several times the longest one. */
const LONGEST_MESSAGE = 4 * 2 ** 20

/** Reads a message that came through a socket. Undefined if it is invalid, or of a later version. */
export function readForeignMessage<Message>(
  schema: z.ZodType<Message>,
  json: string | Uint8Array,
): Message | undefined {
  if (json.length > LONGEST_MESSAGE) return undefined
  try {
    return schema.safeParse(parseForeignJson(json), FIRST_PROBLEM).data
  } catch {
    return undefined
  }
}

/** `JSON.parse` for what another computer or person has written. */
export function parseForeignJson(json: string | Uint8Array): unknown {
  const isText = typeof json === 'string'
  if (jsonDepth()(isText ? utf8(json) : json)) throw new SyntaxError('The JSON is nested too deeply')
  return JSON.parse(isText ? json : fromUtf8(json))
}

/** Returns a function that takes the chunks of a JSON text, and returns whether they are nested too deeply to parse. */
export function jsonDepth(): (chunk: Uint8Array) => boolean {
  let [depth, deepest] = [0, 0]
  let [isInText, isEscaped] = [false, false]
  return (chunk) => {
    for (let at = 0; at < chunk.length; at++) {
      const byte = chunk[at]
      if (isEscaped) isEscaped = false
      else if (isInText) {
        if (byte === BACKSLASH) isEscaped = true
        else if (byte === QUOTE) isInText = false
      } else if (byte === QUOTE) isInText = true
      else if (byte === OPEN_LIST || byte === OPEN_RECORD) deepest = Math.max(deepest, ++depth)
      else if (byte === CLOSE_LIST || byte === CLOSE_RECORD) depth--
    }
    return deepest > MAX_DEPTH
  }
}
