import type { InvokePayload } from '#contract/ipc/invoke'
import { invoke } from '../../bridge.ts'
import { ignoreFailure, stopAll } from '../../state/subscriptions.ts'
import { useUiStore } from '../../state/ui.ts'
import { TRANSFERS_PANEL_ID, useTransfersPanel } from '../../workspace/files/transfers.ts'
import { useWorkspaceStatus } from '../../workspace/status.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'

/** One frame: a single action of the person changes several stores and then the page. */
const SETTLED_MS = 16

/** Reports to the main process what this window shows, so that nobody is notified about what they already see. */
export function reportAttention(): () => void {
  let last = ''
  let timer: ReturnType<typeof setTimeout> | undefined

  function report(): void {
    timer = undefined
    const shown = visibleNow()
    const text = JSON.stringify(shown)
    if (text === last) return
    last = text
    ignoreFailure(invoke('notifications.attention', shown))
  }
  const schedule = () => void (timer ??= setTimeout(report, SETTLED_MS))
  schedule()
  return stopAll(
    () => clearTimeout(timer),
    ...[useTabsStore, useUiStore, useWorkspaceStatus, useTransfersPanel].map((store) => store.subscribe(schedule)),
  )
}

function visibleNow(): InvokePayload<'notifications.attention'> {
  const sessions = Object.entries(useWorkspaceStatus.getState().sessionToPane)
  return {
    sessionIds: sessions.flatMap(([sessionId, paneId]) => (tabOps.isPaneVisible(paneId) ? [sessionId] : [])).sort(),
    // The panel may be open on a hidden screen.
    transfers: useTransfersPanel.getState().open && document.getElementById(TRANSFERS_PANEL_ID) !== null,
  }
}
