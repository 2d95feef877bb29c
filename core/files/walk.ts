import { setImmediate as nextTurn } from 'node:timers/promises'
import { unlessMissing } from '#core-model/errors'
import { type Facts, type FileSystem, typeOf } from './file-system.ts'
import { Lister } from './listing.ts'

/** Enough to hide the latency of a distant host, and far below the number of handles that servers allow. */
const AT_ONCE = 32
/** Key presses wait for the end of a turn of the event loop. Without waiting, 40,000 items took 100 ms. */
const TURN_MS = 3

export interface Visitor {
  /** Called before a folder is listed. */
  enter?: (path: string, facts: Facts) => Promise<void> | void
  /** Called after everything in the folder, and not before the whole tree has been listed. */
  leave?: (path: string, facts: Facts) => Promise<void> | void
}

/** Visits an entry and everything below it, level by level and many at a time. Does not follow links. */
export type Walk = (root: string, facts: Facts, visitor: Visitor) => Promise<void>

/** All walks of one request share a limit on the number of entries. */
export function walker(files: FileSystem, signal: AbortSignal, mostEntries?: number): Walk {
  const lister = new Lister(files, signal, mostEntries)
  return async (root, facts, { enter, leave }) => {
    const levels = [[{ path: root, facts }]]
    for (const level of levels) {
      const below: typeof level = []
      await forEachAtOnce(level, signal, async ({ path, facts }) => {
        await enter?.(path, facts)
        if (typeOf(facts) !== 'dir') return
        for (const child of (await unlessMissing(lister.list(path, root))) ?? []) {
          below.push({ path: files.paths.join(path, child.name), facts: child.facts })
        }
      })
      if (below.length > 0) levels.push(below)
    }
    if (!leave) return
    for (const level of levels.toReversed()) await forEachAtOnce(level, signal, ({ path, facts }) => leave(path, facts))
  }
}

/**
 * Starts no further item after a failure. `p-limit` would allocate a promise for each waiting item, and there may be a
 * million.
 */
export async function forEachAtOnce<Item>(
  items: readonly Item[],
  signal: AbortSignal,
  act: (item: Item, index: number) => Promise<void> | void,
): Promise<void> {
  let next = 0
  let turnStart = performance.now()
  let pause: Promise<void> | undefined
  const endTurn = async (): Promise<void> => {
    await nextTurn()
    turnStart = performance.now()
    pause = undefined
  }
  const work = async (): Promise<void> => {
    while (next < items.length) {
      signal.throwIfAborted()
      const index = next++
      await act(items[index]!, index)
      if (performance.now() - turnStart > TURN_MS) await (pause ??= endTurn())
    }
  }
  try {
    await Promise.all(items.slice(0, AT_ONCE).map(work))
  } finally {
    next = items.length
  }
}

/** Removes trailing separators, which would make a link stand for its target. */
export function ownPath({ paths }: FileSystem, path: string): string {
  const { dir, base, root } = paths.parse(path)
  return paths.format({ dir, base, root })
}
