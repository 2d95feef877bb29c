/*
 * Simulates the desktop layer in memory, with the test in the role of the system and the person.
 * Effects such as opened addresses, shown dialogs and messages to pages are recorded in lists, and
 * answers to dialogs are queued beforehand. Calls that change a window raise the matching events,
 * and a test can emit others on `events` itself. The desktop holds the set of open windows; a
 * destroyed window calls back into it to be removed, and the last one to go raises `allClosed`.
 */
import { join } from 'node:path'
import type {
  Ability,
  DesktopShell,
  MenuEntry,
  MessageBoxOptions,
  Rect,
  Sender,
  ShellEvents,
  ShellWindow,
  WindowEvents,
  WindowOptions,
  WindowState,
} from '../../app/desktop/desktop-shell.ts'
import { Listeners } from '../../app/desktop/listeners.ts'

type Handler = (from: Sender, ...args: unknown[]) => unknown
const SEAL = 'sealed:'
/**
 * Rejects only when it is called, so the members that use it can exist without harm.
 */
const unused = () => Promise.reject(new Error('A desktop in memory cannot do that'))

/** A simulated desktop without a screen. The test raises the system's events and answers dialogs for the person. */
export class MemoryDesktop implements DesktopShell {
  readonly name = 'velmarch'
  readonly versions = { node: process.versions.node }
  readonly can = new Set<Ability>(['frameless'])
  readonly events = new Listeners<ShellEvents>()
  /** The handlers of the pages' requests and messages, by channel. */
  readonly handlers = new Map<string, Handler>()
  readonly schemes = new Map<string, Parameters<DesktopShell['serveScheme']>[1]>()
  /** The answers to the next file dialogs and message boxes. When none is left, dialogs are cancelled. */
  readonly picks: string[] = []
  readonly buttons: number[] = []
  /** The options of dialogs that were shown, and the addresses and paths that were opened. */
  readonly dialogs: object[] = []
  readonly opened: string[] = []
  /** The pages that were printed. */
  readonly printed: string[] = []
  menu: MenuEntry[] = []
  clipboardText = ''
  hasKeyring = true
  isQuitting = false

  readonly #dir: string
  readonly #windows = new Set<MemoryWindow>()
  readonly #end = Promise.withResolvers<void>()
  #lastPageId = 0

  /** Settles after a successful quit. */
  readonly ended = this.#end.promise

  readonly secrets = {
    status: async () => ({ available: this.hasKeyring, backend: 'memory' }),
    // For example, 'ab' becomes 'sealed:YWI='. This is a mark and no encryption, and `btoa` throws
    // on characters above code 255.
    encrypt: async (text: string) => Buffer.from(`${SEAL}${btoa(text)}`),
    decrypt: async (sealed: Uint8Array) => {
      const text = Buffer.from(sealed).toString()
      if (!text.startsWith(SEAL)) throw new Error('This was not sealed here')
      return atob(text.slice(SEAL.length))
    },
  }
  readonly clipboard = {
    readText: async () => this.clipboardText,
    write: async (formats: Record<string, unknown>) => void (this.clipboardText = String(formats['text/plain'])),
  }
  /**
   * Code that checks `supported` first does not reach `create`, which throws by way of `exit`.
   */
  readonly notify = { supported: () => false, create: () => this.exit() }
  readonly links = { register: unused, remove: unused, isOurs: unused }

  constructor(dir: string) {
    this.#dir = dir
  }

