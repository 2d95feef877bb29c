/*
 * Decides once per run how windows are framed, then carries out what pages ask of their own title
 * bar. The decision combines the saved preference, the platform and what the desktop can do, and
 * it holds for all windows. What differs by window is kept under its page id from attach until the
 * window closes; a request for a page id without an entry changes nothing. A changed preference is
 * saved and reported, but leaves the decision as it is.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import type {
  TitleBarLook,
  WindowChromeView,
  WindowControlAction,
  WindowResizeDrag,
  WindowState,
} from '#contract/ipc/views/window'
import { TaskQueue } from '#core-model/task-queue'
import type { DesktopShell, Rect, ShellWindow, Size } from '../../desktop/desktop-shell.ts'
import { readJsonFile } from '../disk/read-json-file.ts'
import { writeWhole } from '../disk/write-whole.ts'
import {
  type ChromeProbe,
  TITLEBAR_HEIGHT_PX,
  decideChrome,
  detectControlsSide,
  isWsl,
  systemControlsSideProbe,
  titleBarOverlay,
} from './chrome.ts'
import { resizeFromTop } from './geometry.ts'

const ChromePrefs = z.object({ systemTitleBar: z.boolean() })

const COMPASS = { top: 'n', 'top-left': 'nw', 'top-right': 'ne' } as const

interface Decision extends Pick<WindowChromeView, 'style' | 'controls' | 'forced' | 'systemTitleBar'> {
  look: TitleBarLook
}

interface Framed {
  window: ShellWindow
  min: Size
  look: TitleBarLook
  /** Orders the drag steps: reading the bounds takes a moment, in which the drag goes on. */
  drags: TaskQueue
  /**
   * The bounds when the drag began, cleared when it ends. Not set when the system follows the
   * pointer itself.
   */
  dragStart?: Rect | undefined
}

/**
 * Without a window all three are false.
 */
export function windowState(window: ShellWindow | undefined): WindowState {
  const { focused = false, maximized = false, fullscreen = false } = window?.state() ?? {}
  return { focused, maximized, fullscreen }
}

export function toggleMaximize(window: ShellWindow): void {
  if (window.state().maximized) window.restore()
  else window.maximize()
}

/** How windows are framed in this run, and the actions of a page's own title bar. */
export class WindowChrome {
  readonly decision: Decision
  readonly #prefsPath: string
  readonly #framed = new Map<number, Framed>()
  /**
   * The preference as last set, which can differ from the one in the decision.
   */
  #systemTitleBar: boolean

  /** Decided once, at the start: a changed setting applies from the next start. */
  static async decide(desktop: DesktopShell, { env }: Pick<ChromeProbe, 'env'>): Promise<WindowChrome> {
    const { platform } = process
    const prefsPath = join(desktop.folder('userData'), 'window-chrome.json')
    const { systemTitleBar = false } = (await readJsonFile(prefsPath, ChromePrefs)) ?? {}
    const wanted = decideChrome({ platform, systemTitleBar, env, isWsl: isWsl(), exists: existsSync })
    await desktop.probeAbilities()
    // A style that the desktop cannot provide falls back to the system's frame, so the abilities
    // are probed before this.
    const style = wanted.style === 'system' || desktop.can.has(wanted.style) ? wanted.style : 'system'
    // The desktop's settings matter only to a page that draws the buttons itself.
    const probe = { platform, env: style === 'frameless' ? env : {}, ...systemControlsSideProbe() }
    const [controls, isDark] = await Promise.all([detectControlsSide(probe), desktop.prefersDark()])
    const look = { scheme: isDark ? 'dark' : 'light', height: TITLEBAR_HEIGHT_PX } as const
    return new WindowChrome({ style, controls, forced: wanted.forced, systemTitleBar, look }, prefsPath)
  }

  private constructor(decision: Decision, prefsPath: string) {
    this.decision = decision
    this.#prefsPath = prefsPath
    this.#systemTitleBar = decision.systemTitleBar
  }

  attach(window: ShellWindow, min: Size): void {
    const framed = { window, min, look: this.decision.look, drags: new TaskQueue() }
    this.#framed.set(window.pageId, framed)
    window.on('closed', () => this.#framed.delete(window.pageId))
    window.on('state', () => this.#paint(framed))
    this.#paint(framed)
  }

  info(pageId: number): WindowChromeView {
    const { style, controls, forced, systemTitleBar: atStart } = this.decision
    const systemTitleBar = this.#systemTitleBar
    const state = windowState(this.#framed.get(pageId)?.window)
    // Started with false and then set to true, this reports that a restart is needed; set back to
    // false, it no longer does.
    return { style, controls, forced, systemTitleBar, restartNeeded: systemTitleBar !== atStart, state }
  }

  /**
   * Any action but minimize and close leaves full screen if the window is in it, and otherwise
   * switches between maximized and restored.
   */
  control(pageId: number, action: WindowControlAction): void {
    const window = this.#framed.get(pageId)?.window
    if (!window) return
    if (action === 'minimize') window.minimize()
    else if (action === 'close') window.close()
    else if (window.state().fullscreen) window.setFullScreen(false)
    else toggleMaximize(window)
  }

  /**
   * The distances are applied to the bounds at the start, not to those of the last step: a dy of
   * -25 after a dy of -10 replaces it and is not added to it. So each step must carry the whole
   * distance since the start.
   */
  async resizeDrag(pageId: number, { edge, phase, dx, dy }: WindowResizeDrag): Promise<void> {
    const framed = this.#framed.get(pageId)
    const { maximized, fullscreen } = windowState(framed?.window)
    if (!framed || this.decision.style !== 'frameless' || maximized || fullscreen) return
    await framed.drags.run(async () => {
      // The system now does the resizing; with no start kept, the later steps do nothing.
      if (phase === 'start' && (await framed.window.followPointer(COMPASS[edge]))) return
      const start = phase === 'start' ? await framed.window.bounds() : framed.dragStart
      // The last step still uses the start; only the stored one is cleared.
      framed.dragStart = phase === 'end' ? undefined : start
      if (start) await framed.window.setBounds(resizeFromTop(start, edge, dx, dy, framed.min))
    })
  }

  setTitleBar(pageId: number, look: TitleBarLook): void {
    const framed = this.#framed.get(pageId)
    if (!framed) return
    // Kept because a change of focus paints the bar again, which must use the page's latest look.
    framed.look = look
    this.#paint(framed)
  }

  setSystemTitleBar(systemTitleBar: boolean): Promise<void> {
    // Changed in memory before the file is written, so info reports it at once, even if writing
    // fails.
    this.#systemTitleBar = systemTitleBar
    return writeWhole(this.#prefsPath, JSON.stringify({ systemTitleBar }))
  }

  #paint({ window, look }: Framed): void {
    const { style } = this.decision
    if (style === 'overlay' || style === 'inset') window.setTitleBar(titleBarOverlay(look, window.state().focused))
  }
}
