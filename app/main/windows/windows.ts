import { aiAvailability } from '#core-model/ai/ai-endpoint'
import { createLogger } from '#core-model/logger'
import type { Settings } from '#core-model/settings/settings'
import { sanitizeNotificationText } from '#core-model/notifications/notify-text'
import { WindowBounds } from '#core-model/settings/settings-records'
import { sleep } from '#sessions/connect/cancel'
import type { DesktopShell, MessageBoxOptions, ShellWindow, WindowOptions } from '../../desktop/desktop-shell.ts'
import type { AppContainer } from '../container/container.ts'
import type { Closing } from '../container/sessions.ts'
import { type Unfinished, unfinishedWork } from '../container/unfinished.ts'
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

/** How soon a question notices that there is nothing left to ask about. */
const LOOK_AGAIN_MS = 1000
const NAMES_SHOWN = 8
const NAME_MAX = 60

interface Losses {
  found: Unfinished[]
  /** Something was typed and not saved. */
  hasInput: boolean
}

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
  /** The ids of pages that show a question of `#mayEnd`. */
  readonly #asked = new Set<number>()
  /** The ids of pages whose windows are closing for certain. */
  readonly #closing = new Set<number>()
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
      return this.#mayCloseWindow(window)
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

  /** Asks before all windows close or get another profile, if that loses input or ends what runs. */
  mayLose(): Promise<boolean> {
    return this.#mayLose(this.#host.desktop.windows(), true)
  }

  /** What belongs to no window ends with the last one. Several may be closing at once. */
  async #mayCloseWindow(window: ShellWindow): Promise<boolean> {
    const isLast = () =>
      this.#host.desktop.windows().every((other) => other === window || this.#closing.has(other.pageId))
    let wasLast: boolean
    do {
      wasLast = isLast()
      if (!(await this.#mayLose([window], wasLast))) return false
    } while (isLast() && !wasLast)
    this.#closing.add(window.pageId)
    return true
  }

  #mayLose(windows: readonly ShellWindow[], isEverything: boolean): Promise<boolean> {
    const pages = windows.map(({ pageId }) => pageId)
    const unsaved = () => windows.find(({ pageId }) => this.#unsaved.has(pageId))
    return this.#mayEnd(unsaved() ?? windows[0], async () => {
      const container = this.#host.container()
      const closing = isEverything ? undefined : container.sessionLayer.ownedBy(pages)
      const found = await unfinishedWork(container, closing).catch((error: unknown) => {
        // It must always be possible to quit.
        logger.warn('looking for unfinished work failed', { error })
        return []
      })
      return { found, hasInput: unsaved() !== undefined }
    })
  }

  /** The same for a part of a window, such as a tab. */
  mayClose(pageId: number, closing: Closing): Promise<boolean> {
    return this.#mayEnd(this.ownerWindow(pageId), async () => {
      return { found: await unfinishedWork(this.#host.container(), closing), hasInput: false }
    })
  }

  /** The question goes away when it no longer holds. Then nothing is closed: the person may want to see how it ended. */
  async #mayEnd(window: ShellWindow | undefined, look: () => Promise<Losses>): Promise<boolean> {
    const losses = await look()
    if (!hasLosses(losses)) return true
    const pageId = window?.pageId ?? -1
    // Somebody has pressed the key twice.
    if (this.#asked.has(pageId)) return false
    this.#asked.add(pageId)
    const isAnswered = new AbortController()
    const isOver = new AbortController()
    try {
      void (async () => {
        do await sleep(LOOK_AGAIN_MS, isAnswered.signal)
        while (hasLosses(await look()))
        isOver.abort()
      })().catch(() => {})
      const box = { title: 'Velmarch', ...this.#question(losses), defaultId: 1, cancelId: 1, signal: isOver.signal }
      return (await this.#host.desktop.messageBox(box, window)) === 0
    } finally {
      isAnswered.abort()
      this.#asked.delete(pageId)
    }
  }

  /** Names nothing while the windows are locked. */
  #question({ found, hasInput }: Losses): Pick<MessageBoxOptions, 'message' | 'detail' | 'buttons'> {
    const tr = this.#host.language.notify()
    const input = hasInput ? [tr('unsaved.detail')] : []
    if (found.length === 0)
      return { message: tr('unsaved.message'), detail: input[0], buttons: [tr('unsaved.discard'), tr('unsaved.keep')] }
    const parts = found.map(({ kind, names }) => {
      const text = tr(`running.${kind}`, { count: names.length })
      return this.#host.isLocked() ? text : `${text}\n${shownNames(names)}`
    })
    return {
      message: tr('running.message'),
      detail: [...parts, ...input].join('\n\n'),
      buttons: [tr('running.end'), tr('confirm.cancel')],
    }
  }

  /** Closes what belonged to a page that was closed or reloaded. Never fails. */
  async release(pageId: number): Promise<void> {
    this.#unsaved.delete(pageId)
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
    await this.#host.desktop.messageBox(
      {
        title: 'Velmarch',
        message: tr('windowLost.message'),
        detail: tr(LOSSES[loss]),
        buttons: [tr('windowLost.ok')],
        defaultId: 0,
        cancelId: 0,
      },
      window,
    )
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

const hasLosses = ({ found, hasInput }: Losses): boolean => hasInput || found.length > 0

function shownNames(names: readonly string[]): string {
  const all = [...new Set(names)].map((name) => sanitizeNotificationText(name, NAME_MAX))
  return [...all.slice(0, NAMES_SHOWN), ...(all.length > NAMES_SHOWN ? ['…'] : [])].join(', ')
}
