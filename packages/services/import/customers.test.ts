import { expect, test } from 'vitest'
import type { ConflictChoice, ImportKind } from '#core-model/records/import-records'
import { openProfile } from '../../../test/profile/profile.ts'
import { groupIn, hostIn, keyIn } from '../../../test/profile/records.ts'
import { moveEntities, undoMove } from '../copy/copy.ts'
import { moveToGroup } from '../hosts/host-edits.ts'

const CUSTOMERS = { north: '192.0.2.1', south: '192.0.2.2' }

const configOf = (customer: keyof typeof CUSTOMERS) => `
  Host gate-${customer}
    HostName ${CUSTOMERS[customer]}
  Host web router
    HostName 10.50.1.1
    User root
    IdentityFile ~/${customer}
    ProxyJump gate-${customer}`

test('two customers have the same names and addresses: whatever is imported, each host stays the machine that it was', async () => {
  const profile = await openProfile(':memory:', {
    parseKey: async ({ content }) => ({ ...keyIn(profile.personal), privateKey: content, fingerprintSha256: content }),
  })
  const { app, entities, personal, team } = profile
  const importAll = async (kind: ImportKind, content: string, choice: ConflictChoice) => {
    const readFile = async (path: string) => (/^~\/\w+$/.test(path) ? path : null)
    const { previewId, conflicts } = await app.importer.preview(kind, { content }, { readFile })
    const perConflict = Object.fromEntries(conflicts.map(({ draftId }) => [draftId, choice]))
    return app.importer.commit(previewId, { perConflict, targetVaultId: personal.id })
  }
  const machines = async () => {
    const hosts = (await entities.listAll('host')).toSorted((a, b) => a.label.localeCompare(b.label))
    const contexts = await Promise.all(hosts.map(({ id }) => app.hosts.buildConnectContext(id)))
    return contexts.map(({ hops, keys }, index) => {
      return [hosts[index]!.label, hops[0]?.host.address, keys[0]?.privateKey, hosts[index]!.id]
    })
  }

  for (const customer of ['north', 'south'] as const) await importAll('ssh_config', configOf(customer), 'skip')
  const before = await machines()
  expect(before.map((machine) => machine.slice(0, 3))).toEqual([
    ['gate-north', undefined, undefined],
    ['gate-south', undefined, undefined],
    ['router', CUSTOMERS.north, '~/north'],
    ['router', CUSTOMERS.south, '~/south'],
    ['web', CUSTOMERS.north, '~/north'],
    ['web', CUSTOMERS.south, '~/south'],
  ])

  const [heading, ...rows] = (await app.exporter.csv()).trimEnd().split('\r\n')
  const [title, ...blocks] = (await app.exporter.sshConfig()).split('\n\n')
  const sorted = groupIn(personal)
  await entities.save(sorted)
  await moveToGroup(
    entities,
    before.flatMap(([, way, , id]) => (way === CUSTOMERS.south ? id! : [])),
    sorted.id,
  )
  for (const [kind, content] of [
    ['csv', [heading, ...rows.toReversed()].join('\r\n')],
    ['ssh_config', [title, ...blocks.toReversed()].join('\n\n')],
  ] as const) {
    expect(await importAll(kind, content, 'replace')).toMatchObject({ created: {}, updated: 6, warnings: [] })
    expect(await machines()).toEqual(before)
  }

  const ids = before.map(([, , , id]) => id!)
  const move = await moveEntities(entities, { ids, targetVaultId: team.id, linkMode: 'move-links' })
  const withoutId = (all: typeof before) => new Set(all.map((machine) => machine.slice(0, 3).join()))
  expect(withoutId(await machines())).toEqual(withoutId(before))
  await undoMove(entities, move)
  expect(await machines()).toEqual(before)
})

test.each([
  ['a company without groups', '', ['192.0.2.1']],
  ['one of two customers', 'North', []],
])('the next list of %s changes the hosts that it means, and no others', async (_, group, oldGates) => {
  const { app, personal } = await openProfile()
  const importList = async (from: string, username: string, gate: string, others: string[] = []) => {
    const rows = [gate, ...others].map((address) => `gate,${address},root,${from},`)
    const content = ['label,address,username,group,jump', ...rows, `web,10.50.1.1,${username},${from},root@${gate}`]
    const { previewId, conflicts } = await app.importer.preview('csv', { content: content.join('\n') })
    const perConflict = Object.fromEntries(conflicts.map(({ draftId }) => [draftId, 'replace' as const]))
    return app.importer.commit(previewId, { perConflict, targetVaultId: personal.id })
  }
  const machines = async () => {
    const hosts = (await app.entities.listAll('host')).filter(({ label }) => label === 'web')
    const contexts = await Promise.all(hosts.map(({ id }) => app.hosts.buildConnectContext(id)))
    return contexts.map(({ resolved, hops }) => [resolved.effectiveUsername.value, hops[0]?.host.address])
  }

  await importList(group, 'root', '192.0.2.1')
  await importList(group && 'South', 'root', '198.51.100.1')
  await importList(group, 'ann', '192.0.2.9', oldGates)
  expect(await machines()).toEqual([
    ['ann', '192.0.2.9'],
    ['root', '198.51.100.1'],
  ])
})

test('a new host never goes through the gateway that another customer has at the same address', async () => {
  const { app, personal, save } = await openProfile()
  const south = groupIn(personal, { name: 'South' })
  const login = { username: 'admin', password: 'hunter2' }
  await save(south, hostIn(personal, { label: 'gw', address: '192.168.1.1', parentGroupId: south.id, config: login }))
  const content = `
    Host gw
      HostName 192.168.1.1
    Host db
      HostName 10.50.1.1
      ProxyJump gw`
  const { previewId } = await app.importer.preview('ssh_config', { content })
  await app.importer.commit(previewId, { perConflict: {}, targetVaultId: personal.id })
  const db = (await app.entities.listAll('host')).find(({ label }) => label === 'db')!
  const { hops } = await app.hosts.buildConnectContext(db.id)
  expect(hops.map(({ resolved }) => resolved.effectivePassword.value)).toEqual([null])
})
