/*
 * Opens connections through the pool, mostly to real SSH servers, and checks what the person is
 * asked, what is saved, which connections are shared and when they end. Two servers, one used
 * mainly as the jump host and one as the target, serve the whole file, while start() gives a test
 * its own sessions and records. Questions are collected in `prompts.asked` and `prompts.kinds`,
 * and a test scripts the person by replacing entries of `prompts.answers` before it opens anything
 * that asks. Where the order of the core's messages matters, scripted() puts a pool on a core that
 * is played by the test.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { internalError } from '#core-model/errors'
import type { Host } from '#core-model/hosts/hosts'
import { newId } from '#core-model/ids'
import { CoreClient } from '#rpc/client'
import type { ConnectSpec } from '#rpc/types'
import { moveEntities } from '#services/copy/copy'
import { certificateFor, credentialFor, hostIn, identityIn, keyIn, ruleFor } from '../../../test/profile/records.ts'
import { eventually, openPorts, startSessions } from '../../../test/core/sessions.ts'
import { freePort } from '../../../test/servers/servers.ts'
import { makeKey, type SshServer, startSshServer, TEST_PASSWORD } from '../../../test/servers/sshd.ts'
import { asRoot } from '../../../test/system/as-root.ts'
import { ConnectionPool } from './pool.ts'
import type { ProgressEvent } from './progress.ts'
import { approvedPlace } from './team-guard.ts'

let jump: SshServer
let server: SshServer
beforeAll(async () => {
  // Three attempts per connection leave two after the first wrong password, which the test of a
  // refused login checks as `attemptsLeft: 2`.
  const config = ['MaxAuthTries 3']
  ;[jump, server] = await Promise.all([startSshServer(), startSshServer({ config })])
})
afterAll(() => Promise.all([jump.stop(), server.stop()]))

/**
 * Without a key, the login has to ask for a password. Hosts that are added without this override
 * log in with no such question.
 */
const BY_PASSWORD = { keyId: null }
/**
 * Counts the processes of both shared servers, so logins that are still ending from an earlier
 * test are waited for as well.
 */
const noLoginIsLeft = () => eventually(() => jump.children().length + server.children().length === 0)
/**
 * A quick connection names the machine directly and has no saved host that could keep a password
 * or a host key of its own.
 */
const quickTo = ({ username, host: address, port }: SshServer) => ({ username, address, port })

/**
 * The layer is new for each test, so the same two servers count as unknown again and their host
 * key questions come up anew.
 */
async function start() {
  const layer = await startSessions()
  return { ...layer, pool: layer.sessions.connections }
}

asRoot(
  'a host behind a jump host asks for each key and password once, and is shared until the last lets go',
  async () => {
    const { pool, prompts, addHost } = await start()
    const bastion = await addHost(jump, BY_PASSWORD)
    const { id: hostId } = await addHost(server, { ...BY_PASSWORD, hostChain: [bastion.id] })

    // Hop 0 has to be verified and logged in before hop 1 can present its key, as the second
    // machine is reached through the first. Hence the order key, password, key, password.
    const first = await pool.open({ hostId })
    expect(prompts.asked).toMatchObject([
      { kind: 'hostkey-new', payload: { hop: 0, jump: true } },
      { kind: 'auth', payload: { hop: 0, jump: true, canSave: true } },
      { kind: 'hostkey-new', payload: { hop: 1, jump: undefined } },
      { kind: 'auth', payload: { hop: 1 } },
    ])
    // The open connection is handed out again and gets one more reference, so `first` now has two.
    expect(await pool.open({ hostId }, { shared: true })).toBe(first)
    // Without `shared`, a connection of its own is dialled. The accepted keys and typed passwords
    // still count for it, so the questions stay at four.
    const second = await pool.open({ hostId })
    expect(second.connId).not.toBe(first.connId)
    expect(prompts.asked).toHaveLength(4)

    // `first` goes from two references to one and `second` from one to none, so only `first` is
    // still listed.
    await Promise.all([pool.release(first.connId), pool.release(second.connId)])
    expect(pool.list()).toEqual([first])
    expect(server.children()).not.toEqual([])
    // This was the last reference. The logins on both machines have to end, the one on the jump
    // host included.
    await pool.release(first.connId)
    await noLoginIsLeft()
    // The log can still be read by the connection's id after the connection has closed.
    expect(pool.connectionLog([first.connId]).map(({ msg }) => msg)).toContainEqual(
      expect.stringMatching(/^Host key of/),
    )
  },
)

test('a host key that was accepted for a jump host is not accepted for the machine behind it', async () => {
  const { pool, prompts, addHost } = await start()
  // The copy presents the key file of the jump host, so both hops show the same key at different
  // ports.
  const copy = await startSshServer({ sharedWith: jump, config: [`HostKey ${join(jump.folder, 'host_ed25519')}`] })
  onTestFinished(() => copy.stop())
  const bastion = await addHost(jump)
  const { id: hostId } = await addHost(copy, { hostChain: [bastion.id] })
  // Accepts the key at hop 0 and refuses it at hop 1. An acceptance is shared by alias and public
  // key together; if the key alone counted, the second question would not come and the connect
  // would succeed.
  prompts.answers['hostkey-new'] = ({ hop }) => ({ accept: hop === 0 })
  await expect(pool.open({ hostId })).rejects.toThrow('presented')
  expect(prompts.kinds).toEqual(['hostkey-new', 'hostkey-new'])
})

