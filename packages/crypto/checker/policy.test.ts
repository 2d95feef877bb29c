/*
 * Runs policy changes through the checker and compares the verdict, which is either "allowed" or
 * the rule, path and message of the refusal. Each case edits the next statement and, where needed,
 * the previous one, since permissions, delay and approval are judged by the state before the
 * change. The cases go from rules that bind the owner too, over those for other signers, to the
 * bound on the minimum app version.
 */
import { expect, test } from 'vitest'
import { admin, edits, member, owner, team, verdict, type Edit, type Person } from '../../../test/profile/team.ts'
import type { PolicyItem } from '../statements/statement-v3.ts'
import type { CheckContext } from './change.ts'

/**
 * The cases rely on this being the time of the checked change: under a delay of 60 minutes, now +
 * HOUR passes and one millisecond less is refused.
 */
const now = team.issuedAt + 60_000
const HOUR = 60 * 60_000

/**
 * Replaces the whole list, so items that are not named are removed, and set() without arguments
 * leaves none.
 */
const set =
  (...items: (Pick<PolicyItem, 'key'> & Partial<PolicyItem>)[]): Edit =>
  (s) =>
    (s.policy.items = items.map((item) => ({ mode: 'locked', ...item })))
/**
 * Used on the previous statement, because that is where the checker reads the delay and the
 * approval setting.
 */
const governed =
  (changes: object): Edit =>
  (prev) =>
    Object.assign(prev.governance, changes)
/**
 * Grants a permission other than policies.manage, so that the refusal comes from the missing
 * permission.
 */
const manager: Edit = (prev) => {
  prev.roles = [{ roleId: 'ops', name: 'Ops', perms: ['members.invite'] }]
  prev.members[2]!.roleId = 'ops'
}

/**
 * Going from strict to ask is a relaxation, the reverse is not. Most cases about delay and
 * approval are built from this pair.
 */
const strict = { key: 'ssh.hostKeyPolicy', value: 'strict' }
const ask = { key: 'ssh.hostKeyPolicy', value: 'ask' }
/**
 * A relaxation that is still pending: strict stays in force for another hour, then ask applies.
 */
const waiting = { ...ask, prior: { value: 'strict', mode: 'locked' as const }, effectiveAt: now + HOUR }
/**
 * Raising this value from 30 to 90 is open to an admin although it relaxes the policy, while going
 * from 90 to 30 is left to the owner.
 */
const days = (value: number) => ({ key: 'retention.recordingsMaxDays', value })
const audit = (value: number) => ({ key: 'audit.retentionDays', value })
const version = (value: string) => ({ key: 'apps.minVersion', value })

