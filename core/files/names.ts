import { isUtf8 } from 'node:buffer'

// A file's name is bytes, a path in the protocol is text. Each byte that is no UTF-8 stands as half a surrogate pair,
// which no real text holds and JSON keeps, so that the path leads back to the same file.

const ESCAPE_BASE = 0xdc00
const ESCAPED_BYTE = /([\udc80-\udcff])/gu

export function pathText(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString()
  let text = ''
  for (let start = 0; start < bytes.length;) {
    const length = [1, 2, 3, 4].find((count) => isUtf8(bytes.subarray(start, start + count)))
    text += length ? bytes.toString('utf8', start, start + length) : String.fromCharCode(ESCAPE_BASE + bytes[start]!)
    start += length ?? 1
  }
  return text
}

export function pathBytes(text: string): Buffer {
  if (text.isWellFormed()) return Buffer.from(text)
  const pieces = text.split(ESCAPED_BYTE)
  return Buffer.concat(pieces.map((piece, index) => (index % 2 ? Buffer.of(byteOf(piece)) : Buffer.from(piece))))
}

/** For people: a byte that is no UTF-8 reads as "\xe9". */
export function shownName(text: string): string {
  return text.replace(ESCAPED_BYTE, (escaped) => `\\x${byteOf(escaped).toString(16)}`)
}

function byteOf(escaped: string): number {
  return escaped.charCodeAt(0) - ESCAPE_BASE
}
