/*
 * Runs one device against a real test server and moves its clock by hand to see when a report is
 * sent, held back or repeated. The last report it sends then serves as the input for a table of
 * compliance results, so the second half depends on the state that the first half leaves behind.
 */
import { expect, test } from 'vitest'
import { newId } from '#core-model/ids'
import { DAY_MS, MINUTE_MS } from '#core-model/expiry'
import { openPolicyAttestation } from '#crypto/statements/attestation'
import { crypto } from '../../../test/profile/profile.ts'
import { signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { amend, createSignedTeam } from '../../../test/servers/signed-team.ts'
import { deviceOf } from '../../../test/servers/synced-device.ts'
import { complianceStatus } from './compliance.ts'
import { sendAttestations } from './attest.ts'
import { refresh } from './refresh.ts'
import { TrustState } from './state.ts'

test('a device reports each change in time, however many problems it has to report', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const { teamId, vault } = await createSignedTeam(ada)
  await amend(ada, teamId, ({ policy }) => {
    policy.items = [
      { key: 'lock.required', value: true, mode: 'locked' },
      { key: 'auth.require2fa', value: true, mode: 'locked' },
    ]
  })
  const { api, store, session } = await deviceOf(server.url, ada)
  // The clock and the app lock are plain variables that the ports read when they are called, so
  // the test can change both without waiting.
  let ahead = 0
  let appLock = true
  const clock = () => Date.now() + ahead
  const ports = { api, store, session, crypto, clock, deviceId: async () => ada.device.id, live: () => false }
  const state = new TrustState({ ...ports, deviceGate: () => ({ appLock }) })
  await refresh(state, await api['vaults.list'](), { pulled: 0, pushed: 0, conflicts: 0, quarantined: 0, errors: [] })

  const said = async () => {
    const { attestations } = await api['teams.attestations.list']({ params: { id: teamId } })
    return attestations.map((signed) => openPolicyAttestation(crypto, signed, ada.userKeys.signPk))
  }
  await sendAttestations(state, 'sync')
  const [first] = await said()
  expect(first).toMatchObject({ applied: { 'lock.required': 'applied' }, gates: { 'lock.required': true } })

  // The gate has changed, but four minutes are below the gap of five, so the server still holds
  // the first report. At five minutes the change goes out.
  appLock = false
  ahead = 4 * MINUTE_MS
  await sendAttestations(state, 'sync')
  expect(await said()).toEqual([first])
  ahead = 5 * MINUTE_MS
  await sendAttestations(state, 'sync')
  const [second] = await said()
  expect(second).toMatchObject({ applied: { 'lock.required': 'gated' }, gates: { 'lock.required': false } })
  // The second report left at minute 5, so it is now five minutes short of a day old and, being
  // unchanged, is not repeated. Five minutes later it is.
  ahead = DAY_MS
  await sendAttestations(state, 'sync')
  expect(await said()).toEqual([second])
  ahead = DAY_MS + 5 * MINUTE_MS
  await sendAttestations(state, 'sync')
  expect((await said())[0]!.at).toBeGreaterThan(second!.at)

  appLock = true
  // The clock now stands two days and five minutes before the last report. A signed age would be
  // negative and hold this report back; the absolute one lets it through.
  ahead = -DAY_MS
  await sendAttestations(state, 'sync')
  expect(await said()).toMatchObject([{ gates: { 'lock.required': true } }])
  appLock = false

  // However many entries are dropped to fit the size limit, the last one must survive, because
  // shortening starts at the front.
  const badEnvelopes = Array.from({ length: 64 }, (_, n) => ({ vaultId: vault.id, k: n + 1, senderId: newId() }))
  await state.update(teamId, () => ({ badEnvelopes }))
  ahead += 5 * MINUTE_MS
  await sendAttestations(state, 'sync')
  const [full] = await said()
  expect(full!.badEnvelopes!.length).toBeGreaterThan(20)
  expect(full!.badEnvelopes!.at(-1)).toEqual(badEnvelopes.at(-1))

  const { epoch, statementHash: hash, policyHash } = full!
  // The bad envelopes stay in this copy, so the compliant rows also show that they alone do not
  // change the result.
  const met = { ...full!, applied: {}, gates: {}, serverMismatch: false }
  const criteria = {
    now: clock(),
    head: { epoch, hash, policyHash },
    hashAt: () => undefined,
    signedAt: () => met.at - MINUTE_MS,
  }
  // With the head one epoch ahead, signedAt alone decides between behind (a minute before the
  // report) and withheld (a day before). An empty overruled list is enough for overruled, even at
  // an age that otherwise gives stale.
  const cases: [Parameters<typeof complianceStatus>[0], string | null, object, string][] = [
    [null, '0.1.0-alpha.52', {}, 'noE1'],
    [null, null, {}, 'noE1'],
    [null, '0.1.0', {}, 'stale'],
    [met, null, {}, 'compliant'],
    [full!, null, {}, 'nonCompliant'],
    [met, null, { head: { epoch: epoch + 1, hash: 'a', policyHash } }, 'behind'],
    [met, null, { head: { epoch: epoch + 1, hash: 'a', policyHash }, signedAt: () => met.at - DAY_MS }, 'withheld'],
    [met, null, { now: clock() + 3 * DAY_MS }, 'stale'],
    [{ ...met, platform: 'mobile' }, null, { now: clock() + 3 * DAY_MS }, 'compliant'],
    [met, null, { head: { epoch, hash: 'another', policyHash } }, 'splitView'],
    [{ ...met, overruled: [] }, null, { now: clock() + 3 * DAY_MS }, 'overruled'],
  ]
  for (const [attestation, version, changes, status] of cases)
    expect(complianceStatus(attestation, version, { ...criteria, ...changes })).toBe(status)
})
