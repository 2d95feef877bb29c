/*
 * Tests the account link through a whole opened profile, with a fake account and a fake folder
 * sync. `signedIn` opens the profile and hands out the recorded steps, the events heard, and
 * functions that play the part of sync: `end` reports the end of the account, `tell` a new sync
 * state. The tests then compare the order of steps, the events, or what the profile has stored.
 */
import { expect, test, vi } from 'vitest'
import type { AccountStatus } from '#core-model/account/account-records'
import type { SyncState } from '#core-model/account/sync-records'
import { ENTITY_TYPES } from '#core-model/base'
import { NO_POLICIES } from '#core-model/policy/policy-catalogue'
import { fakeAccount, fakeFolderSync, VAULT_ON_SERVER } from '../../../test/profile/account.ts'
import { openProfile } from '../../../test/profile/profile.ts'
import { base, hostIn } from '../../../test/profile/records.ts'
import type { AccountPort } from './account.ts'
import type { SyncContext } from './sync-ports.ts'

/** A profile whose sync only records the calls that it receives. */
async function signedIn(locked: boolean, answers: Partial<AccountPort> = {}) {
  // Account sync and folder sync write to the same list, so it shows their order relative to each
  // other.
  const steps: string[] = []
  const note = (step: string) => async () => void steps.push(step)
  let status: AccountStatus = { mode: 'account', serverUrl: 'https://sync.example', locked }
  // This and the two variables below are filled in when the profile calls the sync factory while
  // it opens.
  let end = async (_code?: string) => {}
  let context: SyncContext | undefined
  let tell = (_state: SyncState) => {}
  const profile = await openProfile(undefined, {
    policies: undefined,
    // Called again when an account ends, since the link then creates a new port. That is the
    // second `made` in the sign-out test.
    sync: (given) => {
      const { onWipe } = (context = given)
      steps.push('made')
      // The status changes before `onWipe` runs, so whatever the link reads while it ends the
      // account already finds `local`.
      end = (code) => {
        status = { mode: 'local', locked: false }
        return onWipe(code)
      }
      const account = fakeAccount({
        status: async () => status,
        unlock: async () => {},
        'auth.logout': () => end(),
        // Carries the mode at the time of reading, which shows whether the policies were read
        // again after a change.
        devicePolicies: async () => ({ ...NO_POLICIES, personalOptIn: [status.mode] }),
        ...answers,
      })
      const on = (_: 'state', listener: typeof tell) => {
        tell = listener
        return () => {}
      }
      return { account, start: note('start'), stop: note('stop'), on }
    },
    folderSync: () =>
      fakeFolderSync({ init: note('init'), pause: note('pause'), follow: note('follow'), close: note('close') }),
  })
  const heard: unknown[] = []
  profile.app.account.onAccountEvent((event) => heard.push(event))
  const { whileSigningIn } = context!
  // `end` is looked up at each call, while `tell` is the listener that was registered last during
  // opening.
  return { ...profile, whileSigningIn, steps, heard, end: (code: string) => end(code), tell }
}

test('an account that needs its password can be told that it has ended; its policies apply from the start', async () => {
  const { app, steps } = await signedIn(true)
  // Sync runs although the account is locked: `open` looks at the mode only.
  expect(app.sync).not.toBeNull()
  expect(app.policy.current().personalOptIn).toEqual(['account'])
  await app.account.unlock('password')
  await Promise.all([app.close(), app.close()])
  // There is one `start` although opening and unlocking both ask for it, as `startSync` returns
  // early when active. Closing twice at once also leaves one `stop` and one `close`.
  expect(steps).toEqual(['made', 'init', 'start', 'follow', 'stop', 'close'])
})

test('signing out ends the account once, and does not count as a revocation', async () => {
  const { app, steps, heard } = await signedIn(false)
  await app.account.logout()
  // The fake logout reports the end through `onWipe` too, which the link ignores while it is
  // logging out. Otherwise `stop`, `made` and `follow` would be there twice.
  expect(steps).toEqual(['made', 'init', 'start', 'follow', 'stop', 'made', 'follow'])
  expect([app.sync, heard]).toEqual([null, []])
})

test('an account is not reset twice at once', async () => {
  const resetAccount = vi.fn(async () => {})
  const { account } = (await signedIn(false, { resetAccount })).app
  // The first call sets its flag before it waits for anything, so the second is refused however
  // long the snapshot takes.
  const [first, second] = await Promise.allSettled([account.resetAccount(), account.resetAccount()])
  expect([first.status, second]).toMatchObject(['fulfilled', { reason: { code: 'CONFLICT' } }])
  // The flag is cleared once a reset is over. The first and this third call reach the account, the
  // second does not: 2 calls.
  await account.resetAccount()
  expect(resetAccount).toHaveBeenCalledTimes(2)
})

