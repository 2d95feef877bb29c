import type { Router } from '../ipc/router.ts'
import { refuseAbsent } from './absent.ts'

export function registerLogHandlers(router: Router): void {
  refuseAbsent(
    router,
    ['logs.list', 'logs.read', 'logs.export', 'logs.bookmark', 'logs.delete'],
    'This build keeps no session logs',
  )
}
