/*
 * Tests the link between an ssh config file and the records of hosts, on real files. A test starts
 * with `link`, then changes one side: `write` changes files, `edit` and `add` change records.
 * Syncing runs in the background, so a test asks for the state, polls or waits for an event before
 * it looks at the other side. Where the meaning of the file counts more than its text, ssh itself
 * is asked before and after.
 */
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { parseConnectInput } from '#core-model/connect/connect-input'
import type { Host } from '#core-model/hosts/hosts'
import { eventually } from '../../../test/core/sessions.ts'
import { askSsh, writeFiles } from '../../../test/import/ssh.ts'
import { installation } from '../../../test/main/installation.ts'
import { hostIn, ruleFor } from '../../../test/profile/records.ts'
import { startSshServer } from '../../../test/servers/sshd.ts'
import { UserConfigFile } from './config-file.ts'

/** Includes options that no record can hold. They must survive every edit. */
const CONFIG = `# mine
Include more

Host web # prod
\tUser ann
\tRemoteForward 0 localhost:22
\tLocalForward 8080 db:5432

Host far
  ProxyJump web,${Array.from('abcdefghi', (hop) => `${hop}.example`).join()}

Host *
  Compression yes
`

/**
 * Writes the files before it turns the link on, so the first sync finds them. By default, `more`
 * is a second file that the config includes.
 */
async function link(files: Record<string, string | Uint8Array> = { config: CONFIG, more: 'Host included\n Port 1' }) {
  const computer = installation()
  const main = await computer.start()
  const { app } = main.container
  const folder = join(main.dir, '.ssh')
  const path = join(folder, 'config')
  const write = (texts: typeof files) => writeFiles(folder, texts)
  write(files)
  await app.settings.set({ 'ssh.configLink': true })
  const state = () => main.invoke('sshConfig.state')
  const { groupId } = await state()
  const vault = await app.vaults.personal()
  const host = async (name: string) => (await app.entities.listAll('host')).find(({ label }) => label === name)
  // Reads the record anew and merges one level deep, so config fields that a test does not mention
  // keep their current values.
  const edit = async (name: string, { config, ...fields }: Partial<Host>) => {
    const saved = (await host(name))!
    return app.entities.save({ ...saved, ...fields, config: { ...saved.config, ...config } })
  }
  // The group is what makes a new host part of the file. It comes before the given fields, so a
  // test can override it.
  const add = (fields: Partial<Host>) => app.entities.save(hostIn(vault, { parentGroupId: groupId, ...fields }))
  return { computer, main, app, path, groupId, write, state, host, edit, add, text: () => readFileSync(path, 'utf8') }
}

// Compares the whole text after each step, so a change to any other line, such as a comment or an
// unknown option, fails the test.
test('an edit on either side is synced automatically, and changes only the affected lines', async () => {
  const { main, app, write, host, edit, add, text } = await link()
  const web = await edit('web', { notes: 'mine', config: { sshPort: 2222 } })
  // The new line goes to the end of the block and takes over its indentation by tab. `$&` puts
  // back the text that was found.
  let expected = CONFIG.replace('db:5432\n', '$&\tPort 2222\n')
  await expect.poll(text).toBe(expected)

  expected = expected.replace('User ann', 'User bob')
  write({ config: expected })
  await eventually(async () => (await host('web'))?.config.username === 'bob')
  // This replaces the included file, so its former host has to disappear while the new one
  // arrives.
  write({ more: 'Host other' })
  await main.until('sshConfig.changed', ({ hosts }) => hosts.some(({ alias }) => alias === 'other'))
  expect(await host('included')).toBeUndefined()

  await edit('web', { label: 'www' })
  await app.entities.delete((await app.entities.listAll('port_forward_rule')).map(({ id }) => id))
  await app.entities.save(ruleFor(web, { kind: 'dynamic', bindAddress: '127.0.0.1', bindPort: 1080 }))
  const made = await add({ label: 'new', address: '10.0.0.9', config: { sshPort: 22, hostChain: [web.id] } })
  // The alias was also the address. Once the host is called www, its block needs a HostName to
  // lead to web as before, and the ProxyJump of the other host has to follow the new name.
  expected = expected
    .replaceAll(' web', ' www')
    .replace('\tLocalForward 8080 db:5432\n\tPort 2222\n', '\tPort 2222\n\tHostName web\n\tDynamicForward 1080\n')
  // Port 22 is the default and is not written. The block goes above `Host *`, because ssh takes
  // the first value that it finds for an option.
  const block = 'Host new\n    HostName 10.0.0.9\n    ProxyJump www\n\n'
  await expect.poll(text).toBe(expected.replace('Host *', `${block}$&`))
  await app.entities.delete([made.id])
  await expect.poll(text).toBe(expected)
  expect(await host('www')).toMatchObject({ id: web.id, notes: 'mine', localOnly: true })
  // The file names ten jump hosts, web and nine more, of which the record holds eight. The
  // comparison of the text above shows that the file keeps all ten.
  expect((await host('far'))?.config.hostChain).toHaveLength(8)
})