asRoot('a host that was edited is not shared with connections to where it led before', async () => {
  const { pool, addHost, save, sessions } = await start()
  const host = await addHost(server)
  const share = () => pool.open({ hostId: host.id }, { shared: true })
  const old = await share()
  // A label says nothing about where the host leads, so the open connection still fits.
  await save({ ...host, label: 'renamed' })
  expect(await share()).toBe(old)
  // The host now leads to the other server, where nothing has been opened yet. The old connection
  // goes on running, but it no longer tells the status of this host.
  await save({ ...host, address: jump.host, config: { ...host.config, sshPort: jump.port } })
  expect(await sessions.hostStatus(host.id)).toEqual({ state: 'not-connected' })
  // What is found out there does not describe the host any more.
  expect(await sessions.osDetect.detectAndStore(old)).toBeNull()
  expect((await share()).built.spec.hops[0]!.endpoint.port).toBe(jump.port)
  // With the first address back, the old connection fits again, which also shows that the edits
  // have not closed it.
  await save(host)
  expect(await share()).toBe(old)
})

test('a host that is used only for files, forwards or commands has been connected to', async () => {
  const { sessions, entities, save, addHost } = await start()
  // There is one host for each kind of use, all on the same server, so that an entry of the
  // history can be traced to the use that made it.
  const [files, tunnel, status] = [await addHost(server), await addHost(server), await addHost(server)]
  const rule = ruleFor(tunnel, { bindPort: await freePort() })
  await save(rule)
  await sessions.sftps.openFor({ hostId: files.id })
  await sessions.forwards.start(rule.id)
  await sessions.hostStatus(status.id, { connect: true })
  // Gives false until there are three entries and then their pairs, because an entry may be
  // written a little after the connect.
  const made = await eventually(async () => {
    const entries = await entities.listAll('connection_history')
    return entries.length === 3 && entries.map(({ hostId, protocol }) => [hostId, protocol])
  })
  // As maps, the pairs are compared by host id, whatever the order in which the entries were
  // written.
  expect(new Map(made as [string, string][])).toEqual(
    new Map([
      [files.id, 'sftp'],
      [tunnel.id, 'ssh'],
      [status.id, 'ssh'],
    ]),
  )
})

test('many terminals behind one jump host connect, though it admits only a few logins at a time', async () => {
  const { pool, addHost } = await start()
  const bastion = await addHost(jump)
  const { id: hostId } = await addHost(server, { hostChain: [bastion.id] })
  // The first connect settles the host key questions, so the 30 that follow differ only in their
  // logins.
  await pool.open({ hostId })
  // Each of these logs in to the jump host separately. sshd drops new connections when too many
  // are waiting to be authenticated, so a single drop that is not made up for would reject the
  // whole Promise.all.
  await Promise.all(Array.from({ length: 30 }, () => pool.open({ hostId })))
})

asRoot('many terminals also connect while their jump host waits for its password', async () => {
  // With 9:100:9, sshd drops every further connection as soon as nine are not logged in yet.
  const strict = await startSshServer({ config: ['MaxStartups 9:100:9'] })
  onTestFinished(() => strict.stop())
  const { pool, prompts, addHost } = await start()
  const bastion = await addHost(strict, BY_PASSWORD)
  const { id: hostId } = await addHost(server, { hostChain: [bastion.id] })
  const questions = () => prompts.asked.filter(({ kind }) => kind === 'auth').length
  // No password is given before eight questions are open, so at least eight logins are pending at
  // once. That is just below the limit of nine, and the others of the 30 have to wait for their
  // turn.
  prompts.answers.auth = async () => {
    await eventually(() => questions() >= 8)
    return { answers: [TEST_PASSWORD] }
  }
  const told: ProgressEvent[] = []
  const onProgress = (event: ProgressEvent) => told.push(event)
  await Promise.all(Array.from({ length: 30 }, () => pool.open({ hostId }, { onProgress })))
  // At least one connect must have been told that it waits in the queue for the jump host, rather
  // than being dropped there.
  expect(told).toContainEqual({ type: 'step', hop: 0, step: 'queue' })
})

asRoot('a slow login counts for as long as it takes', async () => {
  // The account step of PAM sleeps for three seconds after the key was accepted. For sshd the
  // login is unfinished until then and takes up one of the nine places.
  const pam = ['account required pam_exec.so quiet /bin/sleep 3', 'session required pam_permit.so']
  const slow = await startSshServer({ pam, config: ['MaxStartups 9:100:9'] })
  onTestFinished(() => slow.stop())
  const { pool, addHost } = await start()
  const { id: hostId } = await addHost(server, { hostChain: [(await addHost(slow)).id] })
  // Ten connects are one more than the nine places. If a login were counted as finished when the
  // key is accepted, the tenth would be dialled too early and dropped.
  await Promise.all(Array.from({ length: 10 }, () => pool.open({ hostId })))
})

