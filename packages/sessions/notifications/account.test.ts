/*
 * Feeds two states of one account to the watcher and compares the notification texts that come
 * out. The first check stores `BEFORE` as the baseline in a map that stands for the meta store,
 * and the second compares `AFTER` with it. The clock is a plain number, so the interval between
 * checks can be tested to the millisecond.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { notificationText } from '#core-model/notifications/notify-text'
import { type AccountSnapshot, AccountWatcher } from './account.ts'

/**
 * `passkeys` is an empty list on purpose: if it were undefined, the baseline would hold no
 * passkeys and a later one could not be told as new.
 */
const BEFORE: AccountSnapshot = {
  userId: 'me',
  devices: [{ id: 'd1', name: 'Desk', platform: 'linux', current: true }],
  teams: [
    { id: 't1', name: 'Ops', role: 'member', offeredOwnership: false, declinedProposals: ['p1'], members: [] },
    { id: 't2', name: 'Left', role: 'member', offeredOwnership: false, members: [] },
    { id: 't3', name: 'Deleted', role: 'member', offeredOwnership: false, members: [] },
    { id: 't4', name: 'Mine', role: 'owner', offeredOwnership: false, members: [] },
    { id: 't7', name: 'Own', role: 'owner', offeredOwnership: false, members: [{ id: 'ben', name: 'Ben' }] },
  ],
  vaults: [
    { id: 'v0', name: 'Personal', teamId: null, permission: 'owner' },
    { id: 'v1', name: 'Prod', teamId: 't1', permission: 'edit' },
    { id: 'v2', name: 'Gone', teamId: 't1', permission: 'edit' },
    { id: 'v3', name: 'With its team', teamId: 't2', permission: 'edit' },
    { id: 'v7', name: 'Deleted here', teamId: 't7', permission: 'owner' },
    { id: 'v8', name: 'Deleted by an admin', teamId: 't7', permission: 'owner' },
  ],
  passkeys: [],
}
/**
 * Several differences must stay silent: `v0` has no team and never enters the baseline, `t6` and
 * `v6` are owned and so self-made, `v5` came with the new team `t5`, `v3` went with `t2`, and `p2`
 * was added here.
 */
const AFTER: AccountSnapshot = {
  ...BEFORE,
  devices: [...BEFORE.devices, { id: 'd2', name: 'Phone', platform: 'android', current: false }],
  teams: [
    { id: 't1', name: 'Ops', role: 'owner', offeredOwnership: false, declinedProposals: ['p1', 'p2'], members: [] },
    { id: 't5', name: 'New', role: 'member', offeredOwnership: false, members: [] },
    { id: 't6', name: 'Just made', role: 'owner', offeredOwnership: false, members: [{ id: 'fay', name: 'Fay' }] },
    {
      id: 't7',
      name: 'Own',
      role: 'owner',
      offeredOwnership: false,
      members: [
        { id: 'ben', name: 'Ben' },
        { id: 'eve', name: 'Eve' },
      ],
    },
  ],
  vaults: [
    { id: 'v1', name: 'Prod', teamId: 't1', permission: 'view' },
    { id: 'v4', name: 'Lab', teamId: 't1', permission: 'view' },
    { id: 'v6', name: 'Made elsewhere', teamId: 't1', permission: 'owner' },
    { id: 'v5', name: 'With its team', teamId: 't5', permission: 'view' },
  ],
  passkeys: [
    { id: 'p1', name: 'Key', addedHere: false },
    { id: 'p2', name: 'Own', addedHere: true },
  ],
  // `t2` is missing from this list, so its loss reads as a removal from the team, while `t3` reads
  // as a deletion and `t4` is not told at all.
  deletedTeams: async () => [
    { id: 't3', byYou: false },
    { id: 't4', byYou: true },
  ],
  // An owned vault that is gone is reported if its deletion is listed and was made by somebody
  // else, which holds for `v8` but not for `v7`.
  deletedVaults: async () => [
    { id: 'v7', byYou: true },
    { id: 'v8', byYou: false },
  ],
}

test('changes by others in the account are reported once, and the first check reports nothing', async () => {
  const values = new Map<string, unknown>()
  const told: string[] = []
  const world = { now: 0, account: BEFORE as AccountSnapshot | null }
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => world.now)
  onTestFinished(() => clock.mockRestore())
  const watcher = new AccountWatcher({
    snapshot: async () => world.account,
    meta: { get: async (key) => values.get(key), set: async (key, value) => void values.set(key, value) },
    notify: ({ kind, params }) => {
      const { title, body } = notificationText(kind, params)
      told.push(`${title}|${body}`)
      return null
    },
  })
  // Empties `told`, so that the next expectation sees the texts of its own check alone.
  const check = async (force?: boolean) => {
    await watcher.check(force)
    return told.splice(0)
  }
  expect(await check()).toEqual([])
  world.account = AFTER
  // One millisecond short of `CHECK_MIN_MS`, so the snapshot is not even taken. The next step
  // reaches exactly 120,000, which is no longer below the limit.
  world.now += 119_999
  expect(await check()).toEqual([])
  world.now += 1
  // The order matters to `toEqual`: devices and passkeys, teams, waiting members, declined
  // proposals, then vaults.
  expect(await check()).toEqual([
    expect.stringMatching(/^A new device .*\|Phone \(android\)\./),
    expect.stringMatching(/^A passkey .*\|Key\./),
    'Your access in Ops changed|You are now its owner.',
    'You were added to New|',
    'You are no longer in Left|Its vaults are closed on this device.',
    'Deleted was deleted|Its owner deleted the team. Its vaults are closed on this device.',
    expect.stringMatching(/^Fay has joined Just made\|/),
    expect.stringMatching(/^Eve has joined Own\|/),
    'Your proposal in Ops was declined|',
    'Your access in Ops changed|Prod: you can now only view.',
    'Your access in Ops changed|You were given access to Lab.',
    'Your access in Ops changed|You no longer have access to Gone.',
    'Your access in Own changed|Deleted by an admin was deleted. You can restore it in Teams.',
  ])
  // Forced, because the clock has not moved and an ordinary check would return early and prove
  // nothing. `AFTER` is the baseline by now.
  expect(await check(true)).toEqual([])
  // A baseline of another user is not compared, however much the two accounts differ.
  world.account = { ...BEFORE, userId: 'another' }
  expect(await check(true)).toEqual([])
})
