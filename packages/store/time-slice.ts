import { setImmediate as nextTurn } from 'node:timers/promises'

/**
 * While the library is being read, each file request of the first window waits for at most one slice, and so does the
 * echo of a key press. A turn of the event loop takes only some hundredths of a millisecond.
 */
const SLICE_MS = 3
let sliceStart = 0
let turn: Promise<void> | undefined

/** Returns a promise for the next turn of the event loop if the current work has used up its time slice. */
export function yieldIfOverdue(): Promise<void> | undefined {
  const next = startSlice()
  // The code after the turn starts a new slice.
  return performance.now() - sliceStart > SLICE_MS ? next.then(() => void startSlice()) : undefined
}

export async function mapInSlices<Item, Result>(items: Iterable<Item>, map: (item: Item) => Result): Promise<Result[]> {
  const results = []
  for (const item of items) {
    // `await` would take longer than most items, even without a pause.
    const pause = yieldIfOverdue()
    if (pause) await pause
    results.push(map(item))
  }
  return results
}

export async function filterInSlices<Item>(items: Iterable<Item>, isKept: (item: Item) => boolean): Promise<Item[]> {
  const kept: Item[] = []
  await mapInSlices(items, (item) => isKept(item) && kept.push(item))
  return kept
}

/** If several items have the same key, the last one wins. */
export async function indexInSlices<Item, Key>(
  items: Iterable<Item>,
  keyOf: (item: Item) => Key,
): Promise<Map<Key, Item>> {
  const index = new Map<Key, Item>()
  await mapInSlices(items, (item) => index.set(keyOf(item), item))
  return index
}

/** Starts a slice if none is running. Returns a promise for its end. */
function startSlice(): Promise<void> {
  if (!turn) sliceStart = performance.now()
  return (turn ??= nextTurn().then(() => {
    turn = undefined
  }))
}
