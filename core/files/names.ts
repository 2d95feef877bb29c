import { isUtf8 } from 'node:buffer'

// File names are bytes, but paths in the protocol are text. Each byte that is not valid UTF-8 becomes half a surrogate
// pair, which no valid text contains and JSON preserves, so that the path still leads to the same file.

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

/** For display: a byte that is not valid UTF-8 becomes "\xe9". */
export function shownName(text: string): string {
  return text.replace(ESCAPED_BYTE, (escaped) => `\\x${byteOf(escaped).toString(16)}`)
}

function byteOf(escaped: string): number {
  return escaped.charCodeAt(0) - ESCAPE_BASE
}
