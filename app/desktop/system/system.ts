import type { Ability, Clipboard, Display, Dispose } from '../desktop-shell.ts'
import { withTimeout } from '../timeout.ts'
import { sessionBus, systemBus } from './bus.ts'
import { DIALOG_PROGRAM } from './dialogs.ts'
import { Keyring } from './keyring.ts'
import { DesktopLinks } from './links.ts'
import { BusNotifications } from './notifications.ts'
import { watchPower } from './power.ts'
import { findProgram } from './programs.ts'
import { hasScreenReader } from './screen-reader.ts'
import { prefersDark } from './user.ts'
import { findWaylandClipboard } from './wayland-clipboard.ts'
import { XClipboard } from './x-clipboard.ts'
import { XServer } from './x-server.ts'
import { findXWindow, hidesItsWindows, manageXWindow, type XWindowLook } from './x-window.ts'

export interface NativeWindowOptions extends XWindowLook {
  /** The process that has just opened the window, and its window class. */
  pid: number
  name: string
  changed: () => void
}
export interface NativeWindow {
  /** Keeps the dialog of another process above the window. */
  tie: (pid: number) => void
  release: Dispose
}

const START_TIMEOUT_MS = 2000
const USUAL_DISPLAY: Display = { workArea: { x: 0, y: 0, width: 1920, height: 1080 }, primary: true }

/** The desktop around the windows. Each connection is made when first needed. */
export class System {
  readonly can = new Set<Ability>()
  readonly notify: BusNotifications
  readonly secrets: Keyring
  readonly links: DesktopLinks
  readonly clipboard: Clipboard = {
    readText: async () => (await this.#openClipboard()).readText(),
    write: async (formats) => (await this.#openClipboard()).write(formats),
  }
  readonly #display = process.platform === 'linux' ? process.env['DISPLAY'] : undefined
  readonly #waylandClipboard = this.#display ? undefined : findWaylandClipboard()
  readonly #sessionBus = sessionBus()
  readonly #systemBus = systemBus()
  readonly #windows = new Set<number>()
  #hasScreenReader = false
  #server: Promise<XServer> | undefined
  #clipboard: Promise<Clipboard> | undefined

  /** `command` is what starts the application. */
  constructor(application: string, command: string[]) {
    this.notify = new BusNotifications(this.#sessionBus, application)
    this.secrets = new Keyring(this.#sessionBus, application)
    this.links = new DesktopLinks(application, command)
    if (this.#display) this.can.add('frameless')
    if (this.#display || this.#waylandClipboard) this.can.add('clipboard')
    if (this.#display || process.platform !== 'linux') this.can.add('placeWindows')
    if ((this.#display || process.env['WAYLAND_DISPLAY']) && findProgram(DIALOG_PROGRAM)) this.can.add('fileDialogs')
    if (findProgram('xdg-mime')) this.can.add('links')
  }

  /** Starts listening. Never fails: a missing service just sends nothing. */
  async start(tell: Parameters<typeof watchPower>[2]): Promise<void> {
    // The first window will need it, and reports the failure.
    this.#xServer().catch(() => {})
    const listening = Promise.all([
      this.notify.start(),
      watchPower(this.#systemBus, this.#sessionBus, tell),
      hasScreenReader(this.#sessionBus).then((runs) => (this.#hasScreenReader = runs)),
    ])
    // A bus that does not answer must not delay the first window. The subscription still counts when it answers later.
    await withTimeout(START_TIMEOUT_MS, 'The bus', listening).catch(() => {})
  }

  /**
   * Under a compositor that hides its windows from X, as Weston does, a window cannot move itself: without a frame it
   * is stuck.
   */
  async probeAbilities(): Promise<void> {
    if (!this.#display || !process.env['WAYLAND_DISPLAY']) return
    // If the display does not answer, the first window reports it.
    if (
      !(await this.#xServer()
        .then(hidesItsWindows)
        .catch(() => false))
    )
      return
    this.can.delete('frameless')
    this.can.delete('placeWindows')
  }

  /** Null where the window cannot be controlled from outside. It then keeps the system's frame. */
  async adopt({ pid, name, changed, ...look }: NativeWindowOptions): Promise<NativeWindow | null> {
    if (!this.#display) return null
    const server = await this.#xServer()
    const id = await findXWindow(server, pid, name, this.#windows)
    if (id === undefined) return null
    const off = await manageXWindow(server, id, look, changed)
    this.#windows.add(id)
    const tie = (dialogPid: number) =>
      void findXWindow(server, dialogPid, DIALOG_PROGRAM, this.#windows)
        .then(async (dialog) => dialog && server.setNumbers(dialog, 'WM_TRANSIENT_FOR', 'WINDOW', [id]))
        // The failure has been reported already.
        .catch(() => {})
    return { tie, release: () => this.#windows.delete(id) && off() }
  }

  /** Whether a screen reader was running at the start. */
  get hasScreenReader(): boolean {
    return this.#hasScreenReader
  }

  prefersDark(): Promise<boolean> {
    return prefersDark(this.#sessionBus)
  }

  async displays(): Promise<Display[]> {
    const displays = await this.#xServer()
      .then((server) => server.displays())
      .catch(() => [])
    return displays.length > 0 ? displays : [USUAL_DISPLAY]
  }

  async dispose(): Promise<void> {
    this.#sessionBus.dispose()
    this.#systemBus.dispose()
    const server = await this.#server?.catch(() => null)
    server?.dispose()
  }

  #xServer(): Promise<XServer> {
    if (!this.#display) return Promise.reject(new Error('This needs an X display, and there is none'))
    return (this.#server ??= XServer.connect(this.#display))
  }

  async #openClipboard(): Promise<Clipboard> {
    if (this.#waylandClipboard) return this.#waylandClipboard
    return (this.#clipboard ??= this.#xServer().then((server) => new XClipboard(server)))
  }
}
