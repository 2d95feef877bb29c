import { isSame } from '../canonical-json.ts'
import { internalError } from '../errors.ts'
import {
  CATALOGUE_1_ROWS,
  ROWS,
  onDevice,
  policySetting,
  type AppliedPolicyMode,
  type DevicePolicies,
  type DevicePolicyItem,
  type FlooredSetting,
  type PolicyKey,
  type PolicyScope,
  type PolicyValue,
} from './policy-catalogue.ts'

interface TeamItem {
  teamId: string
  item: DevicePolicyItem
}

interface StrictestValue {
  value: PolicyValue
  /** The teams that set the value, sorted. */
  teams: string[]
  reason?: string
  pendingUntil?: number
}

/** At least one of the two is set. */
interface EffectivePolicyEntry {
  key: PolicyKey
  locked?: StrictestValue
  default?: StrictestValue
}

/** The policies by key, in ascending order. */
export type EffectivePolicy = { readonly [key in PolicyKey]?: EffectivePolicyEntry }

export interface OwnValue {
  value: PolicyValue
  /** Whether the member chose the value. Otherwise it is the built-in default. */
  set: boolean
}

export interface EffectiveValue {
  value: PolicyValue
  /** The reason why the value differs from the member's own. */
  by: { mode: AppliedPolicyMode; teams: string[] } | null
  locked: boolean
  ownIsStricter: boolean
}

export interface GateDecision {
  /** Whether this device meets each security requirement of the teams. */
  gates: Record<string, boolean>
  gatedTeams: string[]
}

const DEVICE_ROWS = CATALOGUE_1_ROWS.filter(onDevice).toSorted((a, b) => (a.key < b.key ? -1 : 1))

/** Negative if `a` is stricter, 0 if both are equally strict, NaN if they cannot be compared. */
export function comparePolicy(key: string, a: unknown, b: unknown): number {
  const values = ROWS.get(key)?.values
  switch (values?.kind) {
    case 'switch':
      return Number(a !== values.strict) - Number(b !== values.strict)
    case 'choice':
      return values.values.indexOf(String(a)) - values.values.indexOf(String(b))
    case 'range':
      return values.stricter === 'larger' ? byLimit(b, a) : byLimit(a, b)
    case 'retention':
      return byLimit(b, a)
    case 'origins':
      return compareSets(new Set(Array.isArray(a) ? a : [a]), new Set(Array.isArray(b) ? b : [b]))
    default:
      return isSame(a, b) ? 0 : NaN
  }
}

export function stricter(key: string, a: PolicyValue, b: PolicyValue): PolicyValue {
  const order = comparePolicy(key, a, b)
  if (!Number.isNaN(order)) return order <= 0 ? a : b
  return Array.isArray(a) && Array.isArray(b) ? a.filter((entry) => b.includes(entry)) : a
}

function strictest(key: string, items: readonly TeamItem[]): StrictestValue | null {
  if (items.length === 0) return null
  const value = items.map(({ item }) => item.value).reduce((a, b) => stricter(key, a, b))
  const setters = items.filter(({ item }) => isSame(item.value, value))
  // The common part of several allow lists may be a list that no team set. Then all of them count as its source.
  const from = setters.length > 0 ? setters : items
  const noted = from.find(({ item }) => item.reason !== undefined || item.pendingUntil !== undefined)?.item
  return {
    value,
    teams: [...new Set(from.map(({ teamId }) => teamId))].toSorted(),
    ...(noted?.reason !== undefined && { reason: noted.reason }),
    ...(noted?.pendingUntil !== undefined && { pendingUntil: noted.pendingUntil }),
  }
}

