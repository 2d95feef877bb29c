/*
 * Runs two devices of one account against a test server whose data is lost, swapped, replaced or
 * restored to an earlier state, and checks that both devices end with each host exactly once. Each
 * test starts from the same synced pair, damages the server and then lets the devices sync in
 * turns. Several rounds are needed because a device sees what the other one added only in a sync
 * after the other's upload.
 */
import { renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { addHost, computer, credentials, hosts, PASSWORD, sync } from '../../../test/main/accounts.ts'
import type { TestContainer } from '../../../test/main/container.ts'
import { startAccountServer } from '../../../test/servers/account-server.ts'

/**
 * The backup is taken between the sign-up and the second login. A restored server therefore knows
 * the first device, but neither the second one nor the host 'web', which is added later.
 */
async function twoSynced() {
  const server = await startAccountServer()
  const [first, second] = await Promise.all([computer('first').start(), computer('second').start()])
  await first.invoke('account.signup', { ...credentials(server.url), name: 'Ada' })
  const restore = server.backUp()
  await second.invoke('account.login', credentials(server.url))
  await addHost(first, 'web')
  await sync(first)
  await sync(second)
  return { server, restore, first, second }
}

test.each<[string, (second: TestContainer, url: string) => Promise<unknown>]>([
  ['enters the password', (second) => second.invoke('account.unlock', { password: PASSWORD })],
  [
    'logs out and in',
    async (second, url) => {
      await second.invoke('account.logout')
      await second.invoke('account.login', credentials(url))
    },
  ],
])(
  'after the server has lost everything, one device brings the account back with the password, the other %s, and all is there once',
  async (_, comeBack) => {
    const { server, first, second } = await twoSynced()
    await server.restart(() => rmSync(join(server.data, 'velmarch.db')))
    for (const device of [first, second]) {
      // The sync resolves and reports its failure in `errors`, so the code is checked there and
      // not as a rejection.
      expect(await device.invoke('sync.now')).toMatchObject({ errors: ['ACCOUNT_UNKNOWN'] })
      expect(await device.invoke('account.status')).toMatchObject({ locked: true })
    }
    await addHost(first, 'one')
    await addHost(second, 'two')
    const { entities } = second.container.app
    const [web] = (await entities.listAll('host')).filter(({ label }) => label === 'web')
    // Both devices still hold 'web', but now in different versions. It has to come out as one host
    // that has this edit, not as two.
    await entities.save({ ...web!, notes: 'edited meanwhile' })

    // A wrong password must still be refused while the server has no account to compare it with.
    await expect(first.invoke('account.unlock', { password: 'wrong' })).rejects.toThrow('Wrong')
    await first.invoke('account.unlock', { password: PASSWORD })
    await sync(first)
    await comeBack(second, server.url)
    // The second device goes first to hand over 'two' and its edit, the first one takes them, and
    // the last round brings the second whatever is still missing.
    for (const device of [second, first, second]) await sync(device)
    const all = ['one', 'two', 'web'].map((label) => `Personal: ${label}, of ${label}`)
    expect([await hosts(first), await hosts(second)]).toEqual([all, all])
    expect(JSON.stringify(await first.container.app.entities.listAll('host'))).toContain('edited meanwhile')
    await addHost(second, 'later')
    await sync(second)
    await sync(first)
    expect(await hosts(first)).toContain('Personal: later, of later')
  },
)

test('a server that was started with other data for a while asks nobody for a password, and all goes on by itself', async () => {
  const { server, first, second } = await twoSynced()
  const [data, aside] = [join(server.data, 'velmarch.db'), join(server.data, 'aside.db')]
  await server.restart(() => renameSync(data, aside))
  for (const [label, device] of Object.entries({ one: first, two: second })) {
    // Waits for the device to notice by itself, so that the host is certainly added while the
    // server does not know the account.
    await device.until('sync.state', ({ error }) => error === 'ACCOUNT_UNKNOWN')
    await addHost(device, label)
  }
  await server.restart(() => renameSync(aside, data))
  for (const device of [first, second, first]) await sync(device)
  const all = ['one', 'two', 'web'].map((label) => `Personal: ${label}, of ${label}`)
  for (const device of [first, second]) {
    expect(await hosts(device)).toEqual(all)
    // The test never enters a password after the swap, so an unlocked device shows that the error
    // has cleared without one.
    expect(await device.invoke('account.status')).toMatchObject({ locked: false })
    expect(await device.invoke('notifications.list')).toMatchObject({ unread: 0 })
  }
})

test('whoever moves to a new server with another address has everything there once, on both devices', async () => {
  const { first, second } = await twoSynced()
  const { url } = await startAccountServer()
  await first.invoke('account.logout')
  await expect(first.invoke('account.login', credentials(url))).rejects.toThrow('create the account again')
  await first.invoke('account.signup', { ...credentials(url), name: 'Ada' })
  await second.invoke('account.login', credentials(url))
  for (const device of [first, second, first]) await sync(device)
  // A fresh device has nothing of its own, so its list shows what the new server really stores.
  const third = await computer('third').start()
  await third.invoke('account.login', credentials(url))
  await sync(third)
  for (const device of [first, second, third]) expect(await hosts(device)).toEqual(['Personal: web, of web'])
})

test('a server that was restored does not know a newer device, which only has to log in again', async () => {
  const { restore, first, second } = await twoSynced()
  await restore()
  await sync(first)
  // Asked twice, because a repeated sync must give the same answer and not change the device's
  // state.
  expect(await second.invoke('sync.now')).toMatchObject({ errors: ['UNAUTHORIZED'] })
  expect(await second.invoke('sync.now')).toMatchObject({ errors: ['UNAUTHORIZED'] })
  await second.invoke('account.unlock', { password: PASSWORD })
  await sync(second)
  expect(await hosts(second)).toEqual(['Personal: web, of web'])
})
