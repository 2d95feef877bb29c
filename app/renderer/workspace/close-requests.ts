import { invoke } from '../bridge.ts'
import { holdKeys, loseHeldKeys } from '../kit/layers/hold-keys.ts'
import { noteChoice } from '../kit/layers/keyboard.ts'
import { reportError } from '../kit/layers/toast.ts'
import { paneChannels } from './files/targets.ts'
import { leafIds } from './layout.ts'
import { disconnect } from './runtime/connection.ts'
import { paneStatus } from './status.ts'
import { tabOps } from './tab-ops.ts'
import { findTab } from './tabs-store.ts'
import { tabs } from './tabs.ts'

// Every way to close something uses these functions: they close at once, or ask first if work would be lost.

export function requestCloseTab(id: string): void {
  requestCloseTabs([id])
}

export function requestCloseTabs(tabIds: string[]): void {
  const paneIds = tabIds.map(findTab).flatMap((tab) => (tab ? leafIds(tab.layout) : []))
  endWith(paneIds, paneChannels(...paneIds), () => tabIds.forEach((id) => tabs.closeTab(id)))
}

export function requestClosePane(id: string): void {
  endWith([id], paneChannels(id), () => tabs.closePane(id))
}

/** Keeps the pane. */
export function requestDisconnect(paneId: string): void {
  endWith([paneId], [], () => disconnect(paneId))
}

function endWith(paneIds: string[], sftpIds: string[], end: () => void): void {
  const sessionIds = paneIds.flatMap((paneId) => {
    const pane = tabs.getPane(paneId)
    const isLive = pane?.kind === 'terminal' && paneStatus(paneId).state === 'ready'
    return isLive && pane.sessionId ? pane.sessionId : []
  })
  if (sessionIds.length + sftpIds.length === 0) return end()
  // Until it is known whether something runs there, what is typed on is neither for this terminal nor for the question.
  const typeHeldKeys = paneIds.some(tabOps.hasKeyboard) ? holdKeys() : undefined
  void invoke('window.mayClose', { sessionIds, sftpIds })
    .then(({ mayClose }) => mayClose, reportError)
    .then((mayClose) => (typeHeldKeys ? typeHeldKeys(mayClose ? endAndGoOn : null) : mayClose && end()))

  function endAndGoOn(): void {
    // The person may have answered a question first, and begins a new line.
    noteChoice()
    end()
    // A command must not act on a list.
    if (tabOps.focusedPane()?.kind !== 'terminal') loseHeldKeys()
  }
}
