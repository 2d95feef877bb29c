import { setImmediate as onNextTurn } from 'node:timers'

/**
 * While the library is being read, each file request of the first window waits for at most one slice, and so does the
 * echo of a key press. A turn of the event loop takes only some hundredths of a millisecond.
 */
const SLICE_MS = 1
let sliceStart: number | undefined
const waiting: (() => void)[] = []

/** Returns a promise for a later turn of the event loop if the current work has used up its time slice. */
export function yieldIfOverdue(): Promise<void> | undefined {
  sliceStart ??= startSlice()
  return performance.now() - sliceStart > SLICE_MS ? new Promise((resolve) => waiting.push(resolve)) : undefined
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

export async function groupInSlices<Item, Key>(
  items: Iterable<Item>,
  keyOf: (item: Item) => Key,
): Promise<Map<Key, Item[]>> {
  const groups = new Map<Key, Item[]>()
  await mapInSlices(items, (item) => {
    const key = keyOf(item)
    const group = groups.get(key)
    if (group) group.push(item)
    else groups.set(key, [item])
  })
  return groups
}

function startSlice(): number {
  onNextTurn(endSlice)
  return performance.now()
}

/**
 * Each task that waits gets a turn and a slice of its own. In a shared one, a task whose single steps take a whole slice
 * would leave the others one step per turn: a list of 20,000 hosts then waited until the rest of the library was read.
 */
function endSlice(): void {
  const next = waiting.shift()
  sliceStart = next && startSlice()
  next?.()
}