// All of these hosts share a block or a pattern with others, so an edit of one has to separate it
// from them.
test('a renamed or moved host keeps its settings in ssh, and does not affect other hosts', async () => {
  const config = `Host web1 web2 web3\n User www\nHost gate\n HostName %h.corp\nHost db\n Port 5\nHost db gate\n User ops
Host * !gate\n ProxyJump gate\n`
  const { path, state, edit } = await link({ config })
  await edit('web1', { label: 'shop' })
  await edit('web2', { address: '10.0.0.2' })
  await edit('gate', { label: 'door' })
  await edit('db', { label: 'sql' })
  const aliases = (await state()).hosts.map(({ alias }) => alias)
  // An option that ssh does not report leaves a blank at the end of the line, which is trimmed.
  const said = aliases.sort().map((alias) => {
    const { user, hostname, port, proxyjump } = askSsh(path, alias)
    return [alias, user, hostname, port, proxyjump].join(' ').trim()
  })
  // The host renamed to door keeps the address gate.corp, although %h would now give door.corp. It
  // has no jump host, since it must still be exempt from the last block, which now leads the
  // others through it. web3 was not edited and changes only in the name of its jump host.
  expect(said).toEqual([
    'door ops gate.corp 22',
    'shop www web1 22 door',
    'sql ops db 5 door',
    'web2 www 10.0.0.2 22 door',
    'web3 www web3 22 door',
  ])
})

test('a renamed host leads where it led before, for ssh, too, whichever patterns fit its old and its new name', async () => {
  const config = `Host south-gw
  HostName 198.51.100.1
Host south-* !south-gw
  ProxyJump south-gw
  User ops
Host e-db e-sql
  HostName 192.168.1.20
Host e-gw
  HostName 192.0.2.1
Host e-* !e-gw
  ProxyJump e-gw
  KexAlgorithms +diffie-hellman-group14-sha1
Host e-*
  User admin
  IdentityFile ~/.ssh/east
Include more
`
  const more = 'Host e-db\n Port 2222\n IdentityFile ~/.ssh/db\nHost x-*\n ProxyCommand nc'
  const { path, state, host, edit, text } = await link({ config, more })
  // An Include is read from the real home folder, unless it has a whole path.
  const meaning = (alias: string) => ({ ...askSsh(path, alias), host: undefined })
  // Both are taken before the first rename. The alias itself is left out of the comparison, as it
  // is meant to change.
  const [before, others] = [meaning('e-sql'), ['e-db', 'e-gw', 'south-gw'].map(meaning)]
  // The names are chosen by the patterns they fit. sql-east fits none, so the host's own block
  // must say all that came from `e-*`. south-sql fits `south-*`, whose jump host and user must not
  // take effect. e-sql2 fits `e-*` again.
  for (const [name, next] of [
    ['e-sql', 'sql-east'],
    ['sql-east', 'south-sql'],
    ['south-sql', 'e-sql2'],
  ] as const) {
    await edit(name, { label: next })
    expect((await state()).error).toBeNull()
    expect(meaning(next), next).toEqual(before)
    const { config: saved } = (await host(next))!
    expect(saved).toMatchObject({ username: 'admin', hostChain: [(await host('e-gw'))!.id] })
  }
  expect(['e-db', 'e-gw', 'south-gw'].map(meaning)).toEqual(others)

  // An included file cannot be changed here, so the host's own block says what came from there.
  const { config: database } = (await host('e-db'))!
  // The port comes from the included file, where the host is named in a block of its own.
  expect(database).toMatchObject({ sshPort: 2222 })
  await edit('e-db', { label: 'w-db' })
  expect([(await state()).error, (await host('w-db'))?.config]).toEqual([null, database])
  expect(text()).toContain('IdentityFile ~/.ssh/db')
  // The new name fits `Host x-*` in the included file and would pick up its ProxyCommand. The
  // rename is refused, and the host stays under its old name.
  await edit('e-gw', { label: 'x-gw' })
  expect((await state()).error).toContain('x-gw would connect differently')
  expect(await host('e-gw')).toBeDefined()
})

