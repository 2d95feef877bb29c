import type { Router } from '../ipc/router.ts'
import { refuseAbsent } from './absent.ts'

export function registerCloudHandlers(router: Router): void {
  refuseAbsent(router, ['cloud.'], 'This build has no cloud providers')
}
