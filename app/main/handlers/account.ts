import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'

/** What a profile can tell of account and sync without having either. */
export function registerAccountHandlers(router: Router, container: AppContainer): void {
  router.handle('account.status', () => container.app.account.status())
  router.handle('policy.locks', () => container.app.policy.locks())
  router.handle('sync.status', () => ({ status: 'idle', pending: 0 }))
  router.handle('sync.summary', () => container.app.syncSummary())
}
