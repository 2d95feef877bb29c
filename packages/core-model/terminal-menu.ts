import { z } from 'zod'
import { boundedText } from './bounded-text.ts'

/** On a page's root element: the menu that the page wants for the right-click that it has just seen. */
export const TERMINAL_MENU_MARK_ATTR = 'data-velmarch-terminal-menu'
export const TERMINAL_MENU_MARK_MAX_AGE_MS = 1000
export const TERMINAL_MENU_ITEM_ID_MAX = 32
/** This entry never comes back to the page: the system pastes. */
export const TERMINAL_MENU_PASTE_ID = 'paste'
export const TERMINAL_MENU_AI = { write: 'ai.write', ask: 'ai.ask', setup: 'ai.setup' } as const

const TerminalMenuEntry = z.union([
  z.object({ type: z.literal('separator') }),
  z.object({
    id: boundedText(TERMINAL_MENU_ITEM_ID_MAX).min(1),
    label: boundedText(200),
    disabled: z.boolean().optional(),
    /** Only an entry that switches a setting has it. */
    checked: z.boolean().optional(),
  }),
])
export type TerminalMenuEntry = z.infer<typeof TerminalMenuEntry>

export const TerminalMenuMark = z.object({
  paneId: boundedText(200).min(1),
  at: z.number(),
  items: z.array(TerminalMenuEntry).max(40),
})
export type TerminalMenuMark = z.infer<typeof TerminalMenuMark>