asRoot('a password goes to no other machine, even one of the same address behind another jump host', async () => {
  const { pool, prompts } = await start()
  await pool.open({ quick: quickTo(server) })
  await pool.open({ quick: { ...quickTo(server), jump: [quickTo(jump)] } })
  // One question is for the direct login, one for the jump host and one for the address behind it.
  // Only two would mean that the first password was sent to whatever the jump host reaches there.
  expect(prompts.asked.filter(({ kind }) => kind === 'auth')).toHaveLength(3)
})

asRoot('a machine whose host key is not the expected one gets no password that is not typed for it', async () => {
  const { pool, prompts, addHost, save, entities } = await start()
  const { id: hostId } = await addHost(server, { ...BY_PASSWORD, password: TEST_PASSWORD })
  // Leaves a known host key and a typed password for this machine, besides the password that is
  // saved on the host.
  const typed = await pool.open({ quick: quickTo(server) })
  await pool.release(typed.connId)
  const [key] = await entities.listAll('known_host')
  // The known key now has another type than the ed25519 key that the server presents. It is
  // therefore asked about as a new key while another one is known, not as a changed key.
  await save({ ...key!, keyType: 'ssh-rsa', publicKey: 'AAAA' })
  prompts.asked.length = 0
  // An acceptance for once, while another key is known, gives "accepted-unexpected". That outcome
  // is not kept for later connects, so each has to ask again.
  prompts.answers['hostkey-new'] = () => ({ accept: true, once: true })
  await pool.open({ hostId })
  // Even a request for a shared connection does not get the one that was opened just before.
  await pool.open({ hostId }, { shared: true })
  await pool.open({ quick: quickTo(server) })
  // The password that is typed now may not be saved either, as it belongs to a machine that is not
  // the expected one.
  const questions = [{ kind: 'hostkey-new' }, { kind: 'auth', payload: { canSave: false } }]
  // Three connects with two questions each: neither the saved password nor the remembered one was
  // used to skip a question.
  expect(prompts.asked).toMatchObject([...questions, ...questions, ...questions])
})

asRoot('a refusal names its hop; what was typed before that hop is kept, what was typed for it is not', async () => {
  const { pool, prompts, addHost, entities } = await start()
  const bastion = await addHost(jump, BY_PASSWORD)
  const host = await addHost(server, { ...BY_PASSWORD, hostChain: [bastion.id] })
  // Both answers ask to be saved, but only the one for hop 0 is right.
  prompts.answers.auth = ({ hop }) => ({ answers: [hop === 0 ? TEST_PASSWORD : 'wrong'], save: true })
  await expect(pool.open({ hostId: host.id })).rejects.toMatchObject({
    kind: 'HOP_FAILED',
    message: expect.stringMatching(`^${host.label} did not accept the login`),
    details: { hop: 1, cause: { kind: 'AUTH_FAILED' } },
  })
  // Entries 0 to 3 are the key and password questions of the two hops. Entry 4 is the repetition
  // after the first wrong password, with two of three attempts left.
  expect(prompts.asked[4]).toMatchObject({ payload: { hop: 1, attemptsLeft: 2 } })
  // The login at the jump host succeeded, so its password is saved although the connect as a whole
  // failed.
  expect(await entities.get(bastion.id)).toHaveProperty('config.password', TEST_PASSWORD)
  expect(await entities.get(host.id)).not.toHaveProperty('config.password')
})

asRoot('hosts that are opened together ask once for each login, whichever records lead to a machine', async () => {
  const { pool, prompts, addHost } = await start()
  const bastion = await addHost(jump, { ...BY_PASSWORD, username: null })
  const behind = { ...BY_PASSWORD, hostChain: [bastion.id] }
  // Two records with the same machine and the same jump host. Their ids differ, so an answer that
  // was kept by host id would not be shared.
  const hosts = [await addHost(server, behind), await addHost(server, behind)]
  const answered = new Set<string>()
  prompts.answers.auth = ({ hop, name }) => {
    const question = `${name} ${hop}`
    // A question that comes a second time is never answered. The connects can finish only if they
    // share the answers for the user name and password of hop 0 and for the password of hop 1.
    if (answered.has(question)) return new Promise(() => {})
    answered.add(question)
    return { answers: [name === 'Username' ? jump.username : TEST_PASSWORD] }
  }
  await Promise.all(hosts.map(({ id }) => pool.open({ hostId: id })))
})

