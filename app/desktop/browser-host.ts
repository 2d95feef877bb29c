import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { type Browser, findBrowser, startBrowser } from './browser.ts'
import type { ChromiumWindow } from './chromium-window.ts'
import type { Answer } from './page-files.ts'

export interface HostOptions {
  name: string
  userData: string
  origin: string
  policy: string
  allowedPermissions: string[]
  answer(url: URL): Promise<Answer>
  /** The browser has ended and does not come back. */
  failed(error: Error): void
}

const END_TIMEOUT_MS = 3000
const MOST_RESTARTS_A_MINUTE = 3
const WINDOW_TIMEOUT_MS = 20_000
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
  'clipboard-write',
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

/** The running browser: it shows windows and answers every request of their pages. Ended by anyone else, it comes back. */
export class BrowserHost {
  readonly #options: HostOptions
  readonly #program = findBrowser()
  /** By the ticket in their address: those that wait for their page. */
  readonly #expected = new Map<string, { window: ChromiumWindow; shown: PromiseWithResolvers<void> }>()
  /** By target, once its page is prepared; null for a page that nobody here asked for. */
  readonly #pages = new Map<string, PromiseWithResolvers<ChromiumWindow | null>>()
  readonly #sessions = new Map<string, ChromiumWindow>()
  readonly #starts: number[] = []
  #browser: Promise<Browser> | null = null
  #isEnding = false

  constructor(options: HostOptions) {
    this.#options = options
  }

  async start(): Promise<string> {
    this.#browser = this.#start()
    return (await this.#browser).version
  }

  async open(window: ChromiumWindow): Promise<void> {
    const browser = await this.#browser
    if (!browser) throw new Error('The desktop has not started')
    const shown = Promise.withResolvers<void>()
    this.#expected.set(window.ticket, { window, shown })
    browser.open(window.address)
    const timer = setTimeout(() => shown.reject(new Error('The browser opened no window')), WINDOW_TIMEOUT_MS)
    try {
      await shown.promise
    } finally {
      clearTimeout(timer)
      this.#expected.delete(window.ticket)
    }
  }

  async end(): Promise<void> {
    this.#isEnding = true
    const browser = await this.#browser?.catch(() => null)
    if (!browser) return
    browser.devTools.root.send('Browser.close').catch(() => {})
    await Promise.race([browser.devTools.closed, delay(END_TIMEOUT_MS)])
    browser.kill()
  }

  async #start(): Promise<Browser> {
    const { name, userData } = this.#options
    const browser = await startBrowser(this.#program, join(userData, 'browser'), name)
    const { root, closed } = browser.devTools
    root.on('Target.attachedToTarget', (event) => void this.#attached(browser, event))
    root.on('Target.detachedFromTarget', ({ sessionId }) => this.#detached(browser, sessionId))
    root.on('Fetch.requestPaused', (request) => void this.#answer(browser, request))
    await Promise.all([
      root.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      root.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      root.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      }),
      ...PERMISSIONS.map((permission) => this.#setPermission(browser, permission)),
    ])
    void closed.then(() => this.#ended())
    return browser
  }

  async #attached(browser: Browser, { sessionId, targetInfo }: Protocol.Target.attachedToTargetPayload): Promise<void> {
    const { targetId, url } = targetInfo
    const expected = this.#expected.get(new URL(url).searchParams.get('ticket') ?? '')
    if (!expected) {
      this.#page(targetId).resolve(null)
      await browser.devTools.root.send('Target.closeTarget', { targetId }).catch(ignoreGone)
      return
    }
    const { window, shown } = expected
    this.#expected.delete(window.ticket)
    this.#sessions.set(sessionId, window)
    try {
      await window.attach(browser.devTools, targetId, browser.devTools.session(sessionId))
      shown.resolve()
      this.#page(targetId).resolve(window)
    } catch (error) {
      shown.reject(error)
      this.#page(targetId).resolve(null)
    }
  }

  #detached({ devTools }: Browser, sessionId: string): void {
    devTools.forget(sessionId)
    this.#sessions.get(sessionId)?.detached()
    this.#sessions.delete(sessionId)
  }

  async #answer({ devTools }: Browser, paused: Protocol.Fetch.requestPausedPayload): Promise<void> {
    const { requestId, resourceType, frameId, request } = paused
    try {
      const url = new URL(request.url)
      const isDocument = resourceType === 'Document'
      const window = isDocument ? await this.#page(frameId).promise : null
      // Refused like this, a page that wants to leave stays where it is.
      if (url.origin !== this.#options.origin || (isDocument && (url.pathname !== '/' || !window))) {
        await devTools.root.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
        return
      }
      window?.documentRequested()
      const { status, type, body } = await this.#options.answer(url)
      const responseHeaders = Object.entries({
        'Content-Type': type,
        'Content-Security-Policy': this.#options.policy,
        'Permissions-Policy': PERMISSIONS_POLICY,
        'X-Content-Type-Options': 'nosniff',
        'Cache-Control': 'no-store',
      }).map(([name, value]) => ({ name, value }))
      responseHeaders.push({ name: 'Content-Security-Policy', value: SANDBOX })
      await devTools.root.send('Fetch.fulfillRequest', { requestId, responseCode: status, responseHeaders, body })
    } catch {
      // The page has gone, or the answer could not be made: either way it gets none.
      devTools.root.send('Fetch.failRequest', { requestId, errorReason: 'Failed' }).catch(ignoreGone)
    }
  }

  /** Which window a target belongs to. Its first request and its preparation come in either order. */
  #page(targetId: string): PromiseWithResolvers<ChromiumWindow | null> {
    const page = this.#pages.get(targetId) ?? Promise.withResolvers()
    this.#pages.set(targetId, page)
    return page
  }

  async #setPermission({ devTools }: Browser, name: string): Promise<void> {
    const setting = this.#options.allowedPermissions.includes(name) ? 'granted' : 'denied'
    // Browsers differ in the names they know; a permission they lack needs no refusal.
    await devTools.root.send('Browser.setPermission', { permission: { name }, setting }).catch(ignoreGone)
  }

  #ended(): void {
    if (this.#isEnding) return
    const windows = [...this.#sessions.values()]
    this.#sessions.clear()
    this.#pages.clear()
    for (const window of windows) window.lost()
    const now = Date.now()
    this.#starts.push(now)
    const recent = this.#starts.filter((start) => now - start < 60_000)
    this.#browser =
      recent.length > MOST_RESTARTS_A_MINUTE ? Promise.reject(new Error('The browser keeps ending')) : this.#start()
    Promise.all(windows.map((window) => this.open(window))).catch((error) => this.#options.failed(error))
  }
}

function ignoreGone(): void {}
