import { z } from 'zod'
import { boundedText } from '../text/bounded-text.ts'

export const PolicyValue = z.union([z.boolean(), z.number(), z.string(), z.array(z.string())])
export type PolicyValue = z.infer<typeof PolicyValue>

/** What an item that applies is: members cannot loosen a locked value, a default is only suggested. */
export const AppliedPolicyMode = z.enum(['locked', 'default'])
export type AppliedPolicyMode = z.infer<typeof AppliedPolicyMode>

/** "unset" stands only in views, while the removal of an item is pending. */
export const PolicyMode = z.enum([...AppliedPolicyMode.options, 'unset'])
export type PolicyMode = z.infer<typeof PolicyMode>

export const PolicyEnforcement = z.enum(['APP', 'SERVER'])
export type PolicyEnforcement = z.infer<typeof PolicyEnforcement>

/**
 * What a key governs: the team's own data on this device, the whole device of a member, the member's account, or
 * what the server keeps. The first two are applied on the device.
 */
export const PolicyScopeKind = z.enum(['team-data', 'device-gate', 'account', 'server-data'])
export type PolicyScopeKind = z.infer<typeof PolicyScopeKind>

/** The values a key takes, and which of two is the stricter one. */
export type PolicyValues =
  | { kind: 'switch'; strict: boolean }
  /** The strictest comes first. */
  | { kind: 'choice'; values: readonly string[] }
  | { kind: 'range'; min: number; max: number; stricter: 'smaller' | 'larger' | 'none' }
  /** Days, or 0 for ever; longer is stricter. */
  | { kind: 'retention'; min: number }
  | { kind: 'semver' }
  | { kind: 'origins'; max: number }

/** These hold the setting of their own name. */
const SAME_NAME = ['ssh.hostKeyPolicy', 'ssh.agentForwarding', 'ssh.legacyAlgorithms'] as const

/** A setting that a policy can hold within bounds on this device. */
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
  /** "raise": a signer may only raise the value, anything else is the owner's. */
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
  /** Until then a relaxation is pending and the value is the prior, stricter one. */
  pendingUntil: z.int().optional(),
})
export type DevicePolicyItem = z.infer<typeof DevicePolicyItem>

/** The team policies as they apply on this device now. */
export const DevicePolicies = z.object({
  teams: z.array(z.object({ teamId: z.string(), teamName: z.string().nullable(), items: z.array(DevicePolicyItem) })),
  /** Teams whose policies the member applies to their own data as well. */
  personalOptIn: z.array(z.string()),
  /** Teams with a vault on this device whose policy cannot be read now. */
  unavailable: z.array(z.string()).optional(),
})
export type DevicePolicies = z.infer<typeof DevicePolicies>

/** What applies before any policy has been read. */
export const NO_POLICIES: DevicePolicies = { teams: [], personalOptIn: [] }

/** Whose data a check is about. */
export interface PolicyScope {
  teams: readonly string[]
  personal: boolean
}

/** An item of a team's signed policy, as the team screens show it. */
export const PolicyItemView = z.object({
  key: z.string(),
  value: PolicyValue.optional(),
  mode: PolicyMode,
  reason: z.string().optional(),
  /** During a pending relaxation: what still applies on this device. */
  prior: z.object({ value: PolicyValue, mode: AppliedPolicyMode }).optional(),
  effectiveAt: z.int().optional(),
  pendingUntil: z.int().optional(),
  row: z.int().optional(),
  enforcement: PolicyEnforcement.optional(),
  scope: PolicyScopeKind.optional(),
  /** A member other than the owner relaxed it. */
  relaxedBy: z.object({ userId: z.string(), epoch: z.int(), at: z.int() }).optional(),
})
export type PolicyItemView = z.infer<typeof PolicyItemView>

/** An item as an administrator sets it. */
export const PolicyItemInput = z.object({
  key: boundedText(64).min(1),
  value: PolicyValue,
  mode: AppliedPolicyMode,
  reason: boundedText(1120).optional(),
})
export type PolicyItemInput = z.infer<typeof PolicyItemInput>

/** A setting that a team policy holds on this device. */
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
  /** The member's own value is stricter and stays. */
  ownIsStricter: z.boolean(),
})
export type PolicyLockView = z.infer<typeof PolicyLockView>

export function onDevice({ scope }: Pick<PolicyRow, 'scope'>): boolean {
  return scope === 'team-data' || scope === 'device-gate'
}

/** The setting that a key holds on this device. The app lock is none: it decides whether a team's vaults open. */
export function policySetting(key: string): FlooredSetting | null {
  const entry = ROWS.get(key)
  if (!entry || !onDevice(entry) || entry.floors === 'security.appLock') return null
  return entry.floors ?? SAME_NAME.find((setting) => setting === key) ?? null
}

/** A vault that this device does not know counts as the member's own. */
export function policyScope(vaults: readonly ({ teamId?: string | null } | null | undefined)[]): PolicyScope {
  const teams = vaults.map((vault) => vault?.teamId).filter((team) => typeof team === 'string')
  return { teams: [...new Set(teams)].toSorted(), personal: teams.length < vaults.length }
}
