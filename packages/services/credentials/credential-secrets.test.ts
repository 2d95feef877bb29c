/*
 * Tests how the passwords of hosts and groups move between their records and the separate secret
 * store, and how they survive changed settings, deletions, interruptions and failed transactions.
 * Each test opens its own profile and compares two views: `entities` returns records with their
 * passwords merged in, while `store` shows what is really written. Searching the stored JSON for
 * the sample passwords shows on which side they are.
 */
import { expect, test } from 'vitest'
import { DAY_MS } from '#core-model/expiry'
import { openProfile } from '../../../test/profile/profile.ts'
import { groupIn, hostIn, identityIn, keyIn } from '../../../test/profile/records.ts'
import { finishCredentialPolicy } from './credential-policy.ts'
import { SettledTime } from '../device/clock.ts'
import { CredentialSecrets, forgetDeletedSecrets } from './credential-secrets.ts'

/**
 * Kept without its password, so that it also describes what may remain in the stored record.
 */
const proxy = { type: 'socks5', host: 'proxy.example.com', port: 1080 } as const
/**
 * One secret at the top level and one nested, stored under the names `password` and
 * `proxy.password`.
 */
const config = { password: 'horse', proxy: { ...proxy, password: 'staple' } }

test('passwords that stay on the device are stored separately from their record, and returned with it', async () => {
  const { entities, personal, settings, store, context } = await openProfile()
  await settings.set({ 'sync.syncCredentials': false })
  const host = await entities.save(hostIn(personal, { config }))
  expect(host.config).toEqual(config)
  // The host itself is not local only: it still syncs, and just its passwords stay behind.
  expect(await store.getItem(host.id)).toMatchObject({ localOnly: false, config: { proxy } })
  // `toMatchObject` ignores additional fields, so only this search proves that the passwords are
  // absent.
  expect(JSON.stringify(await store.getItem(host.id))).not.toMatch('horse|staple')
  expect(await store.meta.get('cred.index')).toEqual([host.id])

  // `load` deletes this name for the items in the index and never reads it, so the merged host
  // must still equal the saved one.
  await store.secrets.set(`cred:${host.id}:telnetPassword`, 'old')
  const reopened = new CredentialSecrets(context)
  await reopened.load()
  expect(reopened.merge((await store.getItem(host.id))!)).toEqual(host)
  expect(await store.secrets.get(`cred:${host.id}:telnetPassword`)).toBeNull()

  // A password that the person removed does not return.
  expect((await entities.save({ ...host, config: { proxy: config.proxy } })).config).toEqual({ proxy: config.proxy })
  // A password of null stays in the record itself. It is not a secret, so the host leaves the
  // index.
  expect((await entities.save({ ...host, config: { password: null } })).config).toEqual({ password: null })
  expect(await store.meta.get('cred.index')).toEqual([])
  expect(await store.secrets.get(`cred:${host.id}:proxy.password`)).toBeNull()
})

test('a password that is not synced is forgotten a month after others have deleted its host', async () => {
  const { entities, personal, settings, store } = await openProfile()
  await settings.set({ 'sync.syncCredentials': false })
  const hosts = [hostIn(personal, { config }), hostIn(personal, { config })]
  for (const host of hosts) await entities.save(host)
  // Deleted in the store as if by sync, which keeps the passwords for now. A deletion through
  // `entities` removes them at once, as the last test shows.
  await store.deleteItem(hosts[0]!.id, { fromSync: { revision: 2 } })
  let now = Date.now()
  const settled = new SettledTime(store.meta, () => now)
  const known = []
  // The steps add up to 0, 29, 31 and 33 days. Only the last pass finds the password gone, and the
  // host that was not deleted keeps its own.
  for (const days of [0, 29, 2, 2]) {
    now += days * DAY_MS
    await forgetDeletedSecrets({ store, settledTime: () => settled.now() })
    known.push(await Promise.all(hosts.map(({ id }) => store.secrets.get(`cred:${id}:password`))))
  }
  const both = ['horse', 'horse']
  expect(known).toEqual([both, both, both, [null, 'horse']])

  // From a snapshot, before the next start.
  await entities.save(hosts[0]!)
  // The service still has the password in memory after the store forgot it. Saving must therefore
  // write it again even though it seems unchanged.
  expect(await store.secrets.get(`cred:${hosts[0]!.id}:password`)).toBe('horse')
})

