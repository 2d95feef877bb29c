/*
 * Runs the cloud sync against a local server that answers like the EC2 API, and compares the hosts
 * in the profile with the instances in the answer. Each test sets `aws.pages` or `aws.status`,
 * calls `sync`, and reads the hosts as sorted "label address" strings. `aws` is shared with the
 * running server, so a change applies to its next answer. The central rule is that a host is
 * removed only when a complete, valid answer shows that its instance is gone.
 */
import { expect, test } from 'vitest'
import { idFromText } from '#core-model/records/stamps'
import { containerForTest } from '../../../test/main/container.ts'
import { groupIn, hostIn, vaultWith } from '../../../test/profile/records.ts'
import { startHttpServer } from '../../../test/servers/http.ts'

const instance = (id: string, fields = '') => `<item><instanceId>${id}</instanceId>${fields}</item>`
/**
 * `more` comes after the list of instances, which is where the token for the next page belongs.
 */
const page = (instances: string, more = '') =>
  `<?xml version="1.0"?><DescribeInstancesResponse xmlns="http://ec2.amazonaws.com/doc/2016-11-15/"><reservationSet>
<item><groupSet/><instancesSet>${instances}</instancesSet></item></reservationSet>${more}</DescribeInstancesResponse>`

const KEYS = { accessKeyId: 'AKID', secretAccessKey: 'secret', region: 'eu-west-1' }

async function start() {
  const aws = { status: 200, pages: [page(instance('i-1'))] }
  const { fetch } = await startHttpServer(({ url = '', headers }, response) => {
    // The credential scope in the header must name the access key and one of the two regions.
    // Otherwise the answer is 401, so requests without the stored keys fail.
    const isSigned = /AKID\/\d{8}\/(eu|us)-west-1\/ec2/.test(headers.authorization ?? '')
    // The token is the index of the page: a request without one gets page 0, and `NextToken=1`
    // gets page 1.
    response.writeHead(isSigned ? aws.status : 401).end(aws.pages[Number(/NextToken=(\d)/.exec(url)?.[1] ?? 0)])
  })
  const { invoke, container } = await containerForTest({ fetch })
  const { entities, vaults } = container.app
  const vault = await vaults.personal()
  // This group has sync turned on but no credentials, so refreshing it fails. The tests that need
  // a clean refresh delete it first.
  const keyless = await entities.save(groupIn(vault, { cloudSync: { provider: 'aws-ec2', enabled: true } }))
  const { id: groupId } = await entities.save(groupIn(vault))
  await invoke('cloud.credentials.set', { groupId, ...KEYS })
  const hosts = async () => (await entities.listAll('host')).map(({ label, address }) => `${label} ${address}`).sort()
  const sync = () => invoke('cloud.group.sync', { groupId })
  return { aws, invoke, container, entities, groupId, keyless, hosts, sync }
}

test('a group contains the instances of all pages, once each, and keeps changes by the person', async () => {
  const { aws, entities, hosts, sync } = await start()
  const named =
    '<tagSet><item><key>x</key><value>y</value></item><item><key>Name</key><value>R&amp;D</value></item></tagSet>'
  const addresses = '<privateIpAddress>10.0.0.1</privateIpAddress><ipAddress>192.0.2.1</ipAddress>'
  aws.pages = [page(instance('i-1', addresses + named), '<nextToken>1</nextToken>'), page(instance('i-2'))]
  // Two syncs at the same time must still give one host for each instance.
  const [{ added }] = await Promise.all([sync(), sync()])
  // The first instance shows that the public address wins over the private one, and that the label
  // comes from the `Name` tag with `&amp;` decoded. The second has neither, so its id serves as
  // both.
  expect(await hosts()).toEqual(['R&D 192.0.2.1', 'i-2 i-2'])

  const first = (await entities.listAll('host')).find(({ id }) => id === added[0])!
  await entities.save({ ...first, label: 'mine' })
  // The instance has lost its public address and `i-2` is gone. The sync updates the address and
  // removes the second host, but keeps the label that the person chose.
  aws.pages = [page(instance('i-1', '<privateIpAddress>10.0.0.1</privateIpAddress>'))]
  expect(await sync()).toEqual({ added: [], removed: [added[1]] })
  expect(await hosts()).toEqual(['mine 10.0.0.1'])

  // A stopped instance still exists, so its host stays and keeps its last address. A stopped
  // instance without a host, here `i-3`, does not get one.
  const stopped = '<instanceState><code>80</code><name>stopped</name></instanceState>'
  aws.pages = [page(instance('i-1', stopped) + instance('i-3', stopped))]
  expect(await sync()).toEqual({ added: [], removed: [] })
  expect(await hosts()).toEqual(['mine 10.0.0.1'])
})

test('an instance has one host, wherever the person moves it, and takes no copy with it', async () => {
  const { aws, entities, groupId, hosts, sync } = await start()
  const at = (address: string) => [page(instance('i-1', `<ipAddress>${address}</ipAddress>`))]
  aws.pages = at('192.0.2.1')
  const { added } = await sync()
  const host = (await entities.listAll('host'))[0]!
  // The folder lies inside the synced group. The host that moves there still follows its instance
  // to the new address, while the copy keeps the old one, because it doesn't belong to the
  // instance.
  const folder = await entities.save(groupIn({ id: host.vaultId }, { parentGroupId: groupId }))
  await entities.duplicate(host.id)
  await entities.save({ ...host, parentGroupId: folder.id })
  aws.pages = at('192.0.2.2')
  expect(await sync()).toEqual({ added: [], removed: [] })
  expect(await hosts()).toEqual(['i-1 (copy) 192.0.2.1', 'i-1 192.0.2.2'])

  await entities.save({ ...host, parentGroupId: groupId })
  aws.pages = [page('')]
  expect(await sync()).toEqual({ added: [], removed: added })
  expect(await hosts()).toEqual(['i-1 (copy) 192.0.2.1'])
  // Another device that refreshes at the same time creates the same record.
  aws.pages = at('192.0.2.1')
  // The id comes from the vault and the instance, so the new host has the same id as the one
  // removed before.
  expect(await sync()).toEqual({ added, removed: [] })
})

