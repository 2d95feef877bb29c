import type { EventPayload } from '#contract/ipc/messages'
import { NewestOutput } from '#core-model/terminal/newest-output'
import { stopShare, useShares } from '../../workspace/share/shares.ts'
import type { Pane, SharePane } from '../../workspace/panes.ts'
import { type Workspace, useTabsStore } from '../../workspace/tabs-store.ts'
import { GuestTerminal } from './guest-terminal.ts'

/** By pane id. They outlive the pane's component. */
const terminals = new Map<string, { shareId: string; terminal: GuestTerminal }>()
/** By share id: output that arrived before the first pane. */
const early = new Map<string, NewestOutput>()

/** Created when first shown. Undefined once the share has ended and was removed. */
export function guestTerminalOf({ paneId, shareId }: SharePane): GuestTerminal | undefined {
  const share = useShares.getState().shares[shareId]
  const existing = terminals.get(paneId)
  if (existing || !share) return existing?.terminal
  const terminal = new GuestTerminal(share)
  terminals.set(paneId, { shareId, terminal })
  for (const bytes of early.get(shareId)?.take() ?? []) terminal.write(bytes)
  early.delete(shareId)
  return terminal
}

export function showOutput({ shareId, data }: EventPayload<'share.output'>): void {
  const shown = [...terminals.values()].filter((entry) => entry.shareId === shareId)
  for (const { terminal } of shown) terminal.write(data)
  if (shown.length > 0) return
  const kept = early.get(shareId) ?? new NewestOutput()
  kept.push(data)
  early.set(shareId, kept)
}

export const forgetOutput = (shareId: string): void => void early.delete(shareId)

/** A guest leaves a share by closing its last pane. */
export function followGuestPanes(): () => void {
  const stopShares = useShares.subscribe(({ shares }, before) => {
    if (shares === before.shares) return
    for (const { shareId, terminal } of terminals.values()) {
      const share = shares[shareId]
      if (share && share !== before.shares[shareId]) terminal.follow(share)
    }
  })
  const stopTabs = useTabsStore.subscribe(({ panes }: Workspace, before) => {
    if (panes === before.panes) return
    for (const pane of sharePanes(before.panes)) if (!(pane.paneId in panes)) closePane(pane, sharePanes(panes))
  })
  return () => {
    stopShares()
    stopTabs()
  }
}

function closePane({ paneId, shareId }: SharePane, left: SharePane[]): void {
  terminals.get(paneId)?.terminal.dispose()
  terminals.delete(paneId)
  if (!left.some((pane) => pane.shareId === shareId)) void stopShare(shareId)
}

const sharePanes = (panes: Readonly<Record<string, Pane>>): SharePane[] =>
  Object.values(panes).filter((pane) => pane.kind === 'share')
