import type { SettingsView } from '#contract/ipc/views/settings'
import { READABLE_CONTRAST_RATIO } from '#core-model/appearance/colours'
import type { TerminalOptions } from '#core-model/settings/settings-records'

export type HighlightConfig = NonNullable<TerminalOptions['highlight']>

export const NO_HIGHLIGHT: HighlightConfig = { smart: false, off: [], rules: [] }

/** `smart` is given where a pane or its host has decided otherwise than the settings. */
export function highlightConfig(settings: SettingsView, smart = settings.smartHighlight.enabled): HighlightConfig {
  const { smartHighlight, keywordHighlight } = settings
  return { smart, off: smartHighlight.off, rules: keywordHighlight.enabled ? keywordHighlight.rules : [] }
}

export const minimumContrast = ({ keepTextReadable }: SettingsView): number =>
  keepTextReadable ? READABLE_CONTRAST_RATIO : 1
