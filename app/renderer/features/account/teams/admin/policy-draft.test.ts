import { expect, test } from 'vitest'
import type { PolicyItemView, PolicyKey } from '#core-model/policy/policy-catalogue'
import {
  type PolicyDraft,
  changeOf,
  inSigningOrder,
  normaliseOrigin,
  pendingUntil,
  problemOf,
  toDraft,
} from './policy-draft.ts'
import { POLICY_KEYS } from './policy-keys.ts'

const entry = (key: PolicyKey) => POLICY_KEYS.find((candidate) => candidate.key === key)!

/** The change that results from an edit of a stored policy. */
function edited(key: PolicyKey, edit: Partial<PolicyDraft>, item?: Omit<PolicyItemView, 'key'>) {
  const stored = item && { key, ...item }
  return { entry: entry(key), stored, draft: { ...toDraft(entry(key), stored), ...edit } }
}

test.each<[PolicyKey, Partial<PolicyDraft>, unknown]>([
  ['lock.maxMinutes', {}, 15],
  ['lock.maxMinutes', { text: '007' }, 7],
  ['lock.maxMinutes', { text: '1441' }, 'invalid'],
  ['lock.maxMinutes', { text: '1e3' }, 'invalid'],
  ['lock.maxMinutes', { text: '' }, 'invalid'],
  ['audit.retentionDays', { text: '0' }, 0],
  ['audit.retentionDays', { text: '29' }, 'invalid'],
  ['audit.retentionDays', { text: String(2 ** 53) }, 'invalid'],
  ['localShell.allowed', {}, false],
  ['ssh.agentForwarding', {}, 'off'],
  ['apps.minVersion', {}, 'invalid'],
  ['apps.minVersion', { text: ' 1.2.0-beta.1 ' }, '1.2.0-beta.1'],
  ['apps.minVersion', { text: '1.2.0+build' }, 'invalid'],
  [
    'ai.approvedProviders',
    { origins: ['https://b.example', 'https://a.example'] },
    ['https://a.example', 'https://b.example'],
  ],
  ['lock.required', { reason: 'a'.repeat(280) + '\n' }, true],
  ['lock.required', { reason: 'a'.repeat(281) }, 'invalid'],
  ['lock.required', { reason: 'two\nlines' }, 'invalid'],
])('a new policy %s with the edit %j is saved as %j', (key, edit, value) => {
  const { draft } = edited(key, { mode: 'locked', ...edit })
  const change = changeOf(entry(key), undefined, draft)
  expect(change === 'invalid' ? change : change?.value).toEqual(value)
})

test('only differences from the signed policy are changes, and removing a policy needs no valid reason', () => {
  const item = { value: 15, mode: 'locked', reason: 'Audit' } as const
  const change = (edit: Partial<PolicyDraft>) => {
    const { stored, draft } = edited('lock.maxMinutes', edit, item)
    return changeOf(entry('lock.maxMinutes'), stored, draft)
  }
  expect(change({ reason: ' Audit ', text: '015' })).toBeUndefined()
  expect(change({ reason: '' })).toEqual({ key: 'lock.maxMinutes', value: 15, mode: 'locked' })
  expect(change({ mode: 'unset', reason: '\n!\n' })).toEqual({ key: 'lock.maxMinutes', value: null })
})

test.each<[PolicyKey, Partial<PolicyDraft>, Omit<PolicyItemView, 'key'> | undefined, boolean]>([
  ['retention.sessionLogsMaxDays', { text: '400' }, { value: 365, mode: 'locked' }, true],
  ['retention.sessionLogsMaxDays', { text: '100' }, { value: 365, mode: 'locked' }, false],
  ['retention.recordingsMaxDays', { text: '400' }, { value: 365, mode: 'locked' }, true],
  ['audit.retentionDays', { text: '0' }, { value: 365, mode: 'locked' }, true],
  ['audit.retentionDays', { text: '365' }, { value: 0, mode: 'locked' }, false],
  ['audit.retentionDays', { mode: 'default' }, { value: 365, mode: 'locked' }, false],
  ['audit.retentionDays', { mode: 'locked' }, { value: 365, mode: 'default' }, true],
  ['audit.retentionDays', { mode: 'unset' }, { value: 365, mode: 'locked' }, false],
  ['audit.retentionDays', { mode: 'locked' }, undefined, false],
  ['lock.maxMinutes', { text: '1440' }, { value: 15, mode: 'locked' }, true],
])('an admin may change %s to %j from %j: %s', (key, edit, item, isAllowed) => {
  const { stored, draft } = edited(key, edit, item)
  expect(problemOf(entry(key), stored, draft, false)).toEqual(isAllowed ? undefined : { error: 'raiseOnly' })
  expect(problemOf(entry(key), stored, draft, true)).toBeUndefined()
})

test.each([
  [' https://API.Example.com:443/v1?key=1 ', 'https://api.example.com'],
  ['https://api.example.com:8443', 'https://api.example.com:8443'],
  ['http://localhost:11434/api', 'http://localhost:11434'],
  ['http://api.example.com', undefined],
  ['https://me:secret@api.example.com', undefined],
  ['https://[::1]', undefined],
  ['api.example.com', undefined],
])('the address %s is signed as %s', (text, origin) => expect(normaliseOrigin(text)).toBe(origin))

test('single sign-on is turned off before passkeys are required, and on after that requirement has ended', () => {
  const passkeys = (value: string) => ({ key: 'auth.requirePasskey', value, mode: 'locked' }) as const
  const sso = { key: 'auth.requireSso', value: true, mode: 'locked' } as const
  const noSso = { key: 'auth.requireSso', value: null }
  expect(inSigningOrder([passkeys('everyone'), noSso])).toEqual([noSso, passkeys('everyone')])
  expect(inSigningOrder([passkeys('off'), sso])).toEqual([passkeys('off'), sso])
})

test('a relaxation is pending for as long as this device delays it, else until its effective time', () => {
  const item = { key: 'lock.required', mode: 'unset', effectiveAt: 1 } as const
  const prior = { value: true, mode: 'locked' } as const
  expect(pendingUntil({ ...item, prior, pendingUntil: 2 })).toBe(2)
  expect(pendingUntil({ ...item, prior })).toBe(1)
  expect(pendingUntil(item)).toBeUndefined()
})