// Columns are verdict, signer, edit of next, edit of prev and context. Replacing the pending item,
// which is due at now + HOUR, works with now + 2 * HOUR but not with now + 1, as the wait may not
// get shorter. Once effectiveAt equals now, writing plain ask is a cleanup and passes even with
// relaxApproval on, because nothing is relaxed any more.
test.each<[string, Person, Edit, Edit?, CheckContext?]>([
  [
    'R-P4 policy.items[lock.maxMinutes].value: A value out of range for lock.maxMinutes',
    owner,
    set({ key: 'lock.maxMinutes', value: 0 }),
  ],
  [
    'R-P4 policy.items[lock.maxMinutes].value: A value out of range for lock.maxMinutes',
    owner,
    set({ key: 'lock.maxMinutes', value: 5, prior: { value: 0, mode: 'locked' }, effectiveAt: 1 }),
  ],
  ['allowed', owner, set({ key: 'a.later.key', value: 'anything' })],
  [
    'R-P4 policy.items[auth.requirePasskey]: requirePasskey cannot be combined with requireSso',
    owner,
    set({ key: 'auth.requirePasskey', value: 'signers' }, { key: 'auth.requireSso', value: true }),
  ],
  ['allowed', owner, set({ key: 'auth.requirePasskey', value: 'off' }, { key: 'auth.requireSso', value: true })],
  [
    // They would both apply once the pending relaxation has taken effect.
    'R-P4 policy.items[auth.requirePasskey]: requirePasskey cannot be combined with requireSso',
    owner,
    set(
      { key: 'auth.requirePasskey', value: 'signers', prior: { value: 'off', mode: 'locked' }, effectiveAt: now + 1 },
      { key: 'auth.requireSso', value: true },
    ),
  ],
  [
    'R-P4 policy.items[recording.required]: recording.required and recordSessions differ',
    owner,
    set({ key: 'recording.required', value: true }),
  ],
  [
    'R-P3 policy.items[ssh.hostKeyPolicy].prior: A pending item relaxes its prior',
    admin,
    set({ ...waiting, value: 'strict' }),
  ],
  [
    'R-P3 policy.items[ssh.hostKeyPolicy].prior: The owner is never delayed: pending fields only as prev had them',
    owner,
    set(waiting),
    set(strict),
  ],
  ['allowed', owner, set(waiting, { key: 'ai.mode', value: 'off' }), set(waiting)],

  [
    'R-P1 policy.items[ai.mode]: The signer does not hold policies.manage',
    member,
    set({ key: 'ai.mode', value: 'off' }),
    manager,
  ],
  [
    'R-P1 policy.items[auth.requireSso]: Only the owner changes auth.requireSso',
    admin,
    set({ key: 'auth.requireSso', value: true }),
  ],
  ['R-P1 policy.items[a.later.key]: Only the owner changes a.later.key', admin, set({ key: 'a.later.key', value: 1 })],
  ['allowed', admin, set({ ...strict, reason: 'New wording' }), set(strict)],
  ['allowed', admin, set(strict), set(ask)],

  ['allowed', admin, set(ask), set(strict)],
  [
    'R-P3 policy.items[ssh.hostKeyPolicy]: A relaxation under a delay keeps prior until effectiveAt',
    admin,
    set(ask),
    edits(set(strict), governed({ relaxDelayMinutes: 60 })),
  ],
  ['allowed', admin, set(waiting), edits(set(strict), governed({ relaxDelayMinutes: 60 }))],
  [
    'R-P3 policy.items[ssh.hostKeyPolicy]: A delayed relaxation keeps the effective value as prior, effective after the delay',
    admin,
    set({ ...waiting, effectiveAt: now + HOUR - 1 }),
    edits(set(strict), governed({ relaxDelayMinutes: 60 })),
  ],
  ['R-P3 policy.items[ssh.hostKeyPolicy]: Only a relaxation carries prior and effectiveAt', admin, set(waiting)],
  [
    'R-P2 policy.items[ssh.hostKeyPolicy]: Relaxations need the owner’s approval',
    admin,
    set(ask),
    edits(set(strict), governed({ relaxApproval: true })),
  ],
  ['allowed', admin, set(strict), edits(set(ask), governed({ relaxApproval: true }))],

  ['allowed', admin, set(days(90)), set(days(30))],
  [
    'R-P1 policy.items[retention.recordingsMaxDays]: Only the owner lowers or adds retention.recordingsMaxDays',
    admin,
    set(days(30)),
    set(days(90)),
  ],
  ['allowed', admin, set(audit(365)), set(audit(90))],
  [
    'R-P1 policy.items[audit.retentionDays]: Only the owner lowers or adds audit.retentionDays',
    admin,
    set(audit(90)),
    set(audit(365)),
  ],

  // A pending relaxation is cancelled, replaced by a later one, or tightened.
  ['allowed', admin, set(strict), set(waiting)],
  ['allowed', admin, set({ ...waiting, effectiveAt: now + 2 * HOUR }), set(waiting)],
  [
    'R-P3 policy.items[ssh.hostKeyPolicy]: A pending relaxation is replaced only from the same prior, never earlier',
    admin,
    set({ ...waiting, effectiveAt: now + 1 }),
    set(waiting),
  ],
  ['R-P3 policy.items[ssh.hostKeyPolicy]: A pending item changes only by (a)–(d) of R-P3', admin, set(), set(waiting)],
  // Anybody may clean up a relaxation that has taken effect.
  ['allowed', admin, set(ask), edits(set({ ...waiting, effectiveAt: now }), governed({ relaxApproval: true }))],

  ['allowed', admin, set(version('2.4.0')), set(version('2.3.0'))],
  [
    'R-P5 policy.items[apps.minVersion].value: No R-P5 bound to raise apps.minVersion against',
    admin,
    set(version('2.4.0')),
    set(version('2.3.0')),
    { side: 'server' },
  ],
  ['allowed', admin, set(version('2.3.0')), undefined, { side: 'server', maxReportedVersion: '2.3.0' }],
  [
    'R-P5 policy.items[apps.minVersion].value: apps.minVersion above the versions other accounts reported',
    admin,
    set(version('2.4.0')),
    undefined,
    { side: 'server', maxReportedVersion: '2.3.0' },
  ],
  ['allowed', admin, set(version('2.2.0')), set(version('2.3.0')), { side: 'server' }],
])('%s (%#)', (expected, signer, edit, before, context) => {
  // In the version cases, the server refuses to go from 2.3.0 to 2.4.0 without a reported version,
  // and accepts 2.3.0 if exactly 2.3.0 was reported. Lowering to 2.2.0 needs no bound, since only
  // raises are compared with it.
  expect(verdict(signer, edit, before, context)).toBe(expected)
})
