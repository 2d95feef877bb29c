import { spawn } from 'node:child_process'
import { access } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { BrowserHost } from './browser-host.ts'
import { ChromiumWindow, type WindowHost } from './chromium-window.ts'
import type {
  Ability,
  Clipboard,
  DesktopShell,
  Display,
  Links,
  Notifications,
  Off,
  SecretStorage,
  Sender,
  ShellEvents,
  ShellWindow,
  StartOptions,
  WindowOptions,
} from './desktop-shell.ts'
import { claimInstance } from './instance.ts'
import { Listeners } from './listeners.ts'
import { fileAnswers, serverAnswers } from './page-files.ts'
import { pageScript, RECEIVER_PATH, receiverScript } from './page-script.ts'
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
}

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
  readonly #system: System
  readonly #options: ShellOptions
  readonly #origin: string
  readonly #listeners = new Listeners<ShellEvents>()
  readonly #handlers = new Map<string, Handler>()
  readonly #receivers = new Map<string, Handler>()
  readonly #windows = new Set<ChromiumWindow>()
  #host: BrowserHost | null = null
  #windowHost: WindowHost | null = null
  #lastPageId = 0
  #relaunches = false

  constructor(options: ShellOptions) {
    this.name = options.name
    this.#options = options
    this.#origin = `https://${options.name}.invalid`
    this.#system = new System(options.name, [process.execPath, ...process.argv.slice(1, 2)])
    this.can = this.#system.can
    this.notify = this.#system.notify
    this.clipboard = this.#system.clipboard
    this.secrets = this.#system.secrets
    this.links = this.#system.links
  }

  claimInstance(argv: string[]): Promise<boolean> {
    return claimInstance(this.folder('userData'), argv, (later) => this.#listeners.emit('secondInstance', later))
  }

  async start(o: StartOptions): Promise<void> {
    const entry = resolve(o.pageRoot, o.entry)
    const answer = o.devServer ? serverAnswers(o.devServer) : fileAnswers(o.pageRoot, o.entry)
    const receiver = new TextEncoder().encode(receiverScript())
    const frameUrl = o.devServer ?? pathToFileURL(entry).href
    const sender = ({ pageId }: ShellWindow): Sender => ({ pageId, frame: { url: frameUrl, isTop: true } })
    this.#windowHost = {
      origin: this.#origin,
      script: pageScript(this.#origin, o.bridgeScript),
      received: (window, channel, args) => this.#receivers.get(channel)?.(sender(window), ...args),
      asked: (window, channel, args) => {
        const handler = this.#handlers.get(channel)
        if (!handler) throw new Error(`Nobody answers "${channel}"`)
        return handler(sender(window), ...args)
      },
      closed: (window) => this.#closed(window),
      pageGone: ({ pageId }, reason) => this.#listeners.emit('pageGone', pageId, reason),
    }
    this.#host = new BrowserHost({
      name: this.name,
      userData: this.folder('userData'),
      origin: this.#origin,
      policy: o.policy,
      allowedPermissions: o.allowedPermissions,
      answer: async (url) =>
        url.pathname === RECEIVER_PATH ? { status: 200, type: 'text/javascript', body: receiver } : answer(url),
      failed: (error) => {
        console.error(error.message)
        this.exit(1)
      },
    })
    const [version] = await Promise.all([
      this.#host.start(),
      this.#system.start((event) => this.#listeners.emit(event)),
    ])
    this.versions['browser'] = version
  }

  on<Event extends keyof ShellEvents>(event: Event, listener: ShellEvents[Event]): Off {
    return this.#listeners.on(event, listener)
  }

  quit(): void {
    let isHeld = false
    this.#listeners.emit('beforeQuit', { hold: () => (isHeld = true) })
    if (!isHeld) void this.#end()
  }

  exit(status: number): never {
    process.exit(status)
  }

  relaunch(): void {
    this.#relaunches = true
  }

  folder(which: 'userData' | 'downloads' | 'resources'): string {
    if (which === 'resources') return this.#options.resources
    if (which === 'downloads') return downloadsFolder()
    return this.#options.userData ?? join(configFolder(), this.name)
  }

  async createWindow(o: WindowOptions): Promise<ShellWindow> {
    if (!this.#host || !this.#windowHost) throw new Error('The desktop has not started')
    const window = new ChromiumWindow(++this.#lastPageId, o, this.#windowHost)
    await this.#host.open(window)
    this.#windows.add(window)
    return window
  }

  windows(): ShellWindow[] {
    return [...this.#windows]
  }

  handle(channel: string, handler: Handler): Off {
    this.#handlers.set(channel, handler)
    return () => this.#handlers.delete(channel)
  }

  receive(channel: string, receiver: Handler): Off {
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

  async openPath(path: string): Promise<void> {
    await access(path)
    await openOutside(resolve(path))
  }

  readonly serveScheme = () => () => {}
  readonly setMenu = () => {}
  readonly openDialog = unbuilt
  readonly saveDialog = unbuilt
  readonly messageBox = unbuilt
  readonly printPdf = unbuilt

  #closed(window: ShellWindow): void {
    for (const open of this.#windows) if (open === window) this.#windows.delete(open)
    if (this.#windows.size === 0) this.#listeners.emit('allClosed')
  }

  async #end(): Promise<void> {
    await Promise.all([this.#host?.end(), this.#system.dispose()])
    if (this.#relaunches)
      spawn(process.execPath, process.argv.slice(1), { detached: true, stdio: 'ignore', env: process.env }).unref()
    process.exit()
  }
}

function unbuilt(): never {
  throw new Error('Not built yet')
}
