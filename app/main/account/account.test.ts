import { expect, onTestFinished, test } from 'vitest'
import type { KdfCost } from '#crypto/kdf'
import { createAccountSync } from '#sync/account/port'
import { containerForTest, type TestContainer } from '../../../test/main/container.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { startAccountServer } from '../../../test/servers/account-server.ts'

/** The least that the server takes. */
const CHEAP: KdfCost = { opslimit: 1, memlimit: 8 * 1024 * 1024 }
const PASSWORD = 'correct horse'

const deviceOf = (deviceName: string) =>
  containerForTest({
    createSync: createAccountSync({ deviceName, platform: 'linux', appVersion: '1.0.0', kdfCost: CHEAP }),
  })

async function addHost({ container }: TestContainer, label: string, password: string) {
  const { entities, vaults } = container.app
  return entities.save(hostIn(await vaults.personal(), { label, config: { password } }))
}
const hosts = async ({ container }: TestContainer) =>
  (await container.app.entities.list('host')).map(({ label, config }) => [label, config.password]).toSorted()

test('hosts from before and after the sign-up are on the second device, with their passwords', async () => {
  const server = await startAccountServer()
  const credentials = { serverUrl: server.url, email: 'ada@example.com', password: PASSWORD }
  const first = await deviceOf('first')
  await addHost(first, 'before', 'one')
  console.log(await first.invoke('account.signup', { ...credentials, name: 'Ada' }))
  await addHost(first, 'after', 'two')
  console.log(await first.invoke('sync.now'))
  const second = await deviceOf('second')
  await addHost(second, 'own', 'three')
  console.log(await second.invoke('account.login', credentials))
  console.log(await second.invoke('sync.now'))
  console.log(await first.invoke('sync.now'))
  const all = [
    ['after', 'two'],
    ['before', 'one'],
    ['own', 'three'],
  ]
  expect(await hosts(second)).toEqual(all)
  expect(await hosts(first)).toEqual(all)
})
