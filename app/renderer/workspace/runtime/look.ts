import { messageOf } from '#core-model/errors'
import type { TerminalOptions } from '#core-model/settings/settings-records'
import { appScheme } from '../../theme/theme.ts'
import { queryClient, resolvedHostQuery } from '../../state/queries.ts'
import { currentSettings, useSettings } from '../../state/settings.ts'
import {
  clearSessionAppearance,
  getSessionAppearance,
  setHostTheme,
  setSessionAppearance,
  useSessionAppearance,
} from '../appearance.ts'
import { hostIdOf } from '../panes.ts'
import { paneStatus } from '../status.ts'
import { tabs } from '../tabs.ts'
import { effectiveAppearance, hostLook, terminalOptions } from './options.ts'
import { type TerminalRuntime, logger, runtimes } from './runtimes.ts'

export const effectiveAppearanceOf = (paneId: string) =>
  effectiveAppearance(currentSettings(), runtimes.get(paneId)?.host, getSessionAppearance(paneId))

export function useEffectiveAppearance(paneId: string) {
  const settings = useSettings((state) => state.settings)
  return effectiveAppearance(settings, runtimes.get(paneId)?.host, useSessionAppearance(paneId))
}

export function optionsOf(paneId: string): TerminalOptions {
  const settings = currentSettings()
  const { host = {}, previewedThemeId } = runtimes.get(paneId) ?? {}
  const preview = previewedThemeId !== undefined && { themeId: previewedThemeId ?? undefined }
  return terminalOptions(settings, host, { ...getSessionAppearance(paneId), ...preview }, appScheme(settings.appTheme))
}

function applyOptions(runtime: TerminalRuntime): void {
  const { paneId, options: before } = runtime
  const options = optionsOf(paneId)
  // Called for every changed setting, and setting options makes the widget measure and draw everything again.
  if (JSON.stringify(options) === JSON.stringify(before)) return
  runtime.options = options
  runtime.ctl.setOptions(options)
  for (const { hooks } of runtime.addons) hooks.onOptions?.(options)

  const { id: themeId, background } = options.theme
  if (themeId !== before.theme.id || background !== before.theme.background)
    logger.info('terminal theme applied', { paneId, themeId, background, from: themeSource(runtime) })
}

export const applySettingsToAll = (): void => runtimes.forEach(applyOptions)

/**
 * Previews a theme without keeping it. Null previews the pane without a theme of its own; undefined ends the preview.
 */
export function previewSessionTheme(paneId: string, themeId?: string | null): void {
  const runtime = runtimes.get(paneId)
  if (!runtime) return
  runtime.previewedThemeId = themeId
  applyOptions(runtime)
}

/** Null returns to the theme of the host or the settings. `source` is only logged. */
export function commitSessionTheme(paneId: string, themeId: string | null, source: string): void {
  logger.info('session theme committed', { paneId, theme: themeId ?? 'default', source })
  if (themeId === null) clearSessionAppearance(paneId, 'themeId')
  else setSessionAppearance(paneId, { themeId })
  previewSessionTheme(paneId)
}

/** Never fails: on an error, the terminal keeps its options. */
export async function loadHostOverrides(runtime: TerminalRuntime): Promise<void> {
  const pane = tabs.getPane(runtime.paneId)
  const hostId = pane && hostIdOf(pane)
  if (!hostId) return
  try {
    const resolved = await queryClient.fetchQuery(resolvedHostQuery(hostId))
    const charset = resolved.charset.value ?? 'UTF-8'
    // A running session keeps the character set with which it was connected, once something of it was shown.
    if (pane.kind === 'terminal' && (paneStatus(runtime.paneId).state !== 'ready' || !runtime.hasOutput))
      runtime.charsetDecoder =
        charset === 'UTF-8' ? undefined : (await import('#core-model/terminal/charsets')).createDecoder(charset)
    if (!runtimes.has(runtime.paneId)) return
    runtime.host = hostLook(resolved)
    setHostTheme(runtime.paneId, runtime.host.themeId ?? null)
    applyOptions(runtime)
  } catch (error) {
    logger.debug('hosts.resolve failed; using app settings', { error: messageOf(error) })
  }
}

function themeSource({ paneId, host, previewedThemeId }: TerminalRuntime): string {
  if (previewedThemeId !== undefined) return 'preview'
  return getSessionAppearance(paneId).themeId ? 'session' : host.themeId ? 'host' : 'app'
}
