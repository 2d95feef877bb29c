/*
 * Runs whole devices against account servers started for each test and checks which records, keys
 * and account details arrive where. Data goes from one device to another through the server: the
 * sender has to `sync` before the receiver does, which explains the order of these calls. Starting
 * the same `computer` again is a restart that keeps its data. Many tests put a proxy in between,
 * whose handlers change, hold back or withhold the answers of single routes; `on` returns a
 * function that removes the handler.
 */
import { URI } from 'otpauth'
import { expect, test, vi } from 'vitest'
import { passwordSha1Hex, splitSha1 } from '#crypto/leaked'
import { Store } from '#store/store'
import type { Fetch } from '#sync/client/server-fetch'
import {
  addHost,
  CHEAP,
  computer,
  credentials,
  hosts,
  PASSWORD,
  sync,
  twoDevices,
} from '../../../test/main/accounts.ts'
import { keyIn } from '../../../test/profile/records.ts'
import { startAccountServer } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'

test('hosts from before and after the sign-up reach the second device, and logging stays off', async () => {
  const { url } = await startAccountServer()
  const first = await computer('first').start()
  await addHost(first, 'before')
  const [local] = await first.invoke('vaults.list')
  // Set on the local vault before there is an account. The sign-up has to carry the setting over
  // to the account's vault, and from there to the second device.
  await first.invoke('logs.setVaultLogging', { vaultId: local!.id, enabled: false })
  await first.invoke('account.signup', { ...credentials(url), name: 'Ada' })
  await addHost(first, 'after')
  await sync(first)

  const second = await computer('second').start()
  // This host exists before the login, which must add it to the account and not replace it.
  await addHost(second, 'its own')
  expect(await second.invoke('account.login', credentials(url))).toMatchObject({ mode: 'account', locked: false })
  await sync(second)
  // The first device syncs again, because the second has only now uploaded its own host.
  await sync(first)
  const all = ['Personal: after, of after', 'Personal: before, of before', 'Personal: its own, of its own']
  expect([await hosts(first), await hosts(second)]).toEqual([all, all])
  for (const device of [first, second])
    expect(await device.invoke('vaults.list')).toMatchObject([{ loggingEnabled: false }])
})

test('after a restart sync continues without the password, which can be checked offline', async () => {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const computers = [computer('first'), computer('second')] as const
  const first = await computers[0].start()
  await first.invoke('account.signup', { ...credentials(proxy.url), name: 'Ada' })
  const second = await computers[1].start()
  await second.invoke('account.login', credentials(proxy.url))
  // Added after the second device's login, so it can arrive there only by a later sync.
  await addHost(first, 'new')

  const again = await computers[1].start()
  await again.until('sync.state', ({ status }) => status === 'idle')
  await sync(first)
  await sync(again)
  expect(await hosts(again)).toEqual(['Personal: new, of new'])

  // Without an answer on both login routes, the password can be checked only against what the
  // device itself holds.
  const offline = async () => undefined
  for (const route of ['auth.prelogin', 'auth.login'] as const) proxy.on(route, offline)
  await expect(again.invoke('account.unlock', { password: 'wrong' })).rejects.toMatchObject({
    code: 'INVALID_CREDENTIALS',
  })
  expect(await again.invoke('account.unlock', { password: PASSWORD })).toMatchObject({ locked: false })
})

test('account changes from another device are known here after the next sync', async () => {
  const { proxy, machines, first, second } = await twoDevices()
  const { otpauthUrl } = await first.invoke('account.2fa.setup')
  // Computes the current code from the address, as an authenticator app would.
  await first.invoke('account.2fa.enable', { password: PASSWORD, code: URI.parse(otpauthUrl).generate() })
  await first.invoke('account.update', { name: 'Countess' })
  await sync(second)
  expect(await second.invoke('account.status')).toMatchObject({ user: { name: 'Countess', totpEnabled: true } })

  // From here on, changes come from the second device alone.
  await machines[0].quit()
  // Makes an answer outdated on its way: it is fetched while the name is still "Countess", and
  // handed over only after this device has changed the name to "Ada". The late answer must not
  // bring the old name back.
  const restore = proxy.on('account.get', async (_, forward) => {
    // Removed first, so that an `account.get` caused by the update below is not caught as well.
    restore()
    const answer = await forward()
    await second.invoke('account.update', { name: 'Ada' })
    return answer
  })
  await second.invoke('teams.create', { name: 'Ops' })
  expect(await second.invoke('account.status')).toMatchObject({ user: { name: 'Ada' } })
})

