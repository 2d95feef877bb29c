/*
 * Puts a desktop together from a browser process, the system's services and a set of windows.
 * Starting launches the browser and builds the host object through which windows reach the shell;
 * createWindow works from then on. A page's messages come in through that host and go to the
 * handler or receiver registered for their channel. Quitting asks the listeners first, then ends
 * the browser and the system's services, and at last the process. One abort signal marks that end:
 * it closes open dialogs and keeps "allClosed" quiet.
 */
import { spawn } from 'node:child_process'
import { access } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { claimProfile } from './browser.ts'
import { BrowserHost } from './browser-host.ts'
import { ChromiumWindow, type WindowHost } from './chromium-window.ts'
import type {
  Ability,
  Clipboard,
  DesktopShell,
  Display,
  Links,
  MenuEntry,
  MessageBoxOptions,
  Notifications,
  Dispose,
  OpenDialogOptions,
  SaveDialogOptions,
  SchemeHandler,
  SecretStorage,
  Sender,
  ShellEvents,
  ShellWindow,
  StartOptions,
  WindowOptions,
} from './desktop-shell.ts'
import { centredByDefault } from './geometry.ts'
import { claimInstance } from './instance.ts'
import { Listeners } from './listeners.ts'
import { fileAnswers, serverAnswers } from './page-files.ts'
import { pageScript, RECEIVER_PATH, receiverScript } from './page-script.ts'
import { printPdf } from './pdf.ts'
import { Schemes } from './schemes.ts'
import { type DialogPlace, messageBox, openDialog, saveDialog } from './system/dialogs.ts'
import { openOutside } from './system/programs.ts'
import { System } from './system/system.ts'
import { configFolder, downloadsFolder, languages } from './system/user.ts'

export interface ShellOptions {
  /** Names folders, windows and the desktop entry: lower case, no blanks. */
  name: string
  /** Where the application keeps its files, in place of the system's usual folder. */
  userData?: string
  /** What is installed beside the application. */
  resources: string
  /** Starts the application, also after an update. Without it, that is this process's own command. */
  program?: string
  /** How long a page may be too busy to answer before it is loaded again. */
  hangTimeoutMs?: number
}

/** A page loses its state when it is loaded again, so a slow one gets plenty of time. */
const HANG_TIMEOUT_MS = 30_000

/**
 * Serves both for questions, whose result goes back to the page, and for plain messages, whose
 * result is dropped.
 */
type Handler = (from: Sender, ...args: unknown[]) => unknown

/** A desktop whose windows are drawn by the browser that the machine has. */
export function createShell(options: ShellOptions): DesktopShell {
  return new ChromiumShell(options)
}

class ChromiumShell implements DesktopShell {
  readonly name: string
  readonly versions: Record<string, string> = { node: process.versions.node }
  readonly can: ReadonlySet<Ability>
  readonly notify: Notifications
  readonly clipboard: Clipboard
  readonly secrets: SecretStorage
  readonly links: Links
  readonly languages = languages
  readonly printPdf = printPdf
  readonly #system: System
  readonly #options: ShellOptions
  /**
   * Used to start the application again, so it holds no arguments of this run.
   */
  readonly #command: string[]
  readonly #origin: string
  readonly #listeners = new Listeners<ShellEvents>()
  readonly #handlers = new Map<string, Handler>()
  readonly #receivers = new Map<string, Handler>()
  readonly #windows = new Set<ChromiumWindow>()
  readonly #schemes: Schemes
  readonly #ending = new AbortController()
  /**
   * Null until start has launched a browser. Both parts are replaced together when the browser is
   * started a second time.
   */
  #started: { browser: BrowserHost; host: WindowHost } | null = null
  #menu: MenuEntry[] = []
  #lastPageId = 0
  #relaunches = false
  #isQuitting = false

  constructor(options: ShellOptions) {
    this.name = options.name
    this.#options = options
    this.#origin = `https://${options.name}.invalid`
    this.#schemes = new Schemes(`${options.name}.invalid`)
    // Takes the script but not what follows it: `node main.js --new` gives node and main.js. The
    // rest is added again for a relaunch.
    this.#command = options.program
      ? [options.program]
      : [process.execPath, ...process.execArgv, ...process.argv.slice(1, 2)]
    this.#system = new System(options.name, this.#command)
    this.can = this.#system.can
    this.notify = this.#system.notify
    this.clipboard = this.#system.clipboard
    this.secrets = this.#system.secrets
    this.links = this.#system.links
  }

  probeAbilities(): Promise<void> {
    return this.#system.probeAbilities()
  }

