import type { Protocol } from 'devtools-protocol'
import type { DevTools, Session } from './devtools.ts'
import { ignoreGone } from './gone.ts'
import { type PageCalls, PageLink } from './page-link.ts'
import { CALL, DECOR_CALL } from './page-script.ts'
import type { Decor, DecorNews } from './page/decor/start.ts'
import { closePrintDialogs, isPrinting } from './print-dialog.ts'
import { endRenderer } from './renderer.ts'
import { TaskQueue } from './task-queue.ts'

const DECOR_WORLD = 'decor'
/** A hang is counted in missed pings and not in time, which jumps when the machine sleeps. */
const PINGS = 5

export interface PageOptions {
  origin: string
  address: string
  script: string
  decorScript: string
  /** "#rrggbb" */
  background: string
  hangTimeoutMs: number
}

export interface PageOwner extends PageCalls {
  told(news: DecorNews): void
  loaded(): void
  navigating(): void
  /** The browser refuses to load the page's own address. */
  unreachable(): void
  complained(message: string): void
  /** The person wants the window closed. It stays until someone calls `close`. */
  closeWanted(): void
  gone(reason: 'crashed' | 'unresponsive'): void
}

/** One page of the running browser, through all its documents. It is loaded again after a crash or a hang. */
export class Page {
  readonly targetId: string
  readonly #devTools: DevTools
  readonly #session: Session
  readonly #options: PageOptions
  readonly #owner: PageOwner
  readonly #receivers = new Map<string, Session>()
  /** Frames inside the page. Each has a process of its own, since all are sandboxed. */
  readonly #frames = new Map<string, Pulse>()
  /** Rejects the pending evaluations: the browser never settles them when their document crashes. */
  readonly #evaluations = new Set<(error: Error) => void>()
  readonly #pathQueue = new TaskQueue()
  readonly #toolQueue = new TaskQueue()
  readonly #watchdog: NodeJS.Timeout
  /** The context of the document whose messages are accepted; 0 for none. */
  #contextId = 0
  #decorId = Promise.withResolvers<number>()
  #link: PageLink | null = null
  #readyReceiver = ''
  #isReloading = false
  /** The browser itself has begun a reload: under Wayland, the menu of its title bar offers one. */
  #isBrowserReloading = false
  readonly #pulse: Pulse
  #isHung = false
  #toolsId: string | undefined

  constructor(
    devTools: DevTools,
    target: { targetId: string; sessionId: string },
    options: PageOptions,
    owner: PageOwner,
  ) {
    this.targetId = target.targetId
    this.#devTools = devTools
    this.#session = devTools.session(target.sessionId)
    this.#pulse = new Pulse(this.#session)
    this.#options = options
    this.#owner = owner
    this.#listen()
    this.#watchdog = setInterval(() => this.#ping(), options.hangTimeoutMs / PINGS).unref()
  }

  /** Null between two documents, and for one that was disconnected. */
  get link(): PageLink | null {
    return this.#contextId === 0 ? null : this.#link
  }

  hasFrame(frameId: string): boolean {
    return this.#frames.has(frameId)
  }

