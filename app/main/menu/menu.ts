import { errorWithText } from '#core-model/error-text'
import type { MenuLeaf, MenuNode } from '#contract/ipc/views/menu'
import { DEFAULT_SHORTCUTS } from '#core-model/settings/shortcuts'
import type { DesktopShell, MenuEntry, ShellWindow } from '../../desktop/desktop-shell.ts'
import type { Platform } from '../context/options.ts'
import type { EventBus } from '../ipc/event-bus.ts'
import { toggleMaximize } from '../windows/window-chrome.ts'
import type { Windows } from '../windows/windows.ts'
import type { MainLanguage } from '../i18n/language.ts'
import { findMenuLeaf, menuModel } from './model.ts'

interface MenuHost {
  desktop: DesktopShell
  windows: Windows
  events: EventBus
  language: MainLanguage
  platform: Platform
  devTools: boolean
  isLocked(): boolean
  openLogFolder(): Promise<void>
}

/** The current menu and the actions of its entries. Most are carried out by a window. */
export class AppMenu {
  readonly #host: MenuHost
  #model: MenuNode[] = []

  constructor(host: MenuHost) {
    this.#host = host
  }

  /** In the newest language: a window asks for this right after its own texts have changed. */
  async model(): Promise<MenuNode[]> {
    await this.#host.language.settled()
    return this.#model
  }

  installMenu(): void {
    const { desktop, windows, language, platform, devTools } = this.#host
    this.#model = menuModel({ platform, shortcuts: DEFAULT_SHORTCUTS[platform], devTools, tr: language.menu() })
    const quit = () => void this.#quit()
    const run = (leaf: Command) => {
      const focused = windows.focused()
      void this.#runLeaf(leaf, focused ? [focused] : desktop.windows())
    }
    desktop.setMenu(buildMenuTemplate(this.#model, { run, quit }, () => this.#host.isLocked()))
  }

  /** For the menu that a window draws in its title bar. */
  async run(senderId: number, id: string): Promise<void> {
    const window = this.#host.windows.ownerWindow(senderId)
    const leaf = findMenuLeaf(this.#model, id)
    if (!window || !leaf) throw errorWithText('NOT_FOUND_record', { id })
    if (leaf.kind === 'role') this.#runRole(leaf, window)
    else await this.#runLeaf(leaf, [window])
  }

  async #runLeaf(leaf: Command, targets: ShellWindow[]): Promise<void> {
    const { events, windows } = this.#host
    if (leaf.kind === 'action')
      for (const { pageId } of targets) events.emitTo(pageId, 'app.command', { actionId: leaf.actionId })
    else if (leaf.command === 'newWindow') await windows.openWindow()
    // A menu cannot show an error.
    else if (leaf.command === 'logFolder') await this.#host.openLogFolder().catch(() => {})
    else for (const { pageId } of targets) events.emitTo(pageId, 'app.show', { target: leaf.command })
  }

  async #quit(): Promise<void> {
    const { desktop, windows } = this.#host
    if (await windows.mayLose()) desktop.quit()
  }

  #runRole({ role, label }: Extract<MenuLeaf, { kind: 'role' }>, window: ShellWindow): void {
    switch (role) {
      case 'undo':
      case 'redo':
      case 'cut':
      case 'copy':
      case 'selectAll':
        return window.edit(role)
      case 'toggleDevTools':
        return window.toggleDevTools()
      case 'minimize':
        return window.minimize()
      case 'zoom':
        return toggleMaximize(window)
      case 'quit':
        return void this.#quit()
      default:
        // If a page could trigger a paste it could read the clipboard, so the person has to pick the desktop's own
        // entry. The roles of macOS exist only as such entries.
        return window.popupMenu([{ kind: 'item', label, role }])
    }
  }
}

type Command = Exclude<MenuLeaf, { kind: 'role' }>

/** The desktop layer carries out the roles. */
function buildMenuTemplate(
  model: readonly MenuNode[],
  { run, quit }: { run(this: void, leaf: Command): void; quit(this: void): void },
  isLocked: () => boolean,
): MenuEntry[] {
  return model.map((node) => {
    if (node.kind === 'separator') return node
    const { label } = node
    if (node.kind === 'submenu')
      return { kind: 'submenu', label, items: buildMenuTemplate(node.submenu, { run, quit }, isLocked) }
    const item = { kind: 'item', label, ...(node.accelerator && { accelerator: node.accelerator }) } as const
    if (node.kind !== 'role') return { ...item, click: () => run(node) }
    return {
      ...item,
      role: node.role,
      ...(node.role === 'quit' && { click: quit }),
      // The developer tools would show what the page holds behind its lock screen.
      get enabled() {
        return node.role !== 'toggleDevTools' || !isLocked()
      },
    }
  })
}
