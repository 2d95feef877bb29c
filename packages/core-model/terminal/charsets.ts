// In a window, the packages "buffer" and "string_decoder" take the place of the modules of Node.js that this needs.
import iconv from 'iconv-lite'
import { errorWithText } from '../error-text.ts'
import { utf8 } from '../bytes.ts'

/** Decodes a single stream. Keeps the incomplete character at the end of a chunk until the next chunk completes it. */
export interface TextStreamDecoder {
  write(bytes: Uint8Array): string
  end(): string
}

export function createDecoder(charset: string): TextStreamDecoder {
  assertSupported(charset)
  if (charset === 'UTF-8') {
    const decoder = new TextDecoder()
    return { write: (bytes) => decoder.decode(bytes, { stream: true }), end: () => decoder.decode() }
  }
  // The browser's `TextDecoder` does not support all charsets, and treats ISO-8859-1 as Windows-1252.
  const decoder = iconv.getDecoder(charset)
  return { write: (bytes) => decoder.write(bytes), end: () => decoder.end() ?? '' }
}

export function decode(charset: string, bytes: Uint8Array): string {
  assertSupported(charset)
  return charset === 'UTF-8'
    ? new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes)
    : iconv.decode(bytes, charset)
}

export function encode(charset: string, text: string): Uint8Array {
  assertSupported(charset)
  return charset === 'UTF-8' ? utf8(text) : iconv.encode(text, charset)
}

/**
 * The first character that the charset lacks. `encode` puts another in its place: "?", which is a wildcard to a shell,
 * or in Shift_JIS a backslash for "¥".
 */
export function missingCharacter(charset: string, text: string): string | undefined {
  if (charset === 'UTF-8') return undefined
  return [...new Set(text)].find((character) => decode(charset, encode(charset, character)) !== character)
}

export function assertSupported(charset: string): void {
  const isKnown: boolean = charset === 'UTF-8' || iconv.encodingExists(charset)
  if (!isKnown) throw errorWithText('UNSUPPORTED_CHARSET', { charset })
}
