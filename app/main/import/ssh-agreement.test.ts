// Compares import, link and export with what OpenSSH's own client makes of the same files.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newId } from '#core-model/ids'
import { parseUserHostPort } from '#import/addresses'
import { loginName } from '#import/ssh-config/login-name'
import { askSsh, writeFiles } from '../../../test/import/ssh.ts'
import { containerForTest, type TestContainer } from '../../../test/main/container.ts'
import { groupIn, hostIn, tagIn } from '../../../test/profile/records.ts'

/** "DIR" stands for the test's folder: ssh would look for a relative Include in the real home folder. */
const CONFIGS: [name: string, aliases: string, files: Record<string, string>][] = [
  [
    'spellings, quotes, comments and CRLF',
    'a b c d',
    {
      config: `Host=a # prod\r\n\tHOSTNAME = a.example # was b\r\n  Port=2222\r\n  User "build bot"\r\n#Host off\r
Host "b" 'c'\r\n  User DOM\\ann#1\r\n  HostName %h.corp\r\nHost d\r\n  User o\\'"neil x"y\r\n`,
    },
  ],
  [
    'patterns, negation and the first value',
    'web-1 web-10 db.prod bastion',
    {
      config: `Host web-?\n User www\nHost web-1 web-10 db.prod bastion\n Port 2201\nHost *.prod !db.*\n User no
Host web-1\n Port 9\n User late\n HostName fe80::1%%eth0\nHost !bastion\n User never\nHost * !bastion\n ProxyJump bastion\nHost *\n User all\n Port 7`,
    },
  ],
  [
    'Include with globs, after which the block goes on',
    'a b own deep',
    {
      config:
        'Include DIR/conf.d/[!x]* DIR/none\nUser alice\nHost own\n Include DIR/for-own\n Port 2200\nHost *\n Port 2022',
      'conf.d/2': 'Host b a\n HostName second\n User bob',
      'conf.d/1': 'Host a\n HostName first\nMatch all\nHost *\nInclude DIR/deep',
      'conf.d/x': 'Host excluded',
      'conf.d/.1.swp': 'Host hidden',
      deep: 'Host deep\n Port 1',
      'for-own': 'HostName own.example\nHost *\n Port 2300',
    },
  ],
  [
    'jump hosts',
    'gate one two uri direct command',
    {
      config: `Host gate\n HostName 10.0.0.1\n User ops\n ProxyJump none\nHost one\n ProxyJump gate # the only way
Host two\n ProxyJump root@gate:2200,[::1]:23\nHost uri\n ProxyJump ssh://me@far.example:24\nHost direct\n ProxyJump NONE
Host command\n ProxyCommand nc %h %p\nHost one two direct command\n ProxyJump ignored.example`,
    },
  ],
  [
    'Match blocks that depend on names',
    'gate db-1 db-2 web',
    {
      config: `Host gate\n HostName 10.0.0.1\nHost db-*\n HostName %h.prod\nHost db-1 db-2 web\nMatch host *.prod originalhost !db-2,*
 ProxyJump gate\n User dba\nMatch originalhost=web\n Port 2222\nMatch !all\n User never\nMatch all\n User all`,
    },
  ],
]

function loginBySsh(file: string, alias: string) {
  const loginOf = (hop: string) => {
    const { user, host, port } = parseUserHostPort(hop)
    const said = askSsh(file, host)
    return `${user ?? said['user']?.[0]}@${said['hostname']?.[0]}:${port ?? said['port']?.[0]}`
  }
  // Without a ProxyJump the list holds just the target. Each hop is asked about on its own, since
  // ssh applies the config to a jump host by its name, too.
  return [...(askSsh(file, alias)['proxyjump']?.[0]?.split(',') ?? []), alias].map(loginOf)
}

/**
 * Gives the same list from the records, in the same order and spelling, so that a test can compare
 * the two directly. A record without a username means the local login name, which ssh also falls
 * back to.
 */
async function loginByUs({ container }: TestContainer, hostId: string) {
  const { entities, hosts } = container.app
  const { hops, resolved } = await hosts.buildConnectContext(hostId)
  const host = (await entities.listAll('host')).find(({ id }) => id === hostId)!
  return [...hops, { host, resolved }].map(
    (hop) => `${hop.resolved.effectiveUsername.value ?? loginName()}@${hop.host.address}:${hop.resolved.sshPort.value}`,
  )
}

