import type { Ability, Clipboard, Display, Dispose } from '../desktop-shell.ts'
import { withTimeout } from '../timeout.ts'
import { sessionBus, systemBus } from './bus.ts'
import { askCompositor } from './compositor.ts'
import { DIALOG_PROGRAM } from './dialogs.ts'
import { Keyring } from './keyring.ts'
import { DesktopLinks } from './links.ts'
import { BusNotifications } from './notifications.ts'
import { type PowerEvent, watchPower } from './power.ts'
import { findProgram } from './programs.ts'
import { watchScreenReader } from './screen-reader.ts'
import { prefersDark } from './user.ts'
import { findWaylandClipboard } from './wayland-clipboard.ts'
import { XClipboard } from './x-clipboard.ts'
import { XServer } from './x-server.ts'
import {
  findXWindow,
  followPointer,
  type Grip,
  hidesItsWindows,
  letsWindowsFollowPointer,
  manageXWindow,
  type XWindowLook,
} from './x-window.ts'

export type WindowSystem = 'x11' | 'wayland'
interface Session {
  windows: WindowSystem | undefined
  clipboard: WindowSystem
}
export interface NativeWindowOptions extends XWindowLook {
  /** The process that has just opened the window, and its window class. */
  pid: number
  name: string
  changed: () => void
}
export interface NativeWindow {
  /** Keeps the dialog of another process above the window. */
  tie: (pid: number) => void
  /**
   * Moves or resizes the window with the pointer until the button is released. Missing where the window manager cannot,
   * because the browser has grabbed the pointer; a Wayland compositor can.
   */
  follow: ((grip: Grip) => Promise<void>) | undefined
  release: Dispose
}

const START_TIMEOUT_MS = 2000
/** Fractional scales are rounded. The smallest that people choose, 110 %, leaves X 83 % of the pixels. */
const SHARP_SHARE = 0.95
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
  readonly #waylandClipboard = findWaylandClipboard()
  readonly #sessionBus = sessionBus()
  readonly #systemBus = systemBus()
  readonly #windows = new Set<number>()
  readonly #isWayland = process.platform === 'linux' && Boolean(process.env['WAYLAND_DISPLAY'])
  #hasScreenReader = false
  #stopWatching: Dispose = () => {}
  #session: Promise<Session> | undefined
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
    if ((this.#display || this.#isWayland) && findProgram(DIALOG_PROGRAM)) this.can.add('fileDialogs')
    if (findProgram('xdg-mime')) this.can.add('links')
  }

  /** Starts listening. Never fails: a missing service just sends nothing. */
  async start(tell: (event: PowerEvent | 'screenReader') => void): Promise<void> {
    // The first window will need it, and reports the failure.
    this.#xServer().catch(() => {})
    const listening = Promise.all([
      this.notify.start(),
      watchPower(this.#systemBus, this.#sessionBus, tell),
      watchScreenReader(this.#sessionBus, () => {
        if (this.#hasScreenReader) return
        this.#hasScreenReader = true
        tell('screenReader')
      }).then(
        (stop) => (this.#stopWatching = stop),
        // Without the service there is no screen reader.
        () => {},
      ),
    ])
    // A bus that does not answer must not delay the first window. The subscription still counts when it answers later.
    await withTimeout(START_TIMEOUT_MS, 'The bus', listening).catch(() => {})
  }

  /** How the browser shows its windows. Undefined without a display. */
  async windowSystem(): Promise<WindowSystem | undefined> {
    return (await (this.#session ??= this.#chooseSession())).windows
  }

  /**
   * Only X lets a window be placed and have no frame. Under a compositor that hides its windows from X, as Weston does,
   * a window cannot move itself: without a frame it is stuck.
   */
  async probeAbilities(): Promise<void> {
    if (!this.#display || !this.#isWayland) return
    // If the display does not answer, the first window reports it.
    const isHidden = () => this.#xServer().then(hidesItsWindows, () => false)
    if ((await this.windowSystem()) === 'x11' && !(await isHidden())) return
    this.can.delete('frameless')
    this.can.delete('placeWindows')
  }

  /** Null where the window cannot be controlled from outside. It then keeps the system's frame. */
  async adopt({ pid, name, changed, ...look }: NativeWindowOptions): Promise<NativeWindow | null> {
    if ((await this.windowSystem()) !== 'x11') return null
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
    const canFollow = this.#isWayland && (await letsWindowsFollowPointer(server))
    const follow = canFollow ? (grip: Grip) => followPointer(server, id, grip) : undefined
    return { tie, follow, release: () => this.#windows.delete(id) && off() }
  }

  /** Whether a screen reader has been running since the start. */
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
    this.#stopWatching()
    this.#sessionBus.dispose()
    this.#systemBus.dispose()
    const server = await this.#server?.catch(() => null)
    server?.dispose()
  }

  async #chooseSession(): Promise<Session> {
    const x: Session = { windows: 'x11', clipboard: 'x11' }
    if (!this.#isWayland) return this.#display ? x : { ...x, windows: undefined }
    if (!this.#display) return { windows: 'wayland', clipboard: 'wayland' }
    const compositor = await askCompositor().catch(() => null)
    if (!compositor?.isScaled) return x
    // Most compositors then give X fewer pixels and enlarge what it draws, which blurs text.
    const screens = await this.#xServer()
      .then((server) => server.screens())
      .catch(() => [])
    const drawn = screens.reduce((sum, { width, height }) => sum + width * height, 0)
    if (drawn >= compositor.pixels * SHARP_SHARE) return x
    // Compositors with data control ignore the clipboard of X while a Wayland window has the focus.
    if (!compositor.hasDataControl) return { windows: 'wayland', clipboard: 'x11' }
    return this.#waylandClipboard ? { windows: 'wayland', clipboard: 'wayland' } : x
  }

  #xServer(): Promise<XServer> {
    if (!this.#display) return Promise.reject(new Error('This needs an X display, and there is none'))
    return (this.#server ??= XServer.connect(this.#display))
  }

  async #openClipboard(): Promise<Clipboard> {
    const { clipboard } = await (this.#session ??= this.#chooseSession())
    if (clipboard === 'wayland' && this.#waylandClipboard) return this.#waylandClipboard
    return (this.#clipboard ??= this.#xServer().then((server) => new XClipboard(server)))
  }
}
