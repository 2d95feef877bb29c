import type { Group, Host } from '#core-model/hosts/hosts'
import {
  type ClickModifiers,
  EMPTY_SELECTION,
  applyClick,
  selectAll,
  stepCursor,
} from '../../../kit/screens/selection.ts'
import { entryAt, entryKey, entryKeys } from '../model/entries.ts'
import type { Screen } from './screen.ts'

/**
 * Moves the cursor to the entry. A folder cannot be selected: choosing it clears the selection, unless that is being
 * extended.
 */
export function chooseEntry(screen: Screen, entry: Group | Host, modifiers: ClickModifiers = {}): void {
  screen.set(({ selection }) => {
    const cursor = cursorOn(screen, entry)
    if (entry.type === 'group') return { ...cursor, selection: modifiers.toggle ? selection : EMPTY_SELECTION }
    return { ...cursor, selection: applyClick(selection, entry.id, modifiers, modifiers.range ? orderOf(screen) : []) }
  })
}

/** Called before an entry's menu opens. If the host is selected, the whole selection stays, for the menu to act on. */
export function pointAt(screen: Screen, entry: Group | Host): void {
  if (entry.type === 'host' && !screen.selection.ids.has(entry.id)) chooseEntry(screen, entry)
  else screen.set(cursorOn(screen, entry))
}

export const selectAllHosts = (screen: Screen): void => screen.set({ selection: selectAll(orderOf(screen)) })

export function clearSelection(screen: Screen): void {
  screen.set({ selection: EMPTY_SELECTION, cursor: null, isDetailOpen: false })
}

/** For hosts that were deleted or copied. The cursor goes on from there, and what was selected meanwhile stays. */
export function leaveHosts(screen: Screen, hosts: readonly Host[]): void {
  const left = new Set(hosts.map(({ id }) => id))
  screen.set(({ selection, isDetailOpen }) => {
    const ids = selection.ids.difference(left)
    return { selection: { ...selection, ids }, isDetailOpen: isDetailOpen && ids.size > 0 }
  })
}

/** The index to which the cursor moves by so many entries. It may be out of range. */
export function stepFrom({ result, cursor, cursorIndex, listed, filter }: Screen, by: number): number {
  if (cursorIndex >= 0) return cursorIndex + by
  const keys = entryKeys(result)
  const gone =
    cursor !== null && listed?.filter === filter ? { id: cursor, order: entryKeys(listed.entries) } : undefined
  return keys.indexOf(stepCursor(keys, null, by, gone) ?? '')
}

/** Ends a search, which may have found the folder. */
export const openFolder = (screen: Screen, openGroupId: string | null): void =>
  screen.set({ openGroupId, cursor: null, query: '', tagIds: [] })

/** The target of Enter, Delete and the edit keys: the folder at the cursor, or else the only selected host. */
export function currentTarget({ result, cursorIndex, selected }: Screen): Group | Host | undefined {
  const entry = entryAt(result, cursorIndex)
  if (entry?.type === 'group') return entry
  return selected.length === 1 ? selected[0] : undefined
}

/** The hosts that a host's menu and its drag act on. */
export function targetsOf({ selection, selected }: Screen, host: Host): readonly Host[] {
  return selection.ids.has(host.id) ? selected : [host]
}

const cursorOn = ({ result, filter }: Screen, entry: Group | Host) => ({
  cursor: entryKey(entry),
  listed: { entries: result, filter },
})

const orderOf = ({ result }: Screen): string[] => result.hosts.map(({ id }) => id)
