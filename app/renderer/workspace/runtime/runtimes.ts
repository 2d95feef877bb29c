import type { TextStreamDecoder } from '#core-model/terminal/charsets'
import { createLogger } from '#core-model/logger'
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
  /** Its programs may write the clipboard without a question. */
  osc52Allowed: boolean
  /** As text, to see that a change of settings means nothing to this terminal. */
  appliedOptions?: string
}

export const logger = createLogger('terminal-runtime')

/** By pane id. */
export const runtimes = new Map<string, TerminalRuntime>()

export const getController = (paneId: string): TerminalController | undefined => runtimes.get(paneId)?.ctl
export const focusTerminal = (paneId: string): void => getController(paneId)?.focus()

export const sessionOfPane = (paneId: string): string | null => sessionIdOf(tabs.getPane(paneId))
