import type { MenuEntry } from '../kit/layers/menu-entries.ts'
import type { TerminalPane } from './panes.ts'

/** "session" is the menu in a terminal's header; "tab" is that of a tab, which applies to its focused terminal. */
export type SessionMenu = 'session' | 'tab'

/** A feature's menu entries for a terminal, shown after the built-in ones. */
export interface SessionMenuEntries {
  order: number
  menus: readonly SessionMenu[]
  /** Called each time an open menu renders. */
  entriesFor(pane: TerminalPane): MenuEntry[]
  /**
   * Subscribes to the state that labels and check marks depend on, while a menu is open. Returns the unsubscribe
   * function.
   */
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
