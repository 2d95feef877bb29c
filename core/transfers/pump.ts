import { readFully } from '../files/contents.ts'
import type { OpenFile } from '../files/file-system.ts'
import type { Pace } from './pace.ts'

export interface Pumping {
  source: OpenFile
  part: OpenFile
  from: number
  /** As last seen. The copy ends where the file really does. */
  size: number
  leastChunk: number
  largestChunk: number
  pace: Pace
  /** No more is read; what was is still written. */
  signal?: AbortSignal
  /** Up to here the part holds the bytes of the source. */
  onWritten: (position: number) => void
}

/**
 * Copies a file to its end. Reads run ahead, but a piece is written only after all before it, so that the part is a
 * true beginning of the file whenever the copy is cut off:
 *
 *   read 0 -> write 0 -> written 0
 *   read 1 -----> write 1 -> written 1
 *   read 2 ----------> write 2 -> written 2
 */
export async function pump(pumping: Pumping): Promise<void> {
  const { source, part, size, leastChunk, largestChunk, pace, signal, onWritten } = pumping
  const pieces: { start: number; written: Promise<number> }[] = []
  let next = pumping.from
  /** Where the file ends, once a read has shown it. */
  let end = Number.POSITIVE_INFINITY
  let sent: Promise<unknown> = Promise.resolve()

  /** Gives the position that the piece reached. */
  const copyPiece = async (start: number, length: number): Promise<number> => {
    const askedAt = performance.now()
    const sending = after(sent, readFully(source, start, length, size)).then((bytes) => {
      if (bytes.length < length) end = Math.min(end, start + bytes.length)
      // Wrapped, so that the next piece does not wait for it.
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
        // A byte more than the file should hold shows its end without another request.
        const length = Math.min(chunk, next <= size ? size - next + 1 : largestChunk)
        const written = copyPiece(next, length)
        // It is awaited in its turn.
        written.catch(() => {})
        pieces.push({ start: next, written })
        next += length
      }
      onWritten(await pieces.shift()!.written)
    }
  } finally {
    // Nothing may run on: the files are closed next.
    await Promise.allSettled(pieces.map(({ written }) => written))
  }
  if (next <= end) signal?.throwIfAborted()
}

/** Fails as the earlier one does, but not before both have ended. */
async function after<Value>(earlier: Promise<unknown>, wanted: Promise<Value>): Promise<Value> {
  await Promise.allSettled([earlier, wanted])
  await earlier
  return wanted
}
