/*
 * Works out how a terminal looks and behaves from three layers: the pane's own values, those of
 * its host and the settings. hostLook reduces a resolved host to what may override the settings,
 * effectiveAppearance picks a value for each field, and terminalOptions converts the picks for the
 * widget and adds options that no pane can override. Nothing is stored here, so callers compute
 * the result again after a change.
 */
import type { Scheme } from '#core-model/appearance/app-themes'
import { normalizeFontSize, normalizeLineHeight } from '#core-model/appearance/fonts'
import type { BackspaceMode } from '#core-model/hosts/host-config'
import type { Resolved, ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import type { SettingsView } from '#contract/ipc/views/settings'
import type { TerminalOptions } from '#core-model/settings/settings-records'
import type { SessionAppearance } from '../appearance.ts'
import { highlightConfig, minimumContrast } from '../highlight/config.ts'
import { cssFontFamily } from '../terminal/fonts.ts'
import { themeById } from '../themes.ts'

/** Settings of a saved host, or of its groups, for its terminals. */
export type HostLook = Pick<
  SessionAppearance,
  'themeId' | 'fontFamily' | 'fontSize' | 'lineHeight' | 'smartHighlight'
> & {
  backspace?: BackspaceMode
  /** False turns completion off. A host cannot turn it on if the settings turn it off. */
  autocomplete?: boolean
}

export function hostLook(host: ResolvedHostConfig): HostLook {
  // A default is the setting at the time when the host was resolved, and must not override a newer one.
  const own = <Value>({ value, source }: Resolved<Value>) => (source.kind === 'default' ? null : value) ?? undefined
  // A font size of 14 from a default becomes undefined and lets a newer setting of 16 through,
  // while 14 from another source is kept. `backspace` skips this test and keeps even a default, as
  // terminalOptions has no setting to fall back to for it.
  return {
    themeId: own(host.themeId),
    fontFamily: own(host.fontFamily),
    fontSize: own(host.fontSize),
    lineHeight: own(host.lineHeight),
    smartHighlight: own(host.smartHighlight),
    backspace: host.backspace.value ?? undefined,
    autocomplete: own(host.autocomplete),
  }
}

/** The pane's own value, else the host's, else the setting. */
export function effectiveAppearance(settings: SettingsView, host: HostLook = {}, session: SessionAppearance = {}) {
  // Only null and undefined fall through, so a pane's `cursorBlink` of false wins over a setting
  // of true. Sizes are normalized after the choice, whichever layer they come from. The fields
  // from `cursorStyle` on have no host step.
  return {
    themeId: session.themeId ?? host.themeId ?? settings.terminalThemeId,
    fontFamily: session.fontFamily ?? host.fontFamily ?? settings.fontFamily,
    fontSize: normalizeFontSize(session.fontSize ?? host.fontSize ?? settings.fontSize, 'desktop'),
    lineHeight: normalizeLineHeight(session.lineHeight ?? host.lineHeight ?? settings.lineHeight),
    smartHighlight: session.smartHighlight ?? host.smartHighlight ?? settings.smartHighlight.enabled,
    cursorStyle: session.cursorStyle ?? settings.cursorStyle,
    cursorBlink: session.cursorBlink ?? settings.cursorBlink,
    scrollback: session.scrollback ?? settings.scrollback,
    bell: session.bell ?? settings.bell,
    boldIsBright: session.boldIsBright ?? settings.boldIsBright,
  }
}

export function terminalOptions(
  settings: SettingsView,
  host: HostLook,
  session: SessionAppearance,
  scheme: Scheme,
): TerminalOptions {
  // `bell` is taken out to keep it from the widget's options; what stays in `look` is passed on
  // unchanged.
  const { themeId, fontFamily, smartHighlight, bell: _, ...look } = effectiveAppearance(settings, host, session)
  // applyOptions compares this object with the previous one as JSON, so a value that JSON leaves
  // out, such as a function, could change without being applied.
  return {
    ...look,
    theme: themeById(themeId, settings.customThemes, scheme),
    fontFamily: cssFontFamily(fontFamily),
    backspace: host.backspace ?? 'del',
    ligatures: settings.ligatures,
    minimumContrastRatio: minimumContrast(settings),
    highlight: highlightConfig(settings, smartHighlight),
    localEcho: settings['terminal.localEcho'],
    boldText: settings.boldText,
    macOptionIsMeta: settings.optionAsMeta,
    wordSeparator: settings.wordSeparators,
  }
}