/**
 * Runs both steps of an import, where the commit refers to the preview by its id. No choice is
 * made for conflicts, so a repeated import shows what happens by default. Returns the report of
 * the commit.
 */
async function importFile(
  { invoke, container }: TestContainer,
  path: string,
  kind: 'ssh_config' | 'csv' = 'ssh_config',
) {
  const { previewId } = await invoke('import.preview', { kind, path })
  const choices = { perConflict: {}, targetVaultId: (await container.app.vaults.personal()).id }
  return invoke('import.commit', { previewId, choices })
}

// Takes one config in by both routes, import and link, and expects each to lead where ssh goes.
test.each(CONFIGS)('%s', async (_, names, files) => {
  const main = await containerForTest()
  const folder = join(main.dir, '.ssh')
  const file = join(folder, 'config')
  for (const [name, text] of Object.entries(files)) writeFiles(folder, { [name]: text.replaceAll('DIR', folder) })
  const aliases = names.split(' ')

  await importFile(main, file)
  // Has to be listed before the link is turned on, as linked hosts are records of the same type
  // and would be counted as imported ones.
  const imported = await main.container.app.entities.listAll('host')
  await main.container.app.settings.set({ 'ssh.configLink': true })
  const { hosts: linked } = await main.invoke('sshConfig.state')

  // Derived hosts are not among the aliases of the test, but they count in the next line, where
  // import and link must come to the same number.
  expect(new Set(linked.flatMap(({ alias, derived }) => (derived ? [] : alias)))).toEqual(new Set(aliases))
  expect(imported).toHaveLength(linked.length)
  for (const alias of aliases) {
    const login = loginBySsh(file, alias)
    // An imported host is found by its label and a linked one by its alias, which gives two
    // records for one name.
    const ids = [imported.find(({ label }) => label === alias)!.id, linked.find((host) => host.alias === alias)!.hostId]
    expect(await Promise.all(ids.map((id) => loginByUs(main, id))), alias).toEqual([login, login])
  }
})

// Options above the first Host line apply to the whole file, but must not reach hosts of another
// file. Host b, for example, has port 2202 and no user, so it must not become alice's.
test('the hosts of a second file inherit nothing from the first, and are listed once', async () => {
  const main = await containerForTest()
  const files = { a: 'User alice\nPort 2201\nHost a', b: 'Port 2202\nHost b', c: 'User carol\nHost c' }
  writeFiles(main.dir, files)
  // Each file is imported twice, and not directly after itself, so the second round meets hosts
  // from all three files.
  for (const name of 'abcabc') await importFile(main, join(main.dir, name))
  const hosts = await main.container.app.entities.listAll('host')
  expect(hosts).toHaveLength(3)
  for (const { id, label } of hosts) expect(await loginByUs(main, id)).toEqual(loginBySsh(join(main.dir, label), label))
})

/**
 * The path is queued before the dialog is opened, as it is the answer that the dialog gives. The
 * file is named after the format, so a second export in the same format goes to the same path.
 */
async function exportTo(main: TestContainer, format: 'sshConfig' | 'csv') {
  main.desktop.picks.push(join(main.dir, format))
  const path = (await main.invoke('dialog.saveFile', {})).path!
  await main.invoke(`export.${format}`, { path })
  return path
}

/** Both are labelled "web", and called after what tells them apart. */
const websIn = (file: string) => readFileSync(file, 'utf8').match(/(?<=^Host ).*-web$/gm)! as [string, string]

