import {
  type ActionId,
  type ShortcutMap,
  type ShortcutSettings,
  effectiveShortcuts,
  shortcutOverrides,
} from '#core-model/settings/shortcuts'
import { platform } from '../bridge.ts'
import { overlayOpen } from '../kit/layers/key-target.ts'
import { noteChoice } from '../kit/layers/keyboard.ts'
import { useSettings } from '../state/settings.ts'
import {
  type ShortcutPlatform,
  eventToAccelerator,
  formatAccelerator,
  normalizeAccelerator,
  toShortcutPlatform,
} from './accelerators.ts'
import { runAction, yieldsToTerminal } from './actions.ts'
import { isFixedKey } from './rebinding.ts'

const NO_OVERRIDES: ShortcutSettings = { shortcuts: {}, shortcutsLocal: {} }

/** Without the bridge, a page counts as running on Linux. */
export const shortcutPlatform = (): ShortcutPlatform =>
  'velmarch' in globalThis ? toShortcutPlatform(platform()) : 'linux'

/** The current accelerator of an action; empty when it has none. */
export const shortcutOf = (settings: ShortcutSettings, id: string): string =>
  effectiveShortcuts(settings, shortcutPlatform())[id] ?? ''

export const useShortcut = (id: string): string => useSettings(({ settings }) => shortcutOf(settings, id))

/** The same, formatted for people. */
export const shortcutHintOf = (settings: ShortcutSettings, id: string): string =>
  formatAccelerator(shortcutOf(settings, id), shortcutPlatform())

export const useShortcutHint = (id: string): string => useSettings(({ settings }) => shortcutHintOf(settings, id))

/** Editors and shortcut recorders handle every key that is pressed inside them. */
export const keepsItsKeys = (target: EventTarget | null): boolean => isInside(target, '[data-shortcuts="local"]')
export const isInTerminal = (target: EventTarget | null): boolean => isInside(target, '.xterm')

/** While a dialog or a menu is open, no shortcut acts outside it: it would leave a form, or type behind the dialog. */
export const mayAct = (id?: ActionId): boolean => id === 'help.field' || id === 'lock.now' || !overlayOpen()

/** Stops the page from seeing the key; other listeners on the window still get it. */
export function takeKey(event: KeyboardEvent): void {
  event.preventDefault()
  event.stopPropagation()
}

/** Actions that a held key repeats. */
const STEPS = /^(zoom|tab\.(next|prev)$|pane\.focus)/

interface DispatcherOptions {
  platform: ShortcutPlatform
  /** Undefined until the settings are loaded. */
  getSettings: () => ShortcutSettings | undefined
}

/** Creates a key-down listener for the window's capture phase. */
export function createShortcutDispatcher({ platform, getSettings }: DispatcherOptions): (event: KeyboardEvent) => void {
  let table: { settings: ShortcutSettings; bindings: Map<string, Binding> } | undefined
  return (event) => {
    const accelerator = eventToAccelerator(event)
    if (!accelerator || keepsItsKeys(event.target)) return
    const settings = getSettings() ?? NO_OVERRIDES
    if (table?.settings !== settings) table = { settings, bindings: bindingsOf(settings, platform) }
    const binding = table.bindings.get(accelerator)
    if (!binding || yieldsTo(event.target, binding) || !mayAct(binding.id)) return
    // A key that is held down closes one tab, not all.
    if (!(event.repeat && !STEPS.test(binding.id)) && !runAction(binding.id)) return
    takeKey(event)
    noteChoice()
  }
}

interface Binding {
  id: ActionId
  /** Whether a focused terminal gets the key instead. */
  yields: boolean
  /** Whether a program that has the whole screen gets it. */
  yieldsToProgram: boolean
}

/** Keys that terminals pass on to programs. Ctrl+S saves in an editor, and F2 opens the settings of a monitor. */
const PROGRAM_KEY = /^(?:Ctrl\+(?:Alt\+)?[A-Z]|F\d\d?)$/
/** They are about the terminal with its program: a broadcast ends with the key that began it at a prompt. */
const NOT_FOR_PROGRAMS: readonly ActionId[] = ['lock.now', 'broadcast.toggle', 'pane.close']

/** Not keys that the person chose, nor those with Cmd, which no terminal program sees. */
export const isLeftToTerminal = (id: string, accelerator: string, chosen: ShortcutMap): boolean =>
  yieldsToTerminal(id) && accelerator !== '' && !chosen[id] && !accelerator.includes('Cmd')

/** Whether the key of an action would go to the focused terminal now. */
export function isTakenByTerminal(id: string): boolean {
  const { settings } = useSettings.getState()
  const isLeft = isLeftToTerminal(id, shortcutOf(settings, id), shortcutOverrides(settings))
  return isLeft && isInTerminal(document.activeElement)
}

function bindingsOf(settings: ShortcutSettings, platform: ShortcutPlatform): Map<string, Binding> {
  const chosen = shortcutOverrides(settings)
  const bound = Object.entries(effectiveShortcuts(settings, platform)) as [ActionId, string][]
  return new Map(
    // Earlier versions let people assign them.
    bound
      .filter(([, text]) => !isFixedKey(text, platform))
      .map(([id, text]) => {
        const accelerator = normalizeAccelerator(text, platform)
        const yieldsToProgram = !chosen[id] && !NOT_FOR_PROGRAMS.includes(id) && PROGRAM_KEY.test(accelerator)
        return [accelerator, { id, yields: isLeftToTerminal(id, accelerator, chosen), yieldsToProgram }]
      }),
  )
}

const yieldsTo = (target: EventTarget | null, { yields, yieldsToProgram }: Binding): boolean =>
  isInTerminal(target) && (yields || (yieldsToProgram && isInside(target, '[data-full-screen]')))

const isInside = (target: EventTarget | null, selector: string): boolean =>
  target instanceof Element && target.closest(selector) !== null
