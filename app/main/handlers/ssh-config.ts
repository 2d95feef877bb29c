import type { Router } from '../ipc/router.ts'
import { refuseAbsent } from './absent.ts'

export function registerSshConfigHandlers(router: Router): void {
  refuseAbsent(router, ['sshConfig.state'], 'This build has no link with ssh_config')
}
