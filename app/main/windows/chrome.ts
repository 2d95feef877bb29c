/*
 * Decides who draws a window's title bar, on which side its buttons sit and how the system's
 * buttons are coloured. The decisions take their facts from a probe object, so they can run
 * without the real system; systemControlsSideProbe and isWsl supply the real answers. A setting
 * that cannot be read counts as absent and leads to a default instead of an error.
 */
import { execFile } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import type { ChromeStyle, TitleBarLook, WindowChromeView } from '#contract/ipc/views/window'

type Environment = Readonly<Record<string, string | undefined>>
export type ControlsSide = WindowChromeView['controls']

const TITLEBAR_COLORS = {
  light: { color: '#ffffff', symbolColor: '#0e1628', inactiveSymbolColor: '#4a5873' },
  dark: { color: '#111c36', symbolColor: '#eef2fa', inactiveSymbolColor: '#9aa8c7' },
}
export const TITLEBAR_HEIGHT_PX = 40
const TITLEBAR_BORDER_PX = 1

/** Short, because the first window waits for the answer. */
const GSETTINGS_MS = 1000

export interface ChromeProbe {
  platform: string
  systemTitleBar: boolean
  env: Environment
  isWsl: boolean
  exists(path: string): boolean
}

export interface ControlsSideProbe {
  platform: string
  env: Environment
  gsettings(schema: string, key: string): Promise<string | null>
  readText(path: string): Promise<string | null>
}

/** The style in which the page draws its own title bar on a platform. */
export function customChrome(platform: string): Exclude<ChromeStyle, 'system'> {
  if (platform === 'win32') return 'overlay'
  return platform === 'darwin' ? 'inset' : 'frameless'
}

/**
 * The first match wins: the environment variable, then the user's setting, then WSLg, then the
 * platform's own style. Asking for "custom" therefore overrides even WSLg. Only the WSLg case sets
 * forced, as there the style was not asked for.
 */
export function decideChrome(probe: ChromeProbe): Pick<WindowChromeView, 'style' | 'forced'> {
  const { platform, env } = probe
  const asked = env['VELMARCH_TITLEBAR']
  if (asked === 'custom') return { style: customChrome(platform), forced: null }
  if (asked === 'system' || probe.systemTitleBar) return { style: 'system', forced: null }
  // Under WSLg, a frameless window cannot be resized or snapped.
  const showsOnHost = Boolean(env['WAYLAND_DISPLAY']) || env['DISPLAY'] === ':0' || env['DISPLAY'] === ':0.0'
  if (platform === 'linux' && probe.isWsl && showsOnHost && probe.exists('/mnt/wslg'))
    return { style: 'system', forced: 'wslg' }
  return { style: customChrome(platform), forced: null }
}

/** The side on which this desktop has the close button. */
export async function detectControlsSide(probe: ControlsSideProbe): Promise<ControlsSide> {
  const { platform, env } = probe
  // Only Linux desktops are probed; the other platforms have a fixed side.
  if (platform !== 'linux') return platform === 'darwin' ? 'left' : 'right'
  const desktop = env['XDG_CURRENT_DESKTOP']?.toLowerCase()
  if (!desktop) return 'right'
  if (desktop.includes('kde')) {
    // An empty XDG_CONFIG_HOME counts as unset, hence || and not ??.
    const folder = env['XDG_CONFIG_HOME'] || (env['HOME'] && `${env['HOME']}/.config`)
    const text = folder ? await probe.readText(`${folder}/kwinrc`) : null
    // X stands for the close button, and its case matters. "XIA" gives left, while "MS" or a
    // missing line gives right.
    return /^[ \t]*ButtonsOnLeft[ \t]*=(.*)$/m.exec(text ?? '')?.[1]?.includes('X') ? 'left' : 'right'
  }
  const layout = await probe.gsettings('org.gnome.desktop.wm.preferences', 'button-layout')
  // The part before the colon is the left side: 'minimize, close:appmenu' yields "minimize,
  // close". Without a colon nothing matches, and the answer is right.
  const left = /^['"]?([^:]*):/.exec(layout?.trim() ?? '')?.[1] ?? ''
  return left.split(',').some((button) => button.trim() === 'close') ? 'left' : 'right'
}

export function systemControlsSideProbe(): Pick<ControlsSideProbe, 'gsettings' | 'readText'> {
  return {
    gsettings: (schema, key) =>
      new Promise((resolve) => {
        // A missing program, a failing exit and the timeout all arrive as an error, and so become
        // null.
        execFile('gsettings', ['get', schema, key], { timeout: GSETTINGS_MS }, (error, text) => {
          resolve(error ? null : text)
        })
      }),
    readText: (path) => readFile(path, 'utf8').catch(() => null),
  }
}

/**
 * Undefined until the first call. A false answer is kept as well, so /proc/version is read at most
 * once.
 */
let wsl: boolean | undefined

/** Whether this runs under the Windows Subsystem for Linux. */
export function isWsl(): boolean {
  const { platform, env } = process
  wsl ??=
    platform === 'linux' &&
    (Boolean(env['WSL_DISTRO_NAME'] || env['WSL_INTEROP']) ||
      (existsSync('/proc/version') && /microsoft|wsl/i.test(readFileSync('/proc/version', 'utf8'))))
  return wsl
}

/** The system's buttons in the page's title bar. They leave its bottom border visible. */
export function titleBarOverlay(look: TitleBarLook, focused: boolean) {
  // A colour given by the look goes before the one from the table for its scheme.
  const colorOf = (name: keyof typeof TITLEBAR_COLORS.dark) =>
    (look[name] ?? TITLEBAR_COLORS[look.scheme][name]).toLowerCase()
  // A look 40 px high gives buttons of 39 px, and they do not shrink below 24 px.
  return {
    color: colorOf('color'),
    symbolColor: colorOf(focused ? 'symbolColor' : 'inactiveSymbolColor'),
    height: Math.max(24, look.height - TITLEBAR_BORDER_PX),
  }
}