test('folder sync pauses while an account takes over the data, and continues if that fails', async () => {
  const { steps, whileSigningIn } = await signedIn(false)
  // Drops the steps of opening, so that the list holds only what signing in causes.
  steps.length = 0
  // The error message is the list of steps at the time the step runs, which proves that the pause
  // came first.
  await expect(whileSigningIn(async () => Promise.reject(new Error(steps.join())))).rejects.toThrow('pause')
  expect(steps).toEqual(['pause', 'follow'])
})

test('a revoked device continues without an account and its policies, and all windows reload', async () => {
  const { app, context, heard, end } = await signedIn(false)
  // Both kinds of events go into one list, so their order is tested as well: the data is announced
  // before the account event.
  context.onChange((event) => heard.push(event))
  await end('ACCOUNT_DELETED')
  expect(heard).toEqual([
    { types: ENTITY_TYPES, ids: [], affectsAll: true },
    { status: { mode: 'local', locked: false }, reason: 'device-revoked', code: 'ACCOUNT_DELETED' },
  ])
  expect([app.sync, app.policy.current().personalOptIn]).toEqual([null, ['local']])
})

test('all windows reload when a vault is hidden or shown again', async () => {
  const { app, context, addVault, tell } = await signedIn(false)
  const vault = await addVault()
  const heard: unknown[] = []
  context.onChange((event) => heard.push(event))
  const all = { types: ENTITY_TYPES, ids: [], affectsAll: true }
  // Each row gives the new `held` value and all events so far. Hiding the vault adds the first,
  // repeating the same value adds none, and showing it again adds the second.
  for (const [held, events] of [
    ['pending', [all]],
    ['pending', [all]],
    [undefined, [all, all]],
  ] as const) {
    await app.store.upsertVault({ ...vault, held })
    // The link compares the hidden vaults when sync reports a state, so storing the vault is not
    // enough.
    tell({ status: 'idle', pending: 0 })
    // Polled because the state listener does not wait for the comparison.
    await expect.poll(() => heard).toEqual(events)
  }
})

test('the summary counts the items that sync, even offline', async () => {
  const { app, entities, personal, addVault } = await signedIn(false)
  await entities.save(hostIn(personal))
  await entities.save(hostIn(personal), { localOnly: true })
  // Neither this item, in a local vault, nor the one marked `localOnly` is counted, which leaves 1
  // of 3. The device fields are null, and not 0, when no device list arrives.
  await entities.save(hostIn(await addVault({ kind: 'local', teamId: null })))
  expect(await app.accountLink.summary()).toEqual({
    serverUrl: 'https://sync.example',
    deviceName: null,
    deviceCount: null,
    items: 1,
  })
})

test('logging is turned off on the server first, and only then are the logs deleted', async () => {
  let isReached = false
  const update = async () => {
    if (!isReached) throw new Error('offline')
    return VAULT_ON_SERVER
  }
  const { app, entities, addVault } = await signedIn(false, { 'vaults.update': update })
  const vault = await addVault({ loggingEnabled: true })
  const numbers = { startedAt: 1, endedAt: 2, byteLength: 0, chunkCount: 0, cols: 80, rows: 24 }
  const texts = { hostLabel: 'web', protocol: 'ssh', charset: 'UTF-8', comment: '', deviceName: 'test' } as const
  const flags = { hostId: null, authorUserId: null, truncated: false, bookmarked: false }
  await entities.save({ ...base(vault), type: 'session_log', ...numbers, ...texts, ...flags })
  const state = async () => [
    (await app.vaults.list()).find(({ id }) => id === vault.id)?.loggingEnabled,
    app.settings.get()['logging.byVault'][vault.id],
    (await entities.listAll('session_log')).length,
  ]

  await expect(app.vaults.setLogging(vault.id, false)).rejects.toThrow('offline')
  // After the refusal nothing has changed: logging is on, no setting was written for the vault,
  // and its log is still there.
  expect(await state()).toEqual([true, undefined, 1])
  isReached = true
  await app.vaults.setLogging(vault.id, false)
  // The same call now turns logging off, stores the setting and removes the one log.
  expect(await state()).toEqual([false, false, 0])
})
