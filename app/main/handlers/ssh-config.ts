/*
 * Answers `sshConfig.state` with what the container's `sshConfig` reports at that moment.
 */
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'

export function registerSshConfigHandlers(router: Router, container: AppContainer): void {
  router.handle('sshConfig.state', () => container.sshConfig.state())
}
