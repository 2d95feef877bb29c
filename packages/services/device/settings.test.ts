/*
 * Checks a profile's settings end to end, from `set` and `reload` down to the stored records, and
 * how team policies limit them. A test changes values through the service or puts records straight
 * into the store, then compares what `get` returns with what was stored. Records put into the
 * store reach the service through its queue, so the tests await `settled` first; a direct change
 * of `store.meta` needs an explicit `reload`.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { type DevicePolicyItem, policyScope } from '#core-model/policy/policy-catalogue'
import type { Settings } from '#core-model/settings/settings'
import { LOCAL_SHORTCUT_IDS } from '#core-model/settings/shortcuts'
import type { SyncedSettings } from '#core-model/settings/synced-settings'
import { openNodeSqlite } from '#store/driver'
import { RowSeal } from '#store/row-seal'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { crypto, openApp, openProfile, PROFILE_KEY } from '../../../test/profile/profile.ts'
import { base } from '../../../test/profile/records.ts'

const LOCAL_ACTION = LOCAL_SHORTCUT_IDS[0]!
const recordOf = (vault: { id: string }, values: object, more = {}): SyncedSettings => ({
  ...base(vault),
  type: 'synced_settings',
  values,
  ...more,
})

test('each setting is stored in the right place, even if the profile is closed immediately', async () => {
  const path = join(temporaryFolder(), 'velmarch.db')
  const app = await openApp(path)
  const heard = vi.fn<(settings: Settings) => void>()
  app.settings.onChange(heard)
  await app.settings.set({ fontSize: 13.6, lineHeight: 3, language: 'de' })
  await app.settings.set({ fontSize: 14 })
  // The first write had already turned 13.6 into 14, so the second leaves the settings equal and
  // calls no listener.
  expect(heard).toHaveBeenCalledOnce()
  await Promise.all([app.settings.set({ bell: 'none' }), app.close()])

  const reopened = await openApp(path)
  const { settings, store } = reopened
  expect(settings.get()).toMatchObject({ fontSize: 14, lineHeight: 2, language: 'de', bell: 'none' })
  expect(await store.meta.get('settings.local')).toEqual({ language: 'de' })
  const records = await store.listItems({ type: 'synced_settings' })
  expect(records.map(({ values }) => values)).toEqual([{ fontSize: 14, lineHeight: 2, bell: 'none' }])
  await reopened.close()
})

// The first two patches fail on their keys and the third on the schema, in each case before
// `storeSettings` is called. So the valid `language` beside the invalid `scrollback` is not stored
// either.
test.each([
  [{ colour: 'red' }, 'Unknown setting "colour"'],
  [{ 'security.appLock': { enabled: false } }, '"security.appLock" is managed by app lock'],
  [{ language: 'de', scrollback: 1 }, 'Invalid settings'],
])('%j is refused as a whole', async (patch: object, message) => {
  const { settings } = await openProfile()
  await expect(settings.set(patch)).rejects.toThrow(message)
  await settings.reload()
  expect(settings.ownKeys().size).toBe(0)
})

// A first record gets a random 0 to 999 ms on top of the clock. With equal clocks, four such times
// agree by chance once in a thousand million runs.
test('sync can tell apart what devices save first at the same moment', async () => {
  const save = async () => {
    const { settings, store } = await openProfile()
    await settings.set({ bell: 'none' })
    const [record] = await store.listItems({ type: 'synced_settings' })
    return record?.updatedAt
  }
  const times = await Promise.all([save(), save(), save(), save()])
  expect(times).not.toEqual(times.map(() => times[0]))
})

test("of two devices' settings the newer ones win, and records of team heads are not changed", async () => {
  const { settings, store, personal, state } = await openProfile()
  const later = recordOf(personal, { bell: 'audible' }, { updatedAt: state.now + 5 })
  const heads = recordOf(personal, {}, { updatedAt: state.now + 9, teamHeads: {} })
  const earlier = recordOf(personal, { bell: 'none', ligatures: true })
  await store.putItems([later, heads, earlier].map((entity) => ({ entity })))
  await settings.settled()
  expect(settings.get()).toMatchObject({ bell: 'audible', ligatures: true })

  await settings.set({ boldText: false })
  // `heads` at +9 is the latest record, but it has `teamHeads`, so the write goes to `later`. The
  // new time is the larger of the clock and 5 + 1, hence +6.
  expect(await store.getItem(later.id)).toMatchObject({ updatedAt: state.now + 6, values: { boldText: false } })
  expect(await store.getItem(heads.id)).toMatchObject(heads)
})

test("a newer version's settings and shortcuts survive a change here", async () => {
  const driver = openNodeSqlite(':memory:')
  const { settings, store, personal } = await openProfile(undefined, { driver })
  const record = recordOf(personal, { hologram: true, shortcuts: { 'tab.teleport': 'F13' } })
  await store.putItem(record, { fromSync: { revision: 1 } })
  // An empty `shortcuts` replaces the known ones, but `tab.teleport` is not in `ACTION_IDS` and
  // must be carried over.
  await settings.set({ shortcuts: {}, bell: 'none' })
  const row = await driver.get<{ enc: Uint8Array }>('SELECT enc FROM items WHERE id = ?', [record.id])
  expect(new RowSeal(crypto, PROFILE_KEY).openJson(record.type, record.id, row!.enc)).toMatchObject({
    values: { ...record.values, bell: 'none' },
  })
})

test('a stored value that is no longer valid does not affect others', async () => {
  const { settings, store } = await openProfile(undefined, { fontPlatform: 'phone' })
  await settings.set({ bell: 'none' })
  // Replaces only what this device stores; `bell` is in the vault record and stays. The font size
  // was never set, so it is the phone's default of 10.
  await store.meta.set('settings.local', { language: 'xx', hostsView: 'list' })
  await settings.reload()
  expect(settings.get()).toMatchObject({ language: 'system', hostsView: 'list', bell: 'none', fontSize: 10 })
})

test('shortcuts of device-specific actions are not synced', async () => {
  const { settings, store, personal } = await openProfile()
  // The split moves the action to `shortcutsLocal`. The emptied `shortcuts` is still stored,
  // because its key is in the patch.
  await settings.set({ shortcuts: { [LOCAL_ACTION]: 'F2' } })
  const [record] = await store.listItems({ type: 'synced_settings' })
  expect(record?.values).toEqual({ shortcuts: {} })

  // The same id replaces the record. The reload then takes the action out of it again, and F2,
  // already set here, wins over F3.
  await store.putItem(recordOf(personal, { shortcuts: { [LOCAL_ACTION]: 'F3' } }, { id: record?.id }))
  await settings.settled()
  expect(await store.getItem(record!.id)).toHaveProperty('values', { shortcuts: {} })
  expect(settings.get().shortcutsLocal).toEqual({ [LOCAL_ACTION]: 'F2' })
})

test("a team's required value limits a setting, and its suggested value applies only if the person chose none", async () => {
  const { app, settings, state, team } = await openProfile()
  const teams = [team.teamId!]
  const items: DevicePolicyItem[] = [
    { key: 'lock.required', value: true, mode: 'locked' },
    { key: 'lock.maxMinutes', value: 3, mode: 'locked', reason: 'audit' },
    { key: 'ssh.hostKeyPolicy', value: 'strict', mode: 'default' },
  ]
  state.policies = { teams: teams.map((teamId) => ({ teamId, teamName: null, items })), personalOptIn: [] }
  await app.policy.refresh()
  // The limit of 3 minutes holds without an opt-in, while the suggested `strict` does not reach
  // the member's own data yet.
  expect(settings.get()).toMatchObject({ 'security.autoLockMinutes': 3, 'ssh.hostKeyPolicy': 'ask' })
  expect(settings.for({ teams, personal: false })['ssh.hostKeyPolicy']).toBe('strict')
  // 0 compares as less strict than 3, so it is refused; the 2 below is stricter and passes.
  await expect(settings.set({ 'security.autoLockMinutes': 0 })).rejects.toMatchObject({
    code: 'POLICY_LOCKED',
    details: { key: 'lock.maxMinutes', teams },
  })

  const optedIn = await settings.set({ 'security.autoLockMinutes': 2, 'policy.personalOptIn': teams })
  expect(optedIn['ssh.hostKeyPolicy']).toBe('strict')
  // Once chosen explicitly, `ask` is among the own keys, and a suggested value no longer replaces
  // it.
  expect((await settings.set({ 'ssh.hostKeyPolicy': 'ask' }))['ssh.hostKeyPolicy']).toBe('ask')
  // `lock.required` yields no entry. The own 2 minutes are stricter than 3, but `ask` is not
  // stricter than `strict`.
  expect(app.policy.locks()).toMatchObject([
    { setting: 'security.autoLockMinutes', value: 3, reason: 'audit', scope: 'device-gate', ownIsStricter: true },
    { setting: 'ssh.hostKeyPolicy', mode: 'default', ownIsStricter: false },
  ])
})

test("while policies cannot be read, a team's data is refused, but not the member's own", async () => {
  const { app, team, personal } = await openProfile(undefined, { policies: undefined })
  // The failed read does not reject: `refresh` lists the teams of the team vaults as unavailable
  // instead.
  await app.policy.refresh()
  expect(() => app.settings.for(policyScope([team]))).toThrow('could not be read')
  expect(app.policy.effectiveFor(policyScope([personal]))).toEqual({})
})
