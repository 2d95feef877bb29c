import { expect, onTestFinished, test } from 'vitest'
import type { SshKey } from '#core-model/keys/credentials'
import { enable, type FolderDevice, openFolderDevice } from '../../../test/profile/folder-trial.ts'
import { groupIn, hostIn, keyIn } from '../../../test/profile/records.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'

/** A machine behind a jump host, as both computers have it, but with other ids. */
async function save({ app }: FolderDevice, key: Partial<SshKey>, password?: string) {
  const vault = await app.vaults.personal()
  const [group, own] = [groupIn(vault), keyIn(vault, key)]
  const gate = hostIn(vault, { label: 'gate', parentGroupId: group.id, config: { keyId: own.id } })
  const host = hostIn(vault, { parentGroupId: group.id, config: { hostChain: [gate.id], keyId: own.id, password } })
  for (const record of [group, own, gate, host]) await app.entities.save(record)
}

/** The logins of all hosts, each after that of its jump host. */
async function logins({ app }: FolderDevice) {
  const found = []
  for (const { id } of await app.entities.listAll('host')) {
    const { hops, keys, resolved, missingLogin } = await app.hosts.buildConnectContext(id)
    expect([missingLogin, resolved.missingRefs]).toEqual([undefined, []])
    const { effectiveKeyId, effectivePassword } = resolved
    const key = keys.find(({ id: keyId }) => keyId === effectiveKeyId.value)
    found.push([hops[0]?.host.label, key?.publicKey, effectivePassword.value].filter(Boolean).join(' '))
  }
  return found.toSorted()
}

async function join(...devices: FolderDevice[]) {
  const location = temporaryFolder()
  for (const device of devices) await enable(device, location)
  for (const { folderSync } of [...devices, ...devices]) await folderSync.syncNow()
}

async function computers(syncCredentials: boolean) {
  const [first, second] = [await openFolderDevice(), await openFolderDevice()]
  for (const { app } of [first, second]) {
    onTestFinished(() => app.close())
    await app.settings.set({ 'sync.syncCredentials': syncCredentials })
  }
  return { first, second }
}

const ONE = ['gate one', 'one']
const TWO = ['gate two', 'two']
const WITHOUT_KEY = ['', 'gate']

test.each<[what: string, syncCredentials: boolean, key: string, password: string, first: string[], second: string[]]>([
  ['the same key', true, 'one', '', ONE, ONE],
  ['the same key that stays there', false, 'one', '', ONE, ONE],
  ['another key', true, 'two', '', [...ONE, ...TWO], [...ONE, ...TWO]],
  ['another key that stays there', false, 'two', '', [...ONE, ...WITHOUT_KEY], [...TWO, ...WITHOUT_KEY]],
  ['a password that stays there', false, 'one', 'hunter2', ['gate', ...ONE], ['gate', 'gate one hunter2', 'one']],
])('after a computer has joined with %s, each host has the login that it had', async (_, ...given) => {
  const [syncCredentials, key, password, ofFirst, ofSecond] = given
  const { first, second } = await computers(syncCredentials)
  await save(first, { publicKey: 'one' })
  await save(second, { publicKey: key }, password || undefined)
  await join(first, second)
  expect(await logins(first)).toEqual(ofFirst.toSorted())
  expect(await logins(second)).toEqual(ofSecond.toSorted())
})

test('what a linked file brings never becomes one with a saved host', async () => {
  const { first, second } = await computers(true)
  for (const { app } of [first, second]) await app.entities.save(hostIn(await app.vaults.personal()))
  await second.app.entities.save(hostIn(await second.app.vaults.personal()), { localOnly: true })
  await join(first, second)
  const counts = [first, second].map(async ({ app }) => (await app.entities.listAll('host')).length)
  expect(await Promise.all(counts)).toEqual([1, 2])
})

test.each([
  ['192.0.2.1', ['gate', 'gate', 'web']],
  // Each network may have one there.
  ['192.168.1.1', ['gate', 'gate', 'web', 'web']],
])(
  'after joining, a jump host at %s with another note and password makes others of those behind it only in doubt',
  async (address, expected) => {
    const { first, second } = await computers(true)
    for (const { app } of [first, second]) {
      const vault = await app.vaults.personal()
      const edited = app === first.app ? {} : { notes: 'rack 4', config: { password: 'hunter2' } }
      const gate = hostIn(vault, { label: 'gate', address, ...edited })
      for (const host of [gate, hostIn(vault, { config: { hostChain: [gate.id] } })]) await app.entities.save(host)
    }
    await join(first, second)
    for (const { app } of [first, second])
      expect((await app.entities.listAll('host')).map(({ label }) => label).toSorted()).toEqual(expected)
  },
)
