import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'
import { registerAbsentHandlers } from './absent.ts'
import { registerSessionHandlers } from './session.ts'

/** For each container anew: its handlers replace those of the one before. */
export function registerAllHandlers(router: Router, container: AppContainer): void {
  registerSessionHandlers(router, container)
  registerAbsentHandlers(router)
}
