/**
 * What an application needs of a desktop: windows that show its pages, messages between them and the main process,
 * and everything that only the system can do. The application uses the desktop layer only through this interface.
 */
export type { PagePort } from './page/port.ts'

/** Undoes what the call that returned it did, such as a subscription. */
export type Dispose = () => void

/** In CSS pixels. */
export interface Size {
  width: number
  height: number
}
export interface Rect extends Size {
  x: number
  y: number
}

/** What only some systems can do. A call that needs a missing ability fails, or returns false where it can. */
export type Ability =
  | 'frameless'
  | 'overlay'
  | 'inset'
  | 'nativeMenu'
  | 'contentProtection'
  | 'placeWindows'
  | 'clipboard'
  | 'fileDialogs'
  | 'links'

/** Only windows, messages, notifications and the events of sleep and screen lock need `start`. */
export interface DesktopShell {
  readonly name: string
  /** Versions of its components; "browser" is known after `start`. */
  readonly versions: Record<string, string>
  readonly can: ReadonlySet<Ability>
  /** Asks the window manager, and removes from `can` what it does not allow. Never fails. */
  probeAbilities(): Promise<void>

  /**
   * False when another instance runs with the same user data. That one gets `argv` as "secondInstance", unless it is
   * quitting: then this one waits for its end. Fails with the code "NO_ANSWER" if it hangs. Instances on other computers
   * cannot be reached: `mayTakeFrom` is asked if one seems to run there, and has to be certain that none does.
   */
  claimInstance(argv: string[], mayTakeFrom: (computer: string) => Promise<boolean>): Promise<boolean>
  /** Fails, with a reason that a person can act on, when no window could ever be shown. */
  start(options: StartOptions): Promise<void>
  /** Whether a screen reader has been running since the start. */
  readonly hasScreenReader: boolean
  on<Event extends keyof ShellEvents>(event: Event, listener: ShellEvents[Event]): Dispose
  /** Ends the process, unless a listener of "beforeQuit" holds it. Windows are not asked. */
  quit(): void
  /** Ends the process at once. */
  exit(status: number): never
  /** The next `quit` starts the program again, unless a listener holds it. */
  relaunch(): void

  folder(which: 'userData' | 'downloads' | 'resources'): string
  /** The person's languages as tags ("de-AT"), best first. */
  languages(): string[]
  prefersDark(): Promise<boolean>
  /** Never empty: if the system reports none, there is one of a common size. */
  displays(): Promise<Display[]>

  /** Settles when the window exists, before its page has loaded. */
  createWindow(options: WindowOptions): Promise<ShellWindow>
  /** The open ones, oldest first. */
  windows(): ShellWindow[]
  /** Answers `invoke` of the pages. A channel has one handler, the latest. */
  handle(channel: string, handler: (from: Sender, ...args: unknown[]) => unknown): Dispose
  /** Takes `send` of the pages. A channel has one receiver, the latest. */
  receive(channel: string, receiver: (from: Sender, ...args: unknown[]) => void): Dispose
  /** Answers what pages load from `scheme://…`, as far as their policy admits it. Call it before they load. */
  serveScheme(scheme: string, handler: SchemeHandler): Dispose
  /** The application's menu. Its roles have their usual keys in every window; the pages draw it. */
  setMenu(menu: MenuEntry[]): void

  /** The chosen paths; none when cancelled. */
  openDialog(options: OpenDialogOptions, over?: ShellWindow): Promise<string[]>
  /** The chosen path; null when cancelled. Replacing a file has been confirmed. */
  saveDialog(options: SaveDialogOptions, over?: ShellWindow): Promise<string | null>
  /** The index of the chosen button; `cancelId` also when its window goes away. */
  messageBox(options: MessageBoxOptions, over?: ShellWindow): Promise<number>

  readonly notify: Notifications
  readonly clipboard: Clipboard
  readonly secrets: SecretStorage
  readonly links: Links
  /** Opens an address in the system's program for it. The caller checks which schemes are allowed. */
  openExternal(url: string): Promise<void>
  /** The same for a file or folder. */
  openPath(path: string): Promise<void>
  /** On A4, with backgrounds. The document runs no script and loads nothing. */
  printPdf(html: string, options: { landscape: boolean }): Promise<Uint8Array>
}