asRoot(
  'two machines have one address, reached by VPN: neither gets the password that was typed for the other',
  async () => {
    const { pool, prompts, addHost } = await start()
    const north = await startSshServer({ sharedWith: server })
    const login = { ...BY_PASSWORD, username: server.username }
    // Both records have the same address and port, and nothing but the host key will tell the
    // machines apart.
    const hosts = [await addHost(north, login), await addHost(north, login)]
    await pool.open({ hostId: hosts[0]!.id })
    await north.stop()
    // The second machine takes over the port of the first, as if another VPN now led to this
    // address. It presents another host key, which brings up the question about a changed key.
    const south = await startSshServer({ sharedWith: server, port: north.port })
    onTestFinished(() => south.stop())
    // With `isOther`, the key is saved under a name that belongs to the second host alone, and the
    // old key stays valid for the first.
    prompts.answers['hostkey-changed'] = () => ({ accept: true, isOther: true })
    // The first round asks for the key and the password, and the second must find both remembered.
    for (const _ of ['asked', 'remembered']) await pool.open({ hostId: hosts[1]!.id })
    // The second "auth" shows that the password typed for the first machine was not offered to the
    // other one.
    expect(prompts.kinds).toEqual(['hostkey-new', 'auth', 'hostkey-changed', 'auth'])
    // The first host still expects its old key. What was accepted for the second host does not
    // count for it, so the question comes again and the refusal ends the connect.
    prompts.answers['hostkey-changed'] = () => ({ accept: false })
    await expect(pool.open({ hostId: hosts[0]!.id })).rejects.toThrow()
  },
)

asRoot('a question that nobody has answered is named as the reason', async () => {
  const { pool, prompts } = await start()
  for (const kind of ['hostkey-new', 'auth'] as const) {
    const answer = prompts.answers[kind]
    prompts.answers[kind] = () => {
      throw internalError('PROMPT_TIMEOUT', 'late')
    }
    await expect(pool.open({ quick: quickTo(server) })).rejects.toThrow('Nobody answered the question')
    // Puts the usual answer back, so that the second round gets past the host key and fails at the
    // password question instead.
    Object.assign(prompts.answers, { [kind]: answer })
  }
})

asRoot(
  'a typed password is saved where the login comes from, and never on a host that takes personal ones',
  async () => {
    const { pool, prompts, addHost, entities, save, personal, team } = await start()
    const { username } = server
    // Only the question for the user name has a `name` here. It is answered without saving, so
    // that just the passwords are put into records.
    prompts.answers.auth = ({ name }) => (name ? { answers: [username] } : { answers: [TEST_PASSWORD], save: true })
    const identity = identityIn(personal, { username })
    await save(identity)
    // The three hosts take their login from an identity, from an existing personal credential, and
    // from a credential that does not exist yet.
    const linked = await addHost(server, { identityId: identity.id })
    const known = await addHost(server, { credentialsFromPersonal: true }, team)
    const unknown = await addHost(server, { credentialsFromPersonal: true }, team)
    await save(credentialFor(known, personal, { username }))

    for (const { id } of [linked, known, unknown]) {
      const { built } = await pool.open({ hostId: id })
      // They are one machine, which would know the password from now on.
      pool.auth.forgetTyped(built, 0)
    }
    expect(await entities.get(identity.id)).toMatchObject({ password: TEST_PASSWORD })
    const login = { username, password: TEST_PASSWORD, vaultId: personal.id }
    // The existing credential has received the password, and one was created for the host that had
    // none. Both are in the personal vault, though the hosts belong to the team.
    expect(await entities.listAll('personal_credential')).toMatchObject([login, login])
    expect((await entities.listAll('host')).filter(({ config }) => config.password)).toEqual([])
  },
)

asRoot.each(['vault', 'machine', 'account', 'machine, behind another jump host'])(
  'whoever wants a password to be saved is connected, and told if its host leads to another %s meanwhile',
  async (other) => {
    const { pool, prompts, addHost, entities, save, team } = await start()
    const bastion = await addHost(jump)
    const host = await addHost(server, { ...BY_PASSWORD, hostChain: other.includes('jump') ? [bastion.id] : [] })
    // In the last case the host itself stays as it is and only its jump host is edited. For
    // "vault" there is no entry, as that host is moved, not saved.
    const edited = {
      machine: { ...host, config: { ...host.config, sshPort: jump.port } },
      account: { ...host, config: { ...host.config, username: 'somebody' } },
      'machine, behind another jump host': { ...bastion, config: { ...bastion.config, sshPort: server.port } },
    }
    const unsaved: string[] = []
    pool.auth.onUnsaved((label) => unsaved.push(label))
    // The change happens while the question is open. The password is thus meant for the place
    // where the connect began, and the record no longer leads there when the answer arrives.
    prompts.answers.auth = async () => {
      if (other === 'vault') await moveEntities(entities, { ids: [host.id], targetVaultId: team.id })
      else await save(edited[other as keyof typeof edited])
      return { answers: [TEST_PASSWORD], save: true }
    }
    // The connect itself succeeds, since it goes on to the machine that it was begun with.
    await pool.open({ hostId: host.id })
    expect(unsaved).toEqual([host.label])
    const stored = await entities.listAll('host')
    // Neither the jump host nor the host has got the password, wherever the edit was made.
    expect(stored.map(({ config }) => config.password)).toEqual([undefined, undefined])
  },
)

