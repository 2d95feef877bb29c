import { z } from 'zod'
import { boundedText } from '../text/bounded-text.ts'

export const PolicyValue = z.union([z.boolean(), z.number(), z.string(), z.array(z.string())])
export type PolicyValue = z.infer<typeof PolicyValue>

/** Members cannot loosen a "locked" value; a "default" is only suggested. */
export const AppliedPolicyMode = z.enum(['locked', 'default'])
export type AppliedPolicyMode = z.infer<typeof AppliedPolicyMode>

/** "unset" occurs only in views, while the removal of a policy is pending. */
export const PolicyMode = z.enum([...AppliedPolicyMode.options, 'unset'])
export type PolicyMode = z.infer<typeof PolicyMode>

export const PolicyEnforcement = z.enum(['APP', 'SERVER'])
export type PolicyEnforcement = z.infer<typeof PolicyEnforcement>

/**
 * What a policy applies to: the team's own data on this device, a member's whole device, a member's account, or data on
 * the server. The application enforces the first two on the device.
 */
export const PolicyScopeKind = z.enum(['team-data', 'device-gate', 'account', 'server-data'])
export type PolicyScopeKind = z.infer<typeof PolicyScopeKind>

/** The possible values of a policy, and which of two is stricter. */
export type PolicyValues =
  | { kind: 'switch'; strict: boolean }
  /** Strictest first. */
  | { kind: 'choice'; values: readonly string[] }
  | { kind: 'range'; min: number; max: number; stricter: 'smaller' | 'larger' | 'none' }
  /** A number of days, or 0 for unlimited. Longer is stricter. */
  | { kind: 'retention'; min: number }
  | { kind: 'semver' }
  | { kind: 'origins'; max: number }

/** Policies that control the setting with the same name. */
const SAME_NAME = ['ssh.hostKeyPolicy', 'ssh.agentForwarding', 'ssh.legacyAlgorithms'] as const

/** Settings that a policy can limit on this device. */
export type FlooredSetting =
  | 'security.autoLockMinutes'
  | 'security.clipboardClearSec'
  | 'recording.retentionDays'
  | (typeof SAME_NAME)[number]

interface Row<Key extends string> {
  key: Key
  row: number
  scope: PolicyScopeKind
  enforcement: PolicyEnforcement
  /** "raise" means that a signer may only raise the value, and all other changes need the owner. */
  changedBy: 'policies.manage' | 'owner' | 'raise'
  values: PolicyValues
  floors?: FlooredSetting | 'security.appLock'
}

const switchOn: PolicyValues = { kind: 'switch', strict: true }
const switchOff: PolicyValues = { kind: 'switch', strict: false }
const choice = (...values: string[]): PolicyValues => ({ kind: 'choice', values })
const range = (min: number, max: number, stricter: 'smaller' | 'larger' | 'none'): PolicyValues => ({
  kind: 'range',
  min,
  max,
  stricter,
})

function row<Key extends string>(
  number: number,
  key: Key,
  scope: PolicyScopeKind,
  enforcement: PolicyEnforcement,
  values: PolicyValues,
  more: Partial<Pick<Row<Key>, 'changedBy' | 'floors'>> = {},
): Row<Key> {
  return { key, row: number, scope, enforcement, changedBy: 'policies.manage', values, ...more }
}

export const CATALOGUE_1_ROWS = [
  row(1, 'lock.required', 'device-gate', 'APP', switchOn, { floors: 'security.appLock' }),
  row(1, 'lock.maxMinutes', 'device-gate', 'APP', range(1, 1440, 'smaller'), { floors: 'security.autoLockMinutes' }),
  row(2, 'auth.require2fa', 'account', 'SERVER', switchOn),
  row(3, 'auth.requirePasskey', 'account', 'SERVER', choice('everyone', 'signers', 'off')),
  row(4, 'auth.requireSso', 'account', 'SERVER', switchOn, { changedBy: 'owner' }),
  row(5, 'hosts.keysOnly', 'team-data', 'APP', switchOn),
  row(6, 'ssh.hostKeyPolicy', 'team-data', 'APP', choice('strict', 'ask')),
  row(7, 'ssh.agentForwarding', 'team-data', 'APP', choice('off', 'auth-key', 'all-keys')),
  row(8, 'ssh.legacyAlgorithms', 'team-data', 'APP', switchOff),
  row(9, 'export.plaintext', 'team-data', 'APP', choice('blocked', 'allowed')),
  row(10, 'clipboard.maxClearSec', 'team-data', 'APP', range(1, 3600, 'smaller'), {
    floors: 'security.clipboardClearSec',
  }),
  row(11, 'ai.mode', 'team-data', 'APP', choice('off', 'approved', 'on')),
  row(11, 'ai.approvedProviders', 'team-data', 'APP', { kind: 'origins', max: 100 }),
  row(12, 'share.mode', 'team-data', 'APP', choice('off', 'readOnly', 'on')),
  row(12, 'share.maxHours', 'team-data', 'APP', range(1, 168, 'smaller')),
  row(13, 'recording.required', 'team-data', 'APP', switchOn, { changedBy: 'owner' }),
  row(14, 'localShell.allowed', 'device-gate', 'APP', switchOff),
  row(15, 'forwards.loopbackOnly', 'team-data', 'APP', switchOn),
  row(16, 'hosts.membersMayAdd', 'team-data', 'SERVER', switchOff),
  row(17, 'folderSync.teamData', 'team-data', 'APP', switchOff),
  row(18, 'grants.maxDays', 'team-data', 'SERVER', range(1, 3650, 'smaller')),
  row(19, 'apps.minVersion', 'account', 'SERVER', { kind: 'semver' }),
  row(20, 'retention.recordingsMaxDays', 'team-data', 'APP', range(1, 3650, 'none'), {
    changedBy: 'raise',
    floors: 'recording.retentionDays',
  }),
  row(21, 'retention.sessionLogsMaxDays', 'team-data', 'SERVER', range(1, 3650, 'larger'), { changedBy: 'raise' }),
  row(22, 'audit.retentionDays', 'server-data', 'SERVER', { kind: 'retention', min: 30 }, { changedBy: 'raise' }),
  row(23, 'items.copyOut', 'team-data', 'APP', choice('sameTeamOnly', 'allowed')),
]
export type PolicyKey = (typeof CATALOGUE_1_ROWS)[number]['key']
export type PolicyRow = Row<PolicyKey>

