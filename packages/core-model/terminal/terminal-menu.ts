/** Set on a page's root element: the menu that the page requests for the current right-click. */
export const TERMINAL_MENU_MARK_ATTR = 'data-velmarch-terminal-menu'
export const TERMINAL_MENU_MARK_MAX_AGE_MS = 1000
export const TERMINAL_MENU_ITEM_ID_MAX = 32
/** This item is not sent to the page, because the system pastes. */
export const TERMINAL_MENU_PASTE_ID = 'paste'
export const TERMINAL_MENU_AI = { write: 'ai.write', ask: 'ai.ask', setup: 'ai.setup' } as const