test('a host is not dialled without its identity or key, nor through a jump host that lacks them', async () => {
  const { pool, prompts, addHost, entities, store, save, personal, team } = await start()
  const identity = identityIn(personal, { password: 'mine' })
  const key = keyIn(personal)
  await save(identity, key)
  const shared = await addHost(server, {}, team)
  // As if it arrived through sync: saving it here would be refused.
  await store.putItem({ ...shared, config: { ...shared.config, identityId: identity.id } })
  // The jump host refers to a key that is deleted below, so the host behind it fails at hop 0
  // although its own login is complete.
  const gate = await addHost(jump, { keyId: key.id })
  const behind = await addHost(server, { hostChain: [gate.id] })
  await entities.delete([key.id])

  // Turns the rejection into a value whose fields can be compared. A connect that succeeded would
  // give a connection, which has none of the expected codes.
  const refusalOf = ({ id: hostId }: Host) => pool.open({ hostId }).catch((error: unknown) => error)
  expect(await refusalOf(shared)).toMatchObject({
    code: 'MISSING_IDENTITY',
    details: { hop: 0, label: `${team.name} · ${shared.label}` },
  })
  expect(await refusalOf(behind)).toMatchObject({ code: 'MISSING_KEY', details: { hop: 0, label: gate.label } })
  // The hole is in the identity, not in the hosts that use it.
  const lost = identityIn(personal, { label: 'ops', keyId: key.id })
  await store.putItem(lost)
  expect(await refusalOf(await addHost(server, { identityId: lost.id }))).toMatchObject({
    message: expect.stringContaining('is missing from ops'),
  })
  // With the record of the jump host gone, there is no hop to name, so the details hold the id of
  // the host whose chain is broken.
  await entities.delete([gate.id])
  expect(await refusalOf(behind)).toMatchObject({ code: 'CHAIN_MISSING', details: { hostId: behind.id } })
  // Not even a host key was asked about, so each refusal came before the first machine was
  // verified.
  expect(prompts.asked).toEqual([])
})

asRoot('a login that fails with an expired certificate says so', async () => {
  const { pool, addHost, save, personal, prompts } = await start()
  const files = { ca: makeKey(join(server.folder, 'ca')), key: makeKey(join(server.folder, 'certified')) }
  // The period lies entirely in the past, so the certificate has expired before it is first used.
  const period = ['-V', '20200101:20200102']
  execFileSync('ssh-keygen', ['-q', '-s', files.ca, '-I', 'me', '-n', server.username, ...period, `${files.key}.pub`])
  const text = (file: string) => readFileSync(file, 'utf8')
  const key = keyIn(personal, { label: 'daily', privateKey: text(files.key), publicKey: text(`${files.key}.pub`) })
  const certificate = text(`${files.key}-cert.pub`)
  await save(key, { ...certificateFor(key), certificate, validBefore: 1 })
  const { id: hostId } = await addHost(server, { keyId: key.id })

  // Whether the person types a wrong password or cancels the question, the expired certificate has
  // to be named as the reason.
  prompts.answers.auth = () => ({ answers: ['wrong'] })
  await expect(pool.open({ hostId })).rejects.toThrow('The certificate of the key daily has expired')
  prompts.answers.auth = () => ({ cancel: true })
  await expect(pool.open({ hostId })).rejects.toThrow('The certificate of the key daily has expired')
})

test('a key of the personal vault that is on another device only is asked for', async () => {
  const { pool, prompts, addHost, store } = await start()
  const host = await addHost(server)
  // The id belongs to no key in this profile, as if the key had stayed on another device.
  await store.putItem({ ...host, config: { ...host.config, keyId: newId() } })
  await expect(pool.open({ hostId: host.id }, { interactive: false })).rejects.toMatchObject({ code: 'NEEDS_INPUT' })
  // Unlike with the deleted key in an earlier test, the connect got as far as the host key. Only
  // the login then needed input, which a connect that is not interactive cannot ask for.
  expect(prompts.kinds).toEqual(['hostkey-new'])
})

test('saving a user name on a shared host does not count as a change by another member', async () => {
  const { pool, prompts, addHost, team } = await start()
  const { id: hostId } = await addHost(server, { username: null }, team)
  await expect(pool.open({ hostId }, { interactive: false })).rejects.toMatchObject({ code: 'NEEDS_INPUT' })
  // The spaces around the user name have to be removed before it is used and saved, as the last
  // line of the test compares it with the plain name.
  prompts.answers.auth = () => ({ answers: [` ${server.username} `], save: true })
  await pool.open({ hostId })
  // This could ask nothing. If the saved name counted as a change by another member, the connect
  // would need an approval and be rejected.
  const { resolved } = await pool.open({ hostId }, { interactive: false })
  expect(resolved.host?.config.username).toBe(server.username)
})

