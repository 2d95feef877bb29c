/*
 * Builds the entries of a terminal pane's context menu and runs the one that was picked. Handlers
 * cannot leave the page, so the right click hands over only labels, keys and flags, and the answer
 * brings back a pane and an entry id. The list is then built again and searched for that id, so an
 * id must be the same in both builds, while handlers and disabled flags follow the state at the
 * time of the pick. Only the selected text is kept from the right click, in one variable for all
 * panes.
 */
import type { TerminalMenuMark } from '#contract/ipc/views/menu'
import type { ActionId } from '#core-model/settings/shortcuts'
import { TERMINAL_MENU_AI, TERMINAL_MENU_MARK_ATTR, TERMINAL_MENU_PASTE_ID } from '#core-model/terminal/terminal-menu'
import { on } from '../../bridge.ts'
import { formatAccelerator } from '../../commands/accelerators.ts'
import { shortcutHintOf, shortcutPlatform } from '../../commands/shortcuts.ts'
import { i18n } from '../../i18n/i18n.ts'
import { copyText } from '../../kit/clipboard.ts'
import { isAppBlocked } from '../../state/lock.ts'
import { currentSettings } from '../../state/settings.ts'
import { aiState } from '../../workspace/ai/availability.ts'
import type { AiTool } from '../../workspace/ai/panel.ts'
import { runAi } from '../../workspace/ai/run.ts'
import { appearanceMenuEntry, smartHighlightMenuEntry } from '../../workspace/appearance-menu.ts'
import { requestClosePane } from '../../workspace/close-requests.ts'
import { openDialog } from '../../workspace/dialogs.ts'
import { notifyPresetEntry, notifyTriggerEntry } from '../../workspace/notify-menu.ts'
import { openSftpForSession } from '../../workspace/open-sftp.ts'
import { hostIdOf } from '../../workspace/panes.ts'
import { getController, sessionOfPane } from '../../workspace/runtime/runtimes.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { tabOfPane } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { setFindPane } from '../../workspace/terminal-ui.ts'
import { showSnippets, splitPane } from './actions.ts'

type Entry =
  | { type: 'separator' }
  | {
      /**
       * Must be unique within the list, because each enabled entry with the picked id is run.
       */
      id: string
      label: string
      /** The action whose shortcut is shown. */
      action?: ActionId
      /** For an entry that is no such action. */
      keys?: string
      /**
       * Used twice: sent along with the entry, and tested again when the pick arrives.
       */
      disabled?: boolean
      checked?: boolean
      /**
       * Stays in the page. Paste has none, because the main process does it.
       */
      onSelect?: () => unknown
    }

/** What was selected at the right click. A program may draw over it before "Copy" is chosen. */
let selected = ''

/**
 * The main process shows the menu, since only it can paste. At a right click, the page leaves the entries in an
 * attribute. The menu key, and Ctrl with the right button, always mean the menu.
 */
export function markMenu(paneId: string, { button, ctrlKey }: Pick<MouseEvent, 'button' | 'ctrlKey'>): void {
  const terminal = getController(paneId)
  terminal?.focus()
  // Without a terminal or a selection this becomes empty, so text from an earlier right click,
  // perhaps in another pane, cannot be copied by mistake.
  selected = terminal?.getSelection() ?? ''
  const items = entriesOf(paneId).map((entry) => {
    if (!('id' in entry)) return entry
    const { id, label, action, disabled, checked } = entry
    // Read at each right click, so a changed shortcut shows the next time. An entry with an action
    // ignores its fixed keys.
    const keys = action ? shortcutHintOf(currentSettings(), action) : entry.keys
    return { id, label, keys, disabled, checked }
  })
  // The right button is number 2 and a menu opened by key reports -1, so a plain right click gives
  // false here.
  const mark: TerminalMenuMark = { paneId, at: Date.now(), isMenuWanted: ctrlKey || button < 0, items }
  // Stringifying drops undefined fields, so an entry without keys or flags arrives with just its
  // id and label.
  document.documentElement.setAttribute(TERMINAL_MENU_MARK_ATTR, JSON.stringify(mark))
}

export function followMenuActions(paneId: string): () => void {
  return on('terminal.menuAction', (picked) => {
    // Each mounted terminal listens and hears the picks of all panes, so the id singles out the
    // one that is meant. A pick that arrives while the app is locked is dropped.
    if (picked.paneId !== paneId || isAppBlocked()) return
    // If the session has ended while the menu was open, the SFTP entry is disabled in this new
    // list and nothing runs.
    for (const entry of entriesOf(paneId))
      if ('id' in entry && entry.id === picked.id && !entry.disabled) entry.onSelect?.()
  })
}