export const ROWS: ReadonlyMap<string, PolicyRow> = new Map(CATALOGUE_1_ROWS.map((entry) => [entry.key, entry]))

export const DevicePolicyItem = z.object({
  key: z.string(),
  value: PolicyValue,
  mode: AppliedPolicyMode,
  reason: z.string().optional(),
  /** A relaxation takes effect at this time. Until then, the value is the previous, stricter one. */
  pendingUntil: z.int().optional(),
})
export type DevicePolicyItem = z.infer<typeof DevicePolicyItem>

/** The team policies that currently apply on this device. */
export const DevicePolicies = z.object({
  teams: z.array(z.object({ teamId: z.string(), teamName: z.string().nullable(), items: z.array(DevicePolicyItem) })),
  /** Teams whose policies the member also applies to their own data. */
  personalOptIn: z.array(z.string()),
  /** Teams with a vault on this device whose policy cannot be determined now. */
  unavailable: z.array(z.string()).optional(),
})
export type DevicePolicies = z.infer<typeof DevicePolicies>

/** Applies until the policies have been read. */
export const NO_POLICIES: DevicePolicies = { teams: [], personalOptIn: [] }

/** The owners of the data that a check is about. */
export interface PolicyScope {
  teams: readonly string[]
  personal: boolean
}

/** A signed policy of a team, as the team screens show it. */
export const PolicyItemView = z.object({
  key: z.string(),
  value: PolicyValue.optional(),
  mode: PolicyMode,
  reason: z.string().optional(),
  /** During a pending relaxation: the value that still applies on this device. */
  prior: z.object({ value: PolicyValue, mode: AppliedPolicyMode }).optional(),
  effectiveAt: z.int().optional(),
  pendingUntil: z.int().optional(),
  row: z.int().optional(),
  enforcement: PolicyEnforcement.optional(),
  scope: PolicyScopeKind.optional(),
  /** Set if a member other than the owner relaxed the policy. */
  relaxedBy: z.object({ userId: z.string(), epoch: z.int(), at: z.int() }).optional(),
})
export type PolicyItemView = z.infer<typeof PolicyItemView>

/** A policy, as an administrator enters it. */
export const PolicyItemInput = z.object({
  key: boundedText(64).min(1),
  value: PolicyValue,
  mode: AppliedPolicyMode,
  reason: boundedText(1120).optional(),
})
export type PolicyItemInput = z.infer<typeof PolicyItemInput>

/** A setting that a team's policy controls on this device. */
export const PolicyLockView = z.object({
  setting: z.string(),
  teamId: z.string(),
  teamName: z.string().nullable(),
  key: z.string(),
  value: PolicyValue,
  mode: AppliedPolicyMode,
  reason: z.string().optional(),
  enforcement: PolicyEnforcement,
  scope: PolicyScopeKind,
  pendingUntil: z.int().optional(),
  /** The member's own value is stricter, and stays in force. */
  ownIsStricter: z.boolean(),
})
export type PolicyLockView = z.infer<typeof PolicyLockView>

export function onDevice({ scope }: Pick<PolicyRow, 'scope'>): boolean {
  return scope === 'team-data' || scope === 'device-gate'
}

/**
 * The setting that a policy controls on this device. Excludes the app lock, which is a condition for opening a team's
 * vaults.
 */
export function policySetting(key: string): FlooredSetting | null {
  const entry = ROWS.get(key)
  if (!entry || !onDevice(entry) || entry.floors === 'security.appLock') return null
  return entry.floors ?? SAME_NAME.find((setting) => setting === key) ?? null
}

/** Unknown vaults count as the member's own. */
export function policyScope(vaults: readonly ({ teamId?: string | null } | null | undefined)[]): PolicyScope {
  const teams = vaults.map((vault) => vault?.teamId).filter((team) => typeof team === 'string')
  return { teams: [...new Set(teams)].toSorted(), personal: teams.length < vaults.length }
}
