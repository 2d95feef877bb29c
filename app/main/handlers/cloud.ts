/*
 * Connects the `cloud.*` channels to the cloud service, which is fetched anew for each call. The
 * status combines two separate reads.
 */
import { PROVIDERS } from '#import/cloud/cloud-sync'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'

export function registerCloudHandlers(router: Router, { cloud, imports }: AppContainer): void {
  router.handle('cloud.providers.list', () => PROVIDERS)
  router.handle('cloud.credentials.set', ({ groupId, region, ...keys }) =>
    cloud().setCredentials(groupId, keys, region),
  )
  router.handle('cloud.credentials.status', async ({ groupId }) => ({
    configured: await cloud().hasCredentials(groupId),
    refreshedAt: await cloud().refreshedAt(groupId),
  }))
  router.handle('cloud.credentials.clear', ({ groupId }) => cloud().clearCredentials(groupId))
  // The sync runs as an import under the `importId` of the page, and the signal it gets there is
  // passed on so that the sync can be stopped.
  router.handle('cloud.group.sync', ({ importId, groupId }) =>
    imports.run(importId, (signal) => cloud().syncGroup(groupId, signal)),
  )
}
