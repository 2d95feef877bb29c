import { aiAvailability } from '#core-model/ai/ai-endpoint'
import { createLogger } from '#core-model/logger'
import type { Settings } from '#core-model/settings/settings'
import { WindowBounds } from '#core-model/settings/settings-records'
import type { DesktopShell, ShellWindow, WindowOptions } from '../../desktop/desktop-shell.ts'
import type { AppContainer } from '../container/container.ts'
import { readJsonFile } from '../disk/read-json-file.ts'
import { writeWhole } from '../disk/write-whole.ts'
import type { MainLanguage } from '../i18n/language.ts'
import type { EventBus } from '../ipc/event-bus.ts'
import { handleContextMenu } from './terminal-menu.ts'
import { cascaded, windowGeometry, workAreaFor } from './geometry.ts'
import { type WindowChrome, windowState } from './window-chrome.ts'

const logger = createLogger('main')

/** The texts for each kind of loss. */
const LOSSES = {
  crashed: 'windowLost.crashed',
  unresponsive: 'windowLost.unresponsive',
  'browser ended': 'windowLost.browserEnded',
}
type Loss = keyof typeof LOSSES

interface WindowsHost {
  desktop: DesktopShell
  chrome: WindowChrome
  events: EventBus
  language: MainLanguage
  isTestMode: boolean
  isLocked(): boolean
  isQuitting(): boolean
  container(): AppContainer
}

/** The application's windows. Each shows the whole application, and all share one profile. */
export class Windows {
  readonly #host: WindowsHost
  /** By page id: what to report once the page has been loaded again. */
  readonly #losses = new Map<number, Loss>()
  /** The ids of pages with input that was not saved. */
  readonly #unsaved = new Set<number>()
  /** By page id: in how many of its terminals something runs. */
  readonly #running = new Map<number, number>()
  /** The page that had the focus last. */
  #lastUsed: number | undefined

  constructor(host: WindowsHost) {
    this.#host = host
  }

  /** The window that shows this page. */
  ownerWindow(pageId: number): ShellWindow | undefined {
    return this.#host.desktop.windows().find((window) => window.pageId === pageId)
  }

  focused(): ShellWindow | undefined {
    return this.#host.desktop.windows().find((window) => window.state().focused)
  }

  /**
   * Brings the window of this page to the front, else the one that was used last. Returns its page, or undefined when no
   * window is open.
   */
  activate(pageId = this.#lastUsed): number | undefined {
    const windows = this.#host.desktop.windows()
    const window = windows.find((one) => one.pageId === pageId) ?? windows[0]
    if (window?.state().minimized) window.restore()
    window?.focus()
    return window?.pageId
  }