// Covers two ways in which a file can appear: as a new match of the glob, and under a plain name
// that did not exist when the link was made.
test('a new file that matches an Include is read', async () => {
  const { main, write, host } = await link({ config: 'Include conf.d/* later', 'conf.d/a': 'Host a' })
  await main.until('sshConfig.changed', ({ hosts }) => hosts.length === 1)
  for (const [file, alias] of Object.entries({ 'conf.d/b': 'b', later: 'c' })) {
    write({ [file]: `Host ${alias}` })
    await eventually(async () => Boolean(await host(alias)))
  }
})

// One host comes back as it was and gets its record back. The other comes back with another
// address and starts anew.
test('a host that is missing from the file for a while comes back with all that only its record holds', async () => {
  const { computer, app, write, state, host, edit } = await link()
  const own = { notes: 'mine', config: { password: 'secret' } }
  const { id } = await edit('web', own)
  await edit('included', own)
  const [rule] = await app.entities.listAll('port_forward_rule')
  await app.entities.save({ ...rule!, label: 'Shop database' })
  write({ config: 'Include more', more: '' })
  expect((await state()).hosts).toEqual([])
  expect(await host('web')).toBeUndefined()

  // The second start shows that the records of missing hosts are kept on disk, not just in memory.
  const next = await computer.start()
  write({ config: CONFIG, more: 'Host included\n HostName other' })
  await next.invoke('sshConfig.state')
  const { entities } = next.container.app
  const hosts = new Map((await entities.listAll('host')).map((found) => [found.label, found]))
  expect(hosts.get('web')).toMatchObject({ id, ...own })
  // The rule returns with its label, which the file cannot hold. From the LocalForward line alone
  // it would have none.
  expect(await entities.listAll('port_forward_rule')).toMatchObject([{ label: 'Shop database' }])
  // Its block now has the HostName other, so it counts as another machine and gets neither the
  // notes nor the password.
  expect(hosts.get('included')).toMatchObject({ notes: '', config: {} })
})

// The four hosts keep their names and addresses for both customers. What differs is the address of
// the jump host, the ProxyCommand, the port (2202 or 2203) or the user.
test('a password never comes back for another host of the same name, behind another way', async () => {
  const customer = (net: number) => `Host gw\n HostName 192.0.${net}.1
Host behind\n HostName 10.0.0.5\n ProxyJump gw
Host command\n HostName 10.0.0.6\n ProxyCommand nc 192.0.${net}.1 %h
Host port\n HostName 203.0.113.1\n Port 220${net}
Host user\n HostName 203.0.113.1\n User customer${net}`
  const names = ['behind', 'command', 'port', 'user']
  const { app, write, state, host, edit } = await link({ config: customer(2) })
  const ids: string[] = []
  for (const name of names) ids.push((await edit(name, { notes: 'north' })).id)
  const found = () => Promise.all(names.map(async (name) => (await host(name))?.notes))
  // The notes stand for all that only a record holds. They stay away while the hosts of customer 3
  // are in the file, and are still there when those of customer 2 return. ServerAliveInterval does
  // not change where a host leads, so it does not prevent this.
  for (const [config, notes] of [
    ['', undefined],
    [customer(3), ''],
    ['', undefined],
    [`${customer(2)}\nHost *\n ServerAliveInterval 9`, 'north'],
  ] as const) {
    write({ config })
    await state()
    expect(await found()).toEqual(names.map(() => notes))
  }
  // The same records are back, not new ones with the same notes.
  expect(await Promise.all(names.map(async (name) => (await host(name))?.id))).toEqual(ids)

  // Whoever turns off the link has no use for them any more.
  write({ config: '' })
  await state()
  // The link is turned off and on while the hosts are missing from the file. After that, the same
  // blocks yield hosts without notes.
  for (const isOn of [false, true]) {
    await app.settings.set({ 'ssh.configLink': isOn })
    await state()
  }
  write({ config: customer(2) })
  await state()
  expect(await found()).toEqual(names.map(() => ''))
})