asRoot('a policy for keys only lets neither a saved nor a remembered password pass', async () => {
  const { pool, prompts, addHost, setPolicy, team } = await start()
  const typed = await addHost(server, BY_PASSWORD, team)
  const saved = await addHost(server, { ...BY_PASSWORD, password: TEST_PASSWORD }, team)
  // Leaves a typed password in memory, so that the policy is tested against a remembered one and a
  // saved one.
  await pool.open({ hostId: typed.id })
  const asked = prompts.asked.length

  await setPolicy(team, { 'hosts.keysOnly': true })
  for (const { id } of [typed, saved])
    await expect(pool.open({ hostId: id })).rejects.toThrow('a team policy allows only keys')
  // The refusal comes without a question, so nobody types a password that could not be used
  // anyway.
  expect(prompts.asked).toHaveLength(asked)
})

asRoot(
  "a host key that a team revokes is refused for the team's hosts, even if the person has accepted it",
  async () => {
    const { pool, addHost, entities, save, team } = await start()
    const bastion = await addHost(jump, {}, team)
    const { id: hostId } = await addHost(server, { hostChain: [bastion.id] }, team)
    // The counter also holds the logins of earlier tests, so the expected number is taken relative
    // to it.
    const logins = server.accepted() + 1
    await pool.open({ hostId })
    // The server may log a login only after it has let it in.
    await expect.poll(server.accepted).toBe(logins)
    const accepted = (await entities.listAll('known_host')).find(({ port }) => port === server.port)!
    // The pattern names another host on purpose. Revocations are collected whatever their pattern,
    // so the key is refused for the team's hosts wherever it is presented.
    await save({ ...accepted, id: newId(), vaultId: team.id, hostPattern: 'elsewhere', marker: 'revoked' })
    await expect(pool.open({ hostId })).rejects.toMatchObject({ code: 'HOSTKEY_REVOKED' })
    // The count has not risen, so the connect stopped at the host key and did not log in first.
    expect(server.accepted()).toBe(logins)
    // A quick connection without a host belongs to the personal vault. The team's revocation is
    // not among its sources, and the key accepted there still counts.
    await pool.open({ quick: quickTo(server) })
  },
)

test('a wrong passphrase is asked for again, and a right one is remembered until it is forgotten', async () => {
  const { pool, prompts, addHost, save, personal } = await start()
  // A single round of key derivation keeps unlocking fast, as the passphrase is tried several
  // times.
  const file = makeKey(join(server.folder, 'locked'), '-N', 'open sesame', '-a', '1')
  const locked = await startSshServer({ config: [`AuthorizedKeysFile ${file}.pub`] })
  try {
    const key = keyIn(personal, { label: 'Locked', privateKey: readFileSync(file, 'utf8'), encrypted: true })
    await save(key)
    const { id: hostId } = await addHost(locked, { keyId: key.id })
    // The first attempt is wrong and the second right, so exactly two passphrase questions are
    // expected after the one for the host key.
    prompts.answers.passphrase = ({ attempt }) => ({ passphrase: attempt === 1 ? 'no' : 'open sesame', remember: true })
    await pool.open({ hostId })
    // This connect may not ask, so it succeeds only with the remembered passphrase.
    await pool.open({ hostId }, { interactive: false })
    expect(prompts.asked.slice(1)).toMatchObject(
      [1, 2].map((attempt) => ({ payload: { attempt, keyLabel: 'Locked' } })),
    )
    pool.auth.forgetPassphrases()
    await expect(pool.open({ hostId }, { interactive: false })).rejects.toMatchObject({ code: 'NEEDS_INPUT' })
  } finally {
    await pool.closeAll()
    await locked.stop()
  }
})

asRoot('of several connects to one host, each cancel ends its own, also before the core has begun', async () => {
  const { pool, prompts, addHost, core } = await start()
  const { id: hostId } = await addHost(server, BY_PASSWORD)
  const [early, late] = [new AbortController(), new AbortController()]
  const request = core.request.bind(core)
  // Aborts the first connect directly after a request was handed to the core, before an answer can
  // have come. Later requests abort it again, which has no effect.
  core.request = (method, params, options) => {
    const answer = request(method, params, options)
    early.abort()
    return answer
  }
  // One promise answers all password questions, so the logins stay pending until the test has
  // cancelled what it wants to cancel.
  const answer = Promise.withResolvers<{ answers: string[] }>()
  prompts.answers.auth = () => answer.promise
  const named: string[] = []
  const opened = Promise.allSettled([
    pool.open({ hostId }, { progressId: 'early', signal: early.signal }),
    pool.open({ hostId }, { progressId: 'kept', onConnId: (connId) => named.push(connId) }),
    pool.open({ hostId }, { progressId: 'late', signal: late.signal }),
  ])
  // Two questions are those of "kept" and "late". The early connect must not get as far as a
  // third.
  await eventually(() => prompts.kinds.filter((kind) => kind === 'auth').length === 2)
  // This cancel comes while its question is open, and before the answer, so only "kept" can still
  // make use of the password.
  late.abort()
  answer.resolve({ answers: [TEST_PASSWORD] })

  const cancelled = { reason: { code: 'CANCELLED' } }
  expect(await opened).toMatchObject([cancelled, { value: { connId: named[0], closed: false } }, cancelled])
  expect(prompts.asked).not.toContainEqual({ kind: 'auth', payload: expect.objectContaining({ progressId: 'early' }) })
  // After the single remaining connection is released, no login may be left. One that a cancelled
  // connect had left behind would show up here.
  await pool.release(named[0]!)
  await noLoginIsLeft()
})

