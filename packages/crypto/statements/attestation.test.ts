/*
 * Checks that a member's signed report on the team policy can be opened just in its one normal
 * form. Signing tidies the report, while opening refuses a body that is malformed, not canonical
 * or too large, even if its signature is valid. To reach those checks, the tests sign raw values
 * directly with the member's key. The last test covers the policy hash that such a report
 * contains.
 */
import { expect, test } from 'vitest'
import { SIGNED_DOMAINS } from '../labels.ts'
import { member, owner, provider, team, uuid } from '../../../test/profile/team.ts'
import { openPolicyAttestation, policyHash, signPolicyAttestation, type PolicyAttestation } from './attestation.ts'
import { signBody } from './signed-body.ts'

/**
 * `keyMissing` is out of order on purpose: sorted by vault and then by number, it would be exactly
 * reversed. The 9 and 10 also tell numeric order from text order, in which 10 would come first.
 */
const attestation: PolicyAttestation = {
  v: 1,
  teamId: team.teamId,
  userId: member.userId,
  deviceId: 'd'.repeat(128),
  epoch: 7,
  statementHash: 'a'.repeat(64),
  catalogue: 1,
  policyHash: policyHash(team),
  appVersion: '1.0.0',
  platform: 'desktop',
  at: 1,
  applied: { 'lock.required': 'applied', 'ai.mode': 'pending' },
  gates: { 'lock.required': true },
  serverMismatch: false,
  keyMissing: [
    { vaultId: uuid(2), k: 1 },
    { vaultId: uuid(1), k: 10 },
    { vaultId: uuid(1), k: 9 },
  ],
  ownerVerified: true,
  unverifiedMembers: 0,
}

const open = (signed: ReturnType<typeof signBody>) => openPolicyAttestation(provider, signed, member.signPk)
/** A signed body without validation, as another program could create it. */
const forged = (value: unknown) => signBody(provider, SIGNED_DOMAINS.attestation, value, member.signSk, 1e6)

test('an attestation is normalized and can be opened', () => {
  // The empty `overruled` list is left out when signing, so the opened value equals the
  // attestation without it.
  const signed = signPolicyAttestation(provider, { ...attestation, overruled: [] }, member.signSk)
  expect(open(signed)).toEqual({ ...attestation, keyMissing: attestation.keyMissing?.toReversed() })
  // The signature is intact, but it was made by the member and not by the owner.
  expect(() => openPolicyAttestation(provider, signed, owner.signPk)).toThrow('Signature invalid')
})

const entry = { vaultId: uuid(1), k: 1, senderId: owner.userId }

// The row with no changes fails because of the unsorted `keyMissing`. The next two rows remove
// that list, so that the extra `note` is the sole cause, once at the top level and once inside an
// entry. In the last row the list is still unsorted, yet the size is what gets reported.
test.each<[string, object]>([
  ['Attestation is malformed', { overruled: [] }],
  ['Attestation is malformed', { deviceId: 'd'.repeat(129) }],
  ['Attestation is malformed', { appVersion: '😀'.repeat(33) }],
  ['Attestation is malformed', { applied: { 'ai.mode': 'skipped' } }],
  ['Attestation is malformed', { gates: { 'lock.required': 'yes' } }],
  ['Attestation is malformed', { userId: 'somebody' }],
  ['Signed body is not canonical', {}],
  ['Signed body is not canonical', { keyMissing: undefined, note: 1 }],
  ['Signed body is not canonical', { keyMissing: undefined, badEnvelopes: [{ ...entry, note: 1 }] }],
  ['Signed body is above 4096 bytes', { note: 'x'.repeat(4096) }],
])('%s (%#)', (message, changes) => {
  const signed = forged({ ...attestation, ...changes })
  expect(() => open(signed)).toThrow(expect.objectContaining({ code: 'CRYPTO_BAD_SIGNATURE', message }))
})

test('a body that is not an object is refused', () => {
  expect(() => open(forged([attestation]))).toThrow('Signed body is not an object')
})

test('the policy hash does not depend on the order of the items', () => {
  const items = [
    { key: 'ai.mode', value: 'off', mode: 'locked' },
    { key: 'lock.required', value: true, mode: 'locked' },
  ] as const
  // Copies the list, so that the shared `items` and `team` stay as they are.
  const hashOf = (ordered: readonly (typeof items)[number][]) =>
    policyHash({ ...team, policy: { items: [...ordered] } })
  expect(hashOf(items)).toBe(hashOf(items.toReversed()))
  // Without this, a hash that ignored the items altogether would pass the test.
  expect(hashOf(items)).not.toBe(policyHash(team))
})
