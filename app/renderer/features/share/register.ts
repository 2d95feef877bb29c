import { on } from '../../bridge.ts'
import { lazyNamed } from '../../frame/lazy.ts'
import { registerDialog, registerOverlay, registerPane } from '../../frame/registry.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { runtimes, sessionOfPane } from '../../workspace/runtime/runtimes.ts'
import { addRequest, hostedShareOf, updateShare, useShares } from '../../workspace/share/shares.ts'
import { followGuestPanes, forgetOutput, showOutput } from './guest-terminals.ts'
import { ShareRequests } from './ShareRequests.tsx'

/** Registers sharing a terminal and joining others. Returns the function that undoes it. */
export function registerSharing(): () => void {
  return stopAll(
    on('share.state', (share) => {
      if (share.ended && !useShares.getState().shares[share.shareId]) forgetOutput(share.shareId)
      updateShare(share)
    }),
    on('share.output', showOutput),
    on('share.controlRequest', addRequest),
    followGuestPanes(),
    showGuestSizes(),

    registerPane(
      'share',
      lazyNamed(() => import('./GuestPane.tsx'), 'GuestPane'),
    ),
    registerDialog(
      'share',
      lazyNamed(() => import('./ShareDialog.tsx'), 'ShareDialog'),
    ),
    registerDialog(
      'joinShare',
      lazyNamed(() => import('./JoinShareDialog.tsx'), 'JoinShareDialog'),
    ),
    registerOverlay({ id: 'share', order: 60, component: ShareRequests }),
  )
}

/**
 * While a guest has control, programs draw for the size of the guest's pane, so the host's terminal takes the same
 * size.
 */
function showGuestSizes(): () => void {
  return useShares.subscribe((state, before) => {
    if (state.shares === before.shares) return
    for (const { paneId, ctl } of runtimes.values()) ctl.holdSize(hostedShareOf(state, sessionOfPane(paneId))?.size)
  })
}
