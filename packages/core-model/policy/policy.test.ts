/*
 * Exercises the path from the signed items of several teams to the values a device uses: comparing
 * two values, merging those of the teams in scope, and applying the result to the member's own
 * settings. The app lock requirement, the mapping from policies to settings and the scope of
 * vaults are tested separately. The small builders below create the input, and no state is shared
 * between tests.
 */
import { expect, test } from 'vitest'
import { policyScope, policySetting, type DevicePolicies, type DevicePolicyItem } from './policy-catalogue.ts'
import { comparePolicy, decide, effective, effectiveFor, floorSettings, stricter } from './policy.ts'

type Items = Record<string, DevicePolicyItem[]>

const locked = (key: string, value: DevicePolicyItem['value'], more = {}): DevicePolicyItem => ({
  key,
  value,
  mode: 'locked',
  ...more,
})
const suggested = (key: string, value: DevicePolicyItem['value']): DevicePolicyItem => ({ key, value, mode: 'default' })

/**
 * The order of the keys becomes the order of the teams, which decides whose reason is found first.
 */
const policies = (items: Items, more: Partial<DevicePolicies> = {}): DevicePolicies => ({
  teams: Object.entries(items).map(([teamId, own]) => ({ teamId, teamName: null, items: own })),
  personalOptIn: [],
  ...more,
})
const bothTeams = { teams: ['a', 'b'], personal: false }
const ownData = { teams: [], personal: true }

// A 0 means unlimited for limits, so 0 against 3600 gives Infinity. Two zeros would give Infinity
// - Infinity = NaN, which the code turns into 0. Keys without a known order, such as versions,
// give NaN unless both values are equal.
test.each([
  ['clipboard.maxClearSec', 30, 60, -30],
  ['clipboard.maxClearSec', 0, 3600, Infinity],
  ['clipboard.maxClearSec', 0, 0, 0],
  ['retention.sessionLogsMaxDays', 400, 365, -35],
  ['retention.recordingsMaxDays', 30, 90, -60],
  ['audit.retentionDays', 0, 3650, -Infinity],
  ['audit.retentionDays', 3650, 30, -3620],
  ['ssh.legacyAlgorithms', false, true, -1],
  ['ssh.agentForwarding', 'all-keys', 'auth-key', 1],
  ['ai.approvedProviders', ['a', 'b'], ['a'], 1],
  ['ai.approvedProviders', ['a', 'b'], ['b', 'a'], 0],
  ['ai.approvedProviders', ['a', 'b'], ['b', 'c'], NaN],
  ['apps.minVersion', '1.0.0', '2.0.0', NaN],
  ['newer.key', 1, 1, 0],
])('%s: %j against %j is %d', (key, a, b, order) => expect(comparePolicy(key, a, b)).toBe(order))

test('the strictest locked value wins, and the teams that set it are named', () => {
  // Team b is listed before a on purpose, so that the sorted team names in the result are not just
  // the input order.
  const forwarding = (a: string, b: string) =>
    effectiveFor(
      policies({
        b: [locked('ssh.agentForwarding', b, { reason: 'Audit' })],
        a: [locked('ssh.agentForwarding', a, { pendingUntil: 5 })],
      }),
      bothTeams,
    )['ssh.agentForwarding']?.locked
  // The pending time of team a is left out, because a did not set the winning value.
  expect(forwarding('auth-key', 'off')).toEqual({ value: 'off', teams: ['b'], reason: 'Audit' })
  // Reason and pending time come from one item, the first that has either. That is b's, so a's
  // pending time does not appear.
  expect(forwarding('off', 'off')).toEqual({ value: 'off', teams: ['a', 'b'], reason: 'Audit' })
})

test("of several teams' allow lists, only the common entries remain", () => {
  expect(stricter('ai.approvedProviders', ['a', 'b'], ['b', 'c'])).toEqual(['b'])
  const approved = locked('ai.mode', 'approved')
  const items = {
    a: [approved, locked('ai.approvedProviders', ['x', 'y'])],
    b: [approved, locked('ai.approvedProviders', ['y', 'z'])],
    // The list has no effect without the mode that uses it.
    c: [locked('ai.mode', 'on'), locked('ai.approvedProviders', [])],
  }
  // Team c does not use the "approved" mode, so its empty list is skipped. If it counted, nothing
  // would remain in common. No team set exactly ['y'], so both a and b are named as its source.
  const policy = effectiveFor(policies(items), { teams: ['a', 'b', 'c'], personal: false })
  expect(policy['ai.approvedProviders']).toEqual({
    key: 'ai.approvedProviders',
    locked: { value: ['y'], teams: ['a', 'b'] },
  })
})

test("the security requirements of every team apply to a member's own data, but other policies only after an opt-in", () => {
  const items = {
    a: [locked('hosts.keysOnly', true), locked('localShell.allowed', false), locked('auth.require2fa', true)],
  }
  // Only "device-gate" policies reach data outside the team. The two-factor policy has the
  // "account" scope and is not evaluated on the device, even after an opt-in.
  expect(Object.keys(effectiveFor(policies(items), ownData))).toEqual(['localShell.allowed'])
  const optedIn = policies(items, { personalOptIn: ['a'] })
  expect(Object.keys(effectiveFor(optedIn, ownData))).toEqual(['hosts.keysOnly', 'localShell.allowed'])
})

