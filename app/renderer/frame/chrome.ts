/*
 * Keeps how the window is framed, and its current state, in one store for the title bar to draw
 * from. The style and the side of the buttons come from the page's query once, when the module
 * loads. The state starts with assumed values, until `subscribeWindowState` replaces them with
 * those of the main process and copies them to the root element. Requests go the other way through
 * `invoke`.
 */
import { create } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import type { ChromeStyle, TitleBarLook, WindowControlAction, WindowState } from '#contract/ipc/views/window'
import type { Scheme } from '#core-model/appearance/app-themes'
import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { invoke, on } from '../bridge.ts'
import { UI_SCALE_ROOT_PX, type UiScale } from '../theme/scale.ts'
import { ignoreFailure, mirror } from '../state/subscriptions.ts'

export type ControlsSide = 'left' | 'right'

/** Chosen by the main process before it creates the window, and constant for the page. */
export interface WindowChrome {
  style: ChromeStyle
  controls: ControlsSide
}

export const NEW_WINDOW_ACCELERATOR = 'CmdOrCtrl+Shift+N'
/** At a root font size of 16 px, including its bottom border. */
const TITLEBAR_HEIGHT_PX = 40
/**
 * 'system' is missing here because it is what every other value falls back to.
 */
const OWN_STYLES = ['overlay', 'inset', 'frameless'] as const

const logger = createLogger('windows')

export const useChromeStore = create<WindowChrome & { state: WindowState }>(() => ({
  ...readWindowChrome(location.search),
  state: { focused: true, maximized: false, fullscreen: false },
}))

/**
 * The selector builds a new object each time; the shallow comparison keeps a change of `state`
 * from redrawing its users.
 */
export const useWindowChrome = (): WindowChrome =>
  useChromeStore(useShallow(({ style, controls }) => ({ style, controls })))
export const useWindowState = (): WindowState => useChromeStore(({ state }) => state)

/**
 * "?chrome=inset&controls=left" gives inset and left; an empty query gives system and right.
 */
function readWindowChrome(search: string): WindowChrome {
  const query = new URLSearchParams(search)
  return {
    style: OWN_STYLES.find((style) => style === query.get('chrome')) ?? 'system',
    controls: query.get('controls') === 'left' ? 'left' : 'right',
  }
}

/**
 * Reads the store, so it has to run after a change has been set. The full screen attribute is
 * removed rather than set to false, so its mere presence can be matched.
 */
export function applyWindowChrome(root = document.documentElement): void {
  const { style, state } = useChromeStore.getState()
  root.dataset['chrome'] = style
  if (state.fullscreen) root.dataset['fullscreen'] = 'true'
  else delete root.dataset['fullscreen']
}

export function subscribeWindowState(): () => void {
  return mirror<WindowState>(
    async () => (await invoke('window.chrome')).state,
    (listener) => on('window.state', listener),
    (state) => {
      useChromeStore.setState({ state })
      applyWindowChrome()
    },
  )
}

export const windowControl = (action: WindowControlAction): void => ignoreFailure(invoke('window.control', { action }))

export function openNewWindow(): void {
  invoke('window.new').catch((error: unknown) => logger.warn('window.new failed', { error: messageOf(error) }))
}

/**
 * 40 / 16 is 2.5 times the root size, rounded down: a root of 18 px gives 45, one of 15 px gives
 * 37.
 */
const titleBarHeightPx = (scale: UiScale): number => Math.floor((TITLEBAR_HEIGHT_PX / 16) * UI_SCALE_ROOT_PX[scale])

/** The main process ignores colours that are not six hexadecimal digits. */
function titleBarColors(root = document.documentElement): Omit<TitleBarLook, 'scheme' | 'height'> {
  const style = getComputedStyle(root)
  const colors = Object.entries({ color: 'surface', symbolColor: 'fg', inactiveSymbolColor: 'muted' }).map(
    ([field, name]) => [field, style.getPropertyValue(`--velmarch-${name}`).trim().toLowerCase()] as const,
  )
  // A colour in another form is left out of the message: "#1A2B3C" is sent in lower case, "#FFF"
  // is not sent.
  return Object.fromEntries(colors.filter(([, color]) => /^#[\da-f]{6}$/.test(color)))
}

/** Where the system draws its window buttons inside our title bar, they have to match it. */
export function reportTitleBarLook(scheme: Scheme, scale: UiScale): void {
  // The colours are read from the computed styles at this moment, so the theme must already be on
  // the root element.
  const { style } = useChromeStore.getState()
  if (style !== 'overlay' && style !== 'inset') return
  ignoreFailure(invoke('window.setTitleBar', { scheme, height: titleBarHeightPx(scale), ...titleBarColors() }))
}
