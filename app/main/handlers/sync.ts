import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'
import { LOCAL_ONLY, refuseAbsent } from './absent.ts'

export function registerSyncHandlers(router: Router, container: AppContainer): void {
  router.handle('sync.status', () => ({ status: 'idle', pending: 0 }))
  router.handle('sync.summary', () => container.app.syncSummary())
  refuseAbsent(router, ['sync.now'], 'Not signed in: nothing to sync', 'LOCAL_ONLY')
  refuseAbsent(router, ['sync.resolveHeld'], ...LOCAL_ONLY)
}
