/*
 * Logs in to real SSH servers through `ConnectionPool` and checks which keys and prompts were
 * used. The servers and two agents are started once and share one folder of keys, while `start`
 * gives its caller new sessions and a new home with an ssh config. `prompts.kinds` tells what the
 * person was asked, and the log of a server tells which keys it was offered. These logs go on
 * growing, so a test compares with what was there before.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import { newId } from '#core-model/ids'
import { typedConnectOf } from '../../../app/main/import/linked-connect.ts'
import { eventually, startSessions } from '../../../test/core/sessions.ts'
import { makeKey, type SshServer, startSshServer, TEST_PASSWORD } from '../../../test/servers/sshd.ts'
import { asRoot } from '../../../test/system/as-root.ts'
import { ConnectionPool } from './pool.ts'
import type { TypedHop } from './ports.ts'

const BARE: ConfigOverrides = { keyId: null }
let server: SshServer
/** As many keys as an agent may hold for other hosts, and fewer attempts than that. */
let strict: SshServer
/** Refuses everybody, so that it is offered all keys. */
let closed: SshServer
/**
 * Socket paths, known only once `beforeAll` has run. The tables of `test.each` are built earlier,
 * while the file loads, so they hold the name of an agent and the test looks up the path.
 */
const agents: Record<'right' | 'wrong', string> = { right: '', wrong: '' }
const running: ReturnType<typeof spawn>[] = []

beforeAll(async () => {
  server = await startSshServer()
  strict = await startSshServer({ config: ['MaxAuthTries 3', 'KbdInteractiveAuthentication no'] })
  const keysOnly = ['PasswordAuthentication no', 'KbdInteractiveAuthentication no']
  closed = await startSshServer({ config: ['AuthorizedKeysFile none', 'MaxAuthTries 20', ...keysOnly] })
  const others = Array.from({ length: 6 }, (_, index) => makeKey(join(server.folder, `other${index}`)))
  const keys = { right: [join(server.folder, 'login_ed25519')], wrong: others }
  for (const name of ['right', 'wrong'] as const) {
    const path = (agents[name] = join(server.folder, name))
    // `-D` keeps the agent in the foreground. Otherwise it would fork, and the kill in `afterAll`
    // would miss the process that holds the keys.
    running.push(spawn('ssh-agent', ['-D', '-a', path]))
    const add = () => spawnSync('ssh-add', ['-q', ...keys[name]], { env: { SSH_AUTH_SOCK: path } }).status
    await eventually(() => add() === 0)
  }
})
afterAll(async () => {
  for (const agent of running) agent.kill()
  await Promise.all([server.stop(), strict.stop(), closed.stop()])
})

/** A person with an agent, and with the server's key in a file of their `.ssh` folder. */
async function start(agentPath: string, keyFile?: string, config = '') {
  const layer = await startSessions()
  const home = join(server.folder, newId())
  mkdirSync(join(home, '.ssh'), { recursive: true })
  writeFileSync(join(home, '.ssh/config'), config)
  if (keyFile) copyFileSync(join(server.folder, 'login_ed25519'), join(home, '.ssh', keyFile))
  const typedConnect = (hop: TypedHop) => typedConnectOf(hop, home)
  const pool = new ConnectionPool({ ...layer.deps, typedConnect, agentPath: () => agentPath })
  return { ...layer, pool, home }
}

// The wrong agent holds six keys that this server refuses, so in the last two rows only the file
// can log in. `work` is no name that ssh tries by itself: it is found through the config alone.
test.each([
  ['the agent', 'right', undefined, ''],
  ['a usual key file', 'wrong', 'id_ed25519', ''],
  ['a key that the ssh config names', 'wrong', 'work', 'Host shop\n HostName 127.0.0.1\n IdentityFile ~/.ssh/work\n'],
] as const)(
  'a saved host without a login, and its jump host, are logged in to with %s',
  async (_, agent, file, config) => {
    const { pool, addHost, save, prompts } = await start(agents[agent], file, config)
    const gate = await addHost(server, BARE)
    const host = await addHost(server, { ...BARE, hostChain: [gate.id] })
    // `addUsualLogin` looks up the ssh config by the label of the saved host. Both hops need this
    // label, or the jump host would miss the `Host shop` block.
    await save({ ...gate, label: 'shop' }, { ...host, label: 'shop' })
    await pool.open({ hostId: host.id })
    expect(prompts.kinds).toEqual(['hostkey-new'])
  },
)

