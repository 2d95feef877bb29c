import type { Protocol } from 'devtools-protocol'
import { type Browser, ForbiddenByPolicy, startBrowser } from './browser.ts'
import type { ChromiumWindow } from './chromium-window.ts'
import { BrowserEnded } from './devtools.ts'
import { ignoreGone } from './gone.ts'
import type { Answer } from './page-files.ts'
import { PRINT_DIALOG } from './print-dialog.ts'
import type { Schemes } from './schemes.ts'
import type { WindowSystem } from './system/system.ts'
import { TaskQueue } from './task-queue.ts'
import { withTimeout } from './timeout.ts'

export interface HostOptions {
  name: string
  /** The browser's folder. */
  profile: string
  origin: string
  policy: string
  allowedPermissions: string[]
  schemes: Schemes
  /** The languages that pages are told of. By itself, the browser names only those that it is translated into. */
  languages: string[]
  hasScreenReader: boolean
  windowSystem: WindowSystem | undefined
  /** The one address to which a page may open a socket: edits to its source are announced there. */
  devServer: string | undefined
  answer(url: URL): Promise<Answer>
  /** The browser has ended and could not be started again. */
  failed(error: Error): Promise<void>
}

const MAX_RESTARTS_PER_MINUTE = 3
const WINDOW_TIMEOUT_MS = 20_000
const LOOK_EVERY_MS = 1000
const DEVTOOLS_FORBIDDEN = new ForbiddenByPolicy('DeveloperToolsAvailability')
/** Beside the application's own policy: no page opens a window, starts a download or asks for a device. */
const SANDBOX = 'sandbox allow-scripts allow-same-origin allow-forms allow-modals'
const PERMISSIONS_POLICY = 'usb=(), serial=(), hid=(), bluetooth=()'
const PERMISSIONS = [
  'ar',
  'background-fetch',
  'background-sync',
  'camera',
  'clipboard-read',
  'clipboard-sanitized-write',
  'display-capture',
  'geolocation',
  'idle-detection',
  'keyboard-lock',
  'local-fonts',
  'local-network',
  'local-network-access',
  'loopback-network',
  'microphone',
  'midi',
  'midi-sysex',
  'notifications',
  'payment-handler',
  'persistent-storage',
  'pointer-lock',
  'screen-wake-lock',
  'sensors',
  'speaker-selection',
  'storage-access',
  'vr',
  'window-management',
]
/** The permission that a socket to this machine needs, as newer and older browsers name it. */
const LOOPBACK_PERMISSIONS = ['loopback-network', 'local-network-access']
/** Permissions that the control protocol names differently from pages. */
const PROTOCOL_NAMES: Record<string, string> = { 'clipboard-sanitized-write': 'clipboard-write' }

/**
 * The running browser: shows the windows and answers all requests of their pages. Restarted if it ends unexpectedly.
 */
export class BrowserHost {
  readonly #options: HostOptions
  /** Windows open one at a time, so that a new window on the display can be matched to its page. */
  readonly #openings = new TaskQueue()
  /** Windows by target id, settled once the page is prepared; null for a page that we did not open. */
  readonly #pages = new Map<string, PromiseWithResolvers<ChromiumWindow | null>>()
  readonly #sessions = new Map<string, ChromiumWindow>()
  /** Settled once pages have only the allowed permissions. */
  #permissions: Promise<unknown> = Promise.resolve()
  #expected: { window: ChromiumWindow; shown: PromiseWithResolvers<void> } | null = null
  #restarts: number[] = []
  #browser: Promise<Browser>
  #isEnding = false

  constructor(options: HostOptions) {
    this.#options = options
    this.#browser = this.#start()
  }

