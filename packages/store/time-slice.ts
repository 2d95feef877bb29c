import { setImmediate as nextTurn } from 'node:timers/promises'

/** Short enough that the echo of a key press does not suffer while thousands of records are written. */
const SLICE_MS = 10
let sliceStart = 0
let turn: Promise<void> | undefined

/** The event loop's next turn, once statements and readings have followed each other for a whole slice. */
export function overdueTurn(): Promise<void> | undefined {
  const now = performance.now()
  if (!turn) {
    sliceStart = now
    turn = nextTurn().then(() => {
      turn = undefined
    })
  }
  return now - sliceStart > SLICE_MS ? turn : undefined
}

export async function mapInSlices<Item, Result>(items: Iterable<Item>, map: (item: Item) => Result): Promise<Result[]> {
  const results = []
  for (const item of items) {
    await overdueTurn()
    results.push(map(item))
  }
  return results
}