test('while the file cannot be read, a host whose way only the file knows leads nowhere', async () => {
  const { computer, app, path, host } = await link({ config: 'Host web\n ProxyCommand nc gate 22' })
  const { id } = (await host('web'))!
  const other = await app.entities.save(hostIn(await app.vaults.personal()))
  // The config becomes a link whose target is missing, as when a volume is not mounted. The new
  // start then cannot know the ProxyCommand from an earlier reading.
  renameSync(path, `${path}.aside`)
  symlinkSync(`${path}.unmounted`, path)
  const { container } = await computer.start()
  // Connecting to the name web directly could reach another machine, so the connection fails with
  // the reason.
  await expect(container.linkedConnect(id)).rejects.toThrow('a link to a file that does not exist')
  // A host outside the link is not held up by the broken file.
  expect(await container.linkedConnect(other.id)).toBeNull()
  renameSync(`${path}.aside`, path)
  await expect.poll(() => container.linkedConnect(id).catch(() => null)).toMatchObject({ proxyCommand: 'nc gate 22' })
})

test('simultaneous edits of one host on both sides are merged', async () => {
  const { write, state, host, edit } = await link()
  await edit('web', { config: { sshPort: 2222 } })
  // This text is made from the original config, so it does not contain the new port. The record
  // must end up with bob from the file and 2222 from the edit.
  write({ config: CONFIG.replace('User ann', 'User bob') })
  await state()
  expect((await host('web'))?.config).toEqual({ username: 'bob', sshPort: 2222 })
})

