import type { Router } from '../ipc/router.ts'
import { refuseAbsent } from './absent.ts'

export function registerRecordingHandlers(router: Router): void {
  refuseAbsent(router, ['recordings.', 'session.recording.', 'activity.export'], 'This build keeps no recordings')
}
