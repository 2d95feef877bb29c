/*
 * Lets two or three simulated computers share one temporary folder and checks which passwords,
 * logins and keys they end up with when some have turned `sync.syncCredentials` off. The computers
 * have separate stores and hear of each other only through `enable` and `syncNow`, so the order of
 * these calls decides who knows what at the time of an edit. Many edits are spread from the record
 * that the test made first, not from the stored one, so they carry its old values unless new ones
 * are given. The last test needs no folder and calls `keptLogin` directly.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import { enable, type FolderDevice, openFolderDevice } from '../../../test/profile/folder-trial.ts'
import { openProfile } from '../../../test/profile/profile.ts'
import { groupIn, hostIn, identityIn, keyIn } from '../../../test/profile/records.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { keptLogin } from './credentials.ts'
import type { Mark } from './versions.ts'

const withPassword = (password: string): ConfigOverrides => ({ password })
const withProxy = (password: string): ConfigOverrides => ({
  proxy: { type: 'http', host: 'proxy.example.com', port: 3128, username: 'ann', password },
})

/** Leaves what version 1.0.0 has noted of a record. */
async function downgradeMark({ app: { store } }: FolderDevice, id: string): Promise<void> {
  // Marks are stored in groups by the last two characters of the id, so the whole group is written
  // back with the other marks unchanged.
  const key = `sync.highWater.${id.slice(-2)}` as const
  const marks: Record<string, Mark> = Object(await store.meta.get(key))
  // Without these fields, `withLocalCredentials` goes by the first number in the sender's
  // `passwordsSeen`: above 0, the password counts as changed, otherwise as unchanged. The device
  // must have synced the record before, as destructuring a missing mark throws.
  const { passwords: _passwords, passwordsSeen: _seen, ...mark } = marks[id]!
  await store.meta.set(key, { ...marks, [id]: mark })
}

// The last column is an edit that leaves the password under test alone. In the first and third
// rows it sets a password in the other place, since secrets are compared by name: a new proxy
// password must not bring the host's old password along.
test.each([
  ['host', hostIn, withPassword, withProxy('other')],
  ['group', groupIn, withPassword, { sshPort: 2222 }],
  ['proxy', hostIn, withProxy, withPassword('other')],
  ['host from before an update', hostIn, withPassword, { sshPort: 2222 }],
] as const)(
  'a password of a %s that was typed where passwords stay is only replaced if the others have changed theirs',
  async (name, make, withText, edit) => {
    const [home, work] = [await openFolderDevice(), await openFolderDevice()]
    const location = temporaryFolder()
    for (const device of [home, work]) {
      onTestFinished(() => device.app.close())
      await enable(device, location)
    }
    const record = make(await home.app.vaults.personal(), { config: withText('old') })
    const save = async ({ app, folderSync }: FolderDevice, config?: ConfigOverrides) => {
      // The first call finds nothing stored and saves the record as made. Later calls start from
      // what the device has, and `config` replaces only the keys that it names.
      const saved = { ...record, ...(await app.entities.get(record.id)) }
      await app.entities.save({ ...saved, config: { ...saved.config, ...config } })
      await folderSync.syncNow()
    }
    const both = () => Promise.all([home, work].map(({ app }) => app.entities.get(record.id)))
    await save(home)
    await work.folderSync.syncNow()
    await work.app.settings.set({ 'sync.syncCredentials': false })
    await save(work, withText('new'))
    if (name.includes('update')) for (const device of [home, work]) await downgradeMark(device, record.id)
    await save(home, edit)
    await work.folderSync.syncNow()
    expect(await both()).toMatchObject([
      { config: { ...withText('old'), ...edit } },
      { config: { ...withText('new'), ...edit } },
    ])
    // This time the hash that home sends differs from the one that work has noted, so 'newest'
    // replaces 'new' although work still keeps its own passwords back.
    await save(home, withText('newest'))
    await work.folderSync.syncNow()
    expect(await both()).toMatchObject([{ config: withText('newest') }, { config: withText('newest') }])
    // Removing the password at home must not bring back the 'new' that was already replaced at
    // work. Whether work keeps 'newest' or has none is left open.
    await home.app.entities.save({ ...record, config: {} })
    for (const { folderSync } of [home, work]) await folderSync.syncNow()
    expect(await work.app.entities.get(record.id)).not.toMatchObject({ config: withText('new') })
  },
)

