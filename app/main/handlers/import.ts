import type { Router } from '../ipc/router.ts'
import { refuseAbsent } from './absent.ts'

export function registerImportHandlers(router: Router): void {
  refuseAbsent(
    router,
    ['import.preview', 'import.commit', 'export.sshConfig', 'export.csv', 'knownHosts.importFile', 'tailscale.devices'],
    'This build neither reads nor writes the formats of other programs',
  )
}