test('the last release closes the connection, even if a command without a reference is still running', async () => {
  const { pool, addHost, core } = await start()
  const { connId } = await pool.open({ hostId: (await addHost(server)).id })
  // The command goes to the core directly, so the pool holds no reference for it. It may fail when
  // its connection closes, hence the empty catch.
  const running = core.request('exec.run', { connId, command: 'sleep 5' }).catch(() => {})
  await pool.release(connId)
  // The core no longer knows the connection, so it was really closed and not merely taken off the
  // pool's list.
  await expect(core.request('conn.probe', { connId })).rejects.toMatchObject({ kind: 'NOT_FOUND' })
  await running
})

/**
 * The ids of one "conn.open": `id` is that of the request that has to be answered, and `connId` is
 * the one that the client has sent along, by which later messages name the connection.
 */
interface Dialled {
  id: number
  connId: string
}

/** A pool whose core answers each "conn.open" with the scripted messages in a single chunk. */
async function scripted(script: (dialled: Dialled) => object[]) {
  const { deps, ...profile } = await openPorts()
  const sent: { method: string; params: object }[] = []
  // Does nothing until the client has registered its callback through `onMessage`, which then
  // takes its place.
  let deliver = (_line: string): void => {}
  const core = new CoreClient(
    {
      send(line) {
        const { id, method, params } = JSON.parse(line)
        sent.push({ method, params })
        const say = (message: object) => deliver(JSON.stringify({ jsonrpc: '2.0', ...message }))
        // The messages follow after send() has returned, in one synchronous loop. No promise
        // callback can run between them, so they are all handled before the caller of "conn.open"
        // goes on. Other methods are only recorded and get no answer.
        if (method === 'conn.open') setImmediate(() => script({ id, connId: params.connId }).forEach(say))
      },
      onMessage: (callback) => ((deliver = callback), () => {}),
      onClose: () => () => {},
      close: () => {},
    },
    { validation: 'params' },
  )
  return { ...profile, deps, pool: new ConnectionPool({ ...deps, core }), sent }
}

test('another account or port of a shared host gets nothing that was saved for the first, nor more than the host', async () => {
  const { pool, sent, deps, save, team } = await scripted(({ id, connId }) => [{ id, result: { connId } }])
  const login = { username: 'ann', password: 'secret', startupCommand: 'uptime' }
  const host = hostIn(team, { address: '10.0.0.5', config: { ...login, agentForwarding: 'all-keys' } })
  await save(host)
  // Refers to the saved host, but with another user name and with port 2222 instead of the
  // default.
  const quick = { username: 'root', address: host.address, port: 2222, hostId: host.id }
  const { resolved } = await pool.open({ quick })
  const { hops, agentForward } = sent[0]!.params as ConnectSpec
  expect(hops).toMatchObject([{ endpoint: { port: 2222 }, auth: { username: 'root' } }])
  // Neither the password that was saved for "ann" nor the forwarding of the agent is passed on to
  // the other account.
  expect([hops[0]!.auth.password, agentForward]).toEqual([undefined, undefined])
  // The connection still belongs to the team's vault, while the startup command of the saved login
  // is left out.
  expect(resolved).toMatchObject({ vaultId: team.id, ctx: { resolved: { startupCommand: { value: null } } } })
  // The approved place remains port 22: connecting to 2222 under the host's id has not changed
  // what was approved for the host.
  expect(await approvedPlace(deps.meta, host.id)).toMatchObject({ port: 22 })

  const gate = hostIn(team, { address: 'gate.example' })
  await save(gate, { ...host, config: { ...host.config, hostChain: [gate.id] } })
  // The host now leads through a jump host that was not there at the first connect, so the same
  // quick connection is refused as leading to another machine.
  await expect(pool.open({ quick })).rejects.toMatchObject({ code: 'OTHER_MACHINE' })
})

test('a connection that closes in the same chunk as it opens is not treated as open', async () => {
  const { pool } = await scripted(({ id, connId }) => {
    const state = (state: string) => ({ method: 'conn.state', params: { connId, state } })
    // "closed" is handled before open() can go on with the answer. A pool that went by the answer
    // alone would list a connection that is already dead.
    return [state('connecting'), { id, result: { connId } }, state('closed')]
  })
  await expect(pool.open({ quick: quickTo(server) })).rejects.toMatchObject({ kind: 'CONNECTION_LOST' })
  expect(pool.list()).toEqual([])
})

test('a connection that opens while its cancel is on the way is closed', async () => {
  const cancel = new AbortController()
  const opened: string[] = []
  const { pool, sent } = await scripted(({ id, connId }) => {
    opened.push(connId)
    // The cancel comes after the request was sent and before its answer is delivered, so the core
    // opens something that nobody wants any more.
    cancel.abort()
    return [{ id, result: { connId } }]
  })
  await expect(pool.open({ quick: quickTo(server) }, { signal: cancel.signal })).rejects.toThrow('cancelled')
  // The rejection alone is not enough: the connection exists in the core, and the pool has to
  // close it by its id.
  expect(sent.at(-1)).toMatchObject({ method: 'conn.close', params: { connId: opened[0], force: true } })
})

