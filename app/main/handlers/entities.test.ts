/*
 * Checks what passes between windows and the stored records: secrets go out as placeholders or not
 * at all, and come back without being lost. Before each test a fresh container is filled with six
 * records and an AI provider, whose secrets start with hidden-, so that a leak can be found by
 * this prefix. A typical test reads a record as a window does, changes it, saves it through the
 * router and then looks past the masking at what is stored. The later ones also send the version
 * that a form was opened with, which lets two edits be merged or kept side by side.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { INVOKE_CHANNELS } from '#contract/ipc/channels'
import { ENTITY_TYPES } from '#core-model/base'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import { newId } from '#core-model/ids'
import type { Entity, Vault } from '#core-model/records/entities'
import {
  entitySecretValues,
  mapSecrets,
  type Secret,
  SECRET_PLACEHOLDER,
  secretFieldsOf,
  type SecretValue,
  SETTING_SECRETS,
} from '#core-model/records/entity-secrets'
import { recordName } from '#core-model/records/record-name'
import { type TestContainer, startContainer } from '../../../test/main/container.ts'
import { credentialFor, groupIn, hostIn, identityIn, keyIn, tagIn, vaultWith } from '../../../test/profile/records.ts'

const PROVIDER = { kind: 'openai', baseUrl: 'https://example.com', model: 'any' } as const
/** Has a value for every secret setting. */
function config(name: string): ConfigOverrides {
  const proxy = { type: 'socks5', host: 'proxy', port: 1080, password: `hidden-${name}-proxy` } as const
  // A secret that is given stays, such as hidden-group-proxy; a missing one gets a value with its
  // own name, so that no secret setting is left empty.
  const all = (value: SecretValue, secret: Secret) => value ?? `hidden-${name}-${secret.name}`
  return mapSecrets({ password: `hidden-${name}`, proxy }, SETTING_SECRETS, all)
}

/** Has a value for every secret of its type. */
const withSecrets = (record: Entity): Entity =>
  mapSecrets(record, secretFieldsOf(record.type), (value, { name }) => value ?? `hidden-${record.type}-${name}`)

let main: TestContainer
let vault: Vault
let records: Entity[]

beforeEach(async () => {
  main = await startContainer()
  const { entities, vaults, settings } = main.container.app
  vault = await vaults.personal()
  const group = groupIn(vault, { config: config('group') })
  const identity = identityIn(vault, { password: 'hidden-identity' })
  const host = hostIn(vault, { config: config('host') })
  const heir = hostIn(vault, { parentGroupId: group.id, config: { identityId: identity.id } })
  const key = keyIn(vault, { privateKey: 'hidden-key', passphrase: 'hidden-passphrase' })
  const login = credentialFor(host, vault, { password: 'hidden-credential' })
  // Tests pick records by position (1 is the identity, 2 the host, 3 the host that inherits), and
  // a search by type takes the first match, so the host with its own secrets must stay before the
  // other. The group and the identity come first because the inheriting host refers to them.
  records = [group, identity, host, heir, withSecrets(key), withSecrets(login)]
  for (const record of records) await entities.save(record)
  await settings.set({ 'ai.provider': { ...PROVIDER, apiKey: 'hidden-api-key' } })
})
afterEach(() => main.close())

/**
 * Reads past the router and so gets the real values, where shown gets the masked form.
 */
const storedSecrets = async (id: string) => entitySecretValues(await main.container.app.entities.require(id))
const shown = async (id: string) => (await main.invoke('entities.get', { id }))!

