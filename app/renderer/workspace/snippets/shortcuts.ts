import { type ActionId, type ShortcutSettings, effectiveShortcuts } from '#core-model/settings/shortcuts'
import type { Settings } from '#core-model/settings/settings'
import { invoke } from '../../bridge.ts'
import { type ShortcutPlatform, eventToAccelerator, normalizeAccelerator } from '../../commands/accelerators.ts'
import { isInTerminal, takeKey } from '../../commands/shortcuts.ts'
import { currentSettings, patchSettings } from '../../state/settings.ts'
import { without } from '../../state/without.ts'
import { notifyError } from '../notices.ts'
import { tabOps } from '../tab-ops.ts'
import { type Snippet, sendWithDefaults } from './sending.ts'
import { targetAt } from './targets.ts'

type SnippetShortcuts = Settings['snippetShortcuts']

/** Why a key cannot be used for a snippet. */
export type ShortcutProblem =
  | { kind: 'modifier' }
  | { kind: 'app'; actionId: ActionId }
  | { kind: 'snippet'; snippetId: string }
  | { kind: 'terminal' }

const HAS_COMMAND_MODIFIER = /^(?:Ctrl|Cmd|Alt)\+/
const FUNCTION_KEY = /^(?:.*\+)?F\d\d?$/
/** Keys that shells and terminal programs use: one modifier with a key of every keyboard. */
const TERMINAL_KEY =
  /^(?:Ctrl|Alt)\+(?:[A-Z\d[\]\\^_@/.,;'`=-]|Space|Backspace|Delete|Left|Right|Up|Down|Home|End|Enter|Escape)$/

/** Expects a normalized accelerator. */
function terminalOwns(key: string): 'modifier' | 'terminal' | undefined {
  if (!HAS_COMMAND_MODIFIER.test(key) && !FUNCTION_KEY.test(key)) return 'modifier'
  return TERMINAL_KEY.test(key) ? 'terminal' : undefined
}

export function snippetShortcutProblem(
  accelerator: string,
  snippetId: string,
  settings: ShortcutSettings & { snippetShortcuts: SnippetShortcuts },
  platform: ShortcutPlatform,
): ShortcutProblem | undefined {
  const key = normalizeAccelerator(accelerator, platform)
  const isSame = (other: string) => other !== '' && normalizeAccelerator(other, platform) === key
  const owner = terminalOwns(key)
  if (owner === 'modifier') return { kind: owner }

  const bound = Object.entries(effectiveShortcuts(settings, platform)) as [ActionId, string][]
  const action = bound.find(([, other]) => isSame(other))
  if (action) return { kind: 'app', actionId: action[0] }
  const snippet = Object.entries(settings.snippetShortcuts).find(([id, other]) => id !== snippetId && isSame(other))
  if (snippet) return { kind: 'snippet', snippetId: snippet[0] }
  return owner && { kind: owner }
}

export function withSnippetShortcut(map: SnippetShortcuts, snippetId: string, accelerator: string): SnippetShortcuts {
  return accelerator ? { ...map, [snippetId]: accelerator } : without(map, snippetId)
}

/** Call this before snippets are deleted. Returns what gives them their keys back, if no other snippet has them by then. */
export function shortcutsToRestore(snippetIds: readonly string[]): () => Promise<void> {
  const lost = Object.entries(currentSettings().snippetShortcuts).filter(([id]) => snippetIds.includes(id))
  return async () => {
    const { snippetShortcuts } = currentSettings()
    const taken = new Set(Object.values(snippetShortcuts))
    const free = lost.filter(([, key]) => !taken.has(key))
    if (free.length > 0) await patchSettings({ snippetShortcuts: { ...snippetShortcuts, ...Object.fromEntries(free) } })
  }
}

/** Call this for deleted snippets, whose keys could otherwise not be used again. */
export async function freeShortcuts(snippetIds: readonly string[]): Promise<void> {
  const { snippetShortcuts } = currentSettings()
  if (snippetIds.some((id) => id in snippetShortcuts))
    await patchSettings({ snippetShortcuts: without(snippetShortcuts, ...snippetIds) })
}

interface DispatcherOptions {
  platform: ShortcutPlatform
  getShortcuts: () => SnippetShortcuts
}

/**
 * Creates a key-down listener for the window's capture phase, to be added after that for the application's own
 * shortcuts. It runs snippets while a terminal has the focus.
 */
export function createSnippetShortcutDispatcher({ platform, getShortcuts }: DispatcherOptions) {
  return (event: KeyboardEvent): void => {
    if (event.defaultPrevented || !isInTerminal(event.target)) return
    const pressed = eventToAccelerator(event)
    const key = pressed && normalizeAccelerator(pressed, platform)
    const pane = tabOps.focusedPane()
    if (!key || terminalOwns(key) || pane?.kind !== 'terminal') return
    const found = Object.entries(getShortcuts()).find(([, other]) => normalizeAccelerator(other, platform) === key)
    if (!found) return
    takeKey(event)
    if (!event.repeat) runStored(found[0], pane.paneId).catch(notifyError)
  }
}

async function runStored(id: string, paneId: string): Promise<void> {
  const snippet = await invoke('entities.get', { id })
  if (snippet?.type === 'snippet') sendWithDefaults(snippet satisfies Snippet, 'run', targetAt(paneId, snippet))
}
