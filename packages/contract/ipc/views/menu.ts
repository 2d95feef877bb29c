/*
 * Validates two separate menu shapes: a tree of `MenuNode` values, and a flat list of entries for
 * one terminal pane. In the tree, `kind` selects the schema, and only a submenu holds further
 * nodes. The terminal list has no nesting.
 */
import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { ACTION_IDS } from '#core-model/settings/shortcuts'
import { TERMINAL_MENU_ITEM_ID_MAX } from '#core-model/terminal/terminal-menu'

export const ActionId = z.enum(ACTION_IDS)

/**
 * Both the `MenuRole` type and the enum in `role` derive from this list, so a role is added here
 * only.
 */
const MENU_ROLES = [
  'about',
  'hide',
  'hideOthers',
  'unhide',
  'quit',
  'undo',
  'redo',
  'cut',
  'copy',
  'paste',
  'selectAll',
  'toggleDevTools',
  'minimize',
  'zoom',
] as const
export type MenuRole = (typeof MENU_ROLES)[number]

const MENU_APP_COMMANDS = ['newWindow', 'shortcuts', 'logFolder', 'about'] as const
export type MenuAppCommand = (typeof MENU_APP_COMMANDS)[number]

/** The places in a window that a menu item can open. */
export const APP_SHOW_TARGETS = ['shortcuts', 'about'] as const satisfies readonly MenuAppCommand[]

const Id = boundedText(64).min(1)
const Named = z.object({ id: Id, label: boundedText(100).min(1) })
const Leaf = Named.extend({ accelerator: boundedText(64).optional() })
const action = Leaf.extend({ kind: z.literal('action'), actionId: ActionId })
const role = Leaf.extend({ kind: z.literal('role'), role: z.enum(MENU_ROLES) })
const app = Leaf.extend({ kind: z.literal('app'), command: z.enum(MENU_APP_COMMANDS) })
const separator = z.object({ kind: z.literal('separator') })

export type MenuLeaf = z.infer<typeof action> | z.infer<typeof role> | z.infer<typeof app>
/**
 * Written by hand because the type is recursive; a new kind must be added here and in the schema
 * below.
 */
export type MenuNode =
  | MenuLeaf
  | z.infer<typeof separator>
  | { kind: 'submenu'; id: string; label: string; submenu: MenuNode[] }
export const MenuNode: z.ZodType<MenuNode, MenuNode> = z.discriminatedUnion('kind', [
  separator,
  action,
  role,
  app,
  Named.extend({
    kind: z.literal('submenu'),
    // A getter, because `MenuNode` is not yet initialised while this object is built, and a plain
    // property would throw. The limit of 64 applies to each submenu separately.
    get submenu() {
      return z.array(MenuNode).max(64)
    },
  }),
])

/**
 * Not discriminated, since items have no `type`: `{ id: 'x', label: 'X' }` fails the first schema
 * and matches the second.
 */
const TerminalMenuEntry = z.union([
  z.object({ type: z.literal('separator') }),
  z.object({
    id: boundedText(TERMINAL_MENU_ITEM_ID_MAX).min(1),
    label: boundedText(200),
    /** As shown, such as "Ctrl+Shift+E". */
    keys: boundedText(64).optional(),
    disabled: z.boolean().optional(),
    /** Set only for items that turn a setting on or off. */
    checked: z.boolean().optional(),
  }),
])
export type TerminalMenuEntry = z.infer<typeof TerminalMenuEntry>

/**
 * Separators count towards the 40 entries; a 41st makes the whole object invalid.
 */
export const TerminalMenuMark = z.object({
  paneId: boundedText(200).min(1),
  at: z.number(),
  /** Whether the menu opens even if a right click pastes. */
  isMenuWanted: z.boolean().optional(),
  items: z.array(TerminalMenuEntry).max(40),
})
export type TerminalMenuMark = z.infer<typeof TerminalMenuMark>
