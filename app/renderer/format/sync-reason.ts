import { i18n } from '../i18n/i18n.ts'

/** Says in words why something is not synced, by the error code. */
export function syncReason(code: string): string {
  const isOfTeam = /^(TEAM|MEMBER|CRYPTO)_/.test(code)
  const keys = [code, isOfTeam ? 'unverified' : 'other'].map((key) => `account:sync.reasons.${key}`)
  return i18n.t(keys, { defaultValue: '' })
}