/** The combined policy of these teams. Throws if the policy of one of them cannot be determined. */
export function effectiveFor(policies: DevicePolicies, scope: PolicyScope): EffectivePolicy {
  const unavailable = scope.teams.filter((team) => policies.unavailable?.includes(team))
  if (unavailable.length > 0) {
    const message = 'The team policy of this data could not be read on this device'
    throw internalError('POLICY_UNAVAILABLE', message, { teams: unavailable })
  }
  const dataTeams = [...scope.teams, ...(scope.personal ? policies.personalOptIn : [])]
  const policy: { [key in PolicyKey]?: EffectivePolicyEntry } = {}
  for (const { key, scope: governs } of DEVICE_ROWS) {
    const items = policies.teams
      .filter(({ teamId }) => governs === 'device-gate' || dataTeams.includes(teamId))
      .filter((team) => key !== 'ai.approvedProviders' || approvesProviders(team.items))
      .flatMap(({ teamId, items: own }) => own.filter((item) => item.key === key).map((item) => ({ teamId, item })))
    const strictestOf = (mode: AppliedPolicyMode): StrictestValue | null => {
      const ofMode = items.filter(({ item }) => item.mode === mode)
      return strictest(key, ofMode)
    }
    const locked = strictestOf('locked')
    const suggested = strictestOf('default')
    const counts = suggested && (!locked || comparePolicy(key, suggested.value, locked.value) < 0)
    if (locked || counts) policy[key] = { key, ...(locked && { locked }), ...(counts && { default: suggested }) }
  }
  return policy
}

/**
 * The value to use instead of the member's own, or null if no team has a policy for the key. A suggested value only
 * replaces one that the member never chose. A locked value limits every other one, but a stricter one stays.
 */
export function effective(policy: EffectivePolicy, key: PolicyKey, own?: OwnValue): EffectiveValue | null {
  const entry = policy[key]
  if (!entry) return null
  const { locked, default: suggested } = entry
  let result: Pick<EffectiveValue, 'value' | 'by'> | null = own ? { value: own.value, by: null } : null
  for (const [mode, held] of [
    ['default', own?.set ? undefined : suggested],
    ['locked', locked],
  ] as const) {
    if (!held || (result && comparePolicy(key, result.value, held.value) <= 0)) continue
    const value = result ? stricter(key, held.value, result.value) : held.value
    result = { value, by: { mode, teams: held.teams } }
  }
  const ownIsStricter = locked !== undefined && own?.set === true && comparePolicy(key, own.value, locked.value) < 0
  return result && { ...result, locked: locked !== undefined, ownIsStricter }
}

/** A copy of the settings, with the effective values of those that a policy controls. */
export function floorSettings<Settings extends Record<FlooredSetting, PolicyValue>>(
  settings: Settings,
  policy: EffectivePolicy,
  ownKeys: ReadonlySet<string>,
): Settings {
  const floored = { ...settings }
  for (const { key } of Object.values(policy)) {
    const setting = policySetting(key)
    if (setting === null) continue
    const own = { value: settings[setting], set: ownKeys.has(setting) }
    Object.assign(floored, { [setting]: effective(policy, key, own)?.value })
  }
  return floored
}

/**
 * Whether this device may open the vaults of teams that require an app lock. Pass false if the state of the lock is
 * unknown.
 */
export function decide(policies: DevicePolicies, device: { appLock: boolean }): GateDecision {
  const requiring = policies.teams
    .filter(({ items }) =>
      items.some(({ key, mode, value }) => key === 'lock.required' && mode === 'locked' && value === true),
    )
    .map(({ teamId }) => teamId)
  if (requiring.length === 0) return { gates: {}, gatedTeams: [] }
  return { gates: { 'lock.required': device.appLock }, gatedTeams: device.appLock ? [] : requiring }
}

function approvesProviders(items: readonly DevicePolicyItem[]): boolean {
  return items.some(({ key, value }) => key === 'ai.mode' && value === 'approved')
}

/** Compares limits where 0 means unlimited. */
function byLimit(a: unknown, b: unknown): number {
  const limit = (value: unknown): number => (value === 0 ? Infinity : Number(value))
  return limit(a) - limit(b) || 0
}

function compareSets(a: ReadonlySet<unknown>, b: ReadonlySet<unknown>): number {
  if (a.isSubsetOf(b)) return b.isSubsetOf(a) ? 0 : -1
  return b.isSubsetOf(a) ? 1 : NaN
}
