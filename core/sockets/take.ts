import type { Readable } from 'node:stream'

/** Reads exactly `length` bytes. Whatever follows stays in the stream for the next reader. */
export async function take(stream: Readable, length: number): Promise<Buffer> {
  const pieces: Buffer[] = []
  for (let missing = length; missing > 0;) {
    // Requesting more than is buffered would emit "readable" again and again, and block the event loop.
    const piece = stream.read(Math.min(missing, stream.readableLength || missing)) as Buffer | null
    if (piece) {
      pieces.push(piece)
      missing -= piece.length
    } else await waitForData(stream)
  }
  return Buffer.concat(pieces)
}

function waitForData(stream: Readable): Promise<void> {
  return new Promise((resolve) => {
    if (!stream.readable) throw stream.errored ?? new Error('connection closed')
    const wake = (): void => {
      stream.off('readable', wake).off('end', wake).off('close', wake)
      resolve()
    }
    stream.on('readable', wake).on('end', wake).on('close', wake)
  })
}
