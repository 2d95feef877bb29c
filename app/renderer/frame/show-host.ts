import { requestIntent } from '../state/intents.ts'
import { navigateTo } from './navigation.ts'

/** Shows the hosts screen with this host selected. */
export function showHost(hostId: string): void {
  requestIntent('hosts', { select: hostId })
  navigateTo('hosts')
}

/** Shows the hosts screen with this group open. */
export function showGroup(groupId: string): void {
  requestIntent('hosts', { group: groupId })
  navigateTo('hosts')
}
