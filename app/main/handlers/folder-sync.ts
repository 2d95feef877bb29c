/*
 * Lets a window choose a folder for sync and then turn sync on for it. Choosing grants the sending
 * window the resolved path, and enabling takes that grant before the folder reaches the service,
 * so folderSync.enable depends on an earlier folderSync.choose from the same window. Status and
 * disable go straight to the service.
 */
import type { AppContainer } from '../container/container.ts'
import { sharedFolderOf } from '../folder-sync/node-folder.ts'
import type { Router } from '../ipc/router.ts'
import type { ShellDeps } from './shell-deps.ts'

const NONE_CHOSEN = { canceled: true, path: null, joins: false, createdAt: null }
/** A window may sync only with a folder that a dialog has granted it. */
const grantOf = (path: string): string => `folder-sync:${path}`

export function registerFolderSyncHandlers(router: Router, container: AppContainer, shell: ShellDeps): void {
  const { saveGrants } = container

  router.handle('folderSync.status', () => container.app.folderSync.status())
  router.handle('folderSync.choose', async (_, { senderId }) => {
    const [chosen] = (await shell.showOpenDialog(senderId, { directory: true })).paths
    // Without a path from the dialog, nothing is inspected or granted.
    if (chosen === undefined) return NONE_CHOSEN
    // The grant is for the path that sharedFolderOf returns, not for the raw choice, so enable
    // must be called with the path from this answer.
    const path = await sharedFolderOf(chosen)
    const inspection = await container.app.folderSync.inspect(path)
    saveGrants.grant(senderId, grantOf(path))
    return { canceled: false, path, ...inspection }
  })
  router.handle('folderSync.enable', async ({ path, passphrase }, { senderId }) => {
    const grant = saveGrants.take(senderId, grantOf(path))
    try {
      return await container.app.folderSync.enable({ location: path, label: path, passphrase })
    } catch (error) {
      // Keeps the grant, so that another try needs no new dialog.
      saveGrants.grant(senderId, grant)
      throw error
    }
  })
  router.handle('folderSync.disable', () => container.app.folderSync.disable())
}
