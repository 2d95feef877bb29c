/*
 * Decides whether a signed change of the policy items is allowed. checkPolicy looks at the
 * resulting list and holds for the owner as well, while checkDelegatedPolicy goes through the
 * items that differ and applies the limits for other signers. A refusal ends the check at once, so
 * the order of the checks decides which rule is reported. Delay and approval come from the
 * previous statement, so a change can't loosen them for itself.
 */
import type { PolicyRow } from '#core-model/policy/policy-catalogue'
import { isValidPolicy } from '#core-model/policy/policy-values'
import { compareSemver, isSemver } from '#core-model/semver'
import type { PolicyItem } from '../statements/statement-v3.ts'
import { requirePermission, type Change } from './change.ts'
import {
  atLeastAsStrict,
  classifyChange,
  defOf,
  effectiveItem,
  isCleanup,
  isPending,
  isReasonOnly,
  itemPairs,
  targetOf,
  type ItemPair,
  type PendingItem,
  type PolicyState,
} from './classify.ts'
import { eq } from './compare.ts'
import { refuse } from './refusal.ts'

const APPROVAL = 'Relaxations need the owner’s approval'

/** The rules for policies that also apply to the owner. */
export function checkPolicy({ prev, next, at, isOwnerish }: Change): void {
  const { items } = next.policy
  for (const { key, value, prior } of items) {
    const row = defOf(next.catalogue, key)
    // A pending item's prior is checked as well, since it is the value in force until effectiveAt.
    // A key without a row in the catalogue passes with any value.
    const isInRange = [value, prior?.value].every(
      (given) => given === undefined || !row || isValidPolicy(row.values, given),
    )
    if (!isInRange) refuse('R-P4', `policy.items[${key}].value`, `A value out of range for ${key}`)
  }
  const itemOf = (key: string): PolicyItem | undefined => items.find((item) => item.key === key)
  // Checks the final state and the one in force now. If requirePasskey is pending from "off" to
  // "signers" while requireSso is true, only the first pass finds the conflict that would arise
  // later.
  for (const stateOf of [targetOf, (item: PolicyItem | undefined) => effectiveItem(item, at)]) {
    const { value: passkey = 'off' } = stateOf(itemOf('auth.requirePasskey'))
    if (stateOf(itemOf('auth.requireSso')).value === true && passkey !== 'off') {
      refuse('R-P4', 'policy.items[auth.requirePasskey]', 'requirePasskey cannot be combined with requireSso')
    }
  }
  const recording = targetOf(itemOf('recording.required'))
  if (recording.mode !== 'unset' && recording.value !== next.recordSessions) {
    refuse('R-P4', 'policy.items[recording.required]', 'recording.required and recordSessions differ')
  }

  for (const item of items) {
    const { key, prior, effectiveAt } = item
    if (!prior) continue
    const path = `policy.items[${key}].prior`
    // Only relaxations can wait, so moving from prior to the target must be one.
    if (classifyChange(defOf(next.catalogue, key), prior, targetOf(item)) !== 'relaxation') {
      refuse('R-P3', path, 'A pending item relaxes its prior')
    }
    const before = prev.policy.items.find((old) => old.key === key)
    // The owner may carry a pending item along unchanged, but can neither start one nor move its
    // date.
    if (isOwnerish && !(eq(before?.prior, prior) && before?.effectiveAt === effectiveAt)) {
      refuse('R-P3', path, 'The owner is never delayed: pending fields only as prev had them')
    }
  }
}

/** Checks how signers other than the owner may change the policies. */
export function checkDelegatedPolicy(change: Change): void {
  for (const pair of itemPairs(change.prev, change.next)) {
    // Untouched items are skipped, so a signer without policies.manage can still change other
    // parts of the team.
    if (!eq(pair.before, pair.after)) checkItem(change, pair)
  }
}