export interface StartOptions {
  /** The folder of the pages' files. */
  pageRoot: string
  /** The document in it that every window shows. */
  entry: string
  /** The address of a development server that replaces the folder. */
  devServer?: string
  /** The source of a function that takes a `PagePort`. It runs before the page, in its top frame only. */
  bridgeScript: string
  /** The content security policy of every answer. */
  policy: string
  /** Every other permission is refused without a question. */
  allowedPermissions: string[]
  /** The browser's process has been started. Work that would hold up the event loop waits for this. */
  launched?: () => void
  /** No window can be shown any more. Once this settles, the application quits. */
  failed?: (error: Error) => Promise<void>
}

export interface ShellEvents {
  /** macOS: the application's icon was clicked. */
  activate(): void
  secondInstance(argv: string[]): void
  /** macOS: elsewhere a link comes as an argument. */
  openLink(url: string): void
  allClosed(): void
  /** A listener that holds the quit calls `quit` again when it is done. */
  beforeQuit(quit: { hold(): void }): void
  /** The page has lost its state. It is loaded again, under the same id. */
  pageGone(pageId: number, reason: 'crashed' | 'unresponsive' | 'browser ended'): void
  suspend(): void
  resume(): void
  lockScreen(): void
  /** A screen reader was started. */
  screenReader(): void
}

export interface Display {
  /** The screen without its panels and docks. */
  workArea: Rect
  primary: boolean
}

export interface Sender {
  pageId: number
  /** `url` is the `file:` address of the entry document, or the development server's. */
  frame: { url: string; isTop: boolean }
}

export interface WindowOptions {
  /** Without a position the window is centred on the primary display; without a size the system chooses both. */
  bounds?: Partial<Rect>
  min: Size
  maximized?: boolean
  /** Shown until the page sets its own. */
  title: string
  /** Anything but "system" needs the ability of that name. */
  chrome: 'system' | 'frameless' | 'overlay' | 'inset'
  /** "#rrggbb", shown until the page has painted. */
  background: string
  /** Added to the page's address. */
  query: Record<string, string>
}

export interface WindowState {
  focused: boolean
  maximized: boolean
  fullscreen: boolean
  minimized: boolean
}

export interface WindowEvents {
  /** A document has loaded: the first, or a later one. */
  ready(): void
  /** `state()` has changed. */
  state(): void
  /** The document is replaced, as by a reload. A navigation that was refused does not count. */
  navigating(): void
  /** A right click or the menu key, after the page's own handlers. */
  contextMenu(): void
  /** The page has logged an error or left one uncaught. */
  consoleError(message: string): void
  closed(): void
}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'

/** Except on macOS, Ctrl+Shift+V and Shift+Insert paste in every window; the page sees the paste and not the key. */
export interface ShellWindow {
  /** Unique in the process, and kept across reloads. */
  readonly pageId: number
  /** Arguments are JSON values with byte arrays at any depth. False when there is no page to receive them. */
  send(channel: string, ...args: unknown[]): boolean
  /** Settles when the page has taken all that was sent so far, or is gone. */
  readonly sent: Promise<void>
  state(): WindowState
  bounds(): Promise<Rect>
  /** Where it is, or returns to when it is no longer maximised, minimised or in full screen. */
  normalBounds(): Promise<Rect>
  setBounds(bounds: Partial<Rect>): Promise<void>
  /**
   * Resizes it by the top edge or a corner until the button is released. False where it has to be done with `setBounds`;
   * where this works, the compositor may ignore those.
   */
  followPointer(edge: 'n' | 'nw' | 'ne'): Promise<boolean>
  show(): void
  focus(): void
  minimize(): void
  maximize(): void
  restore(): void
  setFullScreen(on: boolean): void
  /** The system's buttons in an "overlay" or "inset" window. */
  setTitleBar(look: { color: string; symbolColor: string; height: number }): void
  /** Keeps the window out of screenshots. False when the system cannot. */
  setContentProtection(on: boolean): boolean
  /** Disconnects the current page: no messages in or out. The next one, as after `reload`, is connected again. */
  disconnect(): void
  reload(): Promise<void>
  /** Evaluates an expression in the page and awaits its value. */
  run(script: string): Promise<unknown>
  /** Acts on the focused element, as the keyboard shortcut would. */
  edit(command: EditCommand): void
  /** Opens at the pointer. Only the person can choose an entry, the page cannot. */
  popupMenu(menu: MenuEntry[]): void
  toggleDevTools(): void
  /**
   * Closes all that shows above the page: menus, message boxes and dialogs (as if cancelled), and the developer tools.
   */
  closeOverlays(): void
  /** Like its close button: `onClosing` is asked. */
  close(): void
  /** Closes it without asking. */
  destroy(): void
  on<Event extends keyof WindowEvents>(event: Event, listener: WindowEvents[Event]): Dispose
  /** Asked before the window closes, while its bounds can still be read. False keeps it open. */
  onClosing(mayClose: () => boolean | Promise<boolean>): Dispose
}

