/*
 * Sets up devices with accounts for tests that run the main process's services without a window.
 * An installation is started with account sync, signed up or logged in, filled with hosts and
 * synchronised, after which the host lists of two devices can be compared as plain text. The
 * helpers work on a started device and reach its services through its container.
 */
import { expect } from 'vitest'
import type { KdfCost } from '#crypto/kdf'
import type { AccountClientOptions } from '#sync/account/client'
import { createAccountSync } from '#sync/account/port'
import { decodeUserKeys, readAccount } from '#sync/account/record'
import { createApiClient } from '#sync/client/api-client'
import { hostIn } from '../profile/records.ts'
import { type Person, startAccountServer } from '../servers/account-server.ts'
import { startHostileProxy } from '../servers/hostile-proxy.ts'
import type { TestContainer, TestOptions } from './container.ts'
import { installation } from './installation.ts'

/** The lowest cost that the server accepts. */
export const CHEAP: KdfCost = { opslimit: 1, memlimit: 8 * 1024 * 1024 }
export const PASSWORD = 'correct horse'

/** The application on its own computer. It can be started again. */
export const computer = (
  deviceName: string,
  options: Partial<AccountClientOptions> = {},
  container: TestOptions = {},
) =>
  installation({
    ...container,
    createSync: createAccountSync({
      deviceName,
      platform: 'linux',
      appVersion: '1.0.0',
      kdfCost: CHEAP,
      ...options,
    }),
  })

export const credentials = (serverUrl: string, name = 'ada') => ({
  serverUrl,
  email: `${name}@example.com`,
  password: PASSWORD,
})

/** Two devices of one account, on a separate server behind a proxy. */
export async function twoDevices() {
  // Both devices get the proxy's address and never the server's own, so their requests pass
  // through it.
  const proxy = await startHostileProxy((await startAccountServer()).url)
  const machines = [computer('first'), computer('second')] as const
  const first = await machines[0].start()
  await first.invoke('account.signup', { ...credentials(proxy.url), name: 'Ada' })
  const second = await machines[1].start()
  // The account must exist before the second device logs in, so the two starts are not run in
  // parallel.
  await second.invoke('account.login', credentials(proxy.url))
  return { proxy, machines, first, second }
}

/**
 * The password is derived from the label: "web" gets "of web". A list from another device thus
 * shows whether the secret arrived with its host.
 */
export async function addHost({ container }: TestContainer, label: string) {
  const { entities, vaults } = container.app
  return entities.save(hostIn(await vaults.personal(), { label, config: { password: `of ${label}` } }))
}

/** All hosts with their passwords and the names of their vaults. */
export async function hosts({ container }: TestContainer) {
  const { entities, vaults } = container.app
  const names = new Map((await vaults.list()).map(({ id, name }) => [id, name]))
  // A host "web" in a vault named "Personal" gives "Personal: web, of web". If its vault is not in
  // the list, the line starts with "undefined".
  const lines = (await entities.listAll('host')).map(
    ({ label, config, vaultId }) => `${names.get(vaultId)}: ${label}, ${config.password}`,
  )
  // Sorting makes the result independent of the order in which the hosts were stored or received.
  return lines.toSorted((a, b) => a.localeCompare(b))
}

/** The account on this device, for requests that a team's owner makes about it. */
export async function personOn({ container }: TestContainer, serverUrl: string): Promise<Person> {
  const { store } = container.app
  // The device must already be signed in, since the record is used without a check.
  const { userId, email, deviceId, token, ...account } = (await readAccount(store))!
  const api = createApiClient({ baseUrl: serverUrl, getToken: () => token, client: 'velmarch-desktop/1.0.0' })
  const device = { id: deviceId, name: 'this', platform: 'linux' }
  const unknown = { authKey: '', kek: new Uint8Array(32), vault: { id: '', key: new Uint8Array(32) } }
  return { ...unknown, userId, email, device, token, api, userKeys: decodeUserKeys(account.userKeys) }
}

/**
 * Runs one synchronisation that must end without errors or conflicts. A test that expects either
 * has to invoke sync.now itself.
 */
export async function sync(device: TestContainer) {
  expect(await device.invoke('sync.now')).toMatchObject({ errors: [], conflicts: 0 })
}
