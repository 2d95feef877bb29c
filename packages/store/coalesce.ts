import type { ChangeEvent } from './types.ts'

export interface Coalescer {
  push(event: ChangeEvent): void
  /** Sends pending changes immediately. */
  flush(): void
  /** Drops pending changes. */
  dispose(): void
}

/**
 * Combines the changes of a burst of writes into one event for the windows, which has no ids if it affects all records.
 * The delay starts with the first change, so that a long burst is reported too.
 */
export function coalesceChanges(send: (event: ChangeEvent) => void, delayMs = 50): Coalescer {
  const types = new Set<ChangeEvent['types'][number]>()
  const ids = new Set<string>()
  const moved = new Map<string, string>()
  /** The ids that lead to each last one. */
  const firstIds = new Map<string, string[]>()
  let affectsAll = false
  let timer: NodeJS.Timeout | undefined

  function take(): ChangeEvent {
    clearTimeout(timer)
    timer = undefined
    const event: ChangeEvent = { types: [...types], ids: affectsAll ? [] : [...ids] }
    if (moved.size > 0) event.moved = Object.fromEntries(moved)
    moved.clear()
    firstIds.clear()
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
      for (const id of event.ids) ids.add(id)
      affectsAll ||= event.affectsAll === true
      for (const [from, to] of Object.entries(event.moved ?? {})) {
        // A move and its undo in one burst: whoever still has the first id needs the last one.
        const firsts = [...(firstIds.get(from) ?? []), from]
        firstIds.delete(from)
        for (const first of firsts) moved.set(first, to)
        firstIds.set(to, [...(firstIds.get(to) ?? []), ...firsts])
      }
      timer ??= setTimeout(flush, delayMs)
    },
    flush,
    dispose: () => void take(),
  }
}
