import type { TextStreamDecoder } from '#core-model/terminal/charsets'
import { createLogger } from '#core-model/logger'
import type { TerminalOptions } from '#core-model/settings/settings-records'
import { sessionIdOf } from '../panes.ts'
import { tabs } from '../tabs.ts'
import type { TerminalController } from '../terminal/controller.ts'
import type { HostLook } from './options.ts'

/** What stands behind a terminal pane. It outlives the pane's place on the page: its element is moved, never rebuilt. */
export interface TerminalRuntime {
  readonly paneId: string
  readonly el: HTMLElement
  readonly ctl: TerminalController
  /** The line that the cursor stands in, to tell a password prompt by. */
  tail: string
  readonly statusDecoder: TextDecoder
  /** Only for a host that does not speak UTF-8. */
  charsetDecoder?: TextStreamDecoder
  host: HostLook
  /** What becomes of a program's wish to write the clipboard. */
  osc52: 'ask' | 'allow' | 'ignore'
  /** A theme that is being tried; null tries the pane without one of its own. */
  previewedThemeId?: string | null
  /** As they were last applied. */
  options: TerminalOptions
  /** In their order. */
  addons: { addon: TerminalAddon; hooks: AddonHooks }[]
}

/** "typeAhead" was typed while the session was being made; "inserted" is typed by the application, for the person. */
export type InputOrigin = 'keyboard' | 'typeAhead' | 'inserted'

/** What an add-on does on one terminal. A hook that returns true has taken its event: no later one sees it. */
export interface AddonHooks {
  /** A key, before the widget makes input of it. */
  onKey?(event: KeyboardEvent): boolean | void
  /** Input on its way to the session. The widget's own replies to a program do not pass here. */
  onInput?(text: string, origin: InputOrigin): boolean | void
  /** Files that were dropped on the terminal, or pasted into it. */
  onFiles?(files: File[]): boolean | void
  /** Each chunk once the widget has parsed it, before it is acknowledged: slow work here slows the stream. */
  onOutput?(chunk: string | Uint8Array): void
  /** The options in effect: at once, and after every change of the settings, the host or the pane's own look. */
  onOptions?(options: TerminalOptions): void
  /** The pane has closed or the add-on was unregistered. The widget is still there. */
  dispose?(): void
}

/** Something that rides on every terminal pane. What it shows, it shows through `registerPaneSlot`. */
export interface TerminalAddon {
  /** The hooks of a lower order run first. */
  order: number
  attach(runtime: TerminalRuntime): AddonHooks
}

export const logger = createLogger('terminal-runtime')

/** By pane id. */
export const runtimes = new Map<string, TerminalRuntime>()

export const getController = (paneId: string): TerminalController | undefined => runtimes.get(paneId)?.ctl

/** An overlay that stands in for the terminal marks the element that gets the keys with `data-takes-keys`. */
export function focusTerminal(paneId: string): void {
  const standIn = document.querySelector<HTMLElement>(
    `[data-terminal-surface="${CSS.escape(paneId)}"] [data-takes-keys]`,
  )
  if (standIn) standIn.focus()
  else getController(paneId)?.focus()
}

export const sessionOfPane = (paneId: string): string | null => sessionIdOf(tabs.getPane(paneId))
