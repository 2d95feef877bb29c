/*
 * Reduces the settings to what the highlighter takes as input: rule sets, keyword rules and a
 * contrast ratio.
 */
import type { SettingsView } from '#contract/ipc/views/settings'
import { READABLE_CONTRAST_RATIO } from '#core-model/appearance/colours'
import type { TerminalOptions } from '#core-model/settings/settings-records'

export type HighlightConfig = NonNullable<TerminalOptions['highlight']>

export const NO_HIGHLIGHT: HighlightConfig = { smart: false, off: [], rules: [] }

/** Pass `smart` if a pane or its host overrides the setting. */
export function highlightConfig(settings: SettingsView, smart = settings.smartHighlight.enabled): HighlightConfig {
  const { smartHighlight, keywordHighlight } = settings
  // The two switches are independent: keyword rules still apply when `smart` is false.
  return { smart, off: smartHighlight.off, rules: keywordHighlight.enabled ? keywordHighlight.rules : [] }
}

/**
 * A ratio of 1 holds for any two colours, so it demands nothing.
 */
export const minimumContrast = ({ keepTextReadable }: SettingsView): number =>
  keepTextReadable ? READABLE_CONTRAST_RATIO : 1