// Covers what an export has to translate: values inherited from a group, a chain of jump hosts,
// two hosts with one label and address, and labels that ssh cannot take as names.
test('ssh reads an export like the original hosts, and importing it again creates no duplicates', async () => {
  const main = await containerForTest()
  const { entities, vaults } = main.container.app
  const vault = await vaults.personal()
  const group = groupIn(vault, { config: { sshPort: 2222, username: 'ops' } })
  const gate = hostIn(vault, { label: '=Gate, "EU"', address: 'gate.example', parentGroupId: group.id })
  const inner = hostIn(vault, { label: 'inner', address: 'fe80::1%eth0', config: { username: 'in' } })
  const config = { username: 'build "bot"', hostChain: [gate.id, inner.id], env: { A: 'b c', D: "e'#" } }
  const web = hostIn(vault, { label: 'web', address: '10.0.0.5', config })
  const twin = hostIn(vault, { label: 'web', address: '10.0.0.5' })
  const wild = hostIn(vault, { label: 'why? *', address: '10.0.0.6' })
  for (const record of [group, gate, inner, web, twin, wild]) await entities.save(record)

  const file = await exportTo(main, 'sshConfig')
  // The first name belongs to the host behind the two jump hosts, the second to its twin that is
  // reached directly.
  const [alias, direct] = websIn(file)
  expect(loginBySsh(file, alias)).toEqual(await loginByUs(main, web.id))
  // Otherwise, ssh would refuse the second of two machines with one address, or share the connection to the first.
  const sharing = `Include ${file}\nControlPath %h`
  writeFiles(main.dir, { sharing })
  const apart = [alias, direct, 'inner'].map((name) => {
    const { hostkeyalias, controlpath } = askSsh(join(main.dir, 'sharing'), name)
    return [hostkeyalias?.[0], controlpath?.[0]]
  })
  // The host behind jump hosts gets a HostKeyAlias that spells out its whole way, including port
  // 2222 from the group of the gate, and no shared connection. The other two keep the ControlPath
  // of the including file, in which %h becomes their address.
  expect(apart).toEqual([
    ['[gate.example]:2222>fe80::1%eth0>10.0.0.5', undefined],
    [undefined, '10.0.0.5'],
    [undefined, 'fe80::1%eth0'],
  ])
  // Blanks, a quote and a # must arrive as part of the values, not end them.
  expect(askSsh(file, alias)['setenv']).toEqual(['A=b c', "D=e'#"])
  // ssh takes no blanks or quotes in the name of a host.
  expect([askSsh(file, '=Gate_EU_')['hostname'], askSsh(file, 'why_')['hostname']]).toEqual([
    ['gate.example'],
    ['10.0.0.6'],
  ])
  // Five hosts were saved and all five are recognized in both formats. The count of created hosts
  // is then undefined, not 0.
  for (const report of [await importFile(main, file), await importFile(main, await exportTo(main, 'csv'), 'csv')])
    expect([report.created.host, report.skipped, report.warnings]).toEqual([undefined, 5, []])
  // The twin shares label and address with the other host but has no username, and must not have
  // received one from it.
  expect(await entities.get(twin.id)).not.toHaveProperty('config.username')

  await entities.delete([gate.id])
  // With only a Telnet port, this host gets no block in the export. ssh then repeats the alias as
  // host name instead of giving 10.0.0.7.
  await entities.save(hostIn(vault, { label: 'switch', address: '10.0.0.7', config: { telnetPort: 23 } }))
  const later = await exportTo(main, 'sshConfig')
  // The chain still names the deleted gate. A name under the reserved domain .invalid takes its
  // place, so that ssh fails there instead of going straight to the next hop.
  expect(askSsh(later, websIn(later)[0])['proxyjump']).toEqual(['missing-jump-host.invalid,inner'])
  // ssh cannot connect to it.
  expect(askSsh(later, 'switch')['hostname']).toEqual(['switch'])
})

