import { create } from 'zustand'
import { backgroundDim } from '#core-model/appearance/background'
import { messageOf } from '#core-model/errors'
import type { TerminalOptions } from '#core-model/settings/settings-records'
import { invoke } from '../../bridge.ts'
import { appScheme } from '../../theme/theme.ts'
import { currentSettings } from '../../state/settings.ts'
import { getSessionAppearance, setHostTheme } from '../appearance.ts'
import { hostIdOf } from '../panes.ts'
import { tabs } from '../tabs.ts'
import { type HostLook, effectiveAppearance, hostLook, terminalOptions } from './options.ts'
import { type TerminalRuntime, logger, runtimes } from './runtimes.ts'

/** It is put into a style, so nothing else passes. */
const DATA_URL = /^data:image\/(?:png|jpeg|webp);base64,[A-Za-z\d+/]*=*$/

/** The picture behind every terminal. */
export const useBackgroundImage = create<{ dataUrl: string | null }>(() => ({ dataUrl: null }))

export async function refreshBackgroundImage(): Promise<void> {
  // Without it the terminals have their plain colour.
  const image = await invoke('terminalBackground.get').catch(() => null)
  useBackgroundImage.setState({ dataUrl: image && DATA_URL.test(image.dataUrl) ? image.dataUrl : null })
}

export const effectiveAppearanceOf = (paneId: string) =>
  effectiveAppearance(currentSettings(), runtimes.get(paneId)?.host, getSessionAppearance(paneId))

export function optionsOf(paneId: string, host: HostLook): TerminalOptions {
  const settings = currentSettings()
  const options = terminalOptions(settings, host, getSessionAppearance(paneId), appScheme(settings.appTheme))
  const opacity = useBackgroundImage.getState().dataUrl ? settings['terminal.backgroundOpacity'] / 100 : 0
  return { ...options, backgroundAlpha: backgroundDim(options.theme, opacity).overlayAlpha }
}

export function applyOptions(runtime: TerminalRuntime): void {
  const options = optionsOf(runtime.paneId, runtime.host)
  paintBackground(runtime.el, options.theme.background)
  // Any setting's change comes by here, and the widget would measure and draw itself anew for each.
  if (JSON.stringify(options) !== JSON.stringify(runtime.options)) runtime.ctl.setOptions(options)
  runtime.options = options
  for (const { hooks } of runtime.addons) hooks.onOptions?.(options)
}

export const applySettingsToAll = (): void => runtimes.forEach(applyOptions)

/** Never fails: the terminal keeps what it had. */
export async function loadHostOverrides(runtime: TerminalRuntime): Promise<void> {
  const pane = tabs.getPane(runtime.paneId)
  const hostId = pane && hostIdOf(pane)
  if (!hostId) return
  try {
    const resolved = await invoke('hosts.resolve', { hostId })
    const charset = resolved.charset.value ?? 'UTF-8'
    // A running session keeps the charset that it was opened with.
    if (pane.kind === 'terminal' && pane.sessionId === null)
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

/** For runtime.css, which draws what lies behind and around the cells. */
function paintBackground(element: HTMLElement, colour: string): void {
  const { dataUrl } = useBackgroundImage.getState()
  const { 'terminal.backgroundOpacity': opacity, 'terminal.backgroundBlur': blur } = currentSettings()
  element.style.setProperty('--ground', colour)
  element.toggleAttribute('data-terminal-background-on', dataUrl !== null)
  element.style.setProperty('--picture', dataUrl && `url("${dataUrl}")`)
  element.style.setProperty('--picture-opacity', `${opacity}%`)
  element.style.setProperty('--picture-blur', `${blur}px`)
}
