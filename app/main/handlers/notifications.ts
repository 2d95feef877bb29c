import type { Router } from '../ipc/router.ts'
import { refuseAbsent } from './absent.ts'

export function registerNotificationHandlers(router: Router): void {
  refuseAbsent(router, ['notifications.'], 'This build has no notifications')
}