  async claimInstance(argv: string[], mayTakeFrom: (computer: string) => Promise<boolean>): Promise<boolean> {
    const isFirst = await claimInstance(this.folder('userData'), argv, {
      onSecond: (later) => this.#listeners.emit('secondInstance', later),
      isEnding: () => this.#isQuitting,
    })
    // A later instance stops here and leaves the browser's profile alone, which the first one is
    // using.
    return isFirst && claimProfile(this.#browserProfile(), mayTakeFrom)
  }

  async start(options: StartOptions): Promise<void> {
    const { pageRoot, entry, devServer, policy, allowedPermissions } = options
    const answer = devServer ? serverAnswers(devServer) : fileAnswers(pageRoot, entry)
    // Comes from this process even when a development server answers everything else.
    const receiver = {
      status: 200,
      headers: { 'Content-Type': 'text/javascript' },
      body: Buffer.from(receiverScript()),
    }
    const windowSystem = await this.#system.windowSystem()
    // May run twice, the second time for a screen reader. Each run replaces the browser and the
    // host that new windows get.
    const startBrowser = (hasScreenReader: boolean): Promise<string> => {
      const browser = new BrowserHost({
        name: this.name,
        profile: this.#browserProfile(),
        origin: this.#origin,
        policy,
        allowedPermissions,
        schemes: this.#schemes,
        devServer,
        languages: languages(),
        hasScreenReader,
        windowSystem,
        answer: async (url) => (url.pathname === RECEIVER_PATH ? receiver : answer(url)),
        // With no windows left, messageBox falls back to a dialog outside the browser, so the
        // application can still report the failure before it quits. The exit code set here is the
        // one that the process ends with.
        failed: async (error) => {
          console.error(error.message)
          process.exitCode = 1
          // No box can be shown in them.
          this.#windows.clear()
          await options.failed?.(error)
          this.quit()
        },
      })
      this.#started = { browser, host: this.#windowHost(options) }
      return browser.version()
    }
    const starting = startBrowser(false)
    // The browser object is already in place, so createWindow no longer throws when this is
    // called, though the browser's version is still awaited.
    options.launched?.()
    const [version] = await Promise.all([starting, this.#system.start((event) => this.#listeners.emit(event))])
    this.versions['browser'] = version
    // Only its start can tell the browser so. To ask the system first would delay everybody's start by 300 ms.
    if (this.hasScreenReader) {
      // Both browsers use the same profile, so the first has to end before the second starts.
      await this.#started?.browser.end()
      await startBrowser(true)
    }
  }

  get hasScreenReader(): boolean {
    return this.#system.hasScreenReader
  }

  on<Event extends keyof ShellEvents>(event: Event, listener: ShellEvents[Event]): Dispose {
    return this.#listeners.on(event, listener)
  }

  /**
   * A listener must call hold while the event is being emitted, as the flag is read right
   * afterwards. A held quit ends nothing; a later call asks again.
   */
  quit(): void {
    this.#isQuitting = true
    let isHeld = false
    this.#listeners.emit('beforeQuit', { hold: () => (isHeld = true) })
    if (!isHeld) void this.#end()
  }

  /**
   * Asks no listener and waits for nothing, so a relaunch that was asked for does not happen on
   * this way out.
   */
  exit(status: number): never {
    this.#ending.abort()
    process.exit(status)
  }

  /**
   * Only notes the wish. The new process is started at the end of a quit.
   */
  relaunch(): void {
    this.#relaunches = true
  }

  folder(which: 'userData' | 'downloads' | 'resources'): string {
    if (which === 'resources') return this.#options.resources
    if (which === 'downloads') return downloadsFolder()
    return this.#options.userData ?? join(configFolder(), this.name)
  }

  /**
   * Claiming and starting must agree on this path, or the claim would protect another folder.
   */
  #browserProfile(): string {
    return join(this.folder('userData'), 'browser')
  }

  async createWindow(options: WindowOptions): Promise<ShellWindow> {
    if (!this.#started) throw new Error('The desktop has not started')
    // Windows with the system's own frame need no ability; the other kinds are named like the
    // ability they need.
    if (options.chrome !== 'system') this.#need(options.chrome)
    const [primary] = await this.displays()
    // The first display counts as the primary one. Without wanted bounds or without a display, the
    // window gets none.
    const bounds = options.bounds && primary && centredByDefault(options.bounds, primary.workArea)
    const window = new ChromiumWindow(++this.#lastPageId, { ...options, bounds }, this.#started.host)
    // Joins the set after opening has succeeded, so a window that failed to open is never listed.
    await this.#started.browser.open(window)
    this.#windows.add(window)
    window.on('closed', () => {
      this.#windows.delete(window)
      // After the window's other listeners.
      if (this.#windows.size === 0 && !this.#ending.signal.aborted)
        queueMicrotask(() => this.#listeners.emit('allClosed'))
    })
    return window
  }

  windows(): ShellWindow[] {
    return [...this.#windows]
  }

  /**
   * A channel has one handler. A second registration replaces the first, and the returned function
   * empties the channel.
   */
  handle(channel: string, handler: Handler): Dispose {
    this.#handlers.set(channel, handler)
    return () => this.#handlers.delete(channel)
  }

  receive(channel: string, receiver: Handler): Dispose {
    this.#receivers.set(channel, receiver)
    return () => this.#receivers.delete(channel)
  }

  prefersDark(): Promise<boolean> {
    return this.#system.prefersDark()
  }

  displays(): Promise<Display[]> {
    return this.#system.displays()
  }

  async openExternal(url: string): Promise<void> {
    await openOutside(new URL(url).href)
  }

  /**
   * A missing path fails here, where the caller learns of it. The path is made absolute before
   * another program gets it.
   */
  async openPath(path: string): Promise<void> {
    await access(path)
    await openOutside(resolve(path))
  }

  serveScheme(scheme: string, handler: SchemeHandler): Dispose {
    return this.#schemes.serve(scheme, handler)
  }

  /**
   * Windows ask for the menu each time they need it, so a new one also holds for those already
   * open.
   */
  setMenu(menu: MenuEntry[]): void {
    this.#menu = menu
  }

  openDialog(options: OpenDialogOptions, over?: ShellWindow): Promise<string[]> {
    return this.#showDialog(over, (place) => openDialog(options, place))
  }

  saveDialog(options: SaveDialogOptions, over?: ShellWindow): Promise<string | null> {
    return this.#showDialog(over, (place) => saveDialog(options, place))
  }

  /**
   * Prefers the given window if it is still open, then the focused one, then the oldest. A box
   * that was dismissed or lost its page counts as cancelled: with a cancelId of 1, the answer is
   * 1.
   */
  async messageBox(options: MessageBoxOptions, over?: ShellWindow): Promise<number> {
    const windows = [...this.#windows]
    const window = this.#own(over) ?? windows.find((open) => open.state().focused) ?? windows[0]
    if (!window) return this.#showDialog(undefined, (place) => messageBox(options, place))
    return (await window.showBox(options)) ?? options.cancelId
  }

  #windowHost({ pageRoot, entry, devServer, bridgeScript }: StartOptions): WindowHost {
    const url = devServer ?? pathToFileURL(resolve(pageRoot, entry)).href
    const sender = ({ pageId }: ShellWindow): Sender => ({ pageId, frame: { url, isTop: true } })
    return {
      name: this.name,
      origin: this.#origin,
      script: pageScript(this.#origin, bridgeScript),
      hangTimeoutMs: this.#options.hangTimeoutMs ?? HANG_TIMEOUT_MS,
      adopt: (options) => this.#system.adopt(options),
      menu: () => this.#menu,
      quit: () => this.quit(),
      // A message on a channel without a receiver is dropped, whereas a question without a handler
      // is an error.
      received: (window, channel, args) => this.#receivers.get(channel)?.(sender(window), ...args),
      asked: (window, channel, args) => {
        const handler = this.#handlers.get(channel)
        if (!handler) throw new Error(`Nobody answers "${channel}"`)
        return handler(sender(window), ...args)
      },
      pageGone: (pageId, reason) => this.#listeners.emit('pageGone', pageId, reason),
    }
  }

  async #showDialog<Result>(
    over: ShellWindow | undefined,
    show: (place: DialogPlace) => Promise<Result>,
  ): Promise<Result> {
    this.#need('fileDialogs')
    const { signal } = this.#ending
    // under() returns a promise, never null, so the dialog is shown alone only if there is no open
    // window to put it over.
    return this.#own(over)?.under(signal, show) ?? show({ signal })
  }

  /**
   * Finds the window among the open ones, so a closed window counts as none given.
   */
  #own(window: ShellWindow | undefined): ChromiumWindow | undefined {
    return [...this.#windows].find((open) => open === window)
  }

  #need(ability: Ability): void {
    if (!this.can.has(ability)) throw new Error(`This desktop lacks the ability "${ability}"`)
  }

  async #end(): Promise<void> {
    if (this.#ending.signal.aborted) return
    // Comes before any waiting, so a second quit returns above and windows that close meanwhile do
    // not report "allClosed".
    this.#ending.abort()
    await Promise.all([this.#started?.browser.end(), this.#system.dispose()])
    if (this.#relaunches) {
      // The profile is free by now for the new process. It gets this run's arguments back: node
      // and main.js, then --new.
      const [program = '', ...args] = [...this.#command, ...process.argv.slice(2)]
      // Detached, without shared streams and unreferenced, the child outlives this process.
      spawn(program, args, { detached: true, stdio: 'ignore' }).unref()
    }
    // Without a status, the exit code set earlier counts: 1 after the browser failed.
    process.exit()
  }
}