test('a question is shown with the connect that it is about, whichever the core begins with', async () => {
  const dialled: Dialled[] = []
  const { pool, prompts } = await scripted((one) => {
    dialled.push(one)
    const round = { hop: 0, label: '', kind: 'password', username: 'me', name: '', instruction: '' }
    const ask = ({ id, connId }: Dialled) => ({
      id,
      method: 'auth.prompt',
      params: { ...round, connId, prompts: [{ prompt: 'Password:', echo: false }] },
    })
    // The first dial gets no message. At the second, both questions are sent in reverse order, so
    // matching them to the connects by order of arrival would swap them.
    return dialled.length === 2 ? dialled.toReversed().map(ask) : []
  })
  // The questions stay open, as the test is only about which connect they are shown with.
  prompts.answers.auth = () => new Promise(() => {})
  for (const [at, address] of ['first', 'second'].entries()) {
    void pool.open({ quick: { username: 'me', address, port: 22 } }, { progressId: address }).catch(() => {})
    // Waits until this dial has reached the core, so that `dialled` has the order of the
    // addresses.
    await eventually(() => dialled.length > at)
  }
  await eventually(() => prompts.asked.length === 2)
  const ids = dialled.map(({ connId }) => connId)
  expect(prompts.asked).toMatchObject([
    { payload: { connId: ids[1], progressId: 'second' } },
    { payload: { connId: ids[0], progressId: 'first' } },
  ])
})

test('a host is asked for its known key type, and is not treated as new if it presents another', async () => {
  const rsa = makeKey(join(server.folder, 'host_rsa'), '-t', 'rsa')
  const both = await startSshServer({ config: [`HostKey ${rsa}`] })
  onTestFinished(() => both.stop())
  const { pool, prompts, addHost, save, personal } = await start()
  const [keyType, publicKey] = readFileSync(`${rsa}.pub`, 'utf8').split(' ') as [string, string]
  const knownKey = { keyType, fingerprintSha256: 'SHA256:pinned' }
  const record = { id: newId(), vaultId: personal.id, createdAt: 1, updatedAt: 1, port: 22, marker: 'none' } as const
  // The pattern covers every port of this address, so the RSA key counts as known for both
  // servers. The invented fingerprint makes this record recognisable in the question below.
  await save({ ...record, ...knownKey, type: 'known_host', hostPattern: '[127.0.0.1]:*', publicKey })

  await pool.open({ hostId: (await addHost(both)).id })
  // This server can present the RSA key. Had another type been negotiated, the key would have been
  // asked about.
  expect(prompts.asked).toEqual([])
  await pool.open({ hostId: (await addHost(server)).id })
  // The shared server presents an ed25519 key only, so the question has to name the known key of
  // the other type beside it.
  expect(prompts.asked).toMatchObject([{ kind: 'hostkey-new', payload: { keyType: 'ssh-ed25519', knownKey } }])
})

asRoot('a host key that others add to a shared vault while a connect is under way is not trusted by it', async () => {
  const { pool, prompts, addHost, save, store, team } = await start()
  const line = readFileSync(join(server.folder, 'host_ed25519.pub'), 'utf8')
  const [keyType, publicKey] = line.split(' ') as [string, string]
  const record = { type: 'known_host', vaultId: team.id, createdAt: 1, updatedAt: 1, port: 22, marker: 'none' } as const
  const known = { ...record, id: newId(), keyType, hostPattern: `[127.0.0.1]:${server.port}` }
  // An old key for the server is in the team's vault from the start, so its real key counts as
  // changed, not as new.
  await save({ ...known, publicKey: 'OLD0', fingerprintSha256: 'SHA256:old' })
  // The jump host needs a password, which stops the connect between its beginning and the check of
  // the second hop.
  const bastion = await addHost(jump, BY_PASSWORD, team)
  const host = await addHost(server, { hostChain: [bastion.id] }, team)
  // ssh-keygen reads the key from its input and prints the length first and then the fingerprint,
  // which is the second field.
  const fingerprintSha256 = execFileSync('ssh-keygen', ['-lf', '-'], { input: line, encoding: 'utf8' }).split(' ')[1]!
  prompts.answers.auth = async () => {
    // While the password question is open, the server's real key arrives in the shared vault as if
    // by sync from another member.
    await store.putItem({ ...known, id: newId(), publicKey, fingerprintSha256 }, { fromSync: { revision: 1 } })
    return { answers: [TEST_PASSWORD] }
  }
  prompts.answers['hostkey-changed'] = () => ({ accept: false })
  await expect(pool.open({ hostId: host.id })).rejects.toThrow('was not trusted')
  // The third question shows that the added key was left out, as its fingerprint was not known
  // when the connect began. Otherwise hop 1 would have matched without asking.
  expect(prompts.kinds).toEqual(['hostkey-new', 'auth', 'hostkey-changed'])
})
