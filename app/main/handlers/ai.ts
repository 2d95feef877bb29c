import type { Router } from '../ipc/router.ts'
import { refuseAbsent } from './absent.ts'

export function registerAiHandlers(router: Router): void {
  refuseAbsent(router, ['ai.'], 'This build has no AI assistance')
}
