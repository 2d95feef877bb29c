/*
 * Importing this module registers the lock screen as an overlay, and the action that locks at
 * once. Where no code is set, the action shows a warning that leads to the setting instead of
 * sending a request.
 */
import { invoke } from '../../bridge.ts'
import { registerAction } from '../../commands/actions.ts'
import { openSetting } from '../../frame/navigation.ts'
import { registerOverlay } from '../../frame/registry.ts'
import { i18n } from '../../i18n/i18n.ts'
import { toast } from '../../kit/layers/toast.ts'
import { useLockState } from '../../state/lock.ts'
import { ignoreFailure } from '../../state/subscriptions.ts'
import { LockOverlay } from './LockOverlay.tsx'

registerOverlay({ id: 'lock', order: 1000, component: LockOverlay })
registerAction('lock.now', () => {
  // A status that is not known yet gives undefined, which is not false, so the request is still
  // sent.
  if (useLockState.getState().status?.hasPin === false) sayLockIsOff()
  else ignoreFailure(invoke('lock.lockNow'))
})

/** Whoever presses the key and walks away would otherwise leave everything open. */
function sayLockIsOff(): void {
  toast({
    title: i18n.t('settings:appLock.statusOff'),
    variant: 'warning',
    action: { label: i18n.t('settings:appLock.set'), onSelect: () => openSetting('security', 'security.appLock') },
  })
}
