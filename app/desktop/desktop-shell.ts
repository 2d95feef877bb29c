/**
 * What an application needs of a desktop: windows that show its pages, messages between them and the main process,
 * and everything that only the system can do. The application knows nothing else of the layer below.
 */
export type { PagePort } from './page/port.ts'

export type Off = () => void
export interface Rect {
  x: number
  y: number
  width: number
  height: number
}
export interface Sender {
  pageId: number
  frame: { url: string; isTop: boolean }
}
export type Ability = 'frameless' | 'overlay' | 'inset' | 'nativeMenu' | 'contentProtection' | 'placeWindows'

export interface DesktopShell {
  readonly name: string
  readonly versions: Record<string, string>
  readonly can: ReadonlySet<Ability>
  claimInstance(argv: string[]): Promise<boolean> // false: handed to the running copy
  start(o: {
    pageRoot: string
    entry: string
    devServer?: string
    bridgeScript: string // the source of a function that takes a `PagePort`
    policy: string
    allowedPermissions: string[]
  }): Promise<void>
  on<K extends keyof ShellEvents>(event: K, f: ShellEvents[K]): Off
  quit(): void
  exit(status: number): never
  relaunch(): void
  folder(which: 'userData' | 'downloads' | 'resources'): string
  languages(): string[]
  prefersDark(): Promise<boolean>
  displays(): Promise<{ workArea: Rect; primary: boolean }[]>
  createWindow(o: {
    bounds?: Partial<Rect>
    min: { width: number; height: number }
    maximized?: boolean
    title: string
    chrome: 'system' | 'frameless' | 'overlay' | 'inset'
    background: string
    query: Record<string, string>
  }): Promise<ShellWindow>
  windows(): ShellWindow[]
  handle(channel: string, f: (from: Sender, ...args: unknown[]) => unknown): Off // request and answer
  receive(channel: string, f: (from: Sender, ...args: unknown[]) => void): Off
  serveScheme(
    scheme: string,
    f: (r: {
      url: string
      method: string
      headers: Record<string, string>
    }) => Promise<{ status: number; headers: Record<string, string>; body?: AsyncIterable<Uint8Array> }>,
  ): Off
  setMenu(menu: MenuEntry[]): void
  openDialog(
    o: { title?: string; defaultPath?: string; folder?: boolean; multiple?: boolean; filters?: FileFilter[] },
    over?: ShellWindow,
  ): Promise<string[]>
  saveDialog(
    o: { title?: string; defaultPath?: string; filters?: FileFilter[] },
    over?: ShellWindow,
  ): Promise<string | null>
  messageBox(
    o: { title: string; message: string; detail?: string; buttons: string[]; defaultId: number; cancelId: number },
    over?: ShellWindow,
  ): Promise<number>
  notify: {
    supported(): boolean
    create(o: {
      title: string
      body: string
      silent?: boolean
      icon?: string
      sticky?: boolean
      critical?: boolean
    }): ShellNotification
  }
  clipboard: { readText(): Promise<string>; write(formats: Record<string, string | Uint8Array>): Promise<void> } // MIME or raw system names
  secrets: {
    status(): Promise<{ available: boolean; backend?: string }>
    encrypt(text: string): Promise<Uint8Array>
    decrypt(b: Uint8Array): Promise<string>
  }
  links: {
    register(scheme: string): Promise<boolean>
    remove(scheme: string): Promise<boolean>
    isOurs(scheme: string): Promise<boolean>
  }
  openExternal(url: string): Promise<void>
  openPath(path: string): Promise<void>
  printPdf(html: string, o: { landscape: boolean }): Promise<Uint8Array>
}
export interface ShellEvents {
  activate(): void
  secondInstance(argv: string[]): void
  openLink(url: string): void
  allClosed(): void
  beforeQuit(e: { hold(): void }): void
  pageGone(pageId: number, reason: string): void
  suspend(): void
  resume(): void
  lockScreen(): void
}
export interface ShellWindow {
  readonly pageId: number // kept across reloads
  send(channel: string, ...args: unknown[]): boolean // Uint8Array allowed; false: page gone
  readonly sent: Promise<void> // settled when the page has taken all
  state(): { focused: boolean; maximized: boolean; fullscreen: boolean; minimized: boolean }
  bounds(): Promise<Rect>
  normalBounds(): Promise<Rect>
  setBounds(b: Partial<Rect>): Promise<void>
  show(): void
  focus(): void
  minimize(): void
  maximize(): void
  restore(): void
  setFullScreen(on: boolean): void
  setTitleBar(look: { color: string; symbolColor: string; height: number }): void
  setContentProtection(on: boolean): boolean // false: cannot
  reload(): Promise<void>
  run(script: string): Promise<unknown>
  edit(command: 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'): void
  popupMenu(menu: MenuEntry[]): void
  toggleDevTools(): void
  close(): void
  destroy(): void
  on(event: 'ready' | 'state' | 'navigating' | 'contextMenu' | 'closed', f: () => void): Off
  onClosing(f: () => boolean | Promise<boolean>): Off // false keeps it open
}
export interface ShellNotification {
  show(): void
  close(): void
  on(event: 'show' | 'click' | 'close' | 'failed', f: (error?: string) => void): Off
}
export interface FileFilter {
  name: string
  extensions: string[]
}
export interface MenuEntry {
  kind: 'item' | 'separator' | 'submenu'
  label?: string
  accelerator?: string
  role?: string
  enabled?: boolean
  checked?: boolean
  click?(): void
  items?: MenuEntry[]
}