  /** Settles once the browser has started. */
  async version(): Promise<string> {
    return (await this.#browser).version
  }

  open(window: ChromiumWindow): Promise<void> {
    return this.#openings.run(async () => {
      const browser = await this.#browser
      const shown = Promise.withResolvers<void>()
      this.#expected = { window, shown }
      browser.open(window.address)
      const looking = setInterval(() => {
        this.#isWithheld(browser, window).then((is) => is && shown.reject(DEVTOOLS_FORBIDDEN), ignoreGone)
      }, LOOK_EVERY_MS)
      await withTimeout(WINDOW_TIMEOUT_MS, 'The browser', shown.promise).finally(() => {
        clearInterval(looking)
        this.#expected = null
      })
    })
  }

  /** Whether the page exists, but the browser does not let us control it. */
  async #isWithheld({ devTools }: Browser, { address }: ChromiumWindow): Promise<boolean> {
    const { targetInfos } = await devTools.root.send('Target.getTargets')
    return targetInfos.some(({ url, attached }) => url === address && !attached)
  }

  async end(): Promise<void> {
    this.#isEnding = true
    const browser = await this.#browser.catch(() => null)
    await browser?.end()
  }

  async #start(): Promise<Browser> {
    try {
      return await this.#launch()
    } catch (error) {
      if (this.#isEnding || !(error instanceof BrowserEnded) || !this.#mayRestart()) throw error
      return this.#start()
    }
  }

  async #launch(): Promise<Browser> {
    const { name, profile, languages, hasScreenReader, windowSystem, devServer } = this.#options
    const flags = [`--class=${name}`]
    if (windowSystem) flags.push(`--ozone-platform=${windowSystem}`)
    // Weston leaves an X window where it first appears, and at the default position its title bar would be below the
    // panel.
    if (windowSystem === 'x11' && process.env['WAYLAND_DISPLAY']) flags.push('--window-position=80,80')
    if (languages.length > 0) flags.push(`--accept-lang=${languages.join(',')}`)
    // Without it, a screen reader finds an empty window.
    if (hasScreenReader) flags.push('--force-renderer-accessibility')
    if (devServer) flags.push(`--proxy-bypass-list=<-loopback>;${new URL(devServer).host}`)
    const browser = await startBrowser(profile, ...flags)
    const { root, closed } = browser.devTools
    root.on('Target.attachedToTarget', (event) => void this.#attached(browser, event))
    root.on('Target.detachedFromTarget', (event) => void this.#detached(browser, event))
    root.on('Fetch.requestPaused', (request) => void this.#answer(browser, request))
    // Documents wait for these, windows do not: the browser answers only once its network process runs, which takes it
    // as long as to open a window.
    this.#permissions = Promise.all(PERMISSIONS.map((permission) => this.#setPermission(browser, permission)))
    await Promise.all([
      root.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      root.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      root.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: false,
        flatten: true,
        filter: [{ type: 'page' }],
      }),
    ])
    void closed.then(() => this.#ended(browser))
    return browser
  }

  async #attached(
    { devTools }: Browser,
    { sessionId, targetInfo }: Protocol.Target.attachedToTargetPayload,
  ): Promise<void> {
    const { targetId, url } = targetInfo
    const expected = this.#expected
    if (url.startsWith('devtools:') || url === PRINT_DIALOG) return
    if (expected?.window.address === url) {
      this.#expected = null
      try {
        await expected.window.attach(devTools, { targetId, sessionId })
        this.#sessions.set(sessionId, expected.window)
        this.#page(targetId).resolve(expected.window)
        await expected.window.firstRequest
        return expected.shown.resolve()
      } catch (error) {
        expected.shown.reject(error)
      }
    }
    this.#page(targetId).resolve(null)
    await devTools.root.send('Target.closeTarget', { targetId }).catch(ignoreGone)
  }

  async #detached(
    { devTools }: Browser,
    { sessionId, targetId = '' }: Protocol.Target.detachedFromTargetPayload,
  ): Promise<void> {
    // A policy that forbids our control detaches all pages before it closes the pipe. Then no window was closed.
    if (!(await devTools.version().catch(() => null))) return
    const window = this.#sessions.get(sessionId)
    devTools.forget(sessionId)
    this.#sessions.delete(sessionId)
    this.#pages.delete(targetId)
    window?.closed()
  }

  async #answer({ devTools }: Browser, paused: Protocol.Fetch.requestPausedPayload): Promise<void> {
    const { requestId } = paused
    try {
      const answer = await this.#answerTo(paused)
      if (answer) {
        const { status: responseCode, headers, body } = answer
        const responseHeaders = Object.entries(headers).map(([name, value]) => ({ name, value }))
        await devTools.root.send('Fetch.fulfillRequest', { requestId, responseCode, responseHeaders, body })
      } else {
        // Refused with this reason, a navigation leaves the page as it is.
        await devTools.root.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      }
    } catch {
      // The page has closed, or creating the answer failed.
      devTools.root.send('Fetch.failRequest', { requestId, errorReason: 'Failed' }).catch(ignoreGone)
    }
  }

  async #answerTo({ resourceType, frameId, request }: Protocol.Fetch.requestPausedPayload): Promise<Answer | null> {
    const { origin, policy, schemes } = this.#options
    const url = new URL(request.url)
    if (url.origin !== origin) {
      const window = resourceType !== 'Document' && (await this.#windowOf(frameId))
      return window ? schemes.answer({ ...request, pageId: window.pageId }) : null
    }
    if (resourceType === 'Document') {
      const window = url.pathname === '/' && (await this.#page(frameId).promise)
      if (!window) return null
      window.documentRequested()
      await this.#permissions
    }
    const answer = await this.#options.answer(url)
    const headers = {
      ...answer.headers,
      // The comma separates two policies; both apply.
      'Content-Security-Policy': `${schemes.widen(policy)}, ${SANDBOX}`,
      'Permissions-Policy': PERMISSIONS_POLICY,
      'X-Content-Type-Options': 'nosniff',
      'Cache-Control': 'no-store',
    }
    return { ...answer, headers }
  }

  /** A frame inside a page may load what the page may. */
  async #windowOf(frameId: string): Promise<ChromiumWindow | null | undefined> {
    const page = await this.#pages.get(frameId)?.promise
    return page ?? [...this.#sessions.values()].find((window) => window.hasFrame(frameId))
  }

  /** The window that a target belongs to. The target's first request may come before or after `attach`. */
  #page(targetId: string): PromiseWithResolvers<ChromiumWindow | null> {
    const page = this.#pages.get(targetId) ?? Promise.withResolvers()
    this.#pages.set(targetId, page)
    return page
  }

  async #setPermission({ devTools }: Browser, name: string): Promise<void> {
    const { allowedPermissions, devServer } = this.#options
    const isAllowed = allowedPermissions.includes(name) || (devServer && LOOPBACK_PERMISSIONS.includes(name))
    const setting = isAllowed ? 'granted' : 'denied'
    const permission = { name: PROTOCOL_NAMES[name] ?? name }
    // Browsers differ in the names they know; a permission they lack needs no refusal.
    await devTools.root.send('Browser.setPermission', { permission, setting }).catch(ignoreGone)
  }

  #ended(browser: Browser): void {
    const windows = [...this.#sessions.values()]
    this.#sessions.clear()
    this.#pages.clear()
    this.#expected?.shown.reject(new Error('The browser has ended'))
    if (this.#isEnding) return
    for (const window of windows) window.lost()
    // A policy may have closed the pipe of a browser that runs on. The next one would hand over to it.
    const restart = () => browser.end().then(() => this.#start())
    this.#browser = this.#mayRestart() ? restart() : Promise.reject(new Error('The browser keeps ending'))
    Promise.all([this.#browser, ...windows.map((window) => this.#reopen(window))]).catch((error: Error) => {
      if (this.#isEnding) return
      // Each end of the browser waits for the next start, but only one may report its failure.
      this.#isEnding = true
      void this.#options.failed(error)
    })
  }

  /** The browser may end again before the window is back. */
  async #reopen(window: ChromiumWindow): Promise<void> {
    const browser = this.#browser
    try {
      await this.open(window)
    } catch (error) {
      if (browser === this.#browser) throw error
      await this.#reopen(window)
    }
  }

  #mayRestart(): boolean {
    const now = Date.now()
    this.#restarts = [...this.#restarts.filter((time) => now - time < 60_000), now]
    return this.#restarts.length <= MAX_RESTARTS_PER_MINUTE
  }
}
