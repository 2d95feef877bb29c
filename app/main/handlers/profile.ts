/*
 * Hands requests about opening and recovering the profile to `profileRecovery`, which is shared by
 * all containers and so outlives this one. The two damage handlers work on the records of the open
 * profile instead.
 */
import { damageStatus, dismissDamage } from '#services/device/damage'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'
import type { ShellDeps } from './shell-deps.ts'

/** Whether the profile opened, and how to recover it if not. */
export function registerProfileHandlers(router: Router, container: AppContainer, { profileRecovery }: ShellDeps): void {
  router.handle('profile.status', () => profileRecovery.status(container.profileStatus()))
  router.handle('profile.retry', () => profileRecovery.retry())
  router.handle('profile.repair', () => profileRecovery.repair())
  router.handle('profile.startEmpty', () => profileRecovery.startEmpty())
  router.handle('profile.restoreBackup', ({ path, password }) => profileRecovery.restoreBackup(path, password))
  router.handle('profile.copyDiagnostics', () => profileRecovery.copyDiagnostics())
  // `container.app` is read when the request comes, as handlers are registered before the
  // container starts.
  router.handle('profile.damage', () => damageStatus(container.app.entities.context))
  router.handle('profile.dismissDamage', () => dismissDamage(container.app.entities.context))
}
