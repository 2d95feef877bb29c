/*
 * Keeps one application window alive while the page and the browser behind it come and go.
 * Attaching connects it to a page and to the system's window; losing the browser drops both but
 * keeps the listeners, the placement and the page id for the next attachment. Calls go to the
 * page, to its decoration script or to the placement, and most do nothing while there is no page.
 * News from the page comes back through callbacks, which emit events here or pass messages on to
 * the shell. Closing asks the registered closers, while destroying does not.
 */
import type {
  EditCommand,
  MenuEntry,
  MessageBoxOptions,
  Dispose,
  Rect,
  ShellEvents,
  ShellWindow,
  WindowEvents,
  WindowOptions,
  WindowState,
} from './desktop-shell.ts'
import { ForbiddenByPolicy } from './browser.ts'
import type { DevTools } from './devtools.ts'
import { ignoreGone } from './gone.ts'
import { Listeners } from './listeners.ts'
import { drawnMenu, entryForKeys, leavesOf, runEntry } from './menus.ts'
import { decorScript } from './page-script.ts'
import { Page } from './page.ts'
import type { Drag } from './page/decor/frame.ts'
import type { DecorNews } from './page/decor/start.ts'
import { Placement } from './placement.ts'
import type { DialogPlace } from './system/dialogs.ts'
import type { NativeWindow, NativeWindowOptions } from './system/system.ts'
import { TaskQueue } from './task-queue.ts'

/** What a window needs of the shell that made it. */
export interface WindowHost {
  readonly name: string
  readonly origin: string
  /** Every document of the window runs this first. */
  readonly script: string
  readonly hangTimeoutMs: number
  adopt(options: NativeWindowOptions): Promise<NativeWindow | null>
  /**
   * A function, not a value, as the menu can be replaced while the window is open.
   */
  menu(): MenuEntry[]
  quit(): void
  received(window: ShellWindow, channel: string, args: unknown[]): void
  /**
   * May throw or return a promise; both are part of answering the page.
   */
  asked(window: ShellWindow, channel: string, args: unknown[]): unknown
  pageGone: ShellEvents['pageGone']
}

/** A window of the browser with one page in it. It survives reloads, and a restart of the browser. */
export class ChromiumWindow implements ShellWindow {
  readonly pageId: number
  /** Contains a random token that tells this window from others that the browser opens. */
  readonly address: string
  readonly #host: WindowHost
  readonly #options: WindowOptions
  readonly #placement: Placement
  readonly #listeners = new Listeners<WindowEvents>()
  readonly #closers = new Set<() => boolean | Promise<boolean>>()
  /**
   * Message boxes take turns here, because the page's decoration shows them.
   */
  readonly #boxes = new TaskQueue()
  /**
   * A promise settles once, so whichever comes first counts: the request, the browser's refusal or
   * the window's detachment.
   */
  readonly #request = Promise.withResolvers<void>()
  /** Settles once the page asks for its document. Fails if the browser does not let it. */
  readonly firstRequest = this.#request.promise
  /** Closes the message boxes and dialogs that are open. */
  #overlaysClosing = new AbortController()
  /**
   * Null before attaching and after detaching. Methods test this to find out whether there is
   * anything to talk to.
   */
  #page: Page | null = null
  #native: NativeWindow | null = null
  #isFocused = false
  #isAsking = false
  /**
   * Remembers a destroy() that came before there was a page to close.
   */
  #isDestroyed = false

  constructor(pageId: number, options: WindowOptions, host: WindowHost) {
    this.pageId = pageId
    this.#options = options
    this.#host = host
    this.#placement = new Placement(options, () => this.#modeChanged())
    // The ticket is written last, so a query entry of the same name cannot replace it. For the
    // query chrome=system, the address ends in ?chrome=system&ticket= and the token.
    this.address = `${host.origin}/?${new URLSearchParams({ ...options.query, ticket: crypto.randomUUID() }).toString()}`
    // It may fail before anybody waits for it.
    this.firstRequest.catch(() => {})
  }

