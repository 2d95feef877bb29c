import type { Scheme } from '#core-model/appearance/app-themes'
import { READABLE_CONTRAST_RATIO } from '#core-model/appearance/colours'
import { normalizeFontSize, normalizeLineHeight } from '#core-model/appearance/fonts'
import type { BackspaceMode } from '#core-model/hosts/host-config'
import type { Resolved, ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import type { SettingsView } from '#contract/ipc/views/settings'
import type { TerminalOptions } from '#core-model/settings/settings-records'
import type { SessionAppearance } from '../appearance.ts'
import { cssFontFamily } from '../terminal/fonts.ts'
import { MATCH_APP_THEME_ID, resolveTheme } from '../themes.ts'

/** What a saved host, or one of its groups, sets for its terminals. */
export type HostLook = Pick<SessionAppearance, 'themeId' | 'fontFamily' | 'fontSize' | 'lineHeight'> & {
  backspace?: BackspaceMode
}

export function hostLook({ themeId, fontFamily, fontSize, lineHeight, backspace }: ResolvedHostConfig): HostLook {
  // A default is the setting as it was when the host was resolved, and must not hide a newer one.
  const own = <Value>({ value, source }: Resolved<Value>) => (source.kind === 'default' ? null : value) ?? undefined
  return {
    themeId: own(themeId),
    fontFamily: own(fontFamily),
    fontSize: own(fontSize),
    lineHeight: own(lineHeight),
    backspace: backspace.value ?? undefined,
  }
}

/** The pane's own choice, else its host's, else the setting. */
export function effectiveAppearance(settings: SettingsView, host: HostLook = {}, session: SessionAppearance = {}) {
  return {
    themeId: session.themeId ?? host.themeId ?? settings.terminalThemeId,
    fontFamily: session.fontFamily ?? host.fontFamily ?? settings.fontFamily,
    fontSize: normalizeFontSize(session.fontSize ?? host.fontSize ?? settings.fontSize, 'desktop'),
    lineHeight: normalizeLineHeight(session.lineHeight ?? host.lineHeight ?? settings.lineHeight),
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
  const { themeId, fontFamily, bell: _, ...look } = effectiveAppearance(settings, host, session)
  return {
    ...look,
    theme: resolveTheme(themeId, settings.customThemes, MATCH_APP_THEME_ID, scheme),
    fontFamily: cssFontFamily(fontFamily),
    backspace: host.backspace ?? 'del',
    ligatures: settings.ligatures,
    minimumContrastRatio: settings.keepTextReadable ? READABLE_CONTRAST_RATIO : 1,
    boldText: settings.boldText,
    macOptionIsMeta: settings.optionAsMeta,
    wordSeparator: settings.wordSeparators,
  }
}
