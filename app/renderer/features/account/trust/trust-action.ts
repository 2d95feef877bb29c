import { useSubmit } from '../../../kit/forms/submit.ts'
import { attempt, toast, type ToastVariant } from '../../../kit/layers/toast.ts'
import { refreshTeams } from '../teams/trust-queries.ts'
import { explained } from '../teams/refusals.ts'

export interface TrustAction {
  request: () => Promise<unknown>
  /** The toast that says so. */
  done: string
  doneVariant?: ToastVariant | undefined
}

/** Settles something about a team, and has every screen read the teams again. */
export function useTrustAction({ request, done, doneVariant = 'success' }: TrustAction) {
  return useSubmit(true, async () => {
    if (await attempt(() => explained(request()))) toast({ title: done, variant: doneVariant })
    // After a refusal too: what was shown may no longer hold.
    refreshTeams()
  })
}
