import { on } from '../../bridge.ts'
import { lazyNamed } from '../../frame/lazy.ts'
import { registerDialog, registerOverlay, registerPane } from '../../frame/registry.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { addRequest, updateShare, useShares } from '../../workspace/share/shares.ts'
import { followGuestPanes, forgetOutput, showOutput } from './guest-terminals.ts'
import { showGuestSizes } from './guest-sizes.ts'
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