test('data of a team whose policy cannot be read is refused', () => {
  const unread = policies({}, { unavailable: ['b'], personalOptIn: ['b'] })
  expect(() => effectiveFor(unread, bothTeams)).toThrow(
    expect.objectContaining({ code: 'POLICY_UNAVAILABLE', details: { teams: ['b'] } }),
  )
  // Only the teams that own the data are checked for availability, so an opt-in to an unreadable
  // team does not block the member's own data.
  expect(effectiveFor(unread, ownData)).toEqual({})
})

test.each([
  ['a stricter suggestion replaces a built-in value', 'ask', false, 'strict', 'default'],
  ['a choice that the lock allows stays', 'ask', true, 'ask', undefined],
])('%s', (_, own, set, value, mode) => {
  const policy = effectiveFor(
    policies({ a: [locked('ssh.hostKeyPolicy', 'ask')], b: [suggested('ssh.hostKeyPolicy', 'strict')] }),
    bothTeams,
  )
  // An unset "ask" gives way to the suggested "strict", and the lock on "ask" then changes
  // nothing. Once the member has set "ask", the suggestion is ignored, and the value equals the
  // lock, so no team is named as a cause.
  const result = effective(policy, 'ssh.hostKeyPolicy', { value: own, set })
  expect(result).toMatchObject({ value, locked: true, ownIsStricter: false })
  expect(result?.by?.mode).toBe(mode)
})

test('settings are limited by the policies', () => {
  const settings = {
    'security.autoLockMinutes': 0,
    'security.clipboardClearSec': 60,
    'recording.retentionDays': 30,
    'ssh.hostKeyPolicy': 'ask',
    'ssh.agentForwarding': 'off',
    'ssh.legacyAlgorithms': true,
    fontSize: 14,
  }
  const policy = effectiveFor(
    policies({
      a: [
        locked('lock.required', true),
        locked('lock.maxMinutes', 15),
        locked('ssh.agentForwarding', 'auth-key'),
        locked('ssh.legacyAlgorithms', false),
        suggested('clipboard.maxClearSec', 120),
      ],
    }),
    bothTeams,
  )
  const own = new Set(['security.autoLockMinutes', 'ssh.agentForwarding'])
  // An auto-lock of 0 is unlimited and is cut to 15. The clipboard's 60 is already stricter than
  // the suggested 120, and "off" is stricter than "auth-key", so both stay. The app lock policy
  // maps to no setting and adds no key.
  expect(floorSettings(settings, policy, own)).toEqual({
    ...settings,
    'security.autoLockMinutes': 15,
    'ssh.legacyAlgorithms': false,
  })
  expect(effective(policy, 'lock.maxMinutes', { value: 5, set: true })).toEqual({
    value: 5,
    by: null,
    locked: true,
    ownIsStricter: true,
  })
  // Without a value of the member's own, the lock itself is the result.
  expect(effective(policy, 'lock.maxMinutes')).toMatchObject({ value: 15, by: { mode: 'locked', teams: ['a'] } })
  expect(effective(policy, 'share.mode', { value: 'on', set: true })).toBeNull()
})

test('a device without an app lock does not meet the requirement of teams that lock it on', () => {
  const gates = policies({
    a: [locked('lock.required', true)],
    b: [locked('lock.required', false)],
    c: [suggested('lock.required', true)],
  })
  // Only a locked true counts as a requirement, so neither b's locked false nor c's suggestion
  // gates its team.
  expect(decide(gates, { appLock: false })).toEqual({ gates: { 'lock.required': false }, gatedTeams: ['a'] })
  expect(decide(gates, { appLock: true })).toEqual({ gates: { 'lock.required': true }, gatedTeams: [] })
  // With team a removed nothing is required, and the gate is absent rather than false.
  expect(decide({ ...gates, teams: gates.teams.slice(1) }, { appLock: false })).toEqual({ gates: {}, gatedTeams: [] })
})

test.each([
  ['clipboard.maxClearSec', 'security.clipboardClearSec'],
  ['ssh.agentForwarding', 'ssh.agentForwarding'],
  ['lock.required', null],
  ['grants.maxDays', null],
  ['auth.require2fa', null],
])('%s holds the setting %s', (key, setting) => expect(policySetting(key)).toBe(setting))

test('a scope contains each team once, and an unknown vault counts as personal', () => {
  const [a, b, own] = [{ teamId: 'a' }, { teamId: 'b' }, { teamId: null }]
  // Duplicates are removed only after the counts are compared. Three vaults with three team ids
  // are not personal, although two distinct teams remain.
  expect(policyScope([b, a, b])).toEqual({ teams: ['a', 'b'], personal: false })
  expect(policyScope([b, own])).toEqual({ teams: ['b'], personal: true })
  expect(policyScope([undefined])).toEqual({ teams: [], personal: true })
  expect(policyScope([])).toEqual({ teams: [], personal: false })
})
