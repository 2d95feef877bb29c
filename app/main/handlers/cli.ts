import type { Router } from '../ipc/router.ts'
import { refuseAbsent } from './absent.ts'

export function registerCliHandlers(router: Router): void {
  refuseAbsent(router, ['cli.'], 'This build has no command line link')
}
