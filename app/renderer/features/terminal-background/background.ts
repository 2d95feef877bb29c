import { create } from 'zustand'
import { backgroundDim } from '#core-model/appearance/background'
import { invoke } from '../../bridge.ts'
import { onAppUnblocked } from '../../state/lock.ts'
import { currentSettings, followSettings } from '../../state/settings.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { registerTerminalAddon } from '../../workspace/runtime/addons.ts'
import type { AddonHooks, TerminalRuntime } from '../../workspace/runtime/runtimes.ts'
import './background.css'

/** It is put into a style, so nothing else passes. */
const DATA_URL = /^data:image\/(?:png|jpeg|webp);base64,[A-Za-z\d+/]*=*$/

/** The picture behind every terminal. */
export const useBackgroundImage = create<{ dataUrl: string | null }>(() => ({ dataUrl: null }))

/** For whoever has chosen or removed the picture. */
export async function refreshBackgroundImage(): Promise<void> {
  // Without it the terminals have their plain colour.
  const image = await invoke('terminalBackground.get').catch(() => null)
  useBackgroundImage.setState({ dataUrl: image && DATA_URL.test(image.dataUrl) ? image.dataUrl : null })
}

export function registerBackgroundPicture(): () => void {
  void refreshBackgroundImage()
  return stopAll(
    onAppUnblocked(() => void refreshBackgroundImage()),
    registerTerminalAddon({ order: 90, attach }),
  )
}

function attach(runtime: TerminalRuntime): AddonHooks {
  const { el, ctl } = runtime

  /** Megabytes of text for the style sheet to read: only when the picture itself has changed. */
  function hang(): void {
    const { dataUrl } = useBackgroundImage.getState()
    el.toggleAttribute('data-terminal-background-on', dataUrl !== null)
    el.style.setProperty('--picture', dataUrl && `url("${dataUrl}")`)
    dim()
  }

  function dim(): void {
    const { 'terminal.backgroundOpacity': percent, 'terminal.backgroundBlur': blur } = currentSettings()
    const opacity = useBackgroundImage.getState().dataUrl ? percent / 100 : 0
    const { imageWeight } = backgroundDim(runtime.options.theme, opacity)
    el.style.setProperty('--picture-opacity', `${imageWeight}`)
    el.style.setProperty('--picture-blur', `${blur}px`)
    // The picture is dimmed, not covered: the widget's colour ends with its cells, and would leave a bright frame.
    ctl.setOptions({ backgroundAlpha: imageWeight > 0 ? 0 : 1 })
  }

  hang()
  return {
    onOptions: dim,
    dispose: stopAll(
      useBackgroundImage.subscribe(({ dataUrl }, before) => dataUrl !== before.dataUrl && hang()),
      followSettings(['terminal.backgroundOpacity', 'terminal.backgroundBlur'], dim),
    ),
  }
}
