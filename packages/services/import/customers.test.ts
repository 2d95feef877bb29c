/*
 * Checks that importing, exporting and moving hosts keeps customers apart when their hosts share
 * names and addresses. The tests work through a real profile: lists are previewed, conflicts are
 * answered by draft id, and the result is committed by its preview id. What was stored is then
 * judged through connect contexts, host chains, exported text or the commit's counts. The last
 * test replays months of lists in a random but repeatable order and compares the stored hosts with
 * a model kept beside them.
 */
import { expect, test } from 'vitest'
import type { ConflictChoice, ImportKind } from '#core-model/records/import-records'
import { openProfile } from '../../../test/profile/profile.ts'
import { groupIn, hostIn, keyIn } from '../../../test/profile/records.ts'
import { moveEntities, undoMove } from '../copy/copy.ts'
import { moveToGroup } from '../hosts/host-edits.ts'

/**
 * The gateway address is what tells the customers apart later: `machines` returns it as the
 * address of the first hop.
 */
const CUSTOMERS = { north: '192.0.2.1', south: '192.0.2.2' }

/**
 * `web` and `router` get the same address in both files, so only the key file and the jump host
 * show whose they are.
 */
const configOf = (customer: keyof typeof CUSTOMERS) => `
  Host gate-${customer}
    HostName ${CUSTOMERS[customer]}
  Host web router
    HostName 10.50.1.1
    User root
    IdentityFile ~/${customer}
    ProxyJump gate-${customer}`

test('two customers have the same names and addresses: whatever is imported, each host stays the machine that it was', async () => {
  // The key text also serves as fingerprint, so different texts count as different keys without
  // real key material.
  const profile = await openProfile(':memory:', {
    parseKey: async ({ content }) => ({ ...keyIn(profile.personal), privateKey: content, fingerprintSha256: content }),
  })
  const { app, entities, personal, team } = profile
  // Gives the same answer to every conflict. The commit refers to the preview by its id, so the
  // preview has to come first.
  const importAll = async (kind: ImportKind, content: string, choice: ConflictChoice) => {
    // Returns the path itself as the file's content. The private key of an imported host is
    // therefore `~/north` or `~/south`, which shows whose key it got.
    const readFile = async (path: string) => (/^~\/\w+$/.test(path) ? path : null)
    const { previewId, conflicts } = await app.importer.preview(kind, { content }, { readFile })
    const perConflict = Object.fromEntries(conflicts.map(({ draftId }) => [draftId, choice]))
    return app.importer.commit(previewId, { perConflict, targetVaultId: personal.id })
  }
  // Each row is label, gateway address, private key and id. The sort is stable, so hosts with
  // equal labels stay in the order in which they are listed. The id comes last so that `slice(0,
  // 3)` can drop it.
  const machines = async () => {
    const hosts = (await entities.listAll('host')).toSorted((a, b) => a.label.localeCompare(b.label))
    const contexts = await Promise.all(hosts.map(({ id }) => app.hosts.buildConnectContext(id)))
    return contexts.map(({ hops, keys }, index) => {
      return [hosts[index]!.label, hops[0]?.host.address, keys[0]?.privateKey, hosts[index]!.id]
    })
  }

  // One after the other, since the second file must meet the saved hosts of the first. With
  // `skip`, a southern host taken for a northern one would be left out, and fewer than six rows
  // would follow.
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

  // Both exports are taken before the move below, so they still describe the old places. The
  // heading and the title are split off because they must stay first when the rest is reversed.
  const [heading, ...rows] = (await app.exporter.csv()).trimEnd().split('\r\n')
  const [title, ...blocks] = (await app.exporter.sshConfig()).split('\n\n')
  const sorted = groupIn(personal)
  await entities.save(sorted)
  // Moves only `router` and `web` of the south: a gateway has no hop itself, so its `way` is
  // undefined and it stays.
  await moveToGroup(
    entities,
    before.flatMap(([, way, , id]) => (way === CUSTOMERS.south ? id! : [])),
    sorted.id,
  )
  // Reversed, so that hosts matched merely by their order in the file would end up with the wrong
  // customer.
  for (const [kind, content] of [
    ['csv', [heading, ...rows.toReversed()].join('\r\n')],
    ['ssh_config', [title, ...blocks.toReversed()].join('\n\n')],
  ] as const) {
    expect(await importAll(kind, content, 'replace')).toMatchObject({ created: {}, updated: 6, warnings: [] })
    // The ids are compared too: each host must be the same record as before, not an equal one
    // under another id.
    expect(await machines()).toEqual(before)
  }

  const ids = before.map(([, , , id]) => id!)
  const move = await moveEntities(entities, { ids, targetVaultId: team.id, linkMode: 'move-links' })
  // Compares without ids and order. A gateway becomes `gate-north,,` because `join` writes
  // undefined as empty text.
  const withoutId = (all: typeof before) => new Set(all.map((machine) => machine.slice(0, 3).join()))
  expect(withoutId(await machines())).toEqual(withoutId(before))
  await undoMove(entities, move)
  expect(await machines()).toEqual(before)
})

