/*
 * Runs one team through a series of policy statements and checks what `devicePolicy` and
 * `nextPolicyChange` report at chosen moments. Time comes from two sources that the test controls
 * separately: the wall clock and the uptime of the machine. The statements go directly into the
 * trust state, so only the counting of the delay is under test, not the checking of signatures.
 */
import os from 'node:os'
import { expect, onTestFinished, test, vi } from 'vitest'
import { DAY_MS, HOUR_MS, MINUTE_MS } from '#core-model/expiry'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { crypto } from '../../../test/profile/profile.ts'
import { admin, signedBy, team } from '../../../test/profile/team.ts'
import { signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { deviceOf } from '../../../test/servers/synced-device.ts'
import { chainStateOf, fieldsOf, noteAccepted } from './chain-state.ts'
import { devicePolicy, nextPolicyChange } from './device-policy.ts'
import { TrustState } from './state.ts'

test('a relaxation waits for the whole delay, whatever later statements and the clock say', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const { api, store, session } = await deviceOf(server.url, ada)
  let now = Date.now()
  const start = now
  // Uptime follows `now` but not `isAhead`: at 59 minutes it is 3540 seconds, even while the wall
  // clock is 400 days ahead.
  const uptime = vi.spyOn(os, 'uptime').mockImplementation(() => (now - start) / 1000)
  onTestFinished(() => uptime.mockRestore())
  let isAhead = false
  const ports = { api, store, session, crypto, clock: () => (isAhead ? now + 400 * DAY_MS : now) }
  const state = new TrustState({ ...ports, deviceGate: () => ({ appLock: true }), live: () => false })
  await state.load()
  const { teamId } = team
  const trusted = (statement: TeamStatementV3) => {
    const signed = { epoch: statement.epoch, signerId: admin.userId, body: '', signature: '' }
    return { signed, statement, hash: 'a'.repeat(64), bytes: new Uint8Array() }
  }
  // Keeps the order of a real acceptance: the chain notes the step from `prev`, then the head is
  // replaced, then the chain's fields are stored.
  const take = async (prev: TeamStatementV3, statement: TeamStatementV3) => {
    const head = trusted(statement)
    const chain = chainStateOf(state.record(teamId))
    noteAccepted(chain, trusted(prev), head, { patchBytes: 0, isJump: false, userId: ada.userId, ...state.moment })
    state.takeHead(head)
    await state.update(teamId, () => fieldsOf(chain))
  }
  const key = 'lock.maxMinutes'
  const [strict, loose] = [10, 20].map((value) => ({ value, mode: 'locked' as const }))
  const before: TeamStatementV3 = {
    ...team,
    governance: { ...team.governance, relaxDelayMinutes: 60 },
    policy: { items: [{ key, ...strict! }] },
  }
  // The limit goes from 10 to 20 and is dated to have taken effect an hour ago. The device must
  // still count the 60 minutes from when it first saw the statement.
  const relaxed = signedBy(
    admin,
    ({ policy }) => (policy.items = [{ key, ...loose!, prior: strict!, effectiveAt: now - HOUR_MS }]),
    before,
  )
  // Sets the same value without `prior` and `effectiveAt`, which must not end the wait early.
  const cleaned = signedBy(admin, ({ policy }) => (policy.items = [{ key, ...loose! }]), relaxed)
  for (const [prev, next] of [
    [before, relaxed],
    [relaxed, cleaned],
  ] as const) {
    await take(prev, next)
    expect(nextPolicyChange(state)).toBe(start + HOUR_MS)
    now = start + 59 * MINUTE_MS
    expect(devicePolicy(state, teamId)).toEqual([{ key, state: strict, pendingUntil: start + HOUR_MS }])
    isAhead = true
    expect(devicePolicy(state, teamId)).toMatchObject([{ key, state: strict }])
    // Even with the clock ahead, the reported end still lies in the future of that clock.
    expect(nextPolicyChange(state)! - state.now).toBeGreaterThan(0)
    now = start + HOUR_MS + MINUTE_MS
    expect(devicePolicy(state, teamId)).toEqual([{ key, state: loose }])
    isAhead = false
    now = start + HOUR_MS
    expect(devicePolicy(state, teamId)).toEqual([{ key, state: loose }])
    // Time goes back to the start, so the second statement meets the same wait.
    now = start
  }
  expect(state.record(teamId).relaxedBy[key]).toMatchObject({ userId: admin.userId, from: strict, to: loose })

  // Once it has taken effect, changes of other policies do not undo it.
  now += HOUR_MS
  let latest = relaxed
  // Both statements build on `relaxed` and so still carry its `prior` and `effectiveAt`; neither
  // may start the delay anew.
  for (const value of [30, 60]) {
    const next = signedBy(
      admin,
      ({ policy }) => policy.items.push({ key: 'clipboard.maxClearSec', value, mode: 'locked' }),
      relaxed,
    )
    await take(latest, next)
    latest = next
    expect(devicePolicy(state, teamId)).toContainEqual({ key, state: loose })
  }

  // The policy was set again, so no delay is left.
  await take(
    cleaned,
    signedBy(admin, ({ policy }) => (policy.items = [{ key, ...strict! }]), cleaned),
  )
  expect(devicePolicy(state, teamId)).toEqual([{ key, state: strict }])
  expect(state.record(teamId).relaxedBy).toEqual({})
})
