import type { ChangeEvent } from './types.ts'

/** Changes as windows hear of them. */
interface WindowChange extends Pick<ChangeEvent, 'types' | 'ids'> {
  moved?: Record<string, string>
}

export interface Coalescer {
  push(event: ChangeEvent): void
  /** Sends pending changes immediately. */
  flush(): void
  /** Drops pending changes. */
  dispose(): void
}

/** Of more records, a window reads the whole list again, and asks where the hosts went that it shows. */
const MAX_IDS = 500

/**
 * Combines the changes of a burst of writes into one event for the windows, which has no ids if it affects all records.
 * The delay starts with the first change, so that a long burst is reported too.
 */
export function coalesceChanges(send: (change: WindowChange) => void, delayMs = 50): Coalescer {
  const types = new Set<ChangeEvent['types'][number]>()
  const ids = new Set<string>()
  const moved = new Map<string, string>()
  let affectsAll = false
  let timer: NodeJS.Timeout | undefined

  function take(): WindowChange {
    clearTimeout(timer)
    timer = undefined
    const change: WindowChange = { types: [...types], ids: affectsAll ? [] : [...ids] }
    if (moved.size > 0) change.moved = Object.fromEntries(moved)
    affectsAll = false
    types.clear()
    ids.clear()
    moved.clear()
    return change
  }

  function flush(): void {
    const change = take()
    if (change.types.length + change.ids.length > 0 || change.moved) send(change)
  }

  /** After a move and its undo, whoever still has the first id needs the last one. */
  function follow(newIds: ReadonlyMap<string, string>): void {
    for (const [first, last] of moved) moved.set(first, newIds.get(last) ?? last)
    for (const [from, to] of newIds) moved.set(from, to)
  }

  return {
    push(event) {
      for (const type of event.types) types.add(type)
      affectsAll ||= event.affectsAll === true || event.ids.length > MAX_IDS
      if (!affectsAll) for (const id of event.ids) ids.add(id)
      if (event.moved && event.moved.size <= MAX_IDS) follow(event.moved)
      timer ??= setTimeout(flush, delayMs)
    },
    flush,
    dispose: () => void take(),
  }
}