  claimInstance = unused
  start = unused
  /**
   * `push` returns the new count, so the first page gives 'pdf 1' and the second 'pdf 2'.
   */
  printPdf = async (html: string) => Buffer.from(`pdf ${this.printed.push(html)}`)
  relaunch = () => {}
  languages = () => ['en']
  prefersDark = async () => true
  hasScreenReader = false
  probeAbilities = async () => {}
  displays = async () => [{ workArea: { x: 0, y: 0, width: 1920, height: 1080 }, primary: true }]
  folder = (which: string) => (which === 'userData' ? this.#dir : join(this.#dir, which))
  on: DesktopShell['on'] = (event, listener) => this.events.on(event, listener)
  /**
   * A copy, so that a caller can destroy windows while going through the list.
   */
  windows = () => [...this.#windows]
  handle = (channel: string, handler: Handler) => keep(this.handlers, channel, handler)
  /**
   * Shares one map with `handle`, so a request and a message on the same channel would replace
   * each other. It has to stand below `handle`, because fields are initialised in order.
   */
  receive = this.handle
  serveScheme: DesktopShell['serveScheme'] = (scheme, handler) => keep(this.schemes, scheme, handler)
  setMenu = (menu: MenuEntry[]) => void (this.menu = menu)
  openExternal = async (address: string) => void this.opened.push(address)
  openPath = this.openExternal
  /**
   * `splice` gives a list with one path, or an empty list for a cancelled dialog. `saveDialog`
   * draws from the same queue but answers null when it is empty.
   */
  openDialog = async (options: object) => this.#show(options, this.picks.splice(0, 1))
  saveDialog = async (options: object) => this.#show(options, this.picks.shift() ?? null)
  messageBox = async (options: MessageBoxOptions) => this.#show(options, this.buttons.shift() ?? options.cancelId)

  async createWindow(options: WindowOptions): Promise<MemoryWindow> {
    const window = new MemoryWindow(++this.#lastPageId, options, () => {
      this.#windows.delete(window)
      // The window has left the set by now, so a listener that counts the windows does not find it
      // any more.
      window.events.emit('closed')
      if (this.#windows.size === 0) this.events.emit('allClosed')
    })
    // Checked before the window is added, so only a window opened while no other exists starts
    // with the focus.
    window.current.focused = this.#windows.size === 0
    this.#windows.add(window)
    // Delayed so that the caller, who gets the window from a promise, can attach a listener for
    // `ready` first.
    setImmediate(() => window.events.emit('ready'))
    return window
  }

  quit(): void {
    let isHeld = false
    this.isQuitting = true
    // `isHeld` is read as soon as `emit` returns, so a listener has to call `hold` during the
    // event; a later call has no effect.
    this.events.emit('beforeQuit', { hold: () => (isHeld = true) })
    if (!isHeld) this.#end.resolve()
  }

  exit(): never {
    throw new Error('A desktop in memory cannot do that')
  }

  #show<Answer>(options: object, answer: Answer): Answer {
    this.dialogs.push(options)
    return answer
  }
}

export class MemoryWindow implements ShellWindow {
  readonly pageId: number
  readonly options: WindowOptions
  readonly events = new Listeners<WindowEvents>()
  /** The arguments of every message to its page. */
  readonly messages: unknown[][] = []
  readonly current: WindowState = { focused: false, maximized: false, fullscreen: false, minimized: false }
  readonly sent = Promise.resolve()
  /** Calls that have no other visible effect. */
  readonly calls: unknown[][] = []
  rect: Rect
  reloads = 0
  /**
   * Also tells whether the window still exists: `destroy` clears it, and from then on `send`
   * returns false and records nothing.
   */
  #remove: (() => void) | undefined
  #mayClose: () => boolean | Promise<boolean> = () => true

  constructor(pageId: number, options: WindowOptions, remove: () => void) {
    this.pageId = pageId
    this.options = options
    // Later values win: a minimum of 300 by 200 with no bounds gives that size at 0, 0, while
    // bounds of 700 by 500 replace it.
    this.rect = { x: 0, y: 0, ...options.min, ...options.bounds }
    this.#remove = remove
  }

  send = (_channel: string, ...args: unknown[]) => this.#remove !== undefined && this.messages.push(args) > 0
  on: ShellWindow['on'] = (event, listener) => this.events.on(event, listener)
  state = () => this.current
  bounds = async () => this.rect
  normalBounds = this.bounds
  setBounds = async (bounds: Partial<Rect>) => void (this.rect = { ...this.rect, ...bounds })
  followPointer = async () => false
  show = () => {}
  focus = () => this.#change({ focused: true })
  minimize = () => this.#change({ minimized: true, focused: false })
  maximize = () => this.#change({ maximized: true })
  restore = () => this.#change({ minimized: false, maximized: false })
  setFullScreen = (fullscreen: boolean) => this.#change({ fullscreen })
  setTitleBar = (look: object) => void this.calls.push(['setTitleBar', look])
  setContentProtection = () => false
  edit = (command: string) => void this.calls.push(['edit', command])
  popupMenu = (menu: MenuEntry[]) => void this.calls.push(['popupMenu', menu])
  toggleDevTools = () => {}
  closeOverlays = () => {}
  disconnect = () => {}
  run: ShellWindow['run'] = unused

  async reload(): Promise<void> {
    this.events.emit('navigating')
    this.reloads++
    this.events.emit('ready')
  }

  onClosing(mayClose: () => boolean | Promise<boolean>): () => void {
    this.#mayClose = mayClose
    return () => {}
  }

  close(): void {
    // `Promise.try` accepts a plain answer as well as a promise. Even a plain `true` takes effect
    // only after the current code, so the window is still listed right after `close`.
    void Promise.try(this.#mayClose).then((may) => may && this.destroy())
  }

  destroy(): void {
    // Cleared before the call, so a second `destroy`, even from a `closed` listener, does nothing.
    const remove = this.#remove
    this.#remove = undefined
    remove?.()
  }

  #change(state: Partial<WindowState>): void {
    Object.assign(this.current, state)
    this.events.emit('state')
  }
}

/**
 * A second value for the same key replaces the first.
 */
function keep<Value>(map: Map<string, Value>, key: string, value: Value): () => void {
  map.set(key, value)
  return () => map.delete(key)
}
