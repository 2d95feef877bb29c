import { compareSemver } from '#core-model/semver'
import { invoke } from '../../../../bridge.ts'
import type { PolicyChange } from './policy-draft.ts'

/**
 * The error codes with which these changes would close the team's vaults on this device. The account server does not
 * hold the owner to its policies, but the application does.
 */
export async function closedHereBy(changes: readonly PolicyChange[], isOwner: boolean): Promise<string[]> {
  const values = new Map(changes.map((change) => [change.key, change]))
  const codes: string[] = []
  const lock = values.get('lock.required')
  if (lock?.value === true && lock.mode === 'locked' && !(await invoke('lock.status')).hasPin)
    codes.push('TEAM_DEVICE_GATED')
  if (isOwner) return codes

  const passkey = values.get('auth.requirePasskey')?.value ?? 'off'
  if (passkey !== 'off' && (await invoke('account.session')).factor !== 'passkey') codes.push('TEAM_PASSKEY_REQUIRED')
  if (values.get('auth.require2fa')?.value === true) {
    const isOn = (await invoke('account.status')).user?.totpEnabled === true
    const { hasSecondFactor = isOn } = await invoke('account.session')
    if (!hasSecondFactor) codes.push(isOn ? 'TEAM_2FA_UNCONFIRMED' : 'TEAM_2FA_REQUIRED')
  }
  const version = values.get('apps.minVersion')?.value
  if (typeof version === 'string' && compareSemver((await invoke('app.info')).version, version) < 0)
    codes.push('APP_TOO_OLD')
  return codes
}