test("an agent that holds a host's own key spares its passphrase", async () => {
  const { pool, addHost, prompts } = await start(agents.right)
  const file = join(server.folder, 'locked')
  copyFileSync(join(server.folder, 'login_ed25519'), file)
  spawnSync('ssh-keygen', ['-q', '-p', '-P', '', '-N', 'sesame', '-f', file])
  await pool.open({ hostId: (await addHost({ ...server, privateKey: readFileSync(file, 'utf8') })).id })
  expect(prompts.kinds).toEqual(['hostkey-new'])
})

/** "DIR" stands for the folder of the keys: "~" is another one for ssh. */
const LOGINS = {
  'a .pub file': 'IdentityFile DIR/other3.pub\n IdentitiesOnly yes',
  'a .pub file, and the other keys of the agent': 'IdentityFile DIR/other3.pub',
  'a key that only the agent has': 'IdentityFile DIR/gone\n IdentitiesOnly yes',
  'two files, of which the agent has the second':
    'IdentityFile DIR/host_ed25519\n IdentityFile DIR/other2\n IdentitiesOnly yes',
  'variables and tokens': 'IdentityFile ${TEST_KEYS}/%n%%-%p-%r-%h\n IdentitiesOnly yes',
  'another agent': 'IdentityAgent DIR/right',
  'no agent': 'IdentityAgent none\n IdentityFile DIR/login_ed25519',
}

