import { navigateTo } from '../../frame/navigation.ts'
import { requestIntent } from '../../state/intents.ts'
import type { FailureAction } from './texts.ts'

/** A quick connection has no host to edit. */
export const canRunFailureAction = (action: FailureAction, hostId: string | null): boolean =>
  hostId !== null || (action !== 'credentials' && action !== 'edit-host')

/** Opens the screen where the cause of a failure can be fixed. */
export function runFailureAction(
  action: Exclude<FailureAction, 'retry'>,
  hostId: string | null,
  jumpHostId?: string,
): void {
  if (action === 'known-hosts') return navigateTo('knownhosts')
  const select = action === 'edit-jump' ? jumpHostId : hostId
  if (select) requestIntent('hosts', { select, edit: true })
  navigateTo('hosts')
}
