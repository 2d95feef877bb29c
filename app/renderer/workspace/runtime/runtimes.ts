import type { TextStreamDecoder } from '#core-model/terminal/charsets'
import { createLogger } from '#core-model/logger'
import type { TerminalOptions } from '#core-model/settings/settings-records'
import type { PromptMarkKind } from '#core-model/terminal/prompt-marks'
import { sessionIdOf } from '../panes.ts'
import { paneStatus } from '../status.ts'
import { tabs } from '../tabs.ts'
import type { TerminalController } from '../terminal/controller.ts'
import type { HostLook } from './options.ts'

export interface SharedLine {
  /** The panes that asked for a password when the line was begun. If there are any, it is for them only. */
  asking: string[]
  typed: string
}

/** The terminal of a pane. It outlives the pane's component: its element is moved, never re-created. */
export interface TerminalRuntime {
  readonly paneId: string
  readonly el: HTMLElement
  readonly ctl: TerminalController
  hasOutput: boolean
  /** Only set for a host that does not use UTF-8. */
  charsetDecoder?: TextStreamDecoder
  host: HostLook
  /** How to handle a program's request to write to the clipboard. */
  osc52: 'ask' | 'allow' | 'ignore'
  /** The theme being previewed; null previews the pane without a theme of its own. */
  previewedThemeId?: string | null
  /** The options that were last applied. */
  options: TerminalOptions
  /** What is being typed here into all terminals of the tab. Undefined after its Enter. */
  line?: SharedLine
  /** Sorted by `order`. */
  addons: { addon: TerminalAddon; hooks: AddonHooks }[]
}

/** "typeAhead" was typed while the session was connecting; "inserted" is typed by the application for the person. */
export type InputOrigin = 'keyboard' | 'typeAhead' | 'inserted'

/** An add-on's handlers for one terminal. If a hook returns true, later add-ons do not get the event. */
export interface AddonHooks {
  /** A key, before the widget turns it into input. */
  onKey?(event: KeyboardEvent): boolean | void
  /** Input that is about to be sent to the session. The widget's own replies to programs are not included. */
  onInput?(text: string, origin: InputOrigin): boolean | void
  /** Files dropped on the terminal, or pasted into it. */
  onFiles?(files: File[]): boolean | void
  /**
   * Each chunk after the widget has parsed it and before it is acknowledged, so slow code here slows down the stream.
   */
  onOutput?(chunk: string | Uint8Array): void
  /** A mark of the shell, while the widget has parsed the output up to it. */
  onPromptMark?(kind: PromptMarkKind): void
  /**
   * The current options: called immediately, and after every change of the settings, the host or the pane's own look.
   */
  onOptions?(options: TerminalOptions): void
  /** The pane was closed or the add-on unregistered. The widget still exists. */
  dispose?(): void
}

/** Something that is attached to every terminal pane. It can show components through `registerPaneSlot`. */
export interface TerminalAddon {
  /** Hooks with a lower order run first. */
  order: number
  attach(runtime: TerminalRuntime): AddonHooks
}

export const logger = createLogger('terminal-runtime')

/** Output may be one endless line, but questions and prompts are shorter. */
const MAX_LINE = 512

/** By pane id. */
export const runtimes = new Map<string, TerminalRuntime>()

export const getController = (paneId: string): TerminalController | undefined => runtimes.get(paneId)?.ctl

/**
 * The text before the cursor, as it stands on the screen: tmux prints its status line after a question, and an editor moves
 * away from what looks like one.
 */
export function lineAtCursor(paneId: string): string {
  const active = getController(paneId)?.raw.buffer.active
  if (!active) return ''
  let row = active.baseY + active.cursorY
  let text = active.getLine(row)?.translateToString(false, 0, active.cursorX) ?? ''
  while (text.length < MAX_LINE && active.getLine(row)?.isWrapped)
    text = `${active.getLine(--row)?.translateToString()}${text}`
  return text
}

/** An overlay that replaces the terminal marks its element for the focus with `data-takes-keys`. */
export function focusTerminal(paneId: string): void {
  const standIn = document.querySelector<HTMLElement>(
    `[data-terminal-surface="${CSS.escape(paneId)}"] [data-takes-keys]`,
  )
  if (standIn?.contains(document.activeElement)) return
  if (standIn) standIn.focus()
  else getController(paneId)?.focus()
}

/** With Tab one reaches the terminal of a running session only, since any other one is covered. */
export function setTabStop(paneId: string): void {
  const input = getController(paneId)?.raw.textarea
  if (input) input.tabIndex = paneStatus(paneId).state === 'ready' ? 0 : -1
}

export const sessionOfPane = (paneId: string): string | null => sessionIdOf(tabs.getPane(paneId))