  /** The first document waits until this is done. */
  async prepare(): Promise<void> {
    const page = this.#session
    const { script, decorScript, background } = this.#options
    await Promise.all([
      page.send('Page.enable'),
      page.send('Runtime.enable'),
      page.send('Inspector.enable'),
      page.send('Runtime.addBinding', { name: CALL }),
      page.send('Runtime.addBinding', { name: DECOR_CALL, executionContextName: DECOR_WORLD }),
      // The decor first, so that its listeners are the first.
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: decorScript, worldName: DECOR_WORLD }),
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: script }),
      page.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }),
      page.send('Emulation.setDefaultBackgroundColorOverride', { color: rgb(background) }),
    ])
    // An error page may have been there before us.
    page.send('Page.getFrameTree').then(({ frameTree }) => this.#checkReached(frameTree.frame), ignoreGone)
  }

  #checkReached({ unreachableUrl }: Protocol.Page.Frame): void {
    if (unreachableUrl === this.#options.address) this.#owner.unreachable()
  }

  /** The page requests a new document, so the old one is over. */
  documentRequested(): void {
    this.#isReloading = this.#isBrowserReloading = false
    this.#leaveDocument()
  }

  run(expression: string): Promise<unknown> {
    return this.#evaluate({ expression })
  }

  /** Waits for a document to draw on. Fails if that document goes before the answer arrives. */
  async decor<Name extends keyof Decor>(name: Name, ...args: Parameters<Decor[Name]>) {
    const contextId = await this.#decorId.promise
    const answer = await this.#evaluate({ expression: `decor.${name}(...${JSON.stringify(args)})`, contextId })
    return answer as Awaited<ReturnType<Decor[Name]>>
  }

  disconnect(): void {
    if (this.#link) this.#contextId = 0
  }

  async reload(): Promise<void> {
    this.#isReloading = true
    await this.#session.send('Page.reload')
  }

  async focus(): Promise<void> {
    await this.#session.send('Page.bringToFront')
  }

  async edit(command: string): Promise<void> {
    await this.#session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] })
  }

  toggleTools(): Promise<void> {
    return this.#toolQueue.run(async () => {
      if (await this.#closeTools()) return
      this.#toolsId = (await this.#devTools.root.send('Target.openDevTools', { targetId: this.targetId })).targetId
    })
  }

  /** Includes those that are just opening. */
  async closeTools(): Promise<void> {
    await this.#toolQueue.run(() => this.#closeTools())
  }

  async closePrintDialog(): Promise<void> {
    await closePrintDialogs(this.#devTools).catch(ignoreGone)
  }

  async close(): Promise<void> {
    await this.#devTools.root.send('Target.closeTarget', { targetId: this.targetId })
  }

  dispose(): void {
    clearInterval(this.#watchdog)
    this.#dropDocument()
    // No context has this id, so pending calls to the decor fail.
    this.#decorId.resolve(-1)
  }

  #listen(): void {
    const page = this.#session
    const { origin, address } = this.#options
    page.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData as { frameId?: string; isDefault?: boolean }
      if (frameId !== this.targetId || !isDefault || context.origin !== origin) return
      // One that was about to appear when this one was requested may have connected in between.
      this.#leaveDocument()
      this.#contextId = context.id
    })
    page.on('Runtime.bindingCalled', ({ name, executionContextId, payload }) => {
      if (name === DECOR_CALL) {
        if (this.#link) this.#decorId.resolve(executionContextId)
        this.#owner.told(JSON.parse(payload))
      } else if (executionContextId === this.#contextId) (this.#link ??= this.#openLink()).receive(payload)
    })
    page.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const session = this.#devTools.session(sessionId)
      if (targetInfo.type === 'iframe') return this.#watchFrame(targetInfo.targetId, session)
      this.#receivers.set(URL.parse(targetInfo.url)?.search.slice(1) ?? '', session)
      this.#openReceiver()
    })
    page.on('Target.detachedFromTarget', ({ sessionId, targetId = '' }) => {
      this.#devTools.forget(sessionId)
      this.#frames.delete(targetId)
    })
    page.on('Page.loadEventFired', () => this.#link && this.#owner.loaded())
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId || frame.url.startsWith(`${origin}/`)) return
      this.#checkReached(frame)
      page.send('Page.navigate', { url: address }).catch(ignoreGone)
    })
    page.on('Page.frameStartedNavigating', ({ navigationType }) => {
      this.#isBrowserReloading = navigationType.startsWith('reload') && !this.#isReloading
    })
    page.on('Page.javascriptDialogOpening', ({ type }) => {
      const accept = type === 'beforeunload' && this.#isReloading
      page.send('Page.handleJavaScriptDialog', { accept }).catch(ignoreGone)
      if (type === 'beforeunload' && !accept && !this.#isBrowserReloading) this.#owner.closeWanted()
      this.#isBrowserReloading = false
    })
    page.on('Runtime.consoleAPICalled', ({ type, args }) => {
      if (type === 'error') this.#owner.complained(args.map((arg) => arg.description ?? String(arg.value)).join(' '))
    })
    page.on('Runtime.exceptionThrown', ({ exceptionDetails }) => this.#owner.complained(describe(exceptionDetails)))
    page.on('Inspector.targetCrashed', () => this.#revive())
  }

  #openLink(): PageLink {
    // Simulates a click, because a page without one cannot ask before it is closed.
    this.#session.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(ignoreGone)
    return new PageLink(this.#session, this.#contextId, {
      received: (channel, args) => {
        if (channel !== 'desktop:receiver') return this.#owner.received(channel, args)
        this.#readyReceiver = String(args[0])
        this.#openReceiver()
      },
      asked: (channel, args) =>
        channel === 'desktop:paths' ? this.#pathQueue.run(() => this.#findPaths()) : this.#owner.asked(channel, args),
    })
  }

  /** The page reports the worker's start and the browser its session, in either order. */
  #openReceiver(): void {
    const receiver = this.#receivers.get(this.#readyReceiver)
    if (receiver) this.#link?.openReceiver(receiver)
  }

  #leaveDocument(): void {
    if (this.#dropDocument()) this.#owner.navigating()
  }

  /** False when there was no document. */
  #dropDocument(): boolean {
    if (!this.#link) return false
    this.#link.close()
    this.#link = null
    // Ignores what the old document still sends.
    this.#contextId = 0
    this.#receivers.clear()
    this.#frames.clear()
    for (const fail of this.#evaluations) fail(new Error('The page has gone'))
    this.#decorId.resolve(-1)
    this.#decorId = Promise.withResolvers()
    return true
  }

  async #findPaths(): Promise<string[]> {
    const page = this.#session
    const objectGroup = 'files'
    try {
      const list = await page.send('Runtime.evaluate', { expression: 'desktopFiles()', objectGroup })
      const { result } = await page.send('Runtime.getProperties', {
        objectId: list.result.objectId ?? '',
        ownProperties: true,
      })
      const files = result.flatMap(({ value }) =>
        value?.className === 'File' && value.objectId ? [value.objectId] : [],
      )
      const infos = await Promise.all(files.map((objectId) => page.send('DOM.getFileInfo', { objectId })))
      return infos.map(({ path }) => path)
    } finally {
      page.send('Runtime.releaseObjectGroup', { objectGroup }).catch(ignoreGone)
    }
  }

  /** False when none were open: the person may have closed them. */
  async #closeTools(): Promise<boolean> {
    const targetId = this.#toolsId
    this.#toolsId = undefined
    return Boolean(targetId && (await this.#devTools.root.send('Target.closeTarget', { targetId }).catch(ignoreGone)))
  }

  #ping(): void {
    for (const [frameId, pulse] of this.#frames) if (!pulse.beats()) this.#endProcess(frameId)
    // A page at a breakpoint does not answer either.
    if (!this.#link || this.#toolsId || this.#pulse.beats()) return
    void isPrinting(this.#devTools).then((isBusy) => {
      if (isBusy) return
      this.#isHung = true
      this.#endProcess(this.targetId)
    }, ignoreGone)
  }

  #watchFrame(frameId: string, session: Session): void {
    this.#frames.set(frameId, new Pulse(session))
    session.on('Inspector.targetCrashed', () => this.#reportEmptyFrame(frameId).catch(ignoreGone))
    session.send('Inspector.enable').catch(ignoreGone)
  }

  /** Nothing else tells the page. The frame's element gets an "error" event, as a picture does. */
  async #reportEmptyFrame(frameId: string): Promise<void> {
    const { backendNodeId } = await this.#session.send('DOM.getFrameOwner', { frameId })
    const { object } = await this.#session.send('DOM.resolveNode', { backendNodeId })
    const functionDeclaration = 'function () { this.dispatchEvent(new Event("error")) }'
    await this.#session.send('Runtime.callFunctionOn', { objectId: object.objectId ?? '', functionDeclaration })
  }

  /** A process that is busy with a picture or the layout carries out no command, not even a reload. */
  #endProcess(frameId: string): void {
    endRenderer(this.#session, frameId).catch(ignoreGone)
  }

  #revive(): void {
    this.#dropDocument()
    this.#owner.gone(this.#isHung ? 'unresponsive' : 'crashed')
    this.#isHung = false
    this.reload().catch(ignoreGone)
  }

  async #evaluate(call: { expression: string; contextId?: number }): Promise<unknown> {
    const { promise, resolve, reject } = Promise.withResolvers<Protocol.Runtime.evaluateReturnValue>()
    this.#evaluations.add(reject)
    this.#session.send('Runtime.evaluate', { ...call, awaitPromise: true, returnByValue: true }).then(resolve, reject)
    const { result, exceptionDetails } = await promise.finally(() => this.#evaluations.delete(reject))
    if (exceptionDetails) throw new Error(describe(exceptionDetails))
    return result.value
  }
}

/** Whether a process answers. */
class Pulse {
  readonly #session: Session
  #missed = 0

  constructor(session: Session) {
    this.#session = session
  }

  /** False when the last pings were all missed. Then it counts anew. */
  beats(): boolean {
    if (this.#missed === PINGS) {
      this.#missed = 0
      return false
    }
    this.#missed++
    this.#session.send('Runtime.evaluate', { expression: '0' }).then(() => (this.#missed = 0), ignoreGone)
    return true
  }
}

function describe({ exception, text }: Protocol.Runtime.ExceptionDetails): string {
  return exception?.description ?? text
}

function rgb(color: string): Protocol.DOM.RGBA {
  const number = Number.parseInt(color.slice(1), 16)
  return { r: number >> 16, g: (number >> 8) & 255, b: number & 255 }
}