test.each([
  [['home', 'work'], ['new']],
  [['work', 'home'], ['new']],
  [
    ['home', 'work'],
    ['new', 'newer'],
  ],
] as const)(
  'once passwords are synced again, %s first, all computers have those that were changed: %s',
  async (order, [atWork, atHome]) => {
    const devices = { home: await openFolderDevice(), work: await openFolderDevice() }
    const location = temporaryFolder()
    for (const device of Object.values(devices)) {
      onTestFinished(() => device.app.close())
      await enable(device, location)
    }
    const syncAll = async () => {
      // Two rounds, because the first computer in a round syncs before the other has sent its
      // changes.
      for (const name of [...order, ...order]) await devices[name].folderSync.syncNow()
    }
    const { home, work } = devices
    const host = hostIn(await home.app.vaults.personal(), { config: withPassword('old') })
    await home.app.entities.save(host)
    await syncAll()
    for (const { app } of [home, work]) await app.settings.set({ 'sync.syncCredentials': false })
    await work.app.entities.save({ ...host, config: withPassword(atWork) })
    if (atHome) await home.app.entities.save({ ...host, config: withPassword(atHome) })
    await syncAll()
    for (const { app } of [home, work]) {
      const saved = { ...host, ...(await app.entities.get(host.id)) }
      // After these edits, the typed passwords are no longer the latest change to the host when
      // they are synced again.
      await app.entities.save({ ...saved, notes: `${saved.notes}.` })
      await syncAll()
    }
    for (const { app } of [home, work]) await app.settings.set({ 'sync.syncCredentials': true })
    await syncAll()
    for (const { app } of [home, work]) {
      const found = (await app.entities.listAll('host')).map(({ config }) => config.password)
      // Sets ignore how many hosts there are, as a conflict may leave a copy. With one typed
      // password the set has one member, so 'old' must be gone everywhere.
      expect(new Set(found)).toEqual(new Set([atWork, atHome ?? atWork]))
    }
  },
)

test('a new computer gets the credentials of those that sync theirs, although another one has withdrawn its own', async () => {
  const [home, work, fresh] = [await openFolderDevice(), await openFolderDevice(), await openFolderDevice()]
  const location = temporaryFolder()
  for (const { app } of [home, work, fresh]) onTestFinished(() => app.close())
  for (const device of [home, work]) await enable(device, location)
  const syncAll = async () => {
    for (const { folderSync } of [home, work, home, work]) await folderSync.syncNow()
  }
  const vault = await home.app.vaults.personal()
  const [key, login] = [keyIn(vault), identityIn(vault, { password: 'of the login' })]
  const host = hostIn(vault, { config: withPassword('of the host') })
  for (const record of [key, login, host]) await home.app.entities.save(record)
  await syncAll()
  await work.app.settings.set({ 'sync.syncCredentials': false })
  await work.folderSync.syncNow()
  // Work does not sync credentials now, so this deletion stays its own: in the end work has no
  // key, but the new computer still gets it.
  await work.app.entities.delete([key.id])
  // Both had edited it, and only one of them sends passwords.
  await work.app.entities.save({ ...host, notes: 'edited' })
  await work.folderSync.syncNow()
  // Home has not synced since work's edit, and what it saves lacks those notes. The single host
  // expected below shows that both edits are merged without a copy.
  await home.app.entities.save({ ...host, config: withPassword('new') })
  await syncAll()
  await enable(fresh, location)
  await fresh.folderSync.syncNow()
  expect(await fresh.app.entities.listAll('host')).toMatchObject([{ notes: 'edited', config: withPassword('new') }])
  expect(await fresh.app.entities.listAll('identity')).toMatchObject([{ password: 'of the login' }])
  expect(await fresh.app.entities.listAll('key')).toHaveLength(1)
  expect(await work.app.entities.listAll('key')).toEqual([])
})

