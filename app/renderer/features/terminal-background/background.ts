import { create } from 'zustand'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { backgroundDim } from '#core-model/appearance/background'
import { invoke } from '../../bridge.ts'
import { onAppUnblocked } from '../../state/lock.ts'
import { currentSettings, followSettings } from '../../state/settings.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { registerTerminalAddon } from '../../workspace/runtime/addons.ts'
import type { AddonHooks, TerminalRuntime } from '../../workspace/runtime/runtimes.ts'
import './background.css'

/** Anything else is refused, because the URL becomes part of a style sheet. */
const DATA_URL = /^data:image\/(?:png|jpeg|webp);base64,[A-Za-z\d+/]*=*$/

/** One rule for all terminals. Not a CSS variable, which the browser drops above 2 MiB. */
const pictureSheet = new CSSStyleSheet()
document.adoptedStyleSheets.push(pictureSheet)

const otherWindows = new BroadcastChannel('velmarch.terminal-background')

/** The background image of all terminals. */
export const useBackgroundImage = create<{ image: InvokeAnswer<'terminalBackground.get'> }>(() => ({ image: null }))

/** Call this after choosing or removing the image: every window then updates. */
export function announceBackgroundImage(): Promise<void> {
  otherWindows.postMessage(null)
  return refreshBackgroundImage()
}

export async function refreshBackgroundImage(): Promise<void> {
  // On an error, terminals have their plain colour.
  const answer = await invoke('terminalBackground.get').catch(() => null)
  const image = answer && DATA_URL.test(answer.dataUrl) ? answer : null
  // Parsing megabytes of CSS is slow, so it happens only if the image has changed.
  if (image?.dataUrl === useBackgroundImage.getState().image?.dataUrl) return
  pictureSheet.replaceSync(
    image ? `[data-terminal-background-on]::before { background-image: url("${image.dataUrl}") }` : '',
  )
  useBackgroundImage.setState({ image })
}

export function registerBackgroundPicture(): () => void {
  const refresh = () => void refreshBackgroundImage()
  refresh()
  otherWindows.addEventListener('message', refresh)
  return stopAll(
    () => otherWindows.removeEventListener('message', refresh),
    onAppUnblocked(refresh),
    registerTerminalAddon({ order: 90, attach }),
  )
}

function attach(runtime: TerminalRuntime): AddonHooks {
  const { el, ctl } = runtime

  function dim(): void {
    const { 'terminal.backgroundOpacity': percent, 'terminal.backgroundBlur': blur } = currentSettings()
    const hasImage = useBackgroundImage.getState().image !== null
    const { imageWeight } = backgroundDim(runtime.options.theme, hasImage ? percent / 100 : 0)
    el.toggleAttribute('data-terminal-background-on', hasImage)
    el.style.setProperty('--picture-opacity', `${imageWeight}`)
    el.style.setProperty('--picture-blur', `${blur}px`)
    // The image itself is dimmed, not covered: the terminal's colour ends with its cells, and would leave a bright
    // frame.
    ctl.setOptions({ backgroundAlpha: imageWeight > 0 ? 0 : 1 })
  }

  dim()
  return {
    onOptions: dim,
    dispose: stopAll(
      useBackgroundImage.subscribe(dim),
      followSettings(['terminal.backgroundOpacity', 'terminal.backgroundBlur'], dim),
    ),
  }
}
