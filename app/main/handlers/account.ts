import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'
import { LOCAL_ONLY, refuseAbsent } from './absent.ts'

export function registerAccountHandlers(router: Router, container: AppContainer): void {
  router.handle('account.status', () => container.app.account.status())
  router.handle('policy.locks', () => container.app.policy.locks())
  refuseAbsent(router, ['account.', 'auth.', 'recovery.', 'keys.publish'], ...LOCAL_ONLY)
}
