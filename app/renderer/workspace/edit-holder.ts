import type { ValueSource } from '#core-model/hosts/resolve-host'
import { navigateTo } from '../frame/navigation.ts'
import { requestIntent } from '../state/intents.ts'

/** Opens the form in which a setting of the host can be changed: its own, or that of a group or an identity. */
export function editHolder({ kind, id }: ValueSource, hostId: string): void {
  if (kind === 'identity' && id) {
    requestIntent('keychain', { tab: 'identities', select: id, edit: true })
    return navigateTo('keychain')
  }
  requestIntent('hosts', kind === 'group' && id ? { group: id, edit: true } : { select: hostId, edit: true })
  navigateTo('hosts')
}