test('changes while signed out reach the account, even with another account in between', async () => {
  const { url } = await startAccountServer()
  const first = await computer('first').start()
  await first.invoke('account.signup', { ...credentials(url), name: 'Ada' })
  const deleted = await addHost(first, 'deleted')
  await addHost(first, 'old')
  await sync(first)

  await first.invoke('account.logout')
  // The account is left, but its server and address are remembered for the next login.
  expect(await first.invoke('account.status')).toMatchObject({
    mode: 'local',
    last: { serverUrl: url, email: 'ada@example.com' },
  })
  // One deletion, one edit and one new host are made while no account is signed in; each has to
  // reach the server at the next login.
  const { entities } = first.container.app
  await entities.delete([deleted.id])
  const [old] = await entities.listAll('host')
  // Only the label changes, so this host is listed later as "edited, of old".
  await entities.save({ ...old!, label: 'edited' })
  await addHost(first, 'new')

  // Bob's account in between must neither receive Ada's waiting changes nor make the device forget
  // them.
  await first.invoke('account.signup', { ...credentials(url, 'bob'), name: 'Bob' })
  await addHost(first, 'his')
  await sync(first)
  await first.invoke('account.logout')
  await first.invoke('account.login', credentials(url))
  await sync(first)
  const own = ['Personal: edited, of old', 'Personal: new, of new']
  // Bob's host stays on this device, in a vault marked with his address, while Ada's vault has the
  // plain name again.
  expect(await hosts(first)).toEqual(['Personal (bob@example.com): his, of his', ...own])
  const second = await computer('second').start()
  // A device that never saw Bob shows what the server holds for Ada: no host of his, and not the
  // deleted one.
  await second.invoke('account.login', credentials(url))
  await sync(second)
  expect(await hosts(second)).toEqual(own)
})

test("another account gets no data of the previous one, whose hosts stay here, and no server gets the other's token", async () => {
  const [one, other] = [await startAccountServer(), await startAccountServer()]
  const tokens = new Map<string, Set<string>>()
  // Notes for each token the origins it was sent to, and passes the request on unchanged.
  const noteToken: Fetch = (address, request) => {
    const token = new Headers(request.headers).get('authorization')
    // `add` returns the set itself, so one expression covers a new token and a known one.
    if (token) tokens.set(token, (tokens.get(token) ?? new Set()).add(new URL(address).origin))
    return fetch(address, request)
  }
  const device = await computer('first', { fetch: noteToken }).start()
  await addHost(device, 'mine')
  await device.invoke('account.signup', { ...credentials(one.url), name: 'Ada' })
  await sync(device)
  // Signs up as Bob without logging Ada out first, so the device has to change accounts by itself.
  await device.invoke('account.signup', { ...credentials(other.url, 'bob'), name: 'Bob' })
  await addHost(device, 'new')
  await sync(device)
  expect(await hosts(device)).toEqual(['Personal (ada@example.com): mine, of mine', 'Personal: new, of new'])
  // A `Map` keeps the order of insertion: Ada's token comes first and went to the first server
  // alone, Bob's to the second alone.
  expect([...tokens.values()].map((origins) => [...origins])).toEqual([[one.url], [other.url]])

  const second = await computer('second').start()
  await second.invoke('account.login', credentials(other.url, 'bob'))
  await sync(second)
  expect(await hosts(second)).toEqual(['Personal: new, of new'])
})

test('a log-out needs no server, but fails and changes nothing if this device cannot carry it out', async () => {
  const { url } = await startAccountServer()
  const proxy = await startHostileProxy(url)
  const device = await computer('first').start()
  await device.invoke('account.signup', { ...credentials(proxy.url), name: 'Ada' })
  await device.invoke('teams.create', { name: 'Ops' })
  // Fails once only, so the second log-out below can succeed.
  vi.spyOn(Store.prototype, 'clearCursors').mockRejectedValueOnce(new Error('The disk is full'))
  await expect(device.invoke('account.logout')).rejects.toThrow('The disk is full')
  expect(await device.invoke('account.status')).toMatchObject({ mode: 'account' })
  // A log-out that failed halfway must leave the account able to sync.
  await sync(device)

  // The server no longer answers this route, and the log-out has to succeed all the same.
  proxy.on('auth.logout', async () => undefined)
  await device.invoke('account.logout')
  expect(await device.invoke('account.status')).toMatchObject({ mode: 'local' })
  // Exactly one vault is left, the local one; the team made above leaves none behind.
  expect(await device.invoke('vaults.list')).toMatchObject([{ kind: 'local' }])
})