test('a computer that has never heard of a password does not delete it for the others', async () => {
  const [home, work, fresh] = [await openFolderDevice(), await openFolderDevice(), await openFolderDevice()]
  const location = temporaryFolder()
  for (const { app } of [home, work, fresh]) onTestFinished(() => app.close())
  for (const device of [home, work]) await enable(device, location)
  const host = hostIn(await home.app.vaults.personal(), { config: withPassword('of the host') })
  const edit = async ({ app, folderSync }: FolderDevice, notes: string) => {
    // Needs a device that already has the host. `fresh` is edited right after `enable`, so
    // `enable` itself must have fetched it.
    const saved = (await app.entities.listAll('host'))[0]!
    await app.entities.save({ ...saved, notes: saved.notes + notes })
    await folderSync.syncNow()
  }
  await home.app.entities.save(host)
  for (const { folderSync } of [home, work]) await folderSync.syncNow()
  // While the computer at home is off, the others edit.
  await work.app.settings.set({ 'sync.syncCredentials': false })
  await edit(work, 'at work,')
  await enable(fresh, location)
  // Work's version came without the password, so this computer has none. Its hashes are empty
  // before and after the edit, so `passwordsSeen` adds no number, and the missing password does
  // not count as deleted.
  await edit(fresh, ' on the new one')
  // Home must come first: it finds that the version lacks the password and sends the host again,
  // see `lacksSharedPasswords`. Then `fresh` can fetch it.
  for (const { folderSync } of [home, fresh]) await folderSync.syncNow()
  for (const { app } of [home, fresh])
    expect(await app.entities.listAll('host')).toMatchObject([
      { notes: 'at work, on the new one', config: withPassword('of the host') },
    ])
})

test('a password that was typed while others edited the host without theirs is a version of its own', async () => {
  const [home, work] = [await openFolderDevice(), await openFolderDevice()]
  const location = temporaryFolder()
  for (const device of [home, work]) {
    onTestFinished(() => device.app.close())
    await enable(device, location)
  }
  const host = hostIn(await home.app.vaults.personal())
  await home.app.entities.save(host)
  for (const { folderSync } of [home, work]) await folderSync.syncNow()
  await work.app.settings.set({ 'sync.syncCredentials': false })
  await work.app.entities.save({ ...host, config: withPassword('at work') })
  await work.folderSync.syncNow()
  // Home has not heard from work since the password was typed there, so neither password was meant
  // to replace the other.
  await home.app.entities.save({ ...host, config: withPassword('at home') })
  await work.app.settings.set({ 'sync.syncCredentials': true })
  for (const { folderSync } of [home, work, home]) await folderSync.syncNow()
  for (const { app } of [home, work]) {
    const found = (await app.entities.listAll('host')).map(({ config }) => config.password)
    expect(new Set(found)).toEqual(new Set(['at home', 'at work']))
  }
})

test('a computer that has not heard of a new password neither brings back the old one nor replaces the new one by an edit of its own', async () => {
  const [home, laptop, work] = [await openFolderDevice(), await openFolderDevice(), await openFolderDevice()]
  const location = temporaryFolder()
  for (const device of [home, laptop, work]) {
    onTestFinished(() => device.app.close())
    await enable(device, location)
  }
  await work.app.settings.set({ 'sync.syncCredentials': false })
  const host = hostIn(await home.app.vaults.personal(), { config: withPassword('old') })
  await home.app.entities.save(host)
  for (const { folderSync } of [home, laptop, work]) await folderSync.syncNow()
  await home.app.entities.save({ ...host, config: withPassword('new') })
  for (const { folderSync } of [home, work]) await folderSync.syncNow()
  for (const notes of ['rack 4', 'rack 5']) {
    // `host` still has 'old', so the password that work received from home is given again.
    // Otherwise this save would count as typing the old one.
    await work.app.entities.save({ ...host, notes, config: withPassword('new') })
    await work.folderSync.syncNow()
  }
  await laptop.folderSync.syncNow()
  // Work's versions told the laptop of the notes but not of the new password, so it still has
  // 'old'. As it has not changed that password itself, its edit must pass on the notes only.
  await laptop.app.entities.save({ ...host, notes: 'rack 6' })
  for (const { folderSync } of [laptop, home, laptop, work]) await folderSync.syncNow()
  for (const { app } of [home, laptop, work])
    expect(await app.entities.listAll('host')).toMatchObject([{ notes: 'rack 6', config: withPassword('new') }])
})

