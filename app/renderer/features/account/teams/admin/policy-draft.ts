import { isSame } from '#core-model/canonical-json'
import type { ProposalOpInput } from '#core-model/account/team-views'
import type { PolicyItemInput, PolicyItemView, PolicyMode, PolicyValue } from '#core-model/policy/policy-catalogue'
import { ORIGIN, isValidPolicy } from '#core-model/policy/policy-values'
import { hasUnsafeChars } from '#core-model/text/unsafe-text'
import type { PolicyEntry } from './policy-keys.ts'

export const REASON_MAX = 280

/** A policy being edited. It keeps the values for all modes, so that choosing one by mistake loses nothing. */
export interface PolicyDraft {
  mode: PolicyMode
  /** The value of a number, a choice or a version. */
  text: string
  on: boolean
  origins: readonly string[]
  reason: string
}

/** Null removes the policy. */
export type PolicyChange = PolicyItemInput | { key: string; value: null }

/** A key of the texts in "editor.errors", with its parameters. */
interface DraftProblem {
  error: 'reason' | 'range' | 'rangeZero' | 'semver' | 'origin' | 'raiseOnly' | 'needsSso'
  bounds?: { min?: number; max?: number }
}

export function toDraft(entry: PolicyEntry, item: PolicyItemView | undefined): PolicyDraft {
  const value = item?.value ?? firstValue(entry)
  return {
    mode: item?.mode ?? 'unset',
    text: typeof value === 'string' || typeof value === 'number' ? String(value) : '',
    on: value === true,
    origins: Array.isArray(value) ? value : [],
    reason: item?.reason ?? '',
  }
}

/** The change that saving the draft would sign, or undefined if the team has signed the same already. */
export function changeOf(
  entry: PolicyEntry,
  item: PolicyItemView | undefined,
  draft: PolicyDraft,
): PolicyChange | 'invalid' | undefined {
  const { key } = entry
  const { mode } = draft
  if (mode === 'unset') return (item?.mode ?? 'unset') === 'unset' ? undefined : { key, value: null }
  const value = draftValue(entry, draft)
  const reason = draft.reason.trim()
  if (value === undefined || isBadReason(reason)) return 'invalid'
  if (item?.mode === mode && isSame(item.value, value) && (item.reason ?? '') === reason) return undefined
  return { key, value, mode, ...(reason && { reason }) }
}

/** Why this person cannot save the draft. */
export function problemOf(
  entry: PolicyEntry,
  item: PolicyItemView | undefined,
  draft: PolicyDraft,
  isOwner: boolean,
): DraftProblem | undefined {
  const change = changeOf(entry, item, draft)
  if (change !== 'invalid') {
    if (entry.lacksSetup && change?.value === true) return { error: 'needsSso' }
    return change && !isOwner && raiseOnlyRefuses(entry, item, change) ? { error: 'raiseOnly' } : undefined
  }
  if (isBadReason(draft.reason.trim())) return { error: 'reason', bounds: { max: REASON_MAX } }
  const { values } = entry
  if (values.kind === 'range') return { error: 'range', bounds: { min: values.min, max: values.max } }
  if (values.kind === 'retention') return { error: 'rangeZero', bounds: { min: values.min } }
  return { error: values.kind === 'semver' ? 'semver' : 'origin' }
}

/** Whether only the owner may make this change: a shorter time deletes records. */
function raiseOnlyRefuses(
  { changedBy }: Pick<PolicyEntry, 'changedBy'>,
  item: PolicyItemView | undefined,
  change: PolicyChange,
): boolean {
  if (changedBy !== 'raise') return false
  if (!item || item.mode === 'unset' || change.value === null) return true
  return (item.mode === 'locked' && change.mode === 'default') || days(change.value) < days(item.value)
}

/** The same change as a proposal to the owner. */
export function proposalOf(change: PolicyChange): ProposalOpInput {
  if (change.value === null) return { kind: 'policies.remove', op: { key: change.key } }
  return { kind: 'policies.set', op: change }
}

/**
 * The order in which the changes can be signed one by one: turning off required single sign-on goes before requiring
 * passkeys, since a team cannot require both.
 */
export function inSigningOrder(changes: readonly PolicyChange[]): PolicyChange[] {
  const isFirst = ({ key, value }: PolicyChange): boolean => key === 'auth.requireSso' && value !== true
  return changes.toSorted((a, b) => Number(isFirst(b)) - Number(isFirst(a)))
}

/** Until this time, the previous value applies on this device. */
export const pendingUntil = (item: PolicyItemView | undefined): number | undefined =>
  item?.prior && (item.pendingUntil ?? item.effectiveAt)

/** The web origin of a typed address, normalized as in signed policies. */
export function normaliseOrigin(text: string): string | undefined {
  const url = URL.parse(text.trim())
  return url && !url.username && !url.password && ORIGIN.test(url.origin) ? url.origin : undefined
}

/** The initial value of a new policy: the strictest, or a common number. */
function firstValue({ values, start }: PolicyEntry): PolicyValue {
  switch (values.kind) {
    case 'switch':
      return values.strict
    case 'choice':
      return values.values[0] ?? ''
    case 'range':
    case 'retention':
      return start ?? values.min
    case 'semver':
      return ''
    case 'origins':
      return []
  }
}

function draftValue({ values }: PolicyEntry, draft: PolicyDraft): PolicyValue | undefined {
  const value = rawValue(values.kind, draft)
  return isValidPolicy(values, value) ? value : undefined
}

function rawValue(kind: PolicyEntry['values']['kind'], { text, on, origins }: PolicyDraft): PolicyValue {
  if (kind === 'switch') return on
  if (kind === 'origins') return [...new Set(origins)].toSorted()
  if (kind === 'range' || kind === 'retention') return /^\d+$/.test(text) ? Number(text) : NaN
  return text.trim()
}

const isBadReason = (reason: string): boolean => reason.length > REASON_MAX || hasUnsafeChars(reason)

/** 0 means for ever. */
const days = (value: PolicyValue | undefined): number => (value === 0 ? Infinity : Number(value))