test('a change of the setting that was interrupted is finished later', async () => {
  const { entities, personal, settings, store } = await openProfile()
  const host = await entities.save(hostIn(personal, { config }))
  // The setting is already stored when this fails, but the records have not been moved. The
  // applied choice then differs from the setting, which is how `finishCredentialPolicy` notices.
  settings.afterSet = () => Promise.reject(new Error('the disk is full'))
  await expect(settings.set({ 'sync.syncCredentials': false })).rejects.toThrow('the disk is full')
  expect(JSON.stringify(await store.getItem(host.id))).toMatch('horse')
  await finishCredentialPolicy(entities)
  expect(JSON.stringify(await store.getItem(host.id))).not.toMatch('horse')
  expect(await entities.get(host.id)).toMatchObject({ config })
})

test('changing the setting moves the stored passwords, and changes nothing else', async () => {
  const { entities, personal, team, settings, store } = await openProfile()
  const moved = [
    await entities.save(hostIn(personal, { config })),
    await entities.save(groupIn(personal, { config })),
    await entities.save(identityIn(personal)),
  ]
  // A hardware key is bound to the device, the second record has no passwords, and the team vault
  // does not follow the personal setting.
  const untouched = [
    await entities.save(keyIn(personal, { keyType: 'hardware' })),
    await entities.save(hostIn(personal)),
    await entities.save(hostIn(team, { config })),
  ]
  const passwords = async () => JSON.stringify(await store.listItems()).match(/horse/g)?.length
  // Counts the stored records with the password: only the team's host when syncing is off; that
  // host, the personal host and the group when it is on.
  for (const [isSynced, stored] of [
    [false, 1],
    [true, 3],
  ] as const) {
    await settings.set({ 'sync.syncCredentials': isSynced })
    expect(await passwords()).toBe(stored)
    // An identity is not split like a host; the whole record becomes local only.
    expect(await entities.get(moved[2]!.id)).toMatchObject({ localOnly: !isSynced })
    for (const { id, type } of moved.slice(0, 2)) expect(await entities.get(id)).toMatchObject({ type, config })
    for (const record of untouched) expect(await entities.get(record.id)).toEqual(record)
  }
})

test('a record and its secrets change together, or not at all', async () => {
  const { entities, personal, settings, store } = await openProfile()
  await settings.set({ 'sync.syncCredentials': false })
  const host = await entities.save(hostIn(personal, { config }))
  const heard: unknown[] = []
  // Reads the host at the moment of the notification, to catch a listener that would still see the
  // old password.
  const stop = store.onChange(() => heard.push(entities.get(host.id)))

  const changed = { config: { password: 'battery' } }
  const failing = entities.transaction(async (inner) => {
    // Inside the transaction the new password is visible, outside it the old one remains.
    expect(await inner.save({ ...host, ...changed })).toMatchObject(changed)
    expect(await entities.get(host.id)).toEqual(host)
    throw new Error('no')
  })
  await expect(failing).rejects.toThrow('no')
  expect(await entities.get(host.id)).toEqual(host)
  expect(await store.secrets.get(`cred:${host.id}:password`)).toBe('horse')

  await entities.transaction(async (inner) => {
    await inner.save({ ...host, ...changed })
    // A failed inner transaction must undo only its own change and leave that of the outer one.
    const alone = inner.transaction(async (innermost) => {
      await innermost.save(host)
      throw new Error('no')
    })
    await expect(alone).rejects.toThrow('no')
    expect(await inner.get(host.id)).toMatchObject(changed)
  })
  stop()
  // Exactly one notification, with the new password: the failed transactions caused none.
  expect(await Promise.all(heard)).toMatchObject([changed])
  await entities.delete([host.id])
  expect(await store.secrets.get(`cred:${host.id}:password`)).toBeNull()
})
