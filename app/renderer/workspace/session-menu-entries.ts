import type { MenuEntry } from '../kit/layers/menu-entries.ts'
import type { TerminalPane } from './panes.ts'

/** "session" is the menu in a terminal's header; "tab" that of a tab, which acts on its focused terminal. */
export type SessionMenu = 'session' | 'tab'

/** What a feature offers for a terminal. It stands after the menu's own entries for the session. */
export interface SessionMenuEntries {
  order: number
  menus: readonly SessionMenu[]
  /** Called each time an open menu is drawn. */
  entriesFor(pane: TerminalPane): MenuEntry[]
  /** For the state that labels and ticks depend on, followed while a menu is open. Returns the unsubscribe function. */
  subscribe?(listener: () => void): () => void
}

const registered = new Set<SessionMenuEntries>()

export function registerSessionMenuEntries(entries: SessionMenuEntries): () => void {
  registered.add(entries)
  return () => void registered.delete(entries)
}

export const registeredEntries = (menu: SessionMenu, pane: TerminalPane): MenuEntry[] =>
  [...registered]
    .filter(({ menus }) => menus.includes(menu))
    .sort((a, b) => a.order - b.order)
    .flatMap((entries) => entries.entriesFor(pane))

export const subscribeRegisteredEntries = (listener: () => void): (() => void)[] =>
  [...registered].flatMap((entries) => entries.subscribe?.(listener) ?? [])