test.each(Object.entries(LOGINS))('an ssh config with %s leads to the same offers as with ssh', async (_, lines) => {
  const { folder } = server
  const { port, username } = closed
  vi.stubEnv('TEST_KEYS', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  // ssh takes the public half from `gone.pub` when the private file is missing, and lets the agent
  // sign with it.
  copyFileSync(join(folder, 'other4.pub'), join(folder, 'gone.pub'))
  // The name that the pattern yields: `%n` is shop, `%%` a percent sign, then come port, user and
  // address. With port 2222 and user me it begins with `shop%-2222-me-`.
  copyFileSync(join(folder, 'other5.pub'), join(folder, `shop%-${port}-${username}-127.0.0.1.pub`))
  const config = `Host shop\n HostName 127.0.0.1\n Port ${port}\n User ${username}\n ${lines.replaceAll('DIR', folder)}\n`
  const { pool, addHost, save, home } = await start(agents.wrong, undefined, config)
  // Returns the fingerprints of the refused keys in the order of the log, so comparing two results
  // also compares the order of the offers. The log is cut at its former length, because earlier
  // connections have left refusals in it.
  const offersOf = async (connect: () => unknown) => {
    const before = closed.log().length
    await connect()
    const said = () => closed.log().slice(before)
    // The server may write it later.
    await eventually(() => said().includes('[preauth]'))
    return Array.from(said().matchAll(/Failed publickey .* (SHA256:\S+)/g), ([, key]) => key)
  }
  const options = ['BatchMode=yes', 'StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null'].map((one) => `-o${one}`)
  const env = { ...process.env, SSH_AUTH_SOCK: agents.wrong }
  const bySsh = await offersOf(() =>
    once(spawn('ssh', ['-F', join(home, '.ssh/config'), ...options, 'shop'], { env }), 'close'),
  )
  // Two empty lists would be equal as well, and the comparison below would prove nothing.
  expect(bySsh).not.toEqual([])

  const host = await addHost(closed, BARE)
  await save({ ...host, label: 'shop' })
  const quick = { username, address: '127.0.0.1', port, configName: 'shop' }
  // The quick target names its config block itself, the saved host does so by its label. The
  // server refuses both, so the error is dropped and only the log counts.
  for (const target of [{ quick }, { hostId: host.id }])
    expect(await offersOf(() => pool.open(target).catch(() => {}))).toEqual(bySsh)
})

test('the ssh config can allow old algorithms for a host', async () => {
  const kex = 'diffie-hellman-group14-sha1'
  const old = await startSshServer({ sharedWith: server, config: [`KexAlgorithms ${kex}`] })
  onTestFinished(() => old.stop())
  const { pool, addHost, save } = await start(
    agents.right,
    undefined,
    `Host shop\n HostName 127.0.0.1\n KexAlgorithms +${kex}\n`,
  )
  const host = await addHost(old)
  // The host is not yet called shop, so the block does not apply and the two sides share no key
  // exchange. The new label alone makes the same host reachable.
  await expect(pool.open({ hostId: host.id })).rejects.toThrow()
  await save({ ...host, label: 'shop' })
  await pool.open({ hostId: host.id })
  await pool.open({ quick: { username: old.username, address: old.host, port: old.port, configName: 'shop' } })
})

asRoot('a host that others can change, or that accepts its password, gets no key unasked', async () => {
  const { pool, addHost, team, prompts } = await start(agents.right, 'id_ed25519')
  const before = server.log().length
  // A host in the team's vault is skipped by `addUsualLogin`, so the person is asked although the
  // agent and the key file would both do.
  await pool.open({ hostId: (await addHost(server, BARE, team)).id })
  expect(prompts.kinds).toEqual(['hostkey-new', 'auth'])
  await pool.open({ hostId: (await addHost(server, { ...BARE, password: TEST_PASSWORD })).id })
  expect(prompts.kinds).toHaveLength(2)
  expect(server.log().slice(before)).not.toMatch(/publickey/)
})

asRoot('a host that wants a key and a password gets both, also if the password is saved', async () => {
  const both = await startSshServer({ sharedWith: server, config: ['AuthenticationMethods publickey,password'] })
  onTestFinished(() => both.stop())
  const { pool, addHost, prompts } = await start(agents.right)
  await pool.open({ hostId: (await addHost(both, { ...BARE, password: TEST_PASSWORD })).id })
  expect(prompts.kinds).toEqual(['hostkey-new'])
})

asRoot('the keys of a full agent take away no attempt to type the password', async () => {
  const { pool, addHost, prompts } = await start(agents.wrong)
  prompts.answers['hostkey-new'] = () => ({ accept: true, once: true })
  // Six keys against a limit of three attempts: if the keys used them up, neither the mistyped
  // password nor the right one would get its turn.
  const { id: hostId } = await addHost(strict, BARE)
  const answers = ['wrong', TEST_PASSWORD]
  prompts.answers.auth = () => ({ answers: [answers.shift()!] })
  await pool.open({ hostId })
  expect(prompts.kinds).toEqual(['hostkey-new', 'auth', 'auth'])
  // The password is remembered, and comes before the keys.
  const refusals = () => strict.log().match(/Failed publickey/g)?.length
  const earlier = refusals()
  await pool.open({ hostId })
  // Three prompts before and one now, for the host key that was accepted only once: 3 + 1 = 4.
  // More refusals than before would mean that keys were tried ahead of the password.
  expect([prompts.kinds.length, refusals()]).toEqual([4, earlier])
})

asRoot('a machine whose key is not the expected one gets none of them', async () => {
  const { pool, addHost, save, personal, prompts } = await start(agents.right, 'id_ed25519')
  const known = { keyType: 'ssh-rsa', publicKey: 'OLD0', fingerprintSha256: 'SHA256:old', marker: 'none' } as const
  const record = { id: newId(), vaultId: personal.id, createdAt: 1, updatedAt: 1, port: 22, ...known }
  await save({ ...record, type: 'known_host', hostPattern: `[127.0.0.1]:${server.port}` })
  prompts.answers['hostkey-new'] = () => ({ accept: true, once: true })
  await pool.open({ hostId: (await addHost(server, BARE)).id })
  // The person accepts the strange key, but the second prompt shows that neither the agent nor the
  // key file was used, though either would have been enough.
  expect(prompts.kinds).toEqual(['hostkey-new', 'auth'])
})
