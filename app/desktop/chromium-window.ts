import { randomUUID } from 'node:crypto'
import type { Protocol } from 'devtools-protocol'
import type { MenuEntry, Off, Rect, ShellEvents, ShellWindow, WindowEvents, WindowOptions } from './desktop-shell.ts'
import type { DevTools, Session } from './devtools.ts'
import { Listeners } from './listeners.ts'
import { PageLink } from './page-link.ts'
import { CALL } from './page-script.ts'

type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

/** What a window needs of the shell that made it. */
export interface WindowHost {
  readonly origin: string
  /** Every document of the window runs this first. */
  readonly script: string
  received(window: ShellWindow, channel: string, args: unknown[]): void
  asked(window: ShellWindow, channel: string, args: unknown[]): unknown
  closed(window: ShellWindow): void
  pageGone(window: ShellWindow, reason: Parameters<ShellEvents['pageGone']>[1]): void
}

/** A window of the browser with one page in it. It outlives its documents, and the browser should that end early. */
export class ChromiumWindow implements ShellWindow {
  readonly pageId: number
  /** Stands in the address that the window opens with, and tells it from windows that others open. */
  readonly ticket = randomUUID()
  readonly address: string
  readonly #host: WindowHost
  readonly #options: WindowOptions
  readonly #listeners = new Listeners<WindowEvents>()
  readonly #closers = new Set<() => boolean | Promise<boolean>>()
  readonly #receivers = new Map<string, Session>()
  #devTools: DevTools | null = null
  #page: Session | null = null
  #windowId = 0
  #contextId = 0
  #link: PageLink | null = null
  #state: WindowState = 'normal'
  #readyReceiver = ''
  #focused = false
  #lastState = this.state()
  #normalBounds: Rect = { x: 0, y: 0, width: 0, height: 0 }
  #mayLeave = false
  #isAsking = false

  constructor(pageId: number, options: WindowOptions, host: WindowHost) {
    this.pageId = pageId
    this.#options = options
    this.#host = host
    const query = new URLSearchParams({ ...options.query, ticket: this.ticket })
    this.address = `${host.origin}/?${query.toString()}`
  }

  /** Prepares the browser's page. Its document is held back until this is done. */
  async attach(devTools: DevTools, targetId: string, page: Session): Promise<void> {
    this.#devTools = devTools
    this.#page = page
    this.#listen(devTools, targetId, page)
    const color = rgba(this.#options.background)
    const [{ windowId }] = await Promise.all([
      devTools.root.send('Browser.getWindowForTarget', { targetId }),
      page.send('Page.enable'),
      page.send('Runtime.enable'),
      page.send('Inspector.enable'),
      page.send('Runtime.addBinding', { name: CALL }),
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: this.#host.script }),
      page.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }),
      page.send('Emulation.setDefaultBackgroundColorOverride', { color }),
      page.send('Runtime.runIfWaitingForDebugger'),
    ])
    this.#windowId = windowId
    if (this.#options.bounds) await this.setBounds(this.#options.bounds)
    await this.#readBounds()
    if (this.#options.maximized) await this.#setState('maximized')
  }

  /** The window's page asks for its document: whatever stood there before is over. */
  documentRequested(): void {
    if (!this.#link) return
    this.#dropLink()
    this.#listeners.emit('navigating')
  }

  /** The browser has ended under it. */
  lost(): void {
    this.#dropLink()
    this.#page = null
    this.#host.pageGone(this, 'browser ended')
  }

  detached(): void {
    this.#dropLink()
    this.#page = null
    this.#listeners.emit('closed')
    this.#host.closed(this)
  }

  send(channel: string, ...args: unknown[]): boolean {
    this.#link?.send(channel, args)
    return this.#link !== null
  }

  get sent(): Promise<void> {
    return this.#link?.taken() ?? Promise.resolve()
  }

  state(): { focused: boolean; maximized: boolean; fullscreen: boolean; minimized: boolean } {
    return {
      focused: this.#focused,
      maximized: this.#state === 'maximized',
      fullscreen: this.#state === 'fullscreen',
      minimized: this.#state === 'minimized',
    }
  }

  async bounds(): Promise<Rect> {
    return (await this.#readBounds()) ?? this.#normalBounds
  }

  async normalBounds(): Promise<Rect> {
    await this.#readBounds()
    return this.#normalBounds
  }

  async setBounds(bounds: Partial<Rect>): Promise<void> {
    const { x: left, y: top, width, height } = bounds
    await this.#setWindow({ left, top, width, height })
  }

  show(): void {
    this.focus()
  }

  focus(): void {
    if (this.#state === 'minimized') this.restore()
    this.#page?.send('Page.bringToFront').catch(ignoreGone)
  }

  minimize(): void {
    this.#setState('minimized').catch(ignoreGone)
  }

  maximize(): void {
    this.#setState('maximized').catch(ignoreGone)
  }

  restore(): void {
    this.#setState('normal').catch(ignoreGone)
  }

  setFullScreen(on: boolean): void {
    this.#setState(on ? 'fullscreen' : 'normal').catch(ignoreGone)
  }

  async reload(): Promise<void> {
    await this.#page?.send('Page.reload')
  }

  edit(command: 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'): void {
    this.#page?.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }).catch(ignoreGone)
  }

  setTitleBar(): void {}

  setContentProtection(): boolean {
    return false
  }

  popupMenu(_menu: MenuEntry[]): void {
    throw new Error('Not built yet')
  }

  toggleDevTools(): void {
    throw new Error('Not built yet')
  }

  async run(script: string): Promise<unknown> {
    if (!this.#page) throw new Error('The window has closed')
    const { result, exceptionDetails } = await this.#page.send('Runtime.evaluate', {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  close(): void {
    void this.#askToClose()
  }

  destroy(): void {
    this.#mayLeave = true
    this.#page?.send('Page.close').catch(ignoreGone)
  }

  on<Event extends keyof WindowEvents>(event: Event, listener: WindowEvents[Event]): Off {
    return this.#listeners.on(event, listener)
  }

  onClosing(closer: () => boolean | Promise<boolean>): Off {
    this.#closers.add(closer)
    return () => this.#closers.delete(closer)
  }

  #listen(devTools: DevTools, targetId: string, page: Session): void {
    page.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData as { frameId?: string; isDefault?: boolean }
      if (frameId === targetId && isDefault && context.origin === this.#host.origin) this.#contextId = context.id
    })
    page.on('Runtime.bindingCalled', ({ executionContextId, payload }) => {
      if (executionContextId !== this.#contextId) return
      this.#link ??= this.#openLink(page)
      this.#link.receive(payload)
    })
    page.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      this.#receivers.set(new URL(targetInfo.url).search.slice(1), devTools.session(sessionId))
      this.#openReceiver()
    })
    page.on('Page.loadEventFired', () => {
      this.#listeners.emit('ready')
    })
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId || new URL(frame.url).origin === this.#host.origin) return
      page.send('Page.navigate', { url: this.address }).catch(ignoreGone)
    })
    page.on('Page.javascriptDialogOpening', ({ type }) => {
      const accept = type === 'beforeunload' && this.#mayLeave
      page.send('Page.handleJavaScriptDialog', { accept }).catch(ignoreGone)
      if (type === 'beforeunload' && !accept) this.close()
    })
    page.on('Inspector.targetCrashed', () => {
      this.#dropLink()
      this.#host.pageGone(this, 'crashed')
      this.reload().catch(ignoreGone)
    })
  }