function checkItem(change: Change, { key, before, after }: ItemPair): void {
  const { prev, next, at } = change
  const path = `policy.items[${key}]`
  const row = defOf(next.catalogue, key)
  requirePermission(change, 'policies.manage', path, 'R-P1')
  // Without a row there is nothing to classify the change by, so unknown keys are left to the
  // owner.
  if (!row || row.changedBy === 'owner') refuse('R-P1', path, `Only the owner changes ${key}`)
  if (isReasonOnly(before, after)) return
  // Has to run before the returns for pending items and cleanups, which would otherwise skip the
  // version bound.
  if (key === 'apps.minVersion') checkMinVersion(change, before, after)
  if (isPending(before, at)) return checkPending(change, row, before, after)
  if (isCleanup(before, after)) return

  // Compares with the value in force, not the written one: after effectiveAt this is the relaxed
  // value, before it the prior.
  const inForce = effectiveItem(before, at)
  const target = targetOf(after)
  const kind = classifyChange(row, inForce, target)
  const isRelaxation = kind === 'relaxation'
  // isRaise looks only at the key and an unchanged mode, so it means something only for a change
  // already classified as a relaxation.
  const isOwners = kind === 'added' || kind === 'lowered' || (isRelaxation && !isRaise(key, inForce, target))
  if (row.changedBy === 'raise' && isOwners) {
    refuse('R-P1', path, `Only the owner lowers or adds ${key}`)
  }
  const earliest = at + delayOf(change)
  if (after?.prior) {
    if (!isRelaxation) refuse('R-P3', path, 'Only a relaxation carries prior and effectiveAt')
    const { prior, effectiveAt = 0 } = after
    // With a delay of 60 minutes, effectiveAt must be at least at + 3,600,000. A missing
    // effectiveAt counts as 0 and fails.
    if (!eq(prior, inForce) || effectiveAt < earliest) {
      refuse('R-P3', path, 'A delayed relaxation keeps the effective value as prior, effective after the delay')
    }
  } else if (isRelaxation && earliest > at) {
    refuse('R-P3', path, 'A relaxation under a delay keeps prior until effectiveAt')
  }
  if (isRelaxation && prev.governance.relaxApproval) refuse('R-P2', path, APPROVAL)
}

/** A pending relaxation may be cancelled, tightened, or replaced by one that does not take effect earlier. */
function checkPending(change: Change, row: PolicyRow, before: PendingItem, after: PolicyItem | undefined): void {
  const { prev, at } = change
  const path = `policy.items[${row.key}]`
  const target = targetOf(after)
  // Without a prior, the new value applies at once, so it must be at least as strict as the old
  // prior. Removing the item is refused.
  if (!after?.prior) {
    if (after && atLeastAsStrict(row, target, before.prior)) return
    refuse('R-P3', path, 'A pending item changes only by (a)–(d) of R-P3')
  }
  const { prior, effectiveAt = 0 } = after
  // The later of both dates counts, so a replacement can't shorten the wait already running, nor
  // the delay that starts now.
  const earliest = Math.max(before.effectiveAt, at + delayOf(change))
  if (!eq(prior, before.prior) || effectiveAt < earliest || classifyChange(row, prior, target) !== 'relaxation') {
    refuse('R-P3', path, 'A pending relaxation is replaced only from the same prior, never earlier')
  }
  if (prev.governance.relaxApproval) refuse('R-P2', path, APPROVAL)
  if (row.changedBy === 'raise' && !isRaise(row.key, prior, target)) {
    refuse('R-P1', path, `Only the owner lowers ${row.key}`)
  }
}

function checkMinVersion({ context, at }: Change, before: PolicyItem | undefined, after: PolicyItem | undefined): void {
  const { value: from } = effectiveItem(before, at)
  const { value: to } = targetOf(after)
  // If the version in force is missing or unreadable, any valid target counts as a raise.
  const isRaised = isSemver(to) && (!isSemver(from) || compareSemver(to, from) > 0)
  if (!isRaised) return
  const path = 'policy.items[apps.minVersion].value'
  const { side, maxReportedVersion: highest } = context
  // Without a reported version, only the server refuses; elsewhere the raise passes unbounded. A
  // bound that is not a valid version refuses too.
  if (highest === undefined) {
    if (side === 'server') refuse('R-P5', path, 'No R-P5 bound to raise apps.minVersion against')
  } else if (!isSemver(highest) || compareSemver(to, highest) > 0) {
    refuse('R-P5', path, 'apps.minVersion above the versions other accounts reported')
  }
}

/**
 * The only relaxation that signers other than the owner may make for a value that can only be raised: keeping
 * recordings longer.
 */
const isRaise = (key: string, from: PolicyState, to: PolicyState): boolean =>
  key === 'retention.recordingsMaxDays' && to.mode === from.mode

const delayOf = ({ prev }: Change): number => prev.governance.relaxDelayMinutes * 60_000
