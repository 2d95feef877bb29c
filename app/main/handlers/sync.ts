import { VelmarchError } from '#core-model/errors'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'

export function registerSyncHandlers(router: Router, container: AppContainer): void {
  router.handle('sync.status', () => container.app.syncState)
  router.handle('sync.summary', () => container.app.syncSummary())
  router.handle('sync.now', async () => {
    const { sync, account } = container.app
    if (!sync) throw new VelmarchError('LOCAL_ONLY', 'Not signed in: nothing to sync')
    return account.syncNow()
  })
  router.handle('sync.resolveHeld', ({ choice }) => container.app.account.resolveHeld(choice))
}