test('no answer and no event contains a stored secret', async () => {
  const { app } = main.container
  // Without a PIN there would be no hash and salt to look for.
  await app.lock.setPin('4711')
  await app.snapshots.create('manual')
  const ids = [...records, ...(await app.snapshots.list())].map(({ id }) => id)
  // The same inputs have to fit many channels, so the last kind carries the id under several
  // names. Answers that fail are not counted below.
  const inputs = [
    undefined,
    ...ENTITY_TYPES.map((type) => ({ type })),
    ...ids.map((id) => ({ id, hostId: id, keyId: id, kind: 'connection', patch: {} })),
  ]
  // Channels are chosen by the last word of their name, so a new one that reads joins the test by
  // itself. settings.set matches too, and the empty patch is meant for it.
  const reads =
    /\.(list|get|status|state|resolve|preview|summary|info|locks|menu|chrome|take|loadLastSession|duplicate)$|^settings/
  const answers = []
  for (const channel of INVOKE_CHANNELS.filter((name) => reads.test(name)))
    for (const input of inputs)
      answers.push({ channel, ...(await main.router.dispatchInvoke(channel, input, { senderId: main.window.pageId })) })

  // Guards against an empty success: if these channels refused their inputs, nothing could leak
  // and the test would still pass.
  const answered = answers.filter(({ ok }) => ok).map(({ channel }) => channel)
  const expected = [
    'entities.list',
    'entities.get',
    'entities.duplicate',
    'hosts.resolve',
    'settings.get',
    'diagnostics.get',
  ]
  expect(answered).toEqual(expect.arrayContaining(expected))
  const crossed = JSON.stringify([answers, main.window.events])
  // These two are made by the lock and lack the prefix, so they are looked up.
  const { pinHash, salt } = app.settings.get()['security.appLock']
  // Keeps the secrets that did cross, so that a failure names them.
  expect(['hidden-', pinHash!, salt!].filter((secret) => crossed.includes(secret))).toEqual([])
})

test('saving a record in the form that windows get keeps its secrets, and so does the AI provider', async () => {
  for (const record of records) {
    const saved = await main.invoke('entities.save', { entity: await shown(record.id) })
    expect(JSON.stringify(saved)).not.toContain('hidden-')
    // No opened version was sent, so the placeholders had to be filled from the stored record.
    expect(await storedSecrets(record.id)).toEqual(entitySecretValues(record))
  }
  const provider = (await main.invoke('settings.get'))['ai.provider']!
  expect(provider.apiKey).toBe(SECRET_PLACEHOLDER)
  // The placeholder goes back along with a changed model: the model must change and the key must
  // not.
  await main.invoke('settings.set', { patch: { 'ai.provider': { ...provider, model: 'other' } } })
  expect(main.container.app.settings.get()['ai.provider']).toMatchObject({ model: 'other', apiKey: 'hidden-api-key' })
})

// Null removes a secret, a typed value replaces it and the placeholder keeps it. hasPassword does
// not bring a removed password back. In the last row the new config has nothing but a proxy, so
// the host's other secrets go and hidden-host-proxy is what is left.
test.each([
  ['key', { passphrase: null }, ['hidden-key']],
  ['identity', { password: 'typed' }, ['typed']],
  ['identity', { password: null, hasPassword: true }, []],
  ['personal_credential', { password: null }, []],
  ['host', { config: { proxy: { ...config('').proxy, password: SECRET_PLACEHOLDER } } }, ['hidden-host-proxy']],
])('a %s saved with %j contains the secrets %j', async (type, change, secrets) => {
  const { id } = records.find((record) => record.type === type)!
  await main.invoke('entities.save', { entity: Object.assign(await shown(id), change) })
  expect(await storedSecrets(id)).toEqual(secrets)
})

