/*
 * Reports the state of syncing and starts it by one of two ways: through the folder if there is no
 * `sync` and folder sync is on, otherwise through the account.
 */
import { errorWithText } from '#core-model/error-text'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'

export function registerSyncHandlers(router: Router, container: AppContainer): void {
  router.handle('sync.status', () => container.app.accountLink.syncState)
  router.handle('sync.summary', () => container.app.accountLink.summary())
  router.handle('sync.now', async () => {
    const { sync, account, folderSync } = container.app
    if (!sync && folderSync.isOn) return folderSync.syncNow()
    // Only a request to sync fails without both ways; `sync.resolveHeld` goes to the account in
    // that case.
    if (!sync) throw errorWithText('LOCAL_ONLY')
    return account.syncNow()
  })
  router.handle('sync.resolveHeld', ({ choice }) => {
    const { sync, account, folderSync } = container.app
    return !sync && folderSync.isOn ? folderSync.resolveHeld(choice) : account.resolveHeld(choice)
  })
}
