/*
 * Builds two menu entries for a terminal pane, one for its appearance and one that switches smart
 * highlighting for this pane alone.
 */
import { i18n } from '../i18n/i18n.ts'
import type { ActionEntry, CheckEntry } from '../kit/layers/menu-entries.ts'
import { setSessionAppearance } from './appearance.ts'
import { effectiveAppearanceOf } from './runtime/look.ts'
import { showSessionAppearance } from './terminal-ui.ts'

export const appearanceMenuEntry = (paneId: string): ActionEntry => ({
  id: 'appearance',
  label: i18n.t('terminal:menu.appearance'),
  onSelect: () => showSessionAppearance(paneId),
})

export function smartHighlightMenuEntry(paneId: string): CheckEntry {
  // Read once, when the entry is built, so selecting it sets the opposite of what the menu showed.
  const checked = effectiveAppearanceOf(paneId).smartHighlight
  return {
    id: 'smartHighlight',
    label: i18n.t('terminal:menu.smartHighlight'),
    checked,
    onSelect: () => setSessionAppearance(paneId, { smartHighlight: !checked }),
  }
}
