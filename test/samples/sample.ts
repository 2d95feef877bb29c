import { isDeepStrictEqual } from 'node:util'
import { inflateRawSync } from 'node:zlib'
import { ENTITY_TYPES } from '#core-model/base'
import { RECORD_FIELDS, SETTINGS } from '#core-model/records/record-fields'
import { defaultSettings, settingsSchema } from '#core-model/settings/settings'
import * as labels from '#crypto/labels'
import { KEY_NAMES, SECRET_NAMES, VALUE_NAMES } from '#store/stored-names'
import { createAccountSync } from '#sync/account/port'
import type { Fetch } from '#sync/client/server-fetch'
import { profilePaths } from '../../app/main/profile/paths.ts'
import { readConfig } from '../../server/config.ts'
import { startServer } from '../../server/server.ts'
import { CHEAP, PASSWORD } from '../main/accounts.ts'
import { startContainer, type TestContainer, type TestOptions } from '../main/container.ts'
import { CHEAP_KDF } from '../profile/profile.ts'
import { freePort } from '../servers/servers.ts'

/** Older samples are opened with these, too. */
export const PIN = '2468'
export const PASSPHRASE = 'correct horse battery'
export const ACCOUNT = {
  // Nobody listens there. Requests are sent to the port that the server has in this run.
  serverUrl: 'http://localhost:1',
  email: 'ada@example.com',
  password: PASSWORD,
}

/** Starts the account server with the data in a folder. */
export async function serve(data: string) {
  const config = readConfig({ VELMARCH_SERVER_DATA: data, VELMARCH_SERVER_PORT: String(await freePort()) })
  const server = await startServer(config)
  const send: Fetch = (address, request) => fetch(address.replace(ACCOUNT.serverUrl, config.url), request)
  return { ...server, fetch: send }
}

/** Starts the application with the profile in a folder, and sends what it asks the account server to `fetch`. */
export function start(dir: string, { fetch, ...options }: Omit<TestOptions, 'fetch'> & { fetch?: Fetch } = {}) {
  return startContainer({
    dir,
    deviceName: 'laptop',
    kdf: { secrets: CHEAP_KDF, lock: CHEAP_KDF, backup: CHEAP_KDF, folderSync: CHEAP_KDF },
    createSync: createAccountSync({
      deviceName: 'laptop',
      platform: 'linux',
      appVersion: '1.0.0',
      kdfCost: CHEAP,
      fetch,
    }),
    ...options,
  })
}

/** The names of all that is stored, and the labels that encryption is bound to. */
export const storedNames = (): string[] => [
  ...Object.values(profilePaths('')),
  ...VALUE_NAMES,
  ...SECRET_NAMES,
  ...KEY_NAMES,
  ...Object.values(labels).flatMap((label) => (typeof label === 'string' ? label : Object.values(label))),
  ...Object.entries(RECORD_FIELDS).flatMap(([type, fields]) => Object.keys(fields).map((name) => `${type}.${name}`)),
  ...Object.keys(SETTINGS).map((name) => `config.${name}`),
  ...Object.keys(settingsSchema.shape),
]

/** What a person has in a profile, by id. Later versions may add to it. */
export async function contentOf({ container, invoke }: TestContainer): Promise<object> {
  const { entities, settings } = container.app
  const records = []
  for (const type of ENTITY_TYPES) if (type !== 'synced_settings') records.push(...(await entities.listAll(type)))
  const recordings = []
  for (const { id, chunkCount } of await invoke('recordings.list')) {
    const { cast } = await invoke('recordings.read', { id, start: 0, end: chunkCount })
    recordings.push([id, inflateRawSync(cast).toString()])
  }
  const logs = []
  for (const { id } of await invoke('logs.list', {})) logs.push([id, (await invoke('logs.read', { logId: id })).events])
  const snapshots = []
  for (const { id } of await invoke('snapshots.list')) {
    const { vaults } = await invoke('snapshots.preview', { id })
    snapshots.push([id, vaults.map(({ name, add }) => ({ name, broughtBack: add }))])
  }
  const defaults: Record<string, unknown> = defaultSettings()
  const content = {
    settings: Object.entries(settings.get()).filter(([name, value]) => !isDeepStrictEqual(value, defaults[name])),
    records: records.map((record) => [record.id, record]),
    recordings,
    logs,
    snapshots,
  }
  const byName = Object.entries(content).map(([name, entries]) => [name, Object.fromEntries(entries)])
  return JSON.parse(JSON.stringify(Object.fromEntries(byName), shortened))
}

/** Syncing changes them at any time. */
const CHANGING = ['revision', 'dirty', 'localOnly', 'seq', 'updatedAt', 'updatedBy']

/** Texts of full length would fill pages. */
function shortened(name: string, value: unknown): unknown {
  if (CHANGING.includes(name)) return undefined
  return typeof value === 'string' && /^x{30,}$/.test(value) ? `${value.length} times x` : value
}
