import { setImmediate as nextTurn } from 'node:timers/promises'

/** Short enough that the echo of a key press does not suffer while thousands of records are written. */
const SLICE_MS = 10
let sliceStart = 0
let turn: Promise<void> | undefined

/** The event loop's next turn, once statements and readings have followed each other for a whole slice. */
export function yieldIfOverdue(): Promise<void> | undefined {
  const next = startSlice()
  // What goes on after the turn is the beginning of the next slice.
  return performance.now() - sliceStart > SLICE_MS ? next.then(() => void startSlice()) : undefined
}

export async function mapInSlices<Item, Result>(items: Iterable<Item>, map: (item: Item) => Result): Promise<Result[]> {
  const results = []
  for (const item of items) {
    await yieldIfOverdue()
    results.push(map(item))
  }
  return results
}

/** Unless one is running. Gives its end. */
function startSlice(): Promise<void> {
  if (!turn) sliceStart = performance.now()
  return (turn ??= nextTurn().then(() => {
    turn = undefined
  }))
}
