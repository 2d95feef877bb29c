import { onTestFinished } from 'vitest'
import { defaultSettings, type Settings } from '#core-model/settings/settings'
import type { CryptoProvider } from '#crypto/provider'
import { createSodiumProvider } from '#crypto/sodium'
import { openNodeSqlite } from '#store/driver'
import { Store } from '#store/store'
import { createApiClient } from '#sync/client/api-client'
import type { Fetch } from '#sync/client/server-fetch'
import { SessionKeys } from '#sync/client/session-keys'
import type { EngineOptions, SyncEngine } from '#sync/items/context'
import { createSyncEngine } from '#sync/items/sync-engine'
import { acceptTeam } from '#sync/team-trust/decisions'
import { type Person, signInAgain, signUp, startAccountServer } from './account-server.ts'
import { startHostileProxy } from './hostile-proxy.ts'

const sodium = await createSodiumProvider()
const PROFILE_KEY = new Uint8Array(32).fill(7)

export interface DeviceOptions extends Partial<Omit<EngineOptions, 'settings'>> {
  path?: string
  settings?: Partial<Settings>
  /** Replaces the connection to the server. */
  fetch?: Fetch
  crypto?: CryptoProvider
}

/** A signed-in profile with its real store and the real sync engine, which runs only when the test starts it. */
export async function openDevice(serverUrl: string, person: Person, options: DeviceOptions = {}) {
  const { path = ':memory:', settings: changed, fetch, crypto = sodium, ...engineOptions } = options
  const driver = openNodeSqlite(path)
  const secrets = { get: async () => PROFILE_KEY, set: async () => {} }
  const store = await Store.open({ driver, secrets, crypto, profileId: 'default' })
  const session = new SessionKeys(store)
  const { userId, userKeys, kek } = person
  // Copies, because signing out wipes them.
  Object.assign(session, { userId, userKeys: structuredClone(userKeys), kek: new Uint8Array(kek) })
  const settings = { ...defaultSettings(), ...changed }
  const api = createApiClient({ baseUrl: serverUrl, getToken: () => person.token, fetch, client: 'velmarch-test/1' })
  const engine = createSyncEngine({
    store,
    crypto,
    api,
    session,
    settings: () => settings,
    ...engineOptions,
    timing: { pollIntervalMs: 0, ...engineOptions.timing },
  })
  return {
    person,
    vault: person.vault,
    store,
    session,
    settings,
    api,
    engine,
    driver,
    /** Closes it even while it is busy. */
    async close() {
      engine.dispose()
      await driver.close()
    },
  }
}
export type Device = Awaited<ReturnType<typeof openDevice>>

/** Closed after the test. */
export async function deviceOf(serverUrl: string, person: Person, options?: DeviceOptions): Promise<Device> {
  const device = await openDevice(serverUrl, person, options)
  onTestFinished(() => device.close())
  return device
}

/** Two synced devices of one account. The first one has a proxy in front of the server. Closed after the test. */
export async function twoDevices(options: DeviceOptions = {}) {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const ada = await signUp(server, 'ada')
  const first = await deviceOf(proxy.url, ada, options)
  const second = await deviceOf(server.url, await signInAgain(server, ada))
  await sync(first, second)
  return { server, proxy, first, second, vault: ada.vault }
}

/** The person accepts a team that may be new to the device. */
export async function accept(engine: SyncEngine, teamId: string): Promise<void> {
  await engine.refreshVaults()
  await engine.decide((trust) => acceptTeam(trust, teamId))
}

/** Syncs one device after the other, and expects no problems. */
export async function sync(...devices: Device[]): Promise<void> {
  for (const { engine } of devices) {
    const { errors } = await engine.syncNow()
    if (errors.length > 0) throw new Error(`The run met ${errors.join(', ')}`)
  }
}
