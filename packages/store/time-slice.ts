import { setImmediate as nextTurn } from 'node:timers/promises'

/**
 * A first window asks for its files one after the other, and each waits for a slice while the library is being read. The
 * echo of a key press waits as long. A turn of the event loop takes some hundredths of a millisecond.
 */
const SLICE_MS = 3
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
    // Awaiting nothing still costs more than most items do.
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

/** Of items with the same key, the last one stays. */
export async function indexInSlices<Item, Key>(
  items: Iterable<Item>,
  keyOf: (item: Item) => Key,
): Promise<Map<Key, Item>> {
  const index = new Map<Key, Item>()
  await mapInSlices(items, (item) => index.set(keyOf(item), item))
  return index
}

/** Unless one is running. Gives its end. */
function startSlice(): Promise<void> {
  if (!turn) sliceStart = performance.now()
  return (turn ??= nextTurn().then(() => {
    turn = undefined
  }))
}