// Compares where hosts lead before and after the trip through a file. The comparison goes by
// label, since records made by an import need not have the same ids.
test.each(['sshConfig', 'csv'] as const)(
  'an export (%s) leads to the same machines in an empty profile',
  async (format) => {
    const main = await containerForTest()
    const vault = await main.container.app.vaults.personal()
    const proxy = { type: 'http', host: 'fe80::1%eth0', port: 3128, username: 'ann' } as const
    const gate = hostIn(vault, { label: 'gate', address: 'gate.example' })
    // The jump host is in the group that it serves.
    const group = groupIn(vault, { config: { hostChain: [gate.id], proxy, sshPort: 2222 } })
    const inside = hostIn(vault, { label: 'inside', parentGroupId: group.id })
    const behind = hostIn(vault, { label: 'behind', config: { hostChain: [gate.id] } })
    // Its chain names an id that no record has.
    const lost = hostIn(vault, { label: 'lost', config: { hostChain: [newId()] } })
    const elsewhere = hostIn(vault, {
      label: 'elsewhere',
      config: { hostChain: [gate.id], proxy: { ...proxy, port: 1 } },
    })
    // The gate and the group refer to each other, so the gate is saved without its group first,
    // and again once the group exists.
    await main.container.app.entities.save(gate)
    for (const record of [group, { ...gate, parentGroupId: group.id }, inside, behind, lost, elsewhere])
      await main.container.app.entities.save(record, { verbatim: true })

    const other = await containerForTest()
    await importFile(other, await exportTo(main, format), format === 'csv' ? 'csv' : 'ssh_config')
    // Maps each label to its jump hosts, its port and the proxy in use, or to "nowhere" if no way
    // can be built. An error becomes a value here, so that a host that fails on both sides counts
    // as equal.
    const routesOf = async ({ container }: TestContainer) => {
      const { entities, hosts } = container.app
      const routes = (await entities.listAll('host')).map(async ({ id, label }) => {
        const context = await hosts.buildConnectContext(id).catch((error: Error) => error)
        if (context instanceof Error) return [label, 'nowhere']
        const { hops, resolved } = context
        // The proxy of the target comes before those of its hops, and the first that is set is
        // taken. Without one the result is null.
        const proxies = [resolved, ...hops.map((hop) => hop.resolved)].map((leg) => leg.proxy.value)
        const [first = null] = proxies.filter(Boolean)
        return [label, hops.map(({ host }) => host.label), resolved.sshPort.value, first]
      })
      return Object.fromEntries((await Promise.all(routes)).map(([label, ...route]) => [label, route]))
    }
    const routes = await routesOf(main)
    // The gate inherits a chain that consists of itself. It must come out with no hops, but with
    // the port and the proxy of the group.
    expect(routes['gate']).toEqual([[], 2222, proxy])
    // A missing jump host must stop the connection, not shorten the way.
    expect(routes['lost']).toEqual(['nowhere'])
    // An ssh_config cannot say that a jump host is reached through another proxy for this host alone.
    if (format === 'sshConfig') routes['elsewhere'] = ['nowhere']
    expect(await routesOf(other)).toEqual(routes)
  },
)

// Saves hosts whose values would have a meaning in an ssh_config if they were written as they are,
// and asks ssh what it reads.
test('no value of a record can become a directive, a pattern or a command in an export', async () => {
  const main = await containerForTest()
  const vault = await main.container.app.vaults.personal()
  // Written unchanged, the part after the line break would be a directive of its own.
  const attack = 'x\nProxyCommand id'
  const hop = hostIn(vault, { label: '$(id)', address: 'hop.example', config: { username: '`id`' } })
  const hosts = [
    hop,
    hostIn(vault, { label: '*', address: 'evil.example' }),
    hostIn(vault, { label: 'web', config: { username: attack, env: { A: attack }, hostChain: [hop.id] } }),
    hostIn(vault, { label: 'web', config: { sshPort: 9 } }),
    hostIn(vault, { label: `web ${attack}` }),
  ]
  for (const host of hosts) await main.container.app.entities.save(host)

  const file = await exportTo(main, 'sshConfig')
  const [first, second] = websIn(file)
  // The username with the line break is left out, so ssh uses the login name. The label of the
  // jump host becomes `_id_`, with one underscore for the two characters `$(` and one for `)`.
  expect(askSsh(file, first)).toMatchObject({ user: [loginName()], port: ['22'], proxyjump: ['_id_'] })
  expect(askSsh(file, second)['port']).toEqual(['9'])
  // As a pattern, the label `*` would send every name to its address. A name that no block covers
  // must still lead to itself.
  expect(askSsh(file, 'other')['hostname']).toEqual(['other'])
  for (const name of [first, 'web', 'x']) expect(askSsh(file, name)).not.toHaveProperty('proxycommand')
})

// Groups are nested with " / " and tags are listed with ";". Without escaping, the outer group
// would come back as two groups, and the tag as two tags.
test('a CSV keeps groups and tags whose names contain its separators', async () => {
  const main = await containerForTest()
  const vault = await main.container.app.vaults.personal()
  const [group, tag] = [groupIn(vault, { name: 'Kunden / Müller' }), tagIn(vault, 'a;b')]
  const inner = groupIn(vault, { name: 'inner', parentGroupId: group.id })
  for (const record of [group, inner, tag, hostIn(vault, { parentGroupId: inner.id, tagIds: [tag.id] })])
    await main.container.app.entities.save(record)

  const other = await containerForTest()
  await importFile(other, await exportTo(main, 'csv'), 'csv')
  const { entities } = other.container.app
  const named = async (type: 'group' | 'tag') => (await entities.listAll(type)).map(({ name }) => name)
  expect([await named('group'), await named('tag')]).toEqual([['Kunden / Müller', 'inner'], ['a;b']])
})