/** The last four belong to the menu bar of macOS and do nothing without "nativeMenu". */
export type MenuRole =
  | EditCommand
  | 'quit'
  | 'toggleDevTools'
  | 'minimize'
  | 'zoom'
  | 'about'
  | 'hide'
  | 'hideOthers'
  | 'unhide'

export interface MenuEntry {
  kind: 'item' | 'separator' | 'submenu'
  label?: string
  /** Such as "CmdOrCtrl+Shift+N". Shown, not bound: only roles have keys, their usual ones. */
  accelerator?: string
  /** An action of the shell, in place of `click`. Only "quit" may have both: then `click` decides whether to quit. */
  role?: MenuRole
  enabled?: boolean
  /** If set, the entry is a checkbox. */
  checked?: boolean
  click?(): void
  items?: MenuEntry[]
}

export interface SchemeRequest {
  /** The window that sent the request. */
  pageId: number
  url: string
  method: string
  /** Names are in lower case. A range without an end has been given one: the page asks again for the rest. */
  headers: Record<string, string>
}
export interface SchemeAnswer {
  status: number
  headers: Record<string, string>
  /** At most 64 MiB. When it fails, so does the request. */
  body?: AsyncIterable<Uint8Array>
}
export type SchemeHandler = (request: SchemeRequest) => Promise<SchemeAnswer>

interface FileFilter {
  name: string
  /** Without the dot; "*" for any file. */
  extensions: string[]
}
export interface SaveDialogOptions {
  title?: string
  /** A folder or file to start in, or a name to suggest. */
  defaultPath?: string
  filters?: FileFilter[]
}
export interface OpenDialogOptions extends SaveDialogOptions {
  folder?: boolean
  multiple?: boolean
}
export interface MessageBoxOptions {
  title: string
  message: string
  detail?: string
  buttons: string[]
  /** The button that has the keyboard at first. */
  defaultId: number
  /** The button that Escape stands for. */
  cancelId: number
  /** Takes the box away, as Escape would. */
  signal?: AbortSignal
}

export interface Notifications {
  supported(): boolean
  create(options: NotificationOptions): ShellNotification
}
export interface NotificationOptions {
  title: string
  body: string
  silent?: boolean
  /** The path of a picture. */
  icon?: string
  /** Stays until the person acts. */
  sticky?: boolean
  critical?: boolean
}
export interface ShellNotification {
  show(): void
  close(): void
  on(event: 'show' | 'click' | 'close' | 'failed', listener: (error?: string) => void): Dispose
}

export interface Clipboard {
  /** Empty when it holds no text. */
  readText(): Promise<string>
  /** Replaces the content. A format is a MIME type, "text/plain" for text, or a name of the system's own. */
  write(formats: Record<string, string | Uint8Array>): Promise<void>
}

/** Seals texts with a key that the system keeps for this user. */
export interface SecretStorage {
  /** Not available when there is no keyring or it stays locked. The first call may wait for the person to unlock it. */
  status(): Promise<{ available: boolean; backend?: string }>
  encrypt(text: string): Promise<Uint8Array>
  /** Fails on bytes that were changed, or sealed with another key. */
  decrypt(sealed: Uint8Array): Promise<string>
}

/** Which program the system starts for links of a scheme. Each returns false on failure. */
export interface Links {
  register(scheme: string): Promise<boolean>
  remove(scheme: string): Promise<boolean>
  isOurs(scheme: string): Promise<boolean>
}
