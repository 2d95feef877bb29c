import { RpcError } from './errors.ts'

/** The limit in both directions, without the line break. */
export const MAX_LINE_BYTES = 8 * 1024 * 1024

const LINE_FEED = 10

/** Returns a function that takes the chunks of a byte stream and calls `onLine` for each line that is not empty. */
export function lineSplitter(
  maxBytes: number,
  onLine: (text: string) => void,
  onOversize?: (bytes: number) => void,
): (chunk: Uint8Array) => void {
  let pieces: Buffer[] = []
  let length = 0
  let isSkipped = false

  const gather = (piece: Buffer): void => {
    if (isSkipped || piece.length === 0) return
    length += piece.length
    if (length <= maxBytes) {
      pieces.push(piece)
      return
    }
    isSkipped = true
    pieces = []
    onOversize?.(length)
  }

  return (chunk) => {
    const bytes = Buffer.from(chunk.buffer, chunk.byteOffset, chunk.byteLength)
    let start = 0
    for (let end = bytes.indexOf(LINE_FEED); end >= 0; end = bytes.indexOf(LINE_FEED, start)) {
      gather(bytes.subarray(start, end))
      const text = pieces.length === 1 ? pieces[0]!.toString() : Buffer.concat(pieces).toString()
      start = end + 1
      pieces = []
      length = 0
      isSkipped = false
      const line = text.endsWith('\r') ? text.slice(0, -1) : text
      if (line !== '') onLine(line)
    }
    gather(bytes.subarray(start))
  }
}

/** Throws if the other side would drop or misread the message. */
export function checkMessage(text: string): void {
  const bytes = Buffer.byteLength(text)
  if (bytes > MAX_LINE_BYTES) {
    throw new RpcError('INVALID_PARAMS', `message exceeds the 8 MiB line limit (${bytes} bytes)`)
  }
  if (text.includes('\n')) throw new RpcError('INVALID_PARAMS', 'message contains a raw newline')
}