// Each row gives the record, my edit, what somebody else saved meanwhile, the expected record and
// the expected copy, if there is one. Where both changed the name of a group, mine stays and
// theirs goes into a copy. Two lists of 40 new tags would make 80 together, so they are not merged
// but kept apart as well. A tag gets no copy; the window is just told its other name.
test.each<[what: string, record: () => Entity, mine: object, theirs: object, stored: object, copy: object | undefined]>(
  [
    [
      'different fields of a host are merged, and so is a secret that only they have replaced',
      () => records.find(({ type }) => type === 'host')!,
      { notes: 'mine' },
      { address: 'theirs', config: { ...config('new'), sshPort: 22 } },
      { notes: 'mine', address: 'theirs', config: { ...config('new'), sshPort: 22 } },
      undefined,
    ],
    [
      'the same field is kept in both versions',
      () => records.find(({ type }) => type === 'group')!,
      { name: 'mine', config: config('group') },
      { name: 'theirs', parentGroupId: null },
      { name: 'mine', config: config('group') },
      { name: 'theirs (conflict)', config: config('group') },
    ],
    [
      'a user name never gets a password that was saved for another one',
      () => records.find(({ type }) => type === 'identity')!,
      { username: 'mine' },
      { password: 'hidden-theirs' },
      { username: 'mine', password: null },
      { label: 'root (conflict)', username: 'root', password: 'hidden-theirs' },
    ],
    [
      'tags that are too many together',
      () => hostIn(vault),
      { tagIds: Array.from({ length: 40 }, newId) },
      { tagIds: Array.from({ length: 40 }, newId), notes: 'theirs' },
      { notes: '' },
      { label: 'web (conflict)', notes: 'theirs' },
    ],
    [
      'the other name of a tag is told',
      () => tagIn(vault, 'db'),
      { name: 'mine' },
      { name: 'theirs' },
      { name: 'mine' },
      undefined,
    ],
  ],
)('what somebody else has saved since a form was opened stays: %s', async (_, find, mine, theirs, stored, copy) => {
  const { entities } = main.container.app
  const record = await entities.save(find())
  // A copy has a new id, so it is found as the record that was not there before.
  const before = new Set((await entities.listAll(record.type)).map(({ id }) => id))
  // The form has to be opened before the other edit is saved, or there would be nothing to merge.
  const opened = await shown(record.id)
  // Goes straight to the service, as a change that does not come from this window.
  await entities.save(Object.assign({}, record, theirs))
  await main.invoke('entities.save', { entity: Object.assign({}, opened, mine), opened })
  expect(await entities.require(record.id)).toMatchObject(stored)
  const added = (await entities.listAll(record.type)).filter(({ id }) => !before.has(id))
  expect(added).toMatchObject(copy ? [copy] : [])
  const isClash = copy || record.type === 'tag'
  // No copy is added for a tag, so its clash has to name theirs.
  const other = recordName(added[0]) ?? 'theirs'
  expect(main.heard('entities.clashed')).toMatchObject(
    isClash ? [{ id: record.id, other, isCopied: Boolean(copy) }] : [],
  )
})

test('the other version of a host from ~/.ssh/config stays on this device, and out of that file', async () => {
  const { entities } = main.container.app
  // Only the group is saved as local; the copy lies outside it and must be local all the same.
  const group = await entities.save(groupIn(vault), { localOnly: true })
  const host = await entities.save(hostIn(vault, { parentGroupId: group.id, label: 'linked' }))
  const opened = await shown(host.id)
  await entities.save({ ...host, notes: 'theirs' })
  await main.invoke('entities.save', { entity: Object.assign({}, opened, { notes: 'mine' }), opened })
  // My notes stay in the linked host, so theirs lead to the copy.
  const copy = (await entities.listAll('host')).find(({ notes }) => notes === 'theirs')
  expect(copy).toMatchObject({ label: 'linked (conflict)', parentGroupId: null, localOnly: true })
})

test('an edit follows its record to another vault, and of one that was deleted it says so', async () => {
  const { entities, store } = main.container.app
  const [opened, doomed] = [await shown(records[2]!.id), await shown(records[1]!.id)]
  const other = vaultWith('edit')
  await store.upsertVault(other)
  await main.invoke('entities.move', { ids: [opened.id], targetVaultId: other.id })
  // The opened version still names the old vault; the save has to find the record where it is now
  // and must not bring it back.
  const saved = await main.invoke('entities.save', { entity: Object.assign({}, opened, { notes: 'mine' }), opened })
  expect(saved).toMatchObject({ vaultId: other.id, notes: 'mine' })
  await entities.delete([doomed.id])
  // Because an opened version is given, the missing record is an error; without one the handler
  // would go on to save the identity.
  const refused = main.invoke('entities.save', { entity: doomed as never, opened: doomed })
  await expect(refused).rejects.toMatchObject({ code: 'NOT_FOUND' })
})

test('the placeholder is never stored, and a resolved password still has its source', async () => {
  // A new record has no stored password that the placeholder could stand for, so it must be
  // dropped.
  const entity = hostIn(vault, { config: { password: SECRET_PLACEHOLDER } })
  await main.invoke('entities.save', { entity })
  expect(await storedSecrets(entity.id)).toEqual([])
  // This host gets its password from the identity and its proxy from the group.
  const { effectivePassword, proxy } = await main.invoke('hosts.resolve', { hostId: records[3]!.id })
  expect(effectivePassword).toMatchObject({ value: SECRET_PLACEHOLDER, source: { kind: 'identity' } })
  // The password of the proxy is left out altogether, not masked.
  expect(proxy.value).toEqual({ type: 'socks5', host: 'proxy', port: 1080 })
})