function entriesOf(paneId: string): Entry[] {
  // May be missing, so the handlers below then do nothing instead of throwing.
  const terminal = getController(paneId)
  const separator = { type: 'separator' } as const
  return [
    {
      id: 'copy',
      label: i18n.t('terminal:menu.copy'),
      keys: clipboardKeys('C'),
      // Uses the remembered text, not the current selection. If it is empty, the clipboard keeps
      // what it has.
      onSelect: () => selected && copyText(selected),
    },
    { id: TERMINAL_MENU_PASTE_ID, label: i18n.t('terminal:menu.paste'), keys: clipboardKeys('V') },
    { id: 'selectAll', label: i18n.t('terminal:menu.selectAll'), onSelect: () => terminal?.raw.selectAll() },
    separator,
    { id: 'find', label: i18n.t('terminal:menu.find'), action: 'terminal.find', onSelect: () => setFindPane(paneId) },
    { id: 'clear', label: i18n.t('terminal:menu.clear'), action: 'terminal.clear', onSelect: () => terminal?.clear() },
    { id: 'reset', label: i18n.t('terminal:menu.reset'), action: 'terminal.reset', onSelect: () => terminal?.reset() },
    separator,
    {
      id: 'splitRight',
      label: i18n.t('terminal:menu.splitRight'),
      action: 'pane.splitRight',
      onSelect: () => splitPane(paneId, 'right'),
    },
    {
      id: 'splitDown',
      label: i18n.t('terminal:menu.splitDown'),
      action: 'pane.splitDown',
      onSelect: () => splitPane(paneId, 'down'),
    },
    {
      id: 'moveToNewTab',
      label: i18n.t('terminal:menu.moveToNewTab'),
      action: 'pane.moveToNewTab',
      disabled: tabOfPane(paneId)?.layout.type !== 'split',
      onSelect: () => tabOps.movePaneToNewTab(paneId),
    },
    sftpEntry(paneId),
    {
      id: 'snippets',
      label: i18n.t('terminal:side.snippets'),
      action: 'terminal.snippets',
      onSelect: () => showSnippets(paneId),
    },
    appearanceMenuEntry(paneId),
    smartHighlightMenuEntry(paneId),
    ...notifyEntries(paneId),
    {
      id: 'log',
      label: i18n.t('terminal:menu.connectionLog'),
      onSelect: () => openDialog({ kind: 'connLog', paneId }),
    },
    ...aiEntries(paneId),
    separator,
    {
      id: 'close',
      label: i18n.t('terminal:menu.closePane'),
      action: 'pane.close',
      onSelect: () => requestClosePane(paneId),
    },
  ]
}

/** A terminal has its own keys for the clipboard, except on macOS. */
function clipboardKeys(letter: string): string {
  // "C" becomes Cmd+C on macOS and Ctrl+Shift+C elsewhere, where plain Ctrl+C interrupts the
  // running program.
  const platform = shortcutPlatform()
  return formatAccelerator(`${platform === 'darwin' ? 'Cmd' : 'Ctrl+Shift'}+${letter}`, platform)
}

/** The main process removes those that its settings forbid. */
function aiEntries(paneId: string): Entry[] {
  const entryOf = (id: string, label: string, tool: AiTool) => ({ id, label, onSelect: () => runAi(paneId, tool) })
  // Each non-empty case brings its own separator, so that "off" does not leave two in a row.
  switch (aiState()) {
    case 'off':
      return []
    case 'needs-setup':
      return [{ type: 'separator' }, entryOf(TERMINAL_MENU_AI.setup, i18n.t('terminal:ai.setupEntry'), 'command')]
    case 'ready':
      return [
        { type: 'separator' },
        entryOf(TERMINAL_MENU_AI.write, i18n.t('terminal:ai.writeMenu'), 'command'),
        entryOf(TERMINAL_MENU_AI.ask, i18n.t('terminal:ai.askMenu'), 'ask'),
      ]
  }
}

function notifyEntries(paneId: string): Entry[] {
  const sessionId = sessionOfPane(paneId)
  // These entries are tied to a session, so without one they are left out, not disabled.
  if (!sessionId) return []
  // The label comes after the spread so that it replaces one from the shared entry.
  return [
    { ...notifyTriggerEntry(sessionId, 'command'), label: i18n.t('notifications:notify.commandOf') },
    { ...notifyPresetEntry(sessionId), label: i18n.t('notifications:notify.presetOf') },
  ]
}

function sftpEntry(paneId: string): Entry {
  const pane = tabs.getPane(paneId)
  const entry = { id: 'sftp', label: i18n.t('terminal:menu.openSftp'), action: 'sftp.open' } as const
  // Local terminals, other protocols and panes without a session keep the entry, but disabled, so
  // the menu does not change its shape.
  if (pane?.kind !== 'terminal' || pane.spec.protocol !== 'ssh' || !pane.sessionId) return { ...entry, disabled: true }
  const session = { sessionId: pane.sessionId, title: pane.title, hostId: hostIdOf(pane) }
  return { ...entry, onSelect: () => openSftpForSession(session) }
}
