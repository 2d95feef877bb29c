import { useSubmit } from '../../../kit/forms/submit.ts'
import { attempt, toast, type ToastVariant } from '../../../kit/layers/toast.ts'
import { refreshTeams } from '../teams/trust-queries.ts'
import { explained } from '../teams/refusals.ts'

export interface TrustAction {
  request: () => Promise<unknown>
  /** The toast after success. */
  done: string
  doneVariant?: ToastVariant | undefined
}

/** Runs a request about a team's trust, and refreshes the teams on every screen. */
export function useTrustAction({ request, done, doneVariant = 'success' }: TrustAction) {
  return useSubmit(true, async () => {
    if (await attempt(() => explained(request()))) toast({ title: done, variant: doneVariant })
    // Also after an error: what was shown may be outdated.
    refreshTeams()
  })
}