test.each([undefined, 'old'])(
  'two passwords whose authors have never seen the other one both survive, after %s',
  async (old) => {
    const [home, laptop, work] = [await openFolderDevice(), await openFolderDevice(), await openFolderDevice()]
    const location = temporaryFolder()
    for (const device of [home, laptop, work]) {
      onTestFinished(() => device.app.close())
      await enable(device, location)
    }
    await work.app.settings.set({ 'sync.syncCredentials': false })
    const host = hostIn(await home.app.vaults.personal(), { config: { password: old } })
    await home.app.entities.save(host)
    for (const { folderSync } of [home, laptop, work]) await folderSync.syncNow()
    await home.app.entities.save({ ...host, config: withPassword('at home') })
    for (const { folderSync } of [home, work]) await folderSync.syncNow()
    await work.app.entities.save({ ...host, notes: 'rack 4', config: withPassword('at home') })
    await work.folderSync.syncNow()
    // The laptop has not heard of home's password. If 'old' has the number o, home's change makes
    // the list of seen passwords [h, o] and the laptop's makes it [l, o]; without an old password
    // they are [h] and [l]. Neither list has the other's first number, so neither password may
    // replace the other.
    await laptop.app.entities.save({ ...host, config: withPassword('on the road') })
    for (const { folderSync } of [laptop, home, laptop]) await folderSync.syncNow()
    for (const { app } of [home, laptop]) {
      const found = await app.entities.listAll('host')
      expect(new Set(found.map(({ config }) => config.password))).toEqual(new Set(['at home', 'on the road']))
    }
  },
)

test('where passwords stay, an edit is no conflict with a new password of others', async () => {
  const [home, work] = [await openFolderDevice(), await openFolderDevice()]
  const location = temporaryFolder()
  for (const device of [home, work]) {
    onTestFinished(() => device.app.close())
    await enable(device, location)
  }
  await work.app.settings.set({ 'sync.syncCredentials': false })
  const host = hostIn(await home.app.vaults.personal(), { config: withPassword('old') })
  await home.app.entities.save(host)
  for (const { folderSync } of [home, work]) await folderSync.syncNow()
  // Neither computer has heard of the other's edit. Work's password is the one it had noted, not a
  // new one, so it gives way to 'new'. If it counted as an edit, a conflict copy would break the
  // expectation of a single host.
  await work.app.entities.save({ ...host, notes: 'rack 4' })
  await home.app.entities.save({ ...host, config: withPassword('new') })
  for (const { folderSync } of [home, work, home]) await folderSync.syncNow()
  for (const { app } of [home, work])
    expect(await app.entities.listAll('host')).toMatchObject([{ notes: 'rack 4', config: withPassword('new') }])
})

test('where passwords stay, a host that others have deleted and restored still has theirs', async () => {
  const [home, work] = [await openFolderDevice(), await openFolderDevice()]
  const location = temporaryFolder()
  for (const device of [home, work]) {
    onTestFinished(() => device.app.close())
    await enable(device, location)
  }
  await work.app.settings.set({ 'sync.syncCredentials': false })
  const host = hostIn(await home.app.vaults.personal(), { config: withPassword('of the host') })
  // Each step is synced, so work hears of the deletion before the host returns. It then has a mark
  // that says deleted, but no stored host. The password returns unchanged, which may select work's
  // own value; with none stored, `withLocalCredentials` falls back to the received one.
  for (const isThere of [true, false, true]) {
    await (isThere ? home.app.entities.save(host) : home.app.entities.delete([host.id]))
    for (const { folderSync } of [home, work]) await folderSync.syncNow()
  }
  expect(await work.app.entities.listAll('host')).toMatchObject([{ config: withPassword('of the host') }])
})