  /** Connects the window to its new page in the browser. */
  async attach(devTools: DevTools, target: { targetId: string; sessionId: string }): Promise<void> {
    // Set before any waiting, since the callbacks given to the system's window and the document's
    // request already look for it.
    const page = (this.#page = this.#openPage(devTools, target))
    // In parallel: the window shows while the page's process still starts.
    const steps = await Promise.allSettled([page.prepare(), this.#place(devTools, target.targetId)])
    const failure = steps.find((step) => step.status === 'rejected')
    if (failure) {
      this.#detach()
      throw failure.reason
    }
    // Repeats a destroy() that found no page to close.
    if (this.#isDestroyed) this.destroy()
  }

  /** Whether this frame is inside the window's page. */
  hasFrame(frameId: string): boolean {
    return this.#page?.hasFrame(frameId) ?? false
  }

  documentRequested(): void {
    this.#request.resolve()
    this.#page?.documentRequested()
  }

  /** The browser has ended. */
  lost(): void {
    this.#detach()
    this.#host.pageGone(this.pageId, 'browser ended')
  }

  closed(): void {
    // Detaches first, so a listener that still sends something gets false.
    this.#detach()
    this.#listeners.emit('closed')
  }

  /** Null when it was dismissed, or its page has gone. */
  async showBox({ signal: withdrawal, ...box }: MessageBoxOptions): Promise<number | null> {
    // Taken when the box is asked for, not when its turn comes, so closeOverlays also withdraws
    // boxes that are still waiting.
    const signal = AbortSignal.any([this.#overlaysClosing.signal, ...(withdrawal ? [withdrawal] : [])])
    const dismiss = () => void this.#page?.decor('dismissBox').catch(ignoreGone)
    const chosen = await this.#boxes.run(async () => {
      // It may have been withdrawn while another box was open.
      if (signal.aborted) return null
      this.focus()
      signal.addEventListener('abort', dismiss)
      const answer = await this.#page?.decor('box', box).catch(ignoreGone)
      // Left in place, a later abort would dismiss whichever box is open by then.
      signal.removeEventListener('abort', dismiss)
      return answer
    })
    // Tested by type, because 0 is a valid choice. A page that has gone leaves no number.
    return typeof chosen === 'number' ? chosen : null
  }

  /** Blocks the window while another program shows a dialog over it. */
  async under<Result>(ending: AbortSignal, dialog: (place: DialogPlace) => Promise<Result>): Promise<Result> {
    const closing = new AbortController()
    const off = this.on('closed', () => closing.abort())
    this.#page?.decor('setVeiled', true).catch(ignoreGone)
    try {
      // The dialog ends with the application, with this window or with its overlays, whichever
      // comes first.
      const signal = AbortSignal.any([ending, closing.signal, this.#overlaysClosing.signal])
      // The await matters: without it, the veil would be lifted as soon as the dialog opens.
      return await dialog({ tie: this.#native?.tie, signal })
    } finally {
      off()
      this.#page?.decor('setVeiled', false).catch(ignoreGone)
    }
  }

  /**
   * True means that there was a link to send on, not that the page has handled the message.
   */
  send(channel: string, ...args: unknown[]): boolean {
    const link = this.#page?.link
    link?.send(channel, args)
    return Boolean(link)
  }

  /**
   * Without a link nothing can be under way, so this resolves at once.
   */
  get sent(): Promise<void> {
    return this.#page?.link?.taken() ?? Promise.resolve()
  }

  /**
   * The placement has one mode at a time, so at most one of the last three is true.
   */
  state(): WindowState {
    const { mode } = this.#placement
    return {
      focused: this.#isFocused,
      maximized: mode === 'maximized',
      fullscreen: mode === 'fullscreen',
      minimized: mode === 'minimized',
    }
  }

  /**
   * Asks the browser first. If that has gone, the last known bounds are returned.
   */
  async bounds(): Promise<Rect> {
    await this.#placement.refresh().catch(ignoreGone)
    return this.#placement.bounds
  }

  async normalBounds(): Promise<Rect> {
    await this.#placement.refresh().catch(ignoreGone)
    return this.#placement.normalBounds
  }

  setBounds(bounds: Partial<Rect>): Promise<void> {
    return this.#placement.setBounds(bounds)
  }

  /**
   * False tells the caller that the system cannot move the window along, and that nothing has
   * happened.
   */
  async followPointer(edge: 'n' | 'nw' | 'ne'): Promise<boolean> {
    await this.#native?.follow?.(edge)
    return Boolean(this.#native?.follow)
  }

  show(): void {
    this.focus()
  }

  /**
   * Leaves the minimized mode before the page is focused, and changes no other mode.
   */
  focus(): void {
    this.#placement
      .leave('minimized')
      .then(() => this.#page?.focus())
      .catch(ignoreGone)
  }

  minimize(): void {
    this.#placement.setMode('minimized').catch(ignoreGone)
  }

  maximize(): void {
    this.#placement.setMode('maximized').catch(ignoreGone)
  }

  restore(): void {
    // A minimized window just stops being minimized; any other one goes to its normal size.
    const change = this.state().minimized ? this.#placement.leave('minimized') : this.#placement.setMode('normal')
    change.catch(ignoreGone)
  }

  setFullScreen(on: boolean): void {
    const change = on ? this.#placement.setMode('fullscreen') : this.#placement.leave('fullscreen')
    change.catch(ignoreGone)
  }

  /** Not supported: no window of the browser has the system's buttons inside its page. */
  setTitleBar(): void {}

  setContentProtection(): boolean {
    return false
  }

  disconnect(): void {
    this.#page?.disconnect()
  }

  async reload(): Promise<void> {
    await this.#page?.reload()
  }

  async run(script: string): Promise<unknown> {
    // Fails loudly, unlike most methods here, because the caller waits for a result.
    if (!this.#page) throw new Error('The window has closed')
    return this.#page.run(script)
  }

  edit(command: EditCommand): void {
    this.#page?.edit(command).catch(ignoreGone)
  }

  popupMenu(menu: MenuEntry[]): void {
    void this.#showMenu(menu)
  }

  toggleDevTools(): void {
    this.#page?.toggleTools().catch(ignoreGone)
  }

  closeOverlays(): void {
    // An aborted controller cannot be used again. Open boxes and dialogs hold the old signal, and
    // those opened from now on get a fresh one.
    this.#overlaysClosing.abort()
    this.#overlaysClosing = new AbortController()
    this.#page?.decor('dismissMenu').catch(ignoreGone)
    void this.#page?.closeTools()
    void this.#page?.closePrintDialog()
  }

  close(): void {
    void this.#askToClose()
  }

  /**
   * Closes the page without asking. The window is detached later, when closed() is called.
   */
  destroy(): void {
    this.#isDestroyed = true
    this.#page?.close().catch(ignoreGone)
  }

  on<Event extends keyof WindowEvents>(event: Event, listener: WindowEvents[Event]): Dispose {
    return this.#listeners.on(event, listener)
  }

  onClosing(closer: () => boolean | Promise<boolean>): Dispose {
    this.#closers.add(closer)
    return () => this.#closers.delete(closer)
  }

  async #place({ root }: DevTools, targetId: string): Promise<void> {
    const [{ windowId }, { processInfo }] = await Promise.all([
      root.send('Browser.getWindowForTarget', { targetId }),
      root.send('SystemInfo.getProcessInfo'),
    ])
    // Describes the window by the browser's process and by the host of its address, such as
    // notes.invalid. If no browser process is listed, the process id is 0.
    this.#native = await this.#host.adopt({
      pid: processInfo.find(({ type }) => type === 'browser')?.id ?? 0,
      name: new URL(this.address).host,
      min: this.#options.min,
      isFrameless: this.#options.chrome === 'frameless',
      // Drawn by the page on request; without a page there are no images.
      icon: async () => (await this.#page?.decor('drawIcon')) ?? [],
      changed: () => void this.#placement.refresh().catch(ignoreGone),
    })
    await this.#placement.attach(root, windowId)
  }

  #openPage(devTools: DevTools, target: { targetId: string; sessionId: string }): Page {
    const host = this.#host
    const { origin, name, script, hangTimeoutMs } = host
    const options = {
      script,
      decorScript: decorScript(origin, name, this.#options),
      origin,
      hangTimeoutMs,
      address: this.address,
      background: this.#options.background,
    }
    return new Page(devTools, target, options, {
      received: (channel, args) => host.received(this, channel, args),
      asked: (channel, args) => host.asked(this, channel, args),
      told: (news) => this.#told(news),
      // A newly loaded document knows nothing of the window's mode, so it is told again before
      // listeners hear that it is ready.
      loaded: () => {
        this.#showEdges()
        this.#listeners.emit('ready')
      },
      navigating: () => this.#listeners.emit('navigating'),
      // Has no effect once a document has been requested, as the promise is settled by then.
      unreachable: () => this.#request.reject(new ForbiddenByPolicy('URLBlocklist')),
      complained: (message) => this.#listeners.emit('consoleError', message),
      closeWanted: () => this.close(),
      gone: (reason) => host.pageGone(this.pageId, reason),
    })
  }

  #detach(): void {
    // Frees whoever still waits for a first request that will not come.
    this.#request.resolve()
    this.#placement.detach()
    this.#page?.dispose()
    this.#native?.release()
    this.#page = this.#native = null
    this.#isFocused = false
  }

  #told(news: DecorNews): void {
    switch (news.kind) {
      case 'state':
        // Refreshes even if the focus is the same, since size or mode may have changed. A change
        // of mode is reported by #modeChanged, so only the focus is compared here.
        this.#placement.refresh().catch(ignoreGone)
        if (news.isFocused === this.#isFocused) return
        this.#isFocused = news.isFocused
        return this.#listeners.emit('state')
      case 'drag':
        return void this.#drag(news.drag).catch(ignoreGone)
      case 'zoom':
        return this.#runEntry({ kind: 'item', role: 'zoom' })
      case 'keys':
        // Keys that belong to no entry give undefined, which #runEntry ignores.
        return this.#runEntry(entryForKeys(this.#host.menu(), news.keys))
      case 'contextMenu':
        return this.#listeners.emit('contextMenu')
      case 'paste':
        return this.edit('paste')
    }
  }

  async #drag(drag: Drag): Promise<void> {
    // Where the system can move the window, it is told once, at the first step, and follows the
    // pointer by itself. Elsewhere the placement handles each step.
    if (!this.#native?.follow) await this.#placement.drag(drag)
    else if (drag.isFirst) await this.#native.follow(drag.grip)
  }

  #modeChanged(): void {
    this.#showEdges()
    this.#listeners.emit('state')
  }

  /**
   * Only a window in normal mode can be resized by its edges, so a maximized one gets false.
   */
  #showEdges(): void {
    this.#page?.decor('setResizable', this.#placement.mode === 'normal').catch(ignoreGone)
  }

  async #showMenu(menu: MenuEntry[]): Promise<void> {
    if (menu.length === 0) return
    const chosen = await this.#page?.decor('menu', drawnMenu(menu)).catch(ignoreGone)
    // The answer is an index into leavesOf(menu), so drawnMenu has to number its entries in the
    // same order. Index 0 is valid, hence the test by type.
    if (typeof chosen === 'number') this.#runEntry(leavesOf(menu)[chosen])
  }

  #runEntry(entry: MenuEntry | undefined): void {
    if (entry) runEntry(entry, this, () => this.#host.quit())
  }

  async #askToClose(): Promise<void> {
    // A second wish to close during the questions is dropped, so no closer is asked twice at the
    // same time.
    if (this.#isAsking) return
    this.#isAsking = true
    try {
      // Asks one after another and stops at the first refusal: if the second of three says no, the
      // third is not asked.
      for (const closer of this.#closers) if (!(await closer())) return
      this.destroy()
    } finally {
      // Also runs after a refusal or a closer that throws; otherwise the window could not be asked
      // to close again.
      this.#isAsking = false
    }
  }
}