test('a server that returns another account at the sign-up changes nothing of that one', async () => {
  const [one, other] = [await startAccountServer(), await startAccountServer()]
  const proxy = await startHostileProxy(other.url)
  const device = await computer('first').start()
  await device.invoke('account.signup', { ...credentials(one.url), name: 'Ada' })
  await addHost(device, 'mine')
  await sync(device)
  const { user: ada } = await device.invoke('account.status')
  // Bob's sign-up is real, but its answer carries Ada's id. The device must not take the two
  // accounts for one because the ids are equal.
  proxy.on('auth.signup', async (_, forward) => {
    const { status, body } = await forward()
    return { status, body: { ...body, user: { ...body.user, id: ada!.id } } }
  })
  await device.invoke('account.signup', { ...credentials(proxy.url, 'bob'), name: 'Bob' })
  await sync(device)
  // Ada's vault still bears her address, so it was not taken over as the vault of the new account.
  expect(await hosts(device)).toEqual(['Personal (ada@example.com): mine, of mine'])
})

test('records that could not be added at the sign-in are added once the server answers again', async () => {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  // The sign-up itself succeeds, but the device cannot learn the account's vaults.
  proxy.on('vaults.list', async () => undefined)
  const machine = computer('first')
  const before = await machine.start()
  await addHost(before, 'before')
  await before.invoke('account.signup', { ...credentials(proxy.url), name: 'Ada' })
  // The host must stay visible here although it could not be added to the account.
  expect(await hosts(before)).toEqual(['Personal: before, of before'])

  const device = await machine.start()
  // Takes the place of the handler that gave no answer.
  proxy.on('vaults.list', (_, forward) => forward())
  await device.invoke('sync.now')
  // `pending` must be 0 as well, since an idle device could still have records to upload.
  await device.until('sync.state', ({ status, pending }) => status === 'idle' && pending === 0)
  const second = await computer('second').start()
  await second.invoke('account.login', credentials(proxy.url))
  // Syncs both devices again in each round until the host arrives. A length of 1 also shows that
  // it was not added twice.
  await expect
    .poll(() =>
      sync(device)
        .then(() => sync(second))
        .then(() => hosts(second)),
    )
    .toHaveLength(1)
})

test('if the line breaks right after the login, sync goes on after a restart, or asks for the password', async () => {
  const proxy = await startHostileProxy((await startAccountServer()).url)
  const first = await computer('first').start()
  await first.invoke('account.signup', { ...credentials(proxy.url), name: 'Ada' })
  await addHost(first, 'old')
  await sync(first)
  const machine = computer('second')
  let second = await machine.start()
  // Lets the first request through and blocks those after it, so the line breaks in the middle of
  // the login.
  const reconnect = proxy.on('vaults.list', async (_, forward) => {
    proxy.on('vaults.list', async () => undefined)
    return forward()
  })
  await second.invoke('account.login', credentials(proxy.url))
  // Quits before the line is back, so that only what was stored by then can help after the
  // restart.
  await machine.quit()
  reconnect()
  second = await machine.start()
  await sync(second)
  expect(await hosts(second)).toEqual(['Personal: old, of old'])

  // Earlier versions did not store the key in that case.
  await addHost(first, 'new')
  await sync(first)
  const { store, vaults } = second.container.app
  // Removes the stored key of the vault; the restart below makes sure that no copy in memory
  // stands in for it.
  await store.deleteVaultKey((await vaults.personal()).id, 1)
  second = await machine.start()
  // The second run shows that the error stays until the password is given, and is not reported
  // once and then forgotten.
  for (let run = 0; run < 2; run++) expect(await second.invoke('sync.now')).toMatchObject({ errors: ['LOCKED'] })
  expect(await second.invoke('sync.status')).toMatchObject({ status: 'error', error: 'LOCKED' })
  // Not even for a moment may the device claim to be up to date.
  expect(second.heard('sync.state')).not.toContainEqual(expect.objectContaining({ status: 'idle' }))
  expect(await second.invoke('account.status')).toMatchObject({ locked: true })
  // The password is enough to get the key back, after which the waiting host arrives too.
  await second.invoke('account.unlock', { password: PASSWORD })
  await sync(second)
  expect(await hosts(second)).toHaveLength(2)
})