test('what the person saves while an edit is being written stays', async () => {
  const { main, write, text } = await link()
  const file = new UserConfigFile(main.dir)
  const meanwhile = `${CONFIG}# meanwhile\n`
  // The first read itself saves a new text, so the file changes after the edit has begun. The
  // result needs both the new block and the added line.
  vi.spyOn(file, 'read').mockImplementationOnce(async () => {
    write({ config: meanwhile })
    return meanwhile
  })
  await file.edit([{ kind: 'add', alias: 'new', edit: {} }], main.container)
  expect(text()).toMatch(/Host new\n[^]*# meanwhile\n/)
})

// The file is compared at the end to show that it never took on part of an edit.
test('edits that the file cannot hold are undone, with the reason', async () => {
  const { state, host, edit, add, text, groupId } = await link()
  // This host comes from the included file, which is not written. Its port goes back to 1.
  await edit('included', { config: { sshPort: 2 } })
  // Moving the host out of the group would take it out of the file. It is put back into the group.
  await edit('far', { parentGroupId: null })
  expect((await state()).error).toBeNull()
  expect([(await host('included'))?.config.sshPort, (await host('far'))?.parentGroupId]).toEqual([1, groupId])

  // As a name in a Host line, `*` would apply to every host.
  await add({ label: '*' })
  expect((await state()).error).toContain('cannot be written')
  // The name is taken by a block in the included file, so that file counts, too, when a name is
  // checked.
  await edit('web', { label: 'included' })
  expect((await state()).error).toBe('A Host block already names included')
  expect([text(), await host('*'), (await host('web'))?.label]).toEqual([CONFIG, undefined, 'web'])
})

test('a file that is unreadable or invalid is neither treated as empty nor written', async () => {
  const { path, write, state, host, edit, add, text } = await link()
  await edit('web', { notes: 'mine' })
  renameSync(path, `${path}.aside`)
  // A link to itself makes each attempt to open the file fail with ELOOP.
  symlinkSync(path, path)
  await add({ label: 'new', address: 'new' })
  expect((await state()).error).toContain('ELOOP')
  renameSync(`${path}.aside`, path)
  expect((await state()).error).toBeNull()
  // The host added in the meantime was kept and is written as soon as the file can be read. It has
  // no HostName, since its address equals its name.
  expect(text()).toBe(CONFIG.replace('Host *', 'Host new\n\n$&'))

  // In Latin-1 the é is a single byte that is not valid UTF-8. Decoding and writing it back would
  // damage it, so the file is compared byte by byte.
  const latin1 = Buffer.from(`# café\n${CONFIG}`, 'latin1')
  write({ config: latin1 })
  await edit('web', { config: { sshPort: 2 } })
  expect((await state()).error).toContain('is not UTF-8 text')
  expect(readFileSync(path)).toEqual(latin1)

  // A host whose block is invalid for a while keeps its record, and does not count as new afterwards.
  const spoiled = CONFIG.replace('User ann', 'HostName "no address"')
  // An address with a blank is invalid. The host leaves the list of linked hosts, but its record
  // and notes stay, and the text is not touched.
  write({ config: spoiled })
  expect((await state()).hosts.map(({ alias }) => alias)).not.toContain('web')
  expect([(await state()).error, text(), (await host('web'))?.notes]).toEqual([null, spoiled, 'mine'])
})

test('a file that cannot be read when it is linked is read once it is repaired', async () => {
  // A file inside `config` makes `config` a folder, so removing it below has to be recursive.
  const { path, write, state, host } = await link({ 'config/in-its-place': '' })
  expect((await state()).error).toContain('is not a file')
  rmSync(path, { recursive: true })
  write({ config: CONFIG })
  await expect.poll(() => host('web')).toBeDefined()
})

test('links are kept, with the mode of the file; a missing file is created as private', async () => {
  const { main, path, state, add, host } = await link({})
  await add({ label: 'first' })
  await state()
  // The mask leaves only the permission bits. Both the folder and the new file are for their owner
  // alone.
  expect([join(path, '..'), path].map((file) => statSync(file).mode & 0o777)).toEqual([0o700, 0o600])

  const target = join(main.dir, 'dotfiles', 'config')
  mkdirSync(join(target, '..'))
  renameSync(path, target)
  chmodSync(target, 0o664)
  symlinkSync(target, path)
  // A second name for the same file shows how it is written. If the file were replaced by a new
  // one, this name would still show the old text.
  linkSync(target, `${target}.same`)
  await add({ label: 'second' })
  await state()
  expect(readFileSync(`${target}.same`, 'utf8')).toContain('Host second')
  expect([lstatSync(path).isSymbolicLink(), statSync(target).mode & 0o777]).toEqual([true, 0o664])

  // A link without its target means that the file is out of reach, so the records stay. Once the
  // link itself is gone, the file counts as missing and its hosts go as well.
  renameSync(target, `${target}.aside`)
  await add({ label: 'third' })
  expect((await state()).error).toContain('a link to a file that does not exist')
  expect([lstatSync(path).isSymbolicLink(), (await host('first'))?.label]).toEqual([true, 'first'])
  rmSync(path)
  await eventually(async () => !(await host('first')))
})

// The snapshot dates from when the file named only one host. Restoring it brings back old records,
// and the next sync must follow the file instead of writing them into it.
test('neither a restore nor turning off the link changes the file', async () => {
  const { main, app, write, state, host, text, groupId } = await link({ config: 'Host old\n' })
  const { id } = await main.invoke('snapshots.create')
  write({ config: CONFIG })
  await state()
  await main.invoke('snapshots.restore', { id })
  await state()
  expect([text(), (await host('web'))?.label]).toEqual([CONFIG, 'web'])

  // Deleting the group is one way to turn off the link. The records go with it, while the text of
  // the file stays.
  await app.entities.delete([groupId!])
  await main.until('sshConfig.changed', ({ enabled }) => !enabled)
  expect([text(), await app.entities.listAll('host'), app.settings.get()['ssh.configLink']]).toEqual([
    CONFIG,
    [],
    false,
  ])
})

test('an edit right before quitting is written, and the next start finds the same records', async () => {
  const { computer, app, edit, text, groupId } = await link()
  const [group] = await app.entities.listAll('group')
  // With another name, the group can only be found again by its id, not by what it is called.
  await app.entities.save({ ...group!, name: 'Renamed' })
  const { id } = await edit('web', { config: { username: 'bob' } })
  // Nothing waits for the edit to reach the file before this start, so the pending write must be
  // finished by the time it resolves.
  const { invoke } = await computer.start()
  expect(text()).toBe(CONFIG.replace('User ann', 'User bob'))
  const state = await invoke('sshConfig.state')
  expect([state.groupId, state.hosts.find(({ alias }) => alias === 'web')?.hostId]).toEqual([groupId, id])
})

test('a linked host connects through its ProxyCommand with a default key, without asking for a passphrase', async () => {
  const server = await startSshServer()
  onTestFinished(() => server.stop())
  // A small program that joins its input and output to the test server. The name web leads nowhere
  // by itself, so a connection shows that the command was used.
  const pipe = `const s = net.connect(${server.port}, '${server.host}'); process.stdin.pipe(s).pipe(process.stdout)`
  const config = `Host web\n User ${server.username}\n ProxyCommand ${process.execPath} -e "${pipe}"`
  const { main, path, host } = await link({ config, id_ed25519: server.privateKey })
  // A second default key, locked with a passphrase. It must be passed over without a prompt, as
  // the other key is enough.
  execFileSync('ssh-keygen', ['-q', '-t', 'ecdsa', '-N', 'locked', '-f', join(path, '..', 'id_ecdsa')])
  const { id } = (await host('web'))!

  // Not awaited yet, because it cannot finish until the question about the host key below is
  // answered.
  const connected = (await main.container.sessions()).withHostConnection(id, async () => {})
  const { promptId } = await main.until('prompt.request', ({ kind }) => kind === 'hostkey-new')
  await main.send('prompt.respond', { promptId, kind: 'hostkey-new', response: { accept: true } })
  await connected
  await expect.poll(server.accepted).toBe(1)
  // Without the command, a copy would lead to whatever is called "web" in this network.
  await expect(main.invoke('entities.duplicate', { id })).rejects.toThrow('A copy would connect to another machine')
})

// Neither jump host has a Host line of its own, so their settings come from `Host *` and from the
// ProxyJump entry.
test('a jump host without a block of its own logs in as its patterns say, and every key with its certificate', async () => {
  const config = `Host web\n ProxyJump gate,me@10.0.0.1:2222\nHost *\n User ann\n IdentityFile ~/.ssh/work\n CertificateFile ~/.ssh/more\n`
  const { main, app, host } = await link({ config, work: 'KEY', 'work-cert.pub': 'CERT', more: 'MORE' })
  // The certificate beside the key is found by its name, as ssh does it, and comes before the one
  // that CertificateFile names.
  const keys = [{ keyRef: 'file:~/.ssh/work', privateKey: 'KEY', certificates: ['CERT', 'MORE'] }]
  for (const name of ['web', 'gate', 'me@10.0.0.1:2222'])
    expect(await main.container.sshConfig.linkedConnect((await host(name))!.id)).toMatchObject({ keys })
  // The record holds just the username. The key is known only through the file.
  expect((await host('gate'))?.config).toEqual({ username: 'ann' })

  const read = parseConnectInput('web')
  const typed = read.ok ? read.link : expect.unreachable()
  expect(await main.invoke('session.target', typed)).toEqual({
    target: { hostId: (await host('web'))!.id },
    label: 'web',
  })
  // Without the link there is no record to point to, so the same input now yields a full
  // description of the way. The second jump host keeps its own user and port, while the first gets
  // ann and 22.
  await app.settings.set({ 'ssh.configLink': false })
  await expect.poll(() => host('web')).toBeUndefined()
  const login = { username: 'ann', port: 22 }
  const jump = [
    { ...login, address: 'gate' },
    { username: 'me', port: 2222, address: '10.0.0.1' },
  ]
  expect(await main.invoke('session.target', typed)).toEqual({ target: { quick: { ...login, address: 'web', jump } } })
})

// An undefined result means that there is nothing to undo the deletion with. This holds for a
// single host and for the whole group.
test('an entry that was deleted offers no way back, since no record holds all that it says', async () => {
  const { main, host, groupId, text } = await link()
  const { id } = (await host('web'))!
  expect(await main.invoke('entities.delete', { ids: [id] })).toBeUndefined()
  await expect.poll(text).not.toContain('Host web')
  expect(await main.invoke('entities.delete', { ids: [groupId!] })).toBeUndefined()
})
