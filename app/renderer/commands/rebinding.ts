import { ACTION_IDS, type ActionId, DEFAULT_SHORTCUTS, type ShortcutMap } from '#core-model/settings/shortcuts'
import { type ShortcutPlatform, normalizeAccelerator, partsOf } from './accelerators.ts'

/** The other actions with this key. */
export function conflictsFor(map: ShortcutMap, actionId: ActionId, accelerator: string, platform: string): ActionId[] {
  const wanted = normalizeAccelerator(accelerator, platform)
  if (wanted === '') return []
  return ACTION_IDS.filter((id) => id !== actionId && normalizeAccelerator(map[id] ?? '', platform) === wanted)
}

/** They interrupt, copy, paste, open a window and explain a field, everywhere. */
const FIXED = ['Ctrl+C', 'CmdOrCtrl+C', 'CmdOrCtrl+Shift+C', 'CmdOrCtrl+Shift+V', 'CmdOrCtrl+Shift+N', 'F1']

/** Whether the key must keep its own meaning. */
export const isFixedKey = (accelerator: string, platform: string): boolean =>
  FIXED.some((key) => normalizeAccelerator(key, platform) === normalizeAccelerator(accelerator, platform))

/** A key that types text needs Ctrl, Cmd or Alt; a function key may be used alone. */
export function isValidAccelerator(accelerator: string, platform: string): boolean {
  const parts = partsOf(normalizeAccelerator(accelerator, platform))
  const key = parts.pop() ?? ''
  if (/^(?:Ctrl|Cmd|Alt|Shift|)$/.test(key)) return false
  return /^F\d\d?$/.test(key) || parts.some((modifier) => modifier !== 'Shift')
}

/** The default key needs no override; the actions in `unbind` lose their key. */
export function rebind(
  overrides: ShortcutMap,
  actionId: ActionId,
  accelerator: string,
  unbind: readonly ActionId[],
  platform: ShortcutPlatform,
): ShortcutMap {
  return {
    ...resetBinding(overrides, actionId),
    ...(accelerator !== DEFAULT_SHORTCUTS[platform][actionId] && { [actionId]: accelerator }),
    ...Object.fromEntries(unbind.map((id) => [id, ''])),
  }
}

export function resetBinding(overrides: ShortcutMap, actionId: ActionId): ShortcutMap {
  const { [actionId]: _, ...others } = overrides
  return others
}
