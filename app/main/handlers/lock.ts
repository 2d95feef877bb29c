/*
 * Passes lock requests to the container's lock, with the two that can open the profile run inside
 * whileOpening.
 */
import type { AppContainer } from '../container/container.ts'
import { unavailableError } from '../container/gate.ts'
import type { Router } from '../ipc/router.ts'

export function registerLockHandlers(router: Router, container: AppContainer): void {
  // Looked up at each call because the container may have no lock: unlock and setPin then throw,
  // while lockNow does nothing.
  const lock = () => {
    if (!container.lock) throw unavailableError('locked')
    return container.lock
  }

  router.handle('lock.status', () => container.lockStatus())
  router.handle('lock.unlock', ({ pin }) => container.whileOpening(() => lock().unlock(pin)))
  router.handle('lock.setPin', ({ pin, currentPin }) => container.whileOpening(() => lock().setPin(pin, currentPin)))
  router.handle('lock.lockNow', () => container.lock?.lockNow())
  router.onSend('lock.activity', () => container.app.lock.touch())
}