  async openWindow(): Promise<ShellWindow> {
    const { desktop, chrome, events } = this.#host
    const options = await this.mainWindowOptions(await this.#nextBounds())
    const window = await desktop.createWindow(options)
    const { pageId } = window
    chrome.attach(window, options.min)
    window.on('state', () => {
      if (window.state().focused) this.#lastUsed = pageId
      events.emitTo(pageId, 'window.state', windowState(window))
    })
    window.on('contextMenu', () => void this.#showContextMenu(window))
    window.on('navigating', () => void this.release(pageId))
    window.on('closed', () => {
      void this.release(pageId)
      if (!this.#host.isQuitting()) this.#host.container().openTabs.windowClosed(pageId)
      // A question that only this window showed moves to another.
      this.#host.container().prompts.resendPending()
    })
    window.on('ready', () => this.#host.container().onPageReady(pageId))
    window.on('ready', () => void this.#reportLoss(window))
    window.onClosing(async () => {
      await this.recordWindowBounds(window)
      return this.mayLose([window])
    })
    return window
  }

  async mainWindowOptions(saved: WindowBounds | null): Promise<WindowOptions> {
    const { desktop, chrome, isTestMode } = this.#host
    const { style, controls } = chrome.decision
    return {
      ...windowGeometry(saved, workAreaFor(saved, await desktop.displays())),
      maximized: saved?.maximized ?? false,
      title: 'Velmarch',
      background: '#111318',
      chrome: style,
      query: {
        chrome: style,
        controls,
        ...(desktop.hasScreenReader && { reader: '1' }),
        ...(this.#host.isLocked() && { locked: '1' }),
        ...(isTestMode && { e2e: '1' }),
      },
    }
  }

  onPageGone(pageId: number, reason: Loss): void {
    logger.warn('renderer process gone', { pageId, reason })
    this.#losses.set(pageId, reason)
    void this.release(pageId)
  }

  setUnsaved(pageId: number, isUnsaved: boolean): void {
    if (isUnsaved) this.#unsaved.add(pageId)
    else this.#unsaved.delete(pageId)
  }

  setRunning(pageId: number, terminals: number): void {
    this.#running.set(pageId, terminals)
  }

  /**
   * Asks before windows close, or all are about to get another profile, if that loses input or ends what runs. The
   * questions name nothing, since the windows may be locked.
   */
  async mayLose(windows: readonly ShellWindow[] = this.#host.desktop.windows()): Promise<boolean> {
    const window = windows.find(({ pageId }) => this.#unsaved.has(pageId))
    return (!window || (await this.#mayDiscard(window))) && (await this.#mayEnd(windows))
  }

  async #mayEnd(windows: readonly ShellWindow[]): Promise<boolean> {
    const container = this.#host.container()
    const isLast = windows.length === this.#host.desktop.windows().length
    const pages = windows.map(({ pageId }) => pageId)
    const running = {
      terminals: pages.reduce((sum, pageId) => sum + (this.#running.get(pageId) ?? 0), 0),
      hosts: isLast ? container.snippets.fleetRuns.runningCount : 0,
      transfers: container.sessionLayer.runningTransfers(isLast ? undefined : pages),
    }
    const kinds = (['terminals', 'hosts', 'transfers'] as const).filter((kind) => running[kind] > 0)
    if (kinds.length === 0) return true
    const tr = this.#host.language.notify()
    const detail = kinds.map((kind) => tr(`running.${kind}`, { count: running[kind] })).join('\n')
    const texts = { message: tr('running.message'), detail }
    return this.#agrees(texts, tr('running.end'), tr('confirm.cancel'), windows[0])
  }

  #mayDiscard(window: ShellWindow): Promise<boolean> {
    const tr = this.#host.language.notify()
    const texts = { message: tr('unsaved.message'), detail: tr('unsaved.detail') }
    return this.#agrees(texts, tr('unsaved.discard'), tr('unsaved.keep'), window)
  }

  async #agrees(
    texts: { message: string; detail: string },
    yes: string,
    no: string,
    window: ShellWindow | undefined,
  ): Promise<boolean> {
    const box = { title: 'Velmarch', ...texts, buttons: [yes, no], defaultId: 1, cancelId: 1 }
    return (await this.#host.desktop.messageBox(box, window)) === 0
  }

  /** Closes what belonged to a page that was closed or reloaded. Never fails. */
  async release(pageId: number): Promise<void> {
    this.#unsaved.delete(pageId)
    this.#running.delete(pageId)
    try {
      await this.#host.container().closeSessionsOwnedBy(pageId)
    } catch (error) {
      logger.warn('closing what a window owned failed', { pageId, error })
    }
  }

  /** Saves the position for the next window. */
  async recordWindowBounds(window: ShellWindow): Promise<void> {
    try {
      const windowBounds = { ...(await window.normalBounds()), ...(window.state().maximized && { maximized: true }) }
      const container = this.#host.container()
      if (container.lock?.mode === 'passphrase')
        await writeWhole(container.paths.windowBounds, JSON.stringify(windowBounds))
      // Not awaited: the window must not stay until a long import has ended. Closing the profile waits for it.
      container.app.settings.setInternal({ windowBounds }).catch(() => {})
    } catch {
      // No profile is open, or the window has closed. Neither may prevent closing.
    }
  }

  /** One step from the window in use, or the position of the last one. */
  async #nextBounds(): Promise<WindowBounds | null> {
    const { desktop } = this.#host
    const beneath = await (this.focused() ?? desktop.windows().at(-1))?.normalBounds()
    if (beneath) return cascaded(beneath, workAreaFor(beneath, await desktop.displays()))
    // The settings of a profile can be read only after its passphrase is given.
    return (
      this.#settings()?.windowBounds ??
      (await readJsonFile(this.#host.container().paths.windowBounds, WindowBounds)) ??
      null
    )
  }

  /** Tells the person why the window's tabs are gone. */
  async #reportLoss(window: ShellWindow): Promise<void> {
    const loss = this.#losses.get(window.pageId)
    this.#losses.delete(window.pageId)
    if (!loss || this.#host.container().isLocked()) return
    const tr = this.#host.language.notify()
    const texts = { message: tr('windowLost.message'), detail: tr(LOSSES[loss]), buttons: [tr('windowLost.ok')] }
    await this.#host.desktop.messageBox({ title: 'Velmarch', ...texts, defaultId: 0, cancelId: 0 }, window)
  }

  #showContextMenu(window: ShellWindow): Promise<void> {
    const settings = this.#host.container().isLocked() ? undefined : this.#settings()
    return handleContextMenu(window, {
      run: (paneId, id) => this.#host.events.emitTo(window.pageId, 'terminal.menuAction', { paneId, id }),
      rightClick: () => settings?.rightClick ?? 'menu',
      ai: () => (settings ? aiAvailability(settings).state : 'off'),
      now: Date.now,
    })
  }

  #settings(): Settings | undefined {
    const container = this.#host.container()
    return container.hasApp ? container.app.settings.get() : undefined
  }
}
