/*
 * Decides whether a policy change loosens or tightens a team's rules. Items are reduced to a mode
 * and a value, `classifyChange` orders two such states, and `itemChange` adds the cases that need
 * the whole item: its reason, a pending `prior` and the cleanup afterwards. `classifyRelaxations`
 * pairs the items of two statements by key and applies this to each pair. Time is always passed
 * in, so the same statements give the same answer on any device.
 */
import {
  ROWS,
  type AppliedPolicyMode,
  type PolicyMode,
  type PolicyRow,
  type PolicyValue,
} from '#core-model/policy/policy-catalogue'
import { orderPolicy } from '#core-model/policy/policy-values'
import type { PolicyItem, TeamStatementV3 } from '../statements/statement-v3.ts'
import { eq, indexBy } from './compare.ts'

/** The value and mode of a policy. */
export type PolicyState = { mode: 'unset'; value?: never } | { mode: AppliedPolicyMode; value: PolicyValue }

export type StateChange = 'same' | 'added' | 'relaxation' | 'tightening' | 'lowered'
export type PolicyChangeKind = StateChange | 'reason' | 'cancel' | 'cleanup'

export type PendingItem = PolicyItem & Required<Pick<PolicyItem, 'prior' | 'effectiveAt'>>

/**
 * A higher rank is looser, so going from `locked` to `default` gives 1 - 0 = 1, a relaxation.
 */
const MODE_RANK: Record<PolicyMode, number> = { locked: 0, default: 1, unset: 2 }

/** The policy catalogue with this version number. */
export function catalogue(number: number): ReadonlyMap<string, PolicyRow> | null {
  return number === 1 ? ROWS : null
}

/**
 * An unknown catalogue and an unknown key both give undefined, which `classifyChange` treats with
 * caution.
 */
export function defOf(number: number, key: string): PolicyRow | undefined {
  return catalogue(number)?.get(key)
}

/** Whether the policy has a pending relaxation: until `effectiveAt`, the value in `prior` applies. */
export function isPending(item: PolicyItem | undefined, at: number): item is PendingItem {
  // At `effectiveAt` itself the item is no longer pending.
  return item?.prior !== undefined && item.effectiveAt !== undefined && at < item.effectiveAt
}

export function effectiveItem(item: PolicyItem | undefined, at: number): PolicyState {
  return isPending(item, at) ? item.prior : targetOf(item)
}

/**
 * The state that the item leads to, whatever `prior` says. A missing item, a missing value and the
 * mode `unset` all become the same state, so they compare as equal.
 */
export function targetOf(item: PolicyItem | undefined): PolicyState {
  if (item?.value === undefined || item.mode === 'unset') return { mode: 'unset' }
  return { mode: item.mode, value: item.value }
}

export function classifyChange(row: PolicyRow | undefined, from: PolicyState, to: PolicyState): StateChange {
  if (eq(from, to)) return 'same'
  if (from.mode === 'unset') return 'added'
  // Without a catalogue row two values cannot be ordered, so any change of a set policy counts as
  // a relaxation.
  if (to.mode === 'unset' || !row) return 'relaxation'
  const value = orderPolicy(row, to.value, from.value)
  const mode = MODE_RANK[to.mode] - MODE_RANK[from.mode]
  // One looser side is enough: `ask` locked to `strict` default is a relaxation despite the
  // stricter value.
  if (value === 'looser' || value === 'apart' || mode > 0) return 'relaxation'
  if (value === 'same' && mode === 0) return 'same'
  return value === 'lowered' ? 'lowered' : 'tightening'
}

/**
 * Takes the new state before the old one, the reverse of `classifyChange`. Both `added` and
 * `lowered` give false.
 */
export function atLeastAsStrict(row: PolicyRow | undefined, to: PolicyState, from: PolicyState): boolean {
  return ['same', 'tightening'].includes(classifyChange(row, from, to))
}

/** How a statement with the date `at` changes a policy. */
export function itemChange(
  row: PolicyRow | undefined,
  before: PolicyItem | undefined,
  after: PolicyItem | undefined,
  at: number,
): PolicyChangeKind {
  if (eq(before, after)) return 'same'
  if (isReasonOnly(before, after)) return 'reason'
  const target = targetOf(after)
  if (isPending(before, at)) {
    // Cancelling means going back to the value that still applies, with no new `prior`.
    if (after && !after.prior && eq(target, before.prior)) return 'cancel'
    // Until the date the old value applies, so postponing a pending move from `strict` to `ask` is
    // again a relaxation.
    const kind = classifyChange(row, before.prior, target)
    return kind === 'same' ? 'tightening' : kind
  }
  // Has to come before the comparison of targets, which are equal here and would give `reason`.
  if (isCleanup(before, after)) return 'cleanup'
  const kind = classifyChange(row, targetOf(before), target)
  return kind === 'same' ? 'reason' : kind
}

export function isReasonOnly(before: PolicyItem | undefined, after: PolicyItem | undefined): boolean {
  return before !== undefined && after !== undefined && eq(withoutReason(before), withoutReason(after))
}

/** Whether the only change is that a relaxation loses its `prior` value after it has taken effect. */
export function isCleanup(before: PolicyItem | undefined, after: PolicyItem | undefined): boolean {
  // Does not look at the date itself; `itemChange` calls it after ruling out a pending item.
  if (!before?.prior) return false
  // The whole item may go only if it ended as `unset`; otherwise a value would be lost with it.
  if (!after) return before.mode === 'unset'
  return eq({ ...withoutReason(before), prior: undefined, effectiveAt: undefined }, withoutReason(after))
}

export interface ItemPair {
  key: string
  before: PolicyItem | undefined
  after: PolicyItem | undefined
}

/** The policies of both statements: first those of the earlier one, in its order. */
export function itemPairs(prev: TeamStatementV3, next: TeamStatementV3): ItemPair[] {
  const before = indexBy(prev.policy.items, ({ key }) => key)
  const after = indexBy(next.policy.items, ({ key }) => key)
  const keys = new Set([...before.keys(), ...after.keys()])
  return Array.from(keys, (key) => ({ key, before: before.get(key), after: after.get(key) }))
}

/** The policies that the later statement relaxes. */
export function classifyRelaxations(prev: TeamStatementV3, next: TeamStatementV3): string[] {
  return itemPairs(prev, next)
    .filter(({ key, before, after }) => {
      return itemChange(defOf(next.catalogue, key), before, after, next.issuedAt) === 'relaxation'
    })
    .map(({ key }) => key)
    .toSorted()
}

/**
 * `eq` counts an undefined property as missing, so this is as good as deleting it.
 */
const withoutReason = (item: PolicyItem): PolicyItem => ({ ...item, reason: undefined })
