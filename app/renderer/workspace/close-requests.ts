import { type Busy, askToClose, openDialog } from './dialogs.ts'
import { paneChannels } from './files/targets.ts'
import { isRunning, useTransfersStore, usesChannel } from './files/transfers.ts'
import { leafIds } from './layout.ts'
import { hasCommand, paneStatus } from './status.ts'
import { findTab } from './tabs-store.ts'
import { tabs } from './tabs.ts'

// Every way to close something uses these functions: they close at once, or ask first if work would be lost.

export function requestCloseTab(id: string): void {
  const [tab] = busyTabs([id])
  if (tab) askToClose({ scope: 'tab', id, ...tab })
  else tabs.closeTab(id)
}

export function requestCloseTabs(tabIds: string[]): void {
  const found = busyTabs(tabIds)
  const running = found.map(({ title }) => title)
  const transfers = found.some(({ busy }) => busy !== 'command')
  if (found.length > 0) openDialog({ kind: 'confirmCloseMany', tabIds, running, transfers })
  else for (const id of tabIds) tabs.closeTab(id)
}

export function requestClosePane(id: string): void {
  const pane = tabs.getPane(id)
  const busy = busyOf([id])
  if (pane && busy) askToClose({ scope: 'pane', id, title: pane.title, busy })
  else tabs.closePane(id)
}

function busyTabs(tabIds: string[]): { title: string; busy: Busy }[] {
  return tabIds.map(findTab).flatMap((tab) => {
    const busy = tab && busyOf(leafIds(tab.layout))
    return busy ? [{ title: tab.title, busy }] : []
  })
}

function busyOf(paneIds: string[]): Busy | undefined {
  const channels = paneIds.flatMap(paneChannels)
  const isCommanding = paneIds.some((paneId) => hasCommand(paneStatus(paneId)))
  const hasTransfers = Object.values(useTransfersStore.getState().items).some(
    (item) => isRunning(item) && channels.some((sftpId) => usesChannel(item, sftpId)),
  )
  if (isCommanding) return hasTransfers ? 'both' : 'command'
  return hasTransfers ? 'transfers' : undefined
}
