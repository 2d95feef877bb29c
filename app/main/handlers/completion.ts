import type { Router } from '../ipc/router.ts'
import { refuseAbsent } from './absent.ts'

export function registerCompletionHandlers(router: Router): void {
  refuseAbsent(router, ['autocomplete.', 'session.probeAutocomplete'], 'This build completes no commands')
}
