import type { Group, Host } from '#core-model/hosts/hosts'
import { type ClickModifiers, EMPTY_SELECTION, applyClick, selectAll } from '../../../kit/screens/selection.ts'
import { entryAt, entryKey } from '../model/entries.ts'
import type { Screen } from './screen.ts'

/**
 * Moves the cursor to the entry. A folder cannot be selected: choosing it clears the selection, unless that is being
 * extended.
 */
export function chooseEntry(screen: Screen, entry: Group | Host, modifiers: ClickModifiers = {}): void {
  screen.set(({ selection }) => {
    const cursor = entryKey(entry)
    if (entry.type === 'group') return { cursor, selection: modifiers.toggle ? selection : EMPTY_SELECTION }
    return { cursor, selection: applyClick(selection, entry.id, modifiers, modifiers.range ? orderOf(screen) : []) }
  })
}

/** Called before an entry's menu opens. If the host is selected, the whole selection stays, for the menu to act on. */
export function pointAt(screen: Screen, entry: Group | Host): void {
  if (entry.type === 'host' && !screen.selection.ids.has(entry.id)) chooseEntry(screen, entry)
  else screen.set({ cursor: entryKey(entry) })
}

export const selectAllHosts = (screen: Screen): void => screen.set({ selection: selectAll(orderOf(screen)) })

export function clearSelection(screen: Screen): void {
  screen.set({ selection: EMPTY_SELECTION, cursor: null, isDetailOpen: false })
}

export const openFolder = (screen: Screen, openGroupId: string | null): void =>
  screen.set({ openGroupId, cursor: null })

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

const orderOf = ({ result }: Screen): string[] => result.hosts.map(({ id }) => id)