  #openLink(page: Session): PageLink {
    // A click would do; without one the page may not refuse to be closed.
    page.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(ignoreGone)
    return new PageLink(page, this.#contextId, {
      received: (channel, args) => this.#received(channel, args),
      asked: (channel, args) => this.#host.asked(this, channel, args),
    })
  }

  #received(channel: string, args: unknown[]): void {
    if (channel === 'desktop:receiver') {
      this.#readyReceiver = String(args[0])
      this.#openReceiver()
    } else if (channel === 'desktop:state') {
      this.#focused = args[0] === true
      this.#readBounds().catch(ignoreGone)
    } else this.#host.received(this, channel, args)
  }

  /** Its start is told by the page, its session by the browser, in either order. */
  #openReceiver(): void {
    const receiver = this.#receivers.get(this.#readyReceiver)
    if (receiver) this.#link?.openReceiver(receiver)
  }

  #dropLink(): void {
    this.#link?.close()
    this.#link = null
  }

  async #askToClose(): Promise<void> {
    if (this.#isAsking) return
    this.#isAsking = true
    try {
      for (const closer of this.#closers) if (!(await closer())) return
      this.destroy()
    } finally {
      this.#isAsking = false
    }
  }

  async #readBounds(): Promise<Rect | null> {
    if (!this.#devTools || !this.#page) return null
    const { bounds } = await this.#devTools.root.send('Browser.getWindowBounds', { windowId: this.#windowId })
    const { left: x = 0, top: y = 0, width = 0, height = 0, windowState = 'normal' } = bounds
    if (windowState === 'normal') this.#normalBounds = { x, y, width, height }
    const before = JSON.stringify(this.#lastState)
    this.#state = windowState
    this.#lastState = this.state()
    if (JSON.stringify(this.#lastState) !== before) this.#listeners.emit('state')
    return { x, y, width, height }
  }

  async #setState(windowState: WindowState): Promise<void> {
    // The browser changes between two special states only by way of the normal one.
    if (windowState !== 'normal' && this.#state !== 'normal') await this.#setWindow({ windowState: 'normal' })
    await this.#setWindow({ windowState })
    await this.#readBounds()
  }

  async #setWindow(bounds: Protocol.Browser.Bounds): Promise<void> {
    await this.#devTools?.root.send('Browser.setWindowBounds', { windowId: this.#windowId, bounds })
  }
}

/** What is asked of a window that has just gone needs no answer. */
function ignoreGone(): void {}

function rgba(color: string): { r: number; g: number; b: number; a: number } {
  const number = Number.parseInt(color.slice(1), 16)
  return { r: number >> 16, g: (number >> 8) & 255, b: number & 255, a: 1 }
}
