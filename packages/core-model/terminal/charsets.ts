import iconv from 'iconv-lite'
import { utf8 } from '../bytes.ts'
import { VelmarchError } from '../errors.ts'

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

/** Whether the charset has every character of the text. Others are sent as "?", which a shell takes for a wildcard. */
export function canEncode(charset: string, text: string): boolean {
  return charset === 'UTF-8' || decode(charset, encode(charset, text)) === text
}

export function encode(charset: string, text: string): Uint8Array {
  assertSupported(charset)
  return charset === 'UTF-8' ? utf8(text) : iconv.encode(text, charset)
}

const QUESTION_MARK = 0x3f

/** The first character that the charset lacks. `encode` puts "?" in its place, which is a wildcard to a shell. */
export function missingCharacter(charset: string, text: string): string | undefined {
  if (charset === 'UTF-8') return undefined
  const isReplaced = (character: string) =>
    character !== '?' && iconv.encode(character, charset).every((byte: number) => byte === QUESTION_MARK)
  return [...new Set(text)].find(isReplaced)
}

export function assertSupported(charset: string): void {
  const isKnown: boolean = charset === 'UTF-8' || iconv.encodingExists(charset)
  if (!isKnown) throw new VelmarchError('UNSUPPORTED_CHARSET', `Unsupported charset: ${charset}`, { charset })
}
