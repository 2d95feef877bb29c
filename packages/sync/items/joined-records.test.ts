import { expect, onTestFinished, test } from 'vitest'
import type { SshKey } from '#core-model/keys/credentials'
import { enable, type FolderDevice, openFolderDevice } from '../../../test/profile/folder-trial.ts'
import { groupIn, hostIn, keyIn } from '../../../test/profile/records.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'

/** A machine behind a jump host, as both computers have it, but with other ids. */
async function save({ app }: FolderDevice, key: Partial<SshKey>, password: string | undefined) {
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

const NONE = ['', 'gate']

test.each<[string, boolean, key: string, password: string | undefined, first: string[], second: string[]]>([
  ['the same key', true, 'one', undefined, ['gate one', 'one'], ['gate one', 'one']],
  ['the same key, which stays on each computer,', false, 'one', undefined, ['gate one', 'one'], ['gate one', 'one']],
  [
    'another key',
    true,
    'two',
    undefined,
    ['gate one', 'gate two', 'one', 'two'],
    ['gate one', 'gate two', 'one', 'two'],
  ],
  [
    'another key, which stays there,',
    false,
    'two',
    undefined,
    [...NONE, 'gate one', 'one'],
    [...NONE, 'gate two', 'two'],
  ],
  [
    'a password that stays there',
    false,
    'one',
    'hunter2',
    ['gate', 'gate one', 'one'],
    ['gate', 'gate one hunter2', 'one'],
  ],
])('a computer that joins with %s', async (_, syncCredentials, key, password, ofFirst, ofSecond) => {
  const [first, second] = [await openFolderDevice(), await openFolderDevice()]
  const location = temporaryFolder()
  for (const device of [first, second]) {
    onTestFinished(() => device.app.close())
    await device.app.settings.set({ 'sync.syncCredentials': syncCredentials })
  }
  await save(first, { publicKey: 'one' }, undefined)
  await save(second, { publicKey: key }, password)
  for (const device of [first, second]) await enable(device, location)
  for (const { folderSync } of [first, second, first]) await folderSync.syncNow()
  expect(await logins(first)).toEqual(ofFirst)
  expect(await logins(second)).toEqual(ofSecond)
})
