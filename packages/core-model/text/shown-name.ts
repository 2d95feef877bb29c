import { UNSAFE_CHARS } from './unsafe-text.ts'

/**
 * Includes characters without a width, except those that join letters and emoji, and lone surrogates, which represent
 * bytes of a path that are not valid UTF-8.
 */
const UNSHOWABLE = new RegExp(
  `${UNSAFE_CHARS.source}|[\\u061c\\u200b\\u200e\\u200f\\u2028\\u2029\\u2060\\ufeff\\udc80-\\udcff]`,
  'gu',
)
const ESCAPED_BYTES = 0xdc00

/** A name or path with invisible characters escaped, such as "\x0a", so that no file can look like another. */
export function shownName(name: string): string {
  return name.replace(UNSHOWABLE, (character) => {
    const code = character.charCodeAt(0) % ESCAPED_BYTES
    return code > 0xff ? `\\u${code.toString(16)}` : `\\x${code.toString(16).padStart(2, '0')}`
  })
}
