import { ROWS, type PolicyKey, type PolicyRow } from '#core-model/policy/policy-catalogue'

export const POLICY_GROUPS = ['signIn', 'device', 'ssh', 'data', 'retention'] as const

interface Presentation {
  group: (typeof POLICY_GROUPS)[number]
  /** The unit of a number, and the initial value of a new policy. */
  unit?: 'minutes' | 'seconds' | 'hours' | 'days'
  start?: number
}

/** A policy of the catalogue as the editor shows it. */
export type PolicyEntry = PolicyRow &
  Presentation & {
    /** The team has not set up what the policy requires, so nobody could sign in. */
    lacksSetup?: boolean
  }

/** In display order. */
const PRESENTATION: Readonly<Record<PolicyKey, Presentation>> = {
  'auth.require2fa': { group: 'signIn' },
  'auth.requirePasskey': { group: 'signIn' },
  'auth.requireSso': { group: 'signIn' },
  'apps.minVersion': { group: 'signIn' },
  'lock.required': { group: 'device' },
  'lock.maxMinutes': { group: 'device', unit: 'minutes', start: 15 },
  'localShell.allowed': { group: 'device' },
  'clipboard.maxClearSec': { group: 'device', unit: 'seconds', start: 30 },
  'hosts.keysOnly': { group: 'ssh' },
  'ssh.hostKeyPolicy': { group: 'ssh' },
  'ssh.agentForwarding': { group: 'ssh' },
  'ssh.legacyAlgorithms': { group: 'ssh' },
  'forwards.loopbackOnly': { group: 'ssh' },
  'hosts.membersMayAdd': { group: 'ssh' },
  'export.plaintext': { group: 'data' },
  'items.copyOut': { group: 'data' },
  'ai.mode': { group: 'data' },
  'ai.approvedProviders': { group: 'data' },
  'share.mode': { group: 'data' },
  'share.maxHours': { group: 'data', unit: 'hours', start: 8 },
  'folderSync.teamData': { group: 'data' },
  'grants.maxDays': { group: 'data', unit: 'days', start: 90 },
  'recording.required': { group: 'retention' },
  'retention.recordingsMaxDays': { group: 'retention', unit: 'days', start: 90 },
  'retention.sessionLogsMaxDays': { group: 'retention', unit: 'days', start: 365 },
  'audit.retentionDays': { group: 'retention', unit: 'days', start: 365 },
}

export const POLICY_KEYS: readonly PolicyEntry[] = (Object.keys(PRESENTATION) as PolicyKey[]).flatMap((key) => {
  const row = ROWS.get(key)
  return row ? [{ ...row, ...PRESENTATION[key] }] : []
})

/** For a team without single sign-on. */
export const KEYS_WITHOUT_SSO = POLICY_KEYS.map((entry) =>
  entry.key === 'auth.requireSso' ? { ...entry, lacksSetup: true } : entry,
)
