/*
 * Turns a right click in a page into a paste or a context menu. The page describes its menu in a
 * mark, a JSON text in an attribute of its root element. The handler takes the mark, checks its
 * size, shape and age, and then pastes or builds the menu from its entries. AI entries pass only
 * as far as the AI state allows, whatever the mark contains.
 */
import { type TerminalMenuEntry, TerminalMenuMark } from '#contract/ipc/views/menu'
import type { AiAvailability } from '#core-model/ai/ai-endpoint'
import {
  TERMINAL_MENU_AI,
  TERMINAL_MENU_MARK_ATTR,
  TERMINAL_MENU_MARK_MAX_AGE_MS,
  TERMINAL_MENU_PASTE_ID,
} from '#core-model/terminal/terminal-menu'
import type { MenuEntry, ShellWindow } from '../../desktop/desktop-shell.ts'

type AiState = AiAvailability['state']

const MAX_MARK_LENGTH = 16_384
/**
 * An id that starts with ai. and is in no list here is dropped in every state.
 */
const AI_ENTRIES_ALLOWED: Record<AiState, string[]> = {
  off: [],
  'needs-setup': [TERMINAL_MENU_AI.setup],
  ready: [TERMINAL_MENU_AI.write, TERMINAL_MENU_AI.ask],
}
/** Reads and deletes the mark that the page left at a right click. */
const TAKE_MARK = `((root, name) => {
  const mark = root.getAttribute(name)
  root.removeAttribute(name)
  return mark
})(document.documentElement, '${TERMINAL_MENU_MARK_ATTR}')`

export interface ContextMenuDeps {
  run(paneId: string, id: string): void
  rightClick(): 'menu' | 'paste'
  ai(): AiState
  now(): number
}

/** Handles a right click. Only a terminal leaves a mark; elsewhere nothing happens. */
export async function handleContextMenu(
  page: Pick<ShellWindow, 'run' | 'edit' | 'popupMenu'>,
  deps: ContextMenuDeps,
): Promise<void> {
  // The page has closed, so it needs no menu.
  const mark = parseMark(await page.run(TAKE_MARK).catch(() => null))
  if (!mark) return
  const age = deps.now() - mark.at
  // Both ends are allowed: with a limit of 1000 ms and a clock at 5000, marks from 4000 to 5000
  // count, while 3999 and 5001 do not.
  if (age < 0 || age > TERMINAL_MENU_MARK_MAX_AGE_MS) return
  if (deps.rightClick() === 'paste' && !mark.isMenuWanted) page.edit('paste')
  else page.popupMenu(buildTerminalMenu(mark, (paneId, id) => deps.run(paneId, id), deps.ai()))
}

function parseMark(raw: unknown): TerminalMenuMark | undefined {
  if (typeof raw !== 'string' || raw.length > MAX_MARK_LENGTH) return undefined
  try {
    return TerminalMenuMark.parse(JSON.parse(raw))
  } catch {
    return undefined
  }
}

/** Removes the entries that the state forbids, and separators that have nothing left to separate. */
function gateAiEntries(items: readonly TerminalMenuEntry[], state: AiState): TerminalMenuEntry[] {
  // Takes undefined too, because the line that drops separators looks up the entry before index 0.
  const isItem = (entry: TerminalMenuEntry | undefined) => entry !== undefined && 'id' in entry
  const kept = items.filter(
    (entry) => !isItem(entry) || !entry.id.startsWith('ai.') || AI_ENTRIES_ALLOWED[state].includes(entry.id),
  )
  // Without any item this is -1, so the slice and the menu are empty.
  const last = kept.findLastIndex(isItem)
  // With AI off, "- copy paste - - find -" becomes "copy paste - find": the first separator
  // follows nothing, the second of the pair follows a separator, and the slice cuts off the last.
  return kept.slice(0, last + 1).filter((entry, index) => isItem(entry) || isItem(kept[index - 1]))
}

function buildTerminalMenu(mark: TerminalMenuMark, run: ContextMenuDeps['run'], state: AiState): MenuEntry[] {
  return gateAiEntries(mark.items, state).map((entry) => {
    if (!('id' in entry)) return { kind: 'separator' }
    const { id, label, keys, disabled, checked } = entry
    const item = { kind: 'item', label, accelerator: keys } as const
    // The role takes the place of click, so choosing paste never calls run.
    if (id === TERMINAL_MENU_PASTE_ID) return { ...item, role: 'paste' }
    return { ...item, enabled: !disabled, ...(checked !== undefined && { checked }), click: () => run(mark.paneId, id) }
  })
}
