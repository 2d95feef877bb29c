/*
 * Checks how a change of one policy item is classified at a fixed time, then which keys a whole
 * statement relaxes. The items are variations of a few constants, so a row differs from its
 * neighbours in just the value, mode, reason or date that matters.
 */
import { expect, test } from 'vitest'
import { team } from '../../../test/profile/team.ts'
import type { PolicyItem } from '../statements/statement-v3.ts'
import { classifyRelaxations, defOf, itemChange, type PolicyChangeKind } from './classify.ts'

const NOW = 10
const strict: PolicyItem = { key: 'ssh.hostKeyPolicy', value: 'strict', mode: 'locked' }
const ask: PolicyItem = { ...strict, value: 'ask' }
const prior = { value: 'strict', mode: 'locked' } as const
/**
 * Pending at `NOW`: 10 is before 11, so `prior` still applies and changes are measured from
 * `strict`.
 */
const waiting: PolicyItem = { ...ask, prior, effectiveAt: NOW + 1 }
/**
 * Already in effect, because the time limit is exclusive: 10 is not before 10.
 */
const due: PolicyItem = { ...ask, prior, effectiveAt: NOW }
const days = (value: number, mode: 'locked' | 'default' = 'default'): PolicyItem => ({
  key: 'retention.recordingsMaxDays',
  value,
  mode,
})

// The columns are the expected kind, the item before and the item after. For a key without a
// catalogue row even a move from `default` to `locked` is a relaxation, as its values cannot be
// ordered.
test.each<[PolicyChangeKind, PolicyItem | undefined, PolicyItem | undefined]>([
  ['same', undefined, undefined],
  ['same', strict, { mode: 'locked', value: 'strict', key: strict.key }],
  ['reason', strict, { ...strict, reason: 'why' }],
  ['added', undefined, ask],
  ['relaxation', ask, undefined],
  ['relaxation', strict, ask],
  ['tightening', ask, strict],
  ['tightening', { ...ask, mode: 'default' }, ask],
  // A looser mode outweighs a stricter value.
  ['relaxation', ask, { ...strict, mode: 'default' }],
  ['relaxation', { key: 'unknown', value: 1, mode: 'default' }, { key: 'unknown', value: 1, mode: 'locked' }],
  ['lowered', days(90), days(30)],
  ['lowered', days(90), days(30, 'locked')],
  ['relaxation', days(30), days(90)],
  ['cancel', waiting, strict],
  ['relaxation', waiting, { ...waiting, effectiveAt: NOW + 5 }],
  ['relaxation', waiting, undefined],
  ['cleanup', due, { ...ask, reason: 'why' }],
  ['cleanup', { ...due, mode: 'unset', value: undefined }, undefined],
  ['tightening', due, strict],
])('%s (%#)', (kind, before, after) => {
  expect(itemChange(defOf(1, (before ?? after)?.key ?? ''), before, after, NOW)).toBe(kind)
})

test('the keys that a statement relaxes', () => {
  const before = {
    ...team,
    policy: { items: [strict, days(30), { key: 'ai.mode', value: 'off', mode: 'locked' as const }] },
  }
  const after = {
    ...team,
    policy: { items: [ask, days(90), { key: 'export.plaintext', value: 'allowed', mode: 'locked' as const }] },
  }
  // One policy was removed, one went from 30 to 90 days and one from `strict` to `ask`. The added
  // `export.plaintext` is not a relaxation, and the result is sorted by key.
  expect(classifyRelaxations(before, after)).toEqual(['ai.mode', 'retention.recordingsMaxDays', 'ssh.hostKeyPolicy'])
})
