import type { OpenFile } from './file-system.ts'

/**
 * For a file that keeps no order among writes that are under way at once: one runs at a time, and those that have
 * come meanwhile go together as the next. After a failure nothing more is written.
 */
export function orderedWrites(writeAll: (position: number, pieces: Buffer[]) => Promise<unknown>): OpenFile['write'] {
  let last = Promise.resolve()
  let waiting: Buffer[] = []
  return (position, bytes) => {
    if (waiting.push(bytes) > 1) return last
    last = last.then(async () => {
      const pieces = waiting
      waiting = []
      await writeAll(position, pieces)
    })
    return last
  }
}
