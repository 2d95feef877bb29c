import type { Router } from '../ipc/router.ts'
import { refuseAbsent } from './absent.ts'

export function registerFolderSyncHandlers(router: Router): void {
  refuseAbsent(router, ['folderSync.'], 'This build has no folder sync')
}