test('an instance has its host even if another vault has a record with the id that it would get', async () => {
  const { container, entities, hosts, sync } = await start()
  const { id } = await container.app.vaults.personal()
  const team = vaultWith('edit')
  await entities.context.store.upsertVault(team)
  // This is the id that the sync would choose for `i-1`, already taken by a host in another vault.
  // The sync has to use a different one, and the second sync must recognize that host instead of
  // adding another.
  await entities.save(hostIn(team, { id: idFromText(`${id} i-1`), label: 'other' }))
  await sync()
  expect(await hosts()).toEqual(['i-1 i-1', 'other web.example.com'])
  expect(await sync()).toEqual({ added: [], removed: [] })
})

test('a changed filter or region brings other hosts, and deletes none that still exists', async () => {
  const { aws, entities, groupId, hosts, sync } = await start()
  const named = (name: string) => `<tagSet><item><key>Name</key><value>${name}</value></item></tagSet>`
  aws.pages = [page(instance('i-1', named('db-1')))]
  await sync()
  const choose = async (choice: { filter?: string; regions?: string[] }) => {
    const group = await entities.require(groupId)
    if (group.type === 'group') await entities.save({ ...group, cloudSync: { ...group.cloudSync!, ...choice } })
    return sync()
  }
  aws.pages = [page(instance('i-1', named('db-1')) + instance('i-2', named('web-1')) + instance('i-3'))]
  // The first filter matches no name, yet `db-1` stays because its instance is still in the
  // answer. The second matches only `web-1`; `i-3` has no name and stays out.
  expect((await choose({ filter: 'wbe-*' })).added).toEqual([])
  expect((await choose({ filter: 'web-?' })).added).toHaveLength(1)
  aws.pages = [page('')]
  // An empty list for the new region says nothing about instances in the old one, so their hosts
  // stay.
  expect(await choose({ regions: ['us-west-1'] })).toEqual({ added: [], removed: [] })
  expect(await hosts()).toEqual(['db-1 i-1', 'web-1 i-2'])
})

test('an answer that is an error, truncated or no list deletes no host', async () => {
  const { aws, hosts, sync } = await start()
  await sync()
  // In order: an error status with a valid list, a page that is no list, a list cut off within its
  // last tag, and a second page that is empty after a good first one. If any of these counted as
  // an empty list, the host would be deleted.
  const answers: (typeof aws)[] = [
    { status: 403, pages: [page('')] },
    { status: 200, pages: ['<html>Please log in</html>'] },
    { status: 200, pages: [page('').slice(0, -5)] },
    { status: 200, pages: [page('', '<nextToken>1</nextToken>'), ''] },
  ]
  for (const answer of answers) {
    Object.assign(aws, answer)
    await expect(sync()).rejects.toMatchObject({ code: 'CLOUD_API_ERROR' })
  }
  expect(await hosts()).toEqual(['i-1 i-1'])
})

test('a group that always fails does not delay the refresh of the others', async () => {
  const { aws, container, hosts } = await start()
  // Every refresh ends with the error of the group without credentials, whichever other group it
  // has also handled.
  const tick = () => expect(container.cloud().refreshDue()).rejects.toThrow('This group has no credentials')
  await tick()
  await tick()
  // The host can only come from the first two ticks. It also survives this one, so the group was
  // not refreshed again so soon; the empty list would have removed it.
  aws.pages = [page('')]
  await tick()
  expect(await hosts()).toEqual(['i-1 i-1'])
})

test('a refresh does not change the group that other devices have, and is not repeated too early', async () => {
  const { aws, container, entities, groupId, keyless, invoke, sync } = await start()
  await entities.delete([keyless.id])
  await sync()
  const before = await entities.require(groupId)
  aws.pages = [page(instance('i-1') + instance('i-2'))]
  // The group was synced a moment ago and is not due, so the new instance is not seen yet. The
  // explicit sync below doesn't wait and adds it.
  await container.cloud().refreshDue()
  expect(await entities.listAll('host')).toHaveLength(1)
  await sync()
  expect(await entities.listAll('host')).toHaveLength(2)
  // The time of the refresh is reported by the status but is not part of the group record, which
  // would otherwise change with each refresh.
  expect(await entities.require(groupId)).toEqual(before)
  expect(await invoke('cloud.credentials.status', { groupId })).toEqual({
    configured: true,
    refreshedAt: expect.any(Number),
  })
})

test('credentials are stored only with a valid region, and until they are cleared', async () => {
  const { invoke, groupId, keyless } = await start()
  const isConfigured = async (id: string) => (await invoke('cloud.credentials.status', { groupId: id })).configured
  const refused = invoke('cloud.credentials.set', { ...KEYS, groupId: keyless.id, region: 'evil.example/' })
  await expect(refused).rejects.toThrow('There is no AWS region')
  // The refused call has stored nothing, while the group from `start` still has its keys.
  expect([await isConfigured(keyless.id), await isConfigured(groupId)]).toEqual([false, true])
  await invoke('cloud.credentials.clear', { groupId })
  expect(await isConfigured(groupId)).toBe(false)
})
