import { readFully } from '../files/contents.ts'
import type { OpenFile } from '../files/file-system.ts'
import type { Pace } from './pace.ts'

export interface PumpOptions {
  source: Pick<OpenFile, 'read'>
  part: OpenFile
  from: number
  /** The last known size. The copy ends where the file really ends. */
  size: number
  leastChunk: number
  largestChunk: number
  pace: Pace
  /** Stops reading. Pieces that were already read are still written. */
  signal?: AbortSignal
  /** Called with the position up to which the part file matches the source. */
  onWritten: (position: number) => void
}

/**
 * Copies a file to its end, and returns that. Reads run ahead, but a piece is written only after all pieces before it, so that an
 * interrupted part file is always an exact beginning of the source:
 *
 *   read 0 -> write 0 -> written 0
 *   read 1 -----> write 1 -> written 1
 *   read 2 ----------> write 2 -> written 2
 */
export async function pump(options: PumpOptions): Promise<number> {
  const { source, part, size, leastChunk, largestChunk, pace, signal, onWritten } = options
  const pieces: { start: number; written: Promise<number> }[] = []
  let next = options.from
  /** The end of the file, once a read has found it. */
  let end = Number.POSITIVE_INFINITY
  let sent: Promise<unknown> = Promise.resolve()

  /** Resolves with the position that the piece reached. */
  const copyPiece = async (start: number, length: number): Promise<number> => {
    const askedAt = performance.now()
    const sending = after(sent, readFully(source, start, length, size)).then((bytes) => {
      if (bytes.length < length) end = Math.min(end, start + bytes.length)
      // Wrapped in an object, so that awaiting the read does not await the write too.
      return { writing: start < end ? part.write(start, bytes) : undefined }
    })
    sent = sending
    await (
      await sending
    ).writing
    pace.note(length, performance.now() - askedAt)
    return Math.min(start + length, end)
  }
  const goesOn = (): boolean => next <= end && !signal?.aborted
  const hasRoom = (): boolean => !pieces[0] || (next < size && next - pieces[0].start < pace.aheadBytes)

  try {
    while (pieces.length > 0 || goesOn()) {
      while (goesOn() && hasRoom()) {
        const chunk = Math.min(Math.max(pace.chunkBytes(largestChunk), leastChunk), largestChunk)
        // One byte more than expected reveals the end of the file without another request.
        const length = Math.min(chunk, next <= size ? size - next + 1 : largestChunk)
        const written = copyPiece(next, length)
        // Its rejection is handled when the piece is awaited below.
        written.catch(() => {})
        pieces.push({ start: next, written })
        next += length
      }
      onWritten(await pieces.shift()!.written)
    }
  } finally {
    // Everything must have settled before the files are closed.
    await Promise.allSettled(pieces.map(({ written }) => written))
  }
  if (next <= end) signal?.throwIfAborted()
  return end
}

/** Rejects with the error of the earlier one if both fail, and only after both have settled. */
async function after<Value>(earlier: Promise<unknown>, wanted: Promise<Value>): Promise<Value> {
  await Promise.allSettled([earlier, wanted])
  await earlier
  return wanted
}