test('a name in an exported ssh_config never becomes that of another customer, whoever comes or goes', async () => {
  const { app, entities, personal, save } = await openProfile()
  const customers = ['North', 'South & Sons', 'East'].map((name) => groupIn(personal, { name }))
  const gates = customers.map(({ id }, at) =>
    hostIn(personal, { label: 'gw', address: `192.0.2.${at}`, parentGroupId: id }),
  )
  // The chain refers to the gateway by id, as all three gateways have the label `gw`.
  const hosts = gates.map(({ id, parentGroupId }) =>
    hostIn(personal, { label: 'web', address: '10.0.0.1', parentGroupId, config: { hostChain: [id] } }),
  )
  // Reduces each block to its names, such as `East-web > East-gw`, or `East-gw` for a host without
  // a jump. The first block is dropped because it holds no host.
  const exported = async () => {
    const [, ...blocks] = (await app.exporter.sshConfig()).split('\n\n')
    return blocks.map((block) => block.match(/(?<=^Host |ProxyJump ).+/gm)!.join(' > ')).toSorted()
  }
  await save(...customers, ...gates, ...hosts)
  const all = ['East', 'North', 'South_Sons'].flatMap((name) => [`${name}-gw`, `${name}-web > ${name}-gw`])
  expect(await exported()).toEqual(all)
  // With one customer gone there are fewer namesakes, yet the names of the others must keep their
  // prefixes.
  await entities.delete([hosts[0]!.id, gates[0]!.id])
  expect(await exported()).toEqual(all.filter((name) => !name.startsWith('North')))
})

test.each([
  ['a company without groups', '', ['192.0.2.1']],
  ['one of two customers', 'North', []],
])('the next list of %s changes the hosts that it means, and no others', async (_, group, oldGates) => {
  const { app, personal } = await openProfile()
  // Writes a row for each gateway, but `web` jumps only through `gate`.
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
  // An empty group stays empty here, so in the first case neither company has one.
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
  // No conflict is answered, although the saved `gw` has the same name and address as the one in
  // the file.
  await app.importer.commit(previewId, { perConflict: {}, targetVaultId: personal.id })
  const db = (await app.entities.listAll('host')).find(({ label }) => label === 'db')!
  const { hops } = await app.hosts.buildConnectContext(db.id)
  // Also checks that there is exactly one hop. A password here would mean that `db` goes through
  // the gateway of South.
  expect(hops.map(({ resolved }) => resolved.effectivePassword.value)).toEqual([null])
})

test('a jump column may name a row of the list or a saved host, each the one of its own customer', async () => {
  const { app, entities, personal, save } = await openProfile()
  const login = { username: 'ops', password: 'hunter2' }
  const south = groupIn(personal, { name: 'South' })
  const saved = hostIn(personal, {
    label: 'Office gateway',
    address: '192.168.1.1',
    parentGroupId: south.id,
    config: login,
  })
  await save(south, saved)
  // North brings its own gateway with the name and address of the saved one in South. East has
  // none, so its jump address must not lead to either of them.
  const content = `name,ip,folder,jump
Office gateway,192.168.1.1,North,
north,10.0.0.5,North,Office gateway
south,10.0.0.5,South,Office gateway
address,10.0.0.6,South,ops@192.168.1.1
nobody,10.0.0.7,East,ops@192.168.1.1`
  const { previewId, draft } = await app.importer.preview('csv', { content })
  expect(draft.hosts.map(({ label }) => label)).toEqual(['Office gateway', 'north', 'south', 'address', 'nobody'])
  await app.importer.commit(previewId, { perConflict: {}, targetVaultId: personal.id })
  const hosts = await entities.listAll('host')
  const hopOf = (label: string) => hosts.find((host) => host.label === label)!.config.hostChain![0]
  const north = hosts.find((host) => host.label === 'Office gateway' && host.id !== saved.id)!
  expect(['north', 'south', 'address'].map(hopOf)).toEqual([north.id, saved.id, saved.id])
  expect([north.id, saved.id]).not.toContain(hopOf('nobody'))
})

test('hosts of the own list that were sorted into other groups are not added again, whatever else has changed', async () => {
  const { app, entities, personal, save } = await openProfile()
  // The folder is the first two letters of the name: `web1` and `web2` share `we`, and `db` has
  // its own. The passwords change with each month, so they cannot identify a host.
  const importList = async (month: number, user = '') => {
    const rows = ['web1', 'web2', 'db'].map(
      (name, at) => `${name},10.0.0.${at},${user},${name} ${month},${name.slice(0, 2)}`,
    )
    const content = ['name,ip,user,password,folder', ...rows].join('\n')
    const { previewId } = await app.importer.preview('csv', { content })
    return app.importer.commit(previewId, { perConflict: {}, targetVaultId: personal.id })
  }
  expect(await importList(1)).toMatchObject({ created: { host: 3 } })
  const production = groupIn(personal, { config: { username: 'ann' } })
  await save(production)
  const web1 = (await entities.listAll('host')).find(({ label }) => label === 'web1')!
  await moveToGroup(entities, [web1.id], production.id)
  expect(await importList(2)).toMatchObject({ created: {}, skipped: 3 })
  // After this rename only `db` still lies in a group that its folder column names.
  for (const group of await entities.listAll('group')) if (group.name === 'we') await save({ ...group, name: 'Web' })
  expect(await importList(3, 'ann')).toMatchObject({ created: {}, skipped: 3 })
})

