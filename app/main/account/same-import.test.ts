import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Host } from '#core-model/hosts/hosts'
import type { PersonalCredential } from '#core-model/keys/credentials'
import { addHost, computer, credentials, sync } from '../../../test/main/accounts.ts'
import type { TestContainer } from '../../../test/main/container.ts'
import { credentialFor } from '../../../test/profile/records.ts'
import { startAccountServer } from '../../../test/servers/account-server.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'

const CONFIG = `
Host bastion
  HostName gate.example.com
  User ann
Host web
  HostName web.example.com
  ProxyJump bastion
  LocalForward 8080 localhost:80
Host db
  HostName db.example.com
  Port 2222
`

async function imported(device: TestContainer, path: string) {
  const { previewId } = await device.invoke('import.preview', { kind: 'ssh_config', path })
  const targetVaultId = (await device.container.app.vaults.personal()).id
  await device.invoke('import.commit', { previewId, choices: { perConflict: {}, targetVaultId } })
}

async function change(device: TestContainer, label: string, edit: (host: Host) => Host) {
  const { entities } = device.container.app
  const host = (await entities.listAll('host')).find((each) => each.label === label)!
  await entities.save(edit(host))
}

/** A login of the person's own for the host. */
async function addLogin({ container }: TestContainer, label: string, login: Partial<PersonalCredential>) {
  const { entities, vaults } = container.app
  const host = (await entities.listAll('host')).find((each) => each.label === label)!
  await entities.save(credentialFor(host, await vaults.personal(), login))
}

async function joinAccount(first: TestContainer, second: TestContainer) {
  const server = await startAccountServer()
  await first.invoke('account.signup', { ...credentials(server.url), name: 'Ada' })
  await sync(first)
  await second.invoke('account.login', credentials(server.url))
  for (const device of [second, first, second]) await sync(device)
}

async function joinFolder(...devices: [TestContainer, TestContainer]) {
  const input = { location: temporaryFolder(), label: 'shared', passphrase: 'a passphrase of several words' }
  for (const { container } of devices) await container.app.folderSync.enable(input)
  for (const { container } of [...devices, ...devices]) await container.app.folderSync.syncNow()
}

test.each([
  ['account', joinAccount],
  ['folder', joinFolder],
])('two computers that had imported the same file hold each host once after they join one %s', async (_, joinBoth) => {
  const path = join(temporaryFolder(), 'config')
  writeFileSync(path, CONFIG)
  const [first, second] = await Promise.all([computer('first').start(), computer('second').start()])
  await imported(first, path)
  await imported(second, path)
  await change(first, 'web', (host) => ({ ...host, notes: 'of the first' }))
  await change(second, 'bastion', (host) => ({ ...host, notes: 'of the second' }))
  // Another login makes it another host.
  await change(first, 'db', (host) => ({ ...host, config: { ...host.config, username: 'ann' } }))
  await change(second, 'db', (host) => ({ ...host, config: { ...host.config, username: 'root' } }))
  await addHost(second, 'own')
  await addLogin(first, 'web', { username: 'ann' })
  await addLogin(second, 'web', { password: 'for the user of the host' })

  await joinBoth(first, second)
  for (const { container } of [first, second]) {
    const { entities, hosts } = container.app
    const all = await entities.listAll('host')
    const lines = all.map(({ label, notes, config }) => [label, notes, config.username].join(' ').trim())
    expect(lines.toSorted((a, b) => a.localeCompare(b))).toEqual([
      'bastion of the second ann',
      'db  ann',
      'db  root',
      'own',
      'web of the first',
    ])
    const web = all.find(({ label }) => label === 'web')!
    expect(await hosts.buildConnectContext(web.id)).toMatchObject({ hops: [{ host: { label: 'bastion' } }] })
    expect(await entities.listAll('port_forward_rule')).toMatchObject([{ hostId: web.id }])
    expect(await entities.listAll('group')).toHaveLength(1)
    const logins = (await entities.listAll('personal_credential')).map(({ username, password }) => [username, password])
    expect(new Set(logins)).toEqual(
      new Set([
        ['ann', undefined],
        [undefined, 'for the user of the host'],
      ]),
    )
  }
})
