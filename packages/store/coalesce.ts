import type { ChangeEvent } from './types.ts'

export interface Coalescer {
  push(event: ChangeEvent): void
  /** Sends pending changes immediately. */
  flush(): void
  /** Drops pending changes. */
  dispose(): void
}

/** Of more records, a window reads the whole list again. */
const MAX_IDS = 500

/**
 * Combines the changes of a burst of writes into one event for the windows, which has no ids if it affects all records.
 * The delay starts with the first change, so that a long burst is reported too.
 */
export function coalesceChanges(send: (event: ChangeEvent) => void, delayMs = 50): Coalescer {
  const types = new Set<ChangeEvent['types'][number]>()
  const ids = new Set<string>()
  let moved: ChangeEvent['moved']
  let affectsAll = false
  let timer: NodeJS.Timeout | undefined

  function take(): ChangeEvent {
    clearTimeout(timer)
    timer = undefined
    const event: ChangeEvent = { types: [...types], ids: affectsAll ? [] : [...ids] }
    if (moved) event.moved = moved
    moved = undefined
    affectsAll = false
    types.clear()
    ids.clear()
    return event
  }

  function flush(): void {
    const event = take()
    if (event.types.length + event.ids.length > 0 || event.moved) send(event)
  }

  return {
    push(event) {
      for (const type of event.types) types.add(type)
      affectsAll ||= event.affectsAll === true || event.ids.length > MAX_IDS
      if (!affectsAll) for (const id of event.ids) ids.add(id)
      moved = moved && event.moved ? followed(moved, event.moved) : (moved ?? event.moved)
      timer ??= setTimeout(flush, delayMs)
    },
    flush,
    dispose: () => void take(),
  }
}

/** After a move and its undo, whoever still has the first id needs the last one. */
function followed(before: Record<string, string>, next: Record<string, string>): Record<string, string> {
  const moved = Object.entries(before).map(([first, last]) => [first, next[last] ?? last])
  return { ...Object.fromEntries(moved), ...next }
}