/** Seeded, so that a failure can be repeated. */
function randomOf(seed: number) {
  let state = seed
  // Returns a whole number from 0 to `limit - 1`: a state of 2 ** 30 with a limit of 5 gives 2.
  // The product can exceed 2 ** 53 and is then rounded, but in the same way for the same seed.
  const below = (limit: number): number => {
    state = (state * 1103515245 + 12345) % 2 ** 31
    return Math.floor((state / 2 ** 31) * limit)
  }
  const pick = <Item>(items: readonly Item[]): Item => items[below(items.length)]!
  return { below, pick }
}

// The test's name shows the seed. Putting that number in place of the random one repeats a failed
// run.
test.each([Math.floor(Math.random() * 2 ** 31)])(
  'three customers have the same names, addresses and logins: after months of lists, each has what its own say (%i)',
  async (seed) => {
    const { below, pick } = randomOf(seed)
    const { app, entities, personal, save } = await openProfile()
    // An empty address means that the customer has no gateway; the loops below rely on its being
    // falsy.
    const gates = new Map([
      ['North', ''],
      ['South', '198.51.100.1'],
      ['East', '192.168.1.1'],
    ])
    const names = ['router', 'web1', 'web2', 'db', 'fw']
    const customers = [...gates.keys()].map((name) => ({
      name,
      passwords: new Map(names.map((host) => [host, `${name} ${host} 0`])),
    }))
    const importList = async (rows: string[]) => {
      const content = ['name,ip,user,password,folder,jump', ...rows].join('\n')
      const { previewId, conflicts } = await app.importer.preview('csv', { content })
      // "Replace" for all leaves out what lies elsewhere.
      const replaced = conflicts.filter(({ isElsewhere }) => !isElsewhere)
      const perConflict = Object.fromEntries(replaced.map(({ draftId }) => [draftId, 'replace' as const]))
      await app.importer.commit(previewId, { perConflict, targetVaultId: personal.id })
    }
    const listOf = ({ passwords }: (typeof customers)[number], folder: string, jump: string) =>
      Array.from(passwords, ([host, password]) => [host, `${host}.local`, 'admin', password, folder, jump].join())

    for (const customer of customers) await importList(listOf(customer, `Customers/${customer.name}`, ''))
    // The gateway is set on the group, so hosts inherit a way that their first lists did not
    // mention. The parent group `Customers` is not in the map and is passed over.
    for (const group of await entities.listAll('group')) {
      const address = gates.get(group.name)
      if (!address) continue
      const gate = hostIn(personal, { label: 'gateway', address, parentGroupId: group.id, config: { username: 'ops' } })
      await save(gate, { ...group, config: { hostChain: [gate.id] } })
    }

    for (let month = 1; month <= 3; month++) {
      const left = [...customers]
      while (left.length > 0) {
        const [customer] = left.splice(below(left.length), 1)
        const { name, passwords } = customer!
        // Without a folder, the first one to five names keep their passwords; with five, nothing
        // changes in that list.
        const folder = pick([`Customers/${name}`, name, ''])
        // A list without folders is recognised by the logins that have stayed.
        for (const host of names.slice(folder ? 0 : 1 + below(5))) passwords.set(host, `${name} ${host} ${month}`)
        // Only with a folder, since the expected rows place every host in its customer's group and
        // a new host has no earlier login to show whose it is.
        if (folder && below(4) === 0) passwords.set(`new${month}`, `${name} ${month}`)
        const gate = gates.get(name)
        const jump = pick(['', gate && 'gateway', gate && `ops@${gate}`])
        await importList(listOf(customer!, folder, jump ?? ''))
      }
    }

    const groups = new Map((await entities.listAll('group')).map((group) => [group.id, group]))
    const found = []
    for (const host of await entities.listAll('host')) {
      const { hops, resolved } = await app.hosts.buildConnectContext(host.id)
      const group = groups.get(host.parentGroupId ?? '')?.name
      if (host.label !== 'gateway')
        found.push([group, host.label, resolved.effectivePassword.value, hops[0]?.host.address])
    }
    // The empty address of North becomes undefined, which is what a host without hops yields
    // above.
    const expected = customers.flatMap(({ name, passwords }) =>
      Array.from(passwords, ([host, password]) => [name, host, password, gates.get(name) || undefined]),
    )
    // Sorted text makes the order irrelevant but keeps duplicates, so a host that was added twice
    // fails the comparison.
    const sorted = (rows: unknown[][]) => rows.map((row) => JSON.stringify(row)).toSorted()
    expect(sorted(found)).toEqual(sorted(expected))
  },
)
