import type { Router } from '../ipc/router.ts'
import { refuseAbsent } from './absent.ts'

export function registerShareHandlers(router: Router): void {
  refuseAbsent(router, ['share.'], 'This build shares no sessions')
}
