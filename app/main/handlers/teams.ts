import type { Router } from '../ipc/router.ts'
import { LOCAL_ONLY, refuseAbsent } from './absent.ts'

export function registerTeamHandlers(router: Router): void {
  refuseAbsent(router, ['teams.', 'policy.device'], ...LOCAL_ONLY)
}
