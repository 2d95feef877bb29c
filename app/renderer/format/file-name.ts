import { UNSAFE_CHARS } from '#core-model/text/unsafe-text'

/** With the halves of surrogate pairs that stand in a path for bytes that are no UTF-8. */
const UNSHOWABLE = new RegExp(`${UNSAFE_CHARS.source}|[\\udc80-\\udcff]`, 'gu')
const ESCAPED_BYTES = 0xdc00

/** A name or path in which a line feed reads as "\x0a", so that no file can pass for another. */
export function shownName(name: string): string {
  return name.replace(UNSHOWABLE, (character) => {
    const code = character.charCodeAt(0) % ESCAPED_BYTES
    return code > 0xff ? `\\u${code.toString(16)}` : `\\x${code.toString(16).padStart(2, '0')}`
  })
}
