import type { OpenFile } from './file-system.ts'

/**
 * For files that do not keep concurrent writes in order. One write runs at a time; those that arrive meanwhile are
 * combined into the next. After a failure, nothing is written until the file begins anew.
 */
export function orderedWrites(writeAll: (position: number, pieces: Buffer[]) => Promise<unknown>): OpenFile['write'] {
  let last = Promise.resolve()
  let waiting: Buffer[] = []
  return (position, bytes) => {
    if (position === 0) {
      last = last.catch(() => {})
      waiting = []
    }
    if (waiting.push(bytes) > 1) return last
    last = last.then(async () => {
      const pieces = waiting
      waiting = []
      await writeAll(position, pieces)
    })
    return last
  }
}