test('a server that asks for weaker password hashing than before gets no hash', async () => {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  // The sign-up hashes with an `opslimit` of 3, which becomes the least this device accepts for
  // the account.
  const device = await computer('first', { kdfCost: { ...CHEAP, opslimit: 3 } }).start()
  await device.invoke('account.signup', { ...credentials(proxy.url), name: 'Ada' })
  proxy.on('auth.prelogin', async (_, forward) => {
    const { status, body } = await forward()
    // 2 is below the 3 of the sign-up; the other parameters stay as they are.
    return { status, body: { kdf: { ...body.kdf, opslimit: 2 } } }
  })
  let hasSent = false
  // Forwards as usual and merely takes note, so a login that was sent would be noticed.
  proxy.on('auth.login', (_, forward) => {
    hasSent = true
    return forward()
  })
  const weaker = { code: 'KDF_DOWNGRADE', details: { opslimit: 2 } }
  await expect(device.invoke('account.login', credentials(proxy.url))).rejects.toMatchObject(weaker)
  // Unlocking asks the server for the parameters as well, so the same rule has to hold there.
  await expect(device.invoke('account.unlock', { password: PASSWORD })).rejects.toMatchObject(weaker)
  expect(hasSent).toBe(false)
})

test('published keys can be read under the handle of the account', async () => {
  const { url } = await startAccountServer()
  const device = await computer('first').start()
  await device.invoke('account.signup', { ...credentials(url), name: 'Ada' })
  await device.invoke('account.update', { handle: 'ada', password: PASSWORD })
  const { entities, vaults } = device.container.app
  const vault = await vaults.personal()
  // Builds a well-formed key: the length 11 (0x0b) in 4 bytes, the name of 11 bytes, the length 32
  // (0x20) in 4 bytes, and 32 bytes of "k", which makes 4 + 11 + 4 + 32 = 51.
  const line = `ssh-ed25519 ${Buffer.from('\0\0\0\x0bssh-ed25519\0\0\0\x20'.padEnd(51, 'k')).toString('base64')}`
  // One key has white space around its line, the other has no public part and cannot be published.
  const keys = [keyIn(vault, { publicKey: ` ${line}\n` }), keyIn(vault, { publicKey: '' })]
  for (const key of keys) await entities.save(key)
  const keyIds = keys.map(({ id }) => id)

  // The id of a vault belongs to no key, so the whole call is refused, although the other ids are
  // known.
  const unknown = device.invoke('keys.publish', { keyIds: [...keyIds, vault.id], password: PASSWORD })
  await expect(unknown).rejects.toMatchObject({ code: 'NOT_FOUND' })
  const published = await device.invoke('keys.publish', { keyIds, password: PASSWORD })
  // Two ids were given, but the key without a public part is not counted.
  expect(published).toEqual({ published: 1, handle: 'ada', url: `${url}/api/v1/k/ada` })
  // A plain request without a token: whoever knows the address can read the keys.
  expect(await (await fetch(published.url!)).text()).toContain(line)
  expect(await device.container.app.account['devices.handleKeys.get']({ handle: 'ada' })).toContain(line)
  await expect(device.container.app.account['devices.handleKeys.get']({ handle: 'nobody' })).rejects.toMatchObject({
    message: 'Nobody has this handle',
  })
})

test('a new password that is in a known leak causes a warning in every window, and is sent nowhere', async () => {
  const { url } = await startAccountServer()
  // The prefix is what the lookup may reveal; the suffix is compared on the device.
  const { prefix, suffix } = splitSha1(passwordSha1Hex(PASSWORD))
  const asked: string[] = []
  // Answers like the leak service, with a line of suffix and count, and notes each address that
  // was asked.
  const range: typeof fetch = async (address) => {
    asked.push(new Request(address).url)
    return new Response(`${suffix}:7`)
  }
  const device = await computer('first', {}, { fetch: range }).start()
  await device.invoke('account.signup', { ...credentials(url), name: 'Ada' })
  // The check is off by default, so the first sign-up asks nothing.
  expect(asked).toEqual([])
  await device.container.app.settings.set({ 'security.leakedPasswordCheck': true })
  await device.invoke('account.signup', { ...credentials(url, 'bob'), name: 'Bob' })
  expect(await device.until('security.passwordLeaked')).toEqual({ context: 'signup', count: 7 })
  // One request in total, and its address ends with the prefix: neither the suffix nor the
  // password follows it.
  expect(asked).toEqual([expect.stringMatching(new RegExp(`/${prefix}$`))])
})
