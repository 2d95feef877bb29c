import { invoke } from '../../bridge.ts'
import { registerAction } from '../../commands/actions.ts'
import { registerOverlay } from '../../frame/registry.ts'
import { ignoreFailure } from '../../state/subscriptions.ts'
import { LockOverlay } from './LockOverlay.tsx'

registerOverlay({ id: 'lock', order: 1000, component: LockOverlay })
registerAction('lock.now', () => ignoreFailure(invoke('lock.lockNow')))