test('edits that wait when passwords are synced again survive those of others', async () => {
  const [home, work] = [await openFolderDevice(), await openFolderDevice()]
  const location = temporaryFolder()
  for (const device of [home, work]) {
    onTestFinished(() => device.app.close())
    await device.app.settings.set({ 'sync.syncCredentials': false })
    await enable(device, location)
  }
  const vault = await home.app.vaults.personal()
  const host = hostIn(vault)
  await home.app.entities.save(host)
  for (const { folderSync } of [home, work]) await folderSync.syncNow()
  await work.app.entities.save({ ...host, config: { sshPort: 2222 } })
  await work.folderSync.syncNow()

  const login = identityIn(vault)
  await home.app.entities.save(login)
  await home.app.entities.save({ ...host, notes: 'rack 4', config: { identityId: login.id } })
  await home.app.settings.set({ 'sync.syncCredentials': true })
  await home.folderSync.syncNow()
  // The login that was held back counts as home's edit, compared with what the others have, so it
  // joins the port set at work. Taking the config from one side as a whole would lose either the
  // login or the port.
  expect(await home.app.entities.listAll('host')).toMatchObject([
    { notes: 'rack 4', config: { identityId: login.id, sshPort: 2222 } },
  ])
})

test.each([undefined, 'at work'])(
  'whoever has no login for a host gets that of the others once credentials are synced again, with its own password %s',
  async (password) => {
    const [home, work] = [await openFolderDevice(), await openFolderDevice()]
    const location = temporaryFolder()
    for (const device of [home, work]) {
      onTestFinished(() => device.app.close())
      await enable(device, location)
    }
    const vault = await home.app.vaults.personal()
    const [login, host] = [identityIn(vault), hostIn(vault)]
    const set = ({ app }: FolderDevice, isOn: boolean) => app.settings.set({ 'sync.syncCredentials': isOn })
    await home.app.entities.save(host)
    for (const { folderSync } of [home, work]) await folderSync.syncNow()
    await home.app.entities.save(login)
    await home.app.entities.save({ ...host, config: { identityId: login.id } })
    // Sends the login while credentials are still synced. Work fetches nothing before both turn
    // them off.
    await home.folderSync.syncNow()
    for (const device of [home, work]) await set(device, false)
    await home.app.entities.save({ ...host, notes: 'rack 4', config: { identityId: login.id } })
    for (const { folderSync } of [home, work]) await folderSync.syncNow()
    const [here] = await work.app.entities.listAll('host')
    // Replaces the whole config, so work has no identity or key for the host, at most a password.
    // Once credentials are synced again, `requeueWithheldCredentials` gives such a host the login
    // noted from the others and keeps its password.
    await work.app.entities.save({ ...here!, config: { password } })
    for (const device of [home, work]) await set(device, true)
    for (const { folderSync } of [work, home, work, home]) await folderSync.syncNow()
    for (const { app } of [home, work])
      expect(await app.entities.listAll('host')).toMatchObject([
        { notes: 'rack 4', config: { identityId: login.id, ...(password && { password }) } },
      ])
  },
)

test('what stands for a login that stays here is the same on each computer, unless a password could be guessed from it', async () => {
  const kept = async (password: string | null) => {
    const { personal, save, store } = await openProfile()
    const key = keyIn(personal)
    const identity = identityIn(personal, { keyId: key.id, password })
    // The host has no password of its own, because `keptLogin` would note that by the host's id,
    // which differs between the two profiles.
    const host = hostIn(personal, { config: { identityId: identity.id } })
    await save(key, identity, host)
    return keptLogin(store, host)
  }
  expect(await kept(null)).toEqual(await kept(null))
  // With a password, the identity's id stands for it instead of a key made from its content, so
  // equal passwords in two profiles give different results.
  expect(await kept('hunter2')).not.toEqual(await kept('hunter2'))
})
