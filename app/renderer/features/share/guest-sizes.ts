import { runtimes, sessionOfPane } from '../../workspace/runtime/runtimes.ts'
import { hostedShareOf, useShares } from '../../workspace/share/shares.ts'

/** While a guest types, programs draw for the guest's pane: the host's own terminal takes that size, to show the same. */
export function showGuestSizes(): () => void {
  return useShares.subscribe((state, before) => {
    if (state.shares === before.shares) return
    for (const { paneId, ctl } of runtimes.values()) ctl.holdSize(hostedShareOf(state, sessionOfPane(paneId))?.size)
  })
}
