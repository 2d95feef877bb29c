/*
 * Tests that computers which imported the same ssh_config separately end up with one copy of it
 * after they join one account or one shared folder, while similar machines of different customers
 * stay apart. customer writes a config with a new key, importInto imports it, and joinAccount or
 * joinFolder brings the computers together. machines turns the hosts of a computer into sorted
 * lines of text, so that the state before and after can be compared.
 */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Host } from '#core-model/hosts/hosts'
import { addHost, computer, credentials, sync } from '../../../test/main/accounts.ts'
import type { TestContainer } from '../../../test/main/container.ts'
import { startAccountServer } from '../../../test/servers/account-server.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'

/** An ssh_config of a customer, whose machines have the same names, addresses and logins as those of all others. */
function customer(gate: string): string {
  const folder = temporaryFolder()
  const [path, key] = [join(folder, 'config'), join(folder, 'id_ops')]
  // The key is new on each call, so two customers differ in their key as well as in their gateway,
  // though names, addresses and logins are the same.
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', key])
  const text = `
Host gw
  HostName ${gate}
  User ann
Host web01 db01
  HostName 10.50.1.1
  User root
  ProxyJump gw
  IdentityFile ${key}
Host web01
  LocalForward 8080 localhost:80
`
  writeFileSync(path, text)
  return path
}

async function importInto(device: TestContainer, path: string) {
  const request = { kind: 'ssh_config', path } as const
  // The config refers to a key file, which the first preview reports among the outside files
  // without leave to read it. The second preview allows these files, and its previewId is the one
  // that gets committed.
  const { outsideFiles } = await device.invoke('import.preview', request)
  const { previewId } = await device.invoke('import.preview', { ...request, allowFiles: outsideFiles })
  const targetVaultId = (await device.container.app.vaults.personal()).id
  await device.invoke('import.commit', { previewId, choices: { perConflict: {}, targetVaultId } })
}

async function change({ container }: TestContainer, label: string, edit: (host: Host) => Host) {
  const { entities } = container.app
  const host = (await entities.listAll('host')).find((each) => each.label === label)!
  await entities.save(edit(host))
}

async function joinAccount([first, ...others]: TestContainer[]) {
  const server = await startAccountServer()
  await first!.invoke('account.signup', { ...credentials(server.url), name: 'Ada' })
  await sync(first!)
  for (const device of others) {
    await device.invoke('account.login', credentials(server.url))
    await sync(device)
  }
  // The first device synced before the others had logged in, so another round brings it what they
  // have added.
  for (const device of [first!, ...others]) await sync(device)
}

async function joinFolder(devices: TestContainer[]) {
  const input = { location: temporaryFolder(), label: 'shared', passphrase: 'a passphrase of several words' }
  for (const { container } of devices) {
    await container.app.folderSync.enable(input)
    await container.app.folderSync.syncNow()
  }
  // Each device synced when it joined, and so missed what later ones put into the folder. This
  // round lets all of them catch up.
  for (const { container } of devices) await container.app.folderSync.syncNow()
}

/** Each host with the machine through which it is reached, its key and its password. */
async function machines({ container }: TestContainer): Promise<string[]> {
  const { entities, hosts } = container.app
  const lines = []
  for (const { id, label, notes } of await entities.listAll('host')) {
    // The connect context resolves the jump hosts and keys, so a host whose links were broken by
    // merging would give a different line, even if its label were still right.
    const { hops, keys, resolved } = await hosts.buildConnectContext(id)
    const way = hops.map(({ host }) => `via ${host.address}`)
    const key = keys.map(({ fingerprintSha256 }) => fingerprintSha256)
    // The order is label, notes, gateway, key, password, and empty parts are left out. The test
    // that edits the notes relies on this order.
    lines.push([label, notes, ...way, ...key, resolved.effectivePassword.value].filter(Boolean).join(' '))
  }
  return lines.toSorted((a, b) => a.localeCompare(b))
}

const start = (...names: string[]) => Promise.all(names.map((name) => computer(name).start()))

/**
 * Both ways of joining have to give the same result, so the first two tests run once for each.
 */
const WAYS = [
  ['account', joinAccount],
  ['folder', joinFolder],
] as const

test.each(WAYS)(
  'computers that had imported the same file hold all of it once after they join one %s',
  async (_, joinAll) => {
    const devices = await start('first', 'second', 'third')
    const path = customer('gate.example.com')
    for (const device of devices) await importInto(device, path)
    // Taken from the first device before anything is changed; the two edits below are made on the
    // other devices.
    const before = await machines(devices[0]!)
    await addHost(devices[1]!, 'own')
    await change(devices[2]!, 'db01', (host) => ({ ...host, notes: 'rack 4' }))

    await joinAll(devices)
    for (const device of devices) {
      // Notes come right after the label, so the line of the edited host is the old one with
      // 'db01' replaced by 'db01 rack 4'.
      const edited = before.find((line) => line.startsWith('db01'))!.replace('db01', 'db01 rack 4')
      // The edited db01 is no longer like the others, so it stays beside the untouched one. All
      // else from the three imports is there once.
      expect(await machines(device)).toEqual([...before, edited, 'own of own'].toSorted((a, b) => a.localeCompare(b)))
      const { entities } = device.container.app
      // Three computers imported one of each type, so without merging there would be three. The
      // type is passed as the message, to show which one failed.
      for (const type of ['group', 'key', 'port_forward_rule'] as const)
        expect(await entities.listAll(type), type).toHaveLength(1)
    }
  },
)

test.each(WAYS)(
  'machines of two customers that are alike stay two after their computers join one %s',
  async (_, joinAll) => {
    const devices = await start('first', 'second')
    await importInto(devices[0]!, customer('gate.one.example.com'))
    await importInto(devices[1]!, customer('gate.two.example.com'))
    // The lines of both customers together. Had two machines that look alike been merged, a line
    // would be missing afterwards.
    const before = (await Promise.all(devices.map(machines))).flat()
    await joinAll(devices)
    for (const device of devices) expect(await machines(device)).toEqual(before.toSorted((a, b) => a.localeCompare(b)))
  },
)

test('what computers of one account have imported while one of them was logged out is there once', async () => {
  const devices = await start('first', 'second')
  await joinAccount(devices)
  const [first, second] = devices
  // Read before the logout, as the address is needed to log in again.
  const { serverUrl } = await second!.invoke('account.status')
  await second!.invoke('account.logout')
  const path = customer('gate.example.com')
  for (const device of devices) await importInto(device, path)
  const before = await machines(first!)
  await sync(first!)
  await second!.invoke('account.login', credentials(serverUrl!))
  // The second device goes first, since it brings its own import along. The first one then has to
  // hear of the result without getting a second copy.
  for (const device of [second!, first!]) {
    await sync(device)
    expect(await machines(device)).toEqual(before)
  }
})
