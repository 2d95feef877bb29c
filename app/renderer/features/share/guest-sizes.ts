import { runtimes, sessionOfPane } from '../../workspace/runtime/runtimes.ts'
import { hostedShareOf, useShares } from '../../workspace/share/shares.ts'

/**
 * While a guest has control, programs draw for the size of the guest's pane, so the host's terminal takes the same
 * size.
 */
export function showGuestSizes(): () => void {
  return useShares.subscribe((state, before) => {
    if (state.shares === before.shares) return
    for (const { paneId, ctl } of runtimes.values()) ctl.holdSize(hostedShareOf(state, sessionOfPane(paneId))?.size)
  })
}
