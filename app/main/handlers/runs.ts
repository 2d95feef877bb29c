import type { Router } from '../ipc/router.ts'
import { refuseAbsent } from './absent.ts'

export function registerRunHandlers(router: Router): void {
  refuseAbsent(router, ['fleet.', 'macro.'], 'This build has neither fleet runs nor macros')
}
