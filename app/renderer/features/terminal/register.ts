import { registerDialog, registerOverlay, registerPaneSlot, registerTabRenderer } from '../../frame/registry.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { installTerminalRuntime } from '../../workspace/runtime/install.ts'
import { registerTerminalActions } from './actions.ts'
import { ConfirmCloseDialog, ConfirmCloseManyDialog } from './dialogs/CloseDialogs.tsx'
import { SaveHostDialog, TelnetWarningDialog } from './dialogs/HostDialogs.tsx'
import { TerminalDialogs } from './dialogs/TerminalDialogs.tsx'
import { BroadcastDialog, LinkDialog, Osc52Dialog, PasteDialog } from './dialogs/TerminalQuestions.tsx'
import { FindBar } from './FindBar.tsx'
import { ReconnectOverlay } from './ReconnectOverlay.tsx'
import { TabWorkspace } from './TabWorkspace.tsx'

/** Tabs with working terminals, and nothing that rides on them. Returns the function that undoes it. */
export function registerTerminalWorkspace(): () => void {
  return stopAll(
    registerTabRenderer(TabWorkspace),
    installTerminalRuntime(),
    registerTerminalActions(),

    registerPaneSlot({ id: 'reconnect', slot: 'overlay', order: 40, component: ReconnectOverlay }),
    registerPaneSlot({ id: 'find', slot: 'overlay', order: 60, component: FindBar }),

    registerOverlay({ id: 'terminal-dialogs', order: 50, component: TerminalDialogs }),
    registerDialog('paste', PasteDialog),
    registerDialog('osc52', Osc52Dialog),
    registerDialog('link', LinkDialog),
    registerDialog('broadcast', BroadcastDialog),
    registerDialog('confirmClose', ConfirmCloseDialog),
    registerDialog('confirmCloseMany', ConfirmCloseManyDialog),
    registerDialog('telnetWarning', TelnetWarningDialog),
    registerDialog('saveHost', SaveHostDialog),
  )
}
