/*
 * Runs port forwards end to end against SSH servers and an echo service, and at the end checks the
 * address rules of binds.ts directly. One server and one echo are shared by the whole file, so
 * tests that count logins compare with a number taken beforehand, and tests that change login
 * files or shut a server down start their own. The usual course is to start a forward, cause a
 * change such as a dropped connection or an edited record, and poll its status until it settles.
 * States too brief for polling are looked up in the list of statuses heard.
 */
import { randomBytes } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { FwdStatus } from '#contract/ipc/views/forwards'
import type { ForwardKind, PortForwardRule } from '#core-model/records/forwards'
import type { Host } from '#core-model/hosts/hosts'
import { type Echo, startEcho } from '../../../test/servers/echo.ts'
import { hostIn, keyIn, ruleFor } from '../../../test/profile/records.ts'
import { accepts, freePort } from '../../../test/servers/servers.ts'
import { eventually, startSessions } from '../../../test/core/sessions.ts'
import { makeKey, type SshServer, startSshServer } from '../../../test/servers/sshd.ts'
import type { ReconnectOptions } from '../connect/reconnect.ts'
import { bindOverlaps, toForwardRule } from './binds.ts'

/**
 * Far more than one SSH packet holds, so the data crosses the tunnel in many pieces. As the bytes
 * are random, a lost, repeated or swapped piece would break the comparison.
 */
const BYTES = randomBytes(300_000)

let server: SshServer
let echo: Echo
beforeAll(async () => {
  ;[server, echo] = await Promise.all([startSshServer(), startEcho()])
})
afterAll(() => {
  echo.stop()
  return server.stop()
})

/**
 * The default makes the first retry wait 10 ms, so that a reconnect fits into the time a test
 * polls. Tests pass their own options to limit the attempts or to hold a retry back.
 */
async function setUp(retry: ReconnectOptions = { initialDelaySec: 0.01 }) {
  const world = await startSessions({ forwards: { retry } })
  const { forwards } = world.sessions
  // Forward builds a new status object for each update, so earlier entries keep the values they
  // had when they were heard.
  const heard: FwdStatus[] = []
  forwards.onStatus((status) => heard.push(status))
  const addRule = async (host: Host, kind: ForwardKind = 'local', fields?: Partial<PortForwardRule>) => {
    const rule = await echo.ruleVia(host, kind, fields)
    // In a shared vault, it is a rule of somebody else.
    await (host.vaultId === world.team.id ? world.entities : world.entities.by('person')).save(rule)
    return rule
  }
  // The status is wrapped in an array so that find gives back the status itself once it matches,
  // and undefined until then. Callers can go on to inspect the very status that matched.
  const reaches = ({ id }: PortForwardRule, matches: (status: FwdStatus) => unknown) =>
    eventually(() => [forwards.get(id)].find(matches))
  return { ...world, forwards, heard, addRule, reaches }
}

test.each(['local', 'remote', 'dynamic'] as const)(
  'a %s forward carries and counts connections, restarts after a connection loss, and leaves nothing behind when stopped',
  async (kind) => {
    const { forwards, sessions, heard, addHost, addRule, reaches } = await setUp()
    const rule = await addRule(await addHost(server), kind)
    // The second call arrives while the first is under way and shares its promise. The third,
    // below, finds the forward active and gets the current status without another request to the
    // core.
    const [first, second] = await Promise.all([forwards.start(rule.id), forwards.start(rule.id)])
    expect(first).toMatchObject({ state: 'active', boundPort: rule.bindPort })
    expect([second, await forwards.start(rule.id)]).toEqual([first, first])
    const caller = await echo.call(rule)
    await reaches(rule, ({ activeConnections }) => activeConnections === 1)
    caller.destroy()
    expect((await echo.through(rule, BYTES)).equals(BYTES)).toBe(true)

    server.dropConnections()
    // While it reconnects, a status has no fwdId, because each update starts from a blank stopped
    // status. An id that is both present and different therefore proves that the core started a
    // new forward.
    const again = await reaches(rule, ({ fwdId }) => fwdId && fwdId !== first.fwdId)
    // The loss marks the forward as automatic, and lastError is carried over into the active
    // status although error itself is cleared.
    expect(again).toMatchObject({ auto: true, lastError: { error: { kind: 'CONNECTION_LOST' } } })
    // The wait before the retry lasts only about 10 ms, so polling could miss it. The first status
    // after the loss has no attempt yet; the number comes when the retry is scheduled.
    expect(heard.find(({ attempt }) => attempt)).toMatchObject({ state: 'reconnecting', attempt: 1, maxAttempts: 10 })
    expect((await echo.through(rule, BYTES)).equals(BYTES)).toBe(true)

    await forwards.stop(rule.id)
    // The list is empty because the forward held the only reference to the connection. The
    // server's processes and the listening port may take longer to go, so they are polled.
    expect([forwards.get(rule.id).state, sessions.connections.list()]).toEqual(['stopped', []])
    await eventually(async () => server.children().length === 0 && !(await accepts(rule.bindPort)))
  },
)

// The kinds differ by who connects to the destination. For a local forward it is the SSH server,
// which reports a failed tunnel; for a remote one it is this computer, which sees the refusal
// itself.
test.each<[ForwardKind, string]>([
  ['local', 'TUNNEL_FAILED'],
  ['remote', 'CONNECTION_REFUSED'],
])('a %s forward whose destination is down goes on, and says so', async (kind, reason) => {
  const { forwards, addHost, addRule, reaches } = await setUp()
  const host = await addHost(server)
  const rule = await addRule(host, kind, { destHost: '127.0.0.1', destPort: await freePort() })
  await forwards.start(rule.id)
  // Only a connection through the forward makes it try the destination, so one is opened here and
  // its result ignored.
  await accepts(rule.bindPort)
  const { state, error, lastError } = await reaches(rule, (status) => status.lastError)
  const fault = { kind: reason, host: '127.0.0.1', port: rule.destPort, ...(kind === 'local' && { from: host.label }) }
  // A destination that is down must not end the forward: handleState files an error that comes
  // with the active state under lastError only.
  expect([state, error]).toEqual(['active', undefined])
  expect(lastError!.error.details).toMatchObject({ fault })
})

test('a forward that runs says if its rule or host was edited since, until it is started again', async () => {
  const { forwards, save, addHost, addRule } = await setUp()
  const host = await addHost(server)
  const rule = await addRule(host)
  const outdatedAfter = async (edited: Host | PortForwardRule) => {
    await save(edited)
    await forwards.compareWithSaved()
    return forwards.get(rule.id).outdated ?? false
  }
  await forwards.start(rule.id)
  expect(await outdatedAfter({ ...host, address: 'elsewhere.test' })).toBe(true)
  // This edit starts from the original host, so it also takes back the changed address. A label
  // does not affect where the connection leads, and the mark goes away.
  expect(await outdatedAfter({ ...host, label: 'renamed' })).toBe(false)
  expect(await outdatedAfter({ ...rule, destPort: 1 })).toBe(true)
  await forwards.stop(rule.id)
  // The new start reads the saved rule, now with destPort 1, and that becomes the version later
  // comparisons use.
  await forwards.start(rule.id)
  expect(await outdatedAfter(host)).toBe(false)
})

test('after a connection loss it does not go on at another machine, unless a person starts it there', async () => {
  const { forwards, save, addHost, addRule, reaches } = await setUp()
  const other = await startSshServer()
  onTestFinished(() => other.stop())
  const host = await addHost(server)
  const rule = await addRule(host)
  await forwards.start(rule.id)
  // The same host record now leads to the second server, so the retry logs in successfully but at
  // another machine.
  await save({ ...host, config: (await addHost(other)).config })
  server.dropConnections()
  expect((await reaches(rule, ({ state }) => state === 'error')).error?.kind).toBe('OTHER_MACHINE')
  // A manual start clears the retry, and the machine is compared only during a retry. The new
  // machine then becomes the one that later retries must find.
  expect((await forwards.start(rule.id)).state).toBe('active')
})

test('a refused login behind a jump host is not retried', async () => {
  const { forwards, heard, addHost, addRule, reaches } = await setUp()
  const inner = await startSshServer({ config: ['AuthenticationMethods publickey'] })
  onTestFinished(() => inner.stop())
  const rule = await addRule(await addHost(inner, { hostChain: [(await addHost(server)).id] }))
  await forwards.start(rule.id)
  // Without its key the inner server refuses the next login, while the jump host still lets the
  // connection through.
  writeFileSync(join(inner.folder, 'authorized_keys'), '')
  inner.dropConnections()
  const { error } = await reaches(rule, ({ state }) => state === 'error')
  // The outer kind is HOP_FAILED, which alone does not tell that a login was refused. Whether to
  // retry is decided by the cause inside it.
  expect(error).toMatchObject({ kind: 'HOP_FAILED', details: { cause: { kind: 'AUTH_FAILED' } } })
  // A refused login leaves neither a scheduled retry nor the mark of having given up, and retryNow
  // does nothing without one of them.
  forwards.onNetworkChange()
  expect(heard.flatMap(({ attempt }) => attempt ?? [])).toEqual([1])
})

test('after all retries it waits for a network change; a manual start cancels the retries', async () => {
  const { forwards, heard, save, addHost, addRule, reaches } = await setUp({ initialDelaySec: 0.01, maxAttempts: 3 })
  const host = await addHost(server)
  const rule = await addRule(host)
  await forwards.start(rule.id)
  // Nothing listens on port 1, so each attempt is refused at once.
  const away = { ...host, config: { ...host.config, sshPort: 1 } }
  const giveUp = async () => {
    await save(away)
    server.dropConnections()
    return reaches(rule, ({ state }) => state === 'error')
  }
  expect((await giveUp()).error?.kind).toBe('CONNECTION_REFUSED')
  // With maxAttempts 3, the failure of attempt 3 asks for the delay of a fourth and gets none. The
  // forward then gives up and keeps the last error.
  expect(heard.flatMap(({ attempt }) => attempt ?? [])).toEqual([1, 2, 3])
  await save(host)
  forwards.onNetworkChange()
  await reaches(rule, ({ state }) => state === 'active')

  await giveUp()
  // Without a retry in progress, a failed start is thrown to the caller and leaves the state at
  // error instead of scheduling another attempt.
  await expect(forwards.start(rule.id)).rejects.toMatchObject({ code: 'CONNECTION_REFUSED' })
  expect(forwards.get(rule.id).state).toBe('error')
})

test('after a connection loss it fails if reconnecting is off or the rule was deleted', async () => {
  const { forwards, entities, addHost, addRule, reaches } = await setUp()
  const off = await addRule(await addHost(server, { autoReconnect: false }))
  const gone = await addRule(await addHost(server))
  for (const { id } of [off, gone]) await forwards.start(id)
  await entities.delete([gone.id])
  server.dropConnections()
  expect((await reaches(off, ({ state }) => state === 'error')).error?.kind).toBe('CONNECTION_LOST')
  // The retry fails while reading the rule, before any new status is set. Without the extra step
  // in Forward's start, it would stay at reconnecting for good.
  expect((await reaches(gone, ({ state }) => state === 'error')).error?.kind).toBe('NOT_FOUND')
})

test("a rule that starts on connect shares the terminal's connection, and neither closes it for the other", async () => {
  const { forwards, sessions, addHost, addRule, reaches, openTerminal } = await setUp()
  const host = await addHost(server)
  const rule = await addRule(host, 'local', { autoStart: 'on-connect' })
  const logins = server.accepted()
  const terminal = await openTerminal({ hostId: host.id })
  expect(await reaches(rule, ({ state }) => state === 'active')).toMatchObject({ auto: true })
  // Two stops at once share one promise, and the third finds no connection left to release. A
  // second release would take away the terminal's reference and close its connection.
  await Promise.all([forwards.stop(rule.id), forwards.stop(rule.id)])
  await forwards.stop(rule.id)
  // The typed text does not contain 42x, so seeing it proves that the remote shell still runs the
  // command and that it is no mere echo.
  await terminal.type('echo $((6 * 7))x\r')
  await terminal.until('42x')

  await forwards.start(rule.id)
  await sessions.close(terminal.id)
  expect((await echo.through(rule, BYTES)).equals(BYTES)).toBe(true)
  expect(server.accepted() - logins).toBe(1)
})

test("a connection that returns by itself takes no other forward's port, and undoes no stop", async () => {
  // With a first delay of 60 seconds, a forward that loses its connection stays at reconnecting
  // for the rest of the test and keeps its claim to the port.
  const { forwards, addHost, addRule, reaches, openTerminal } = await setUp({ initialDelaySec: 60 })
  const other = await startSshServer()
  const [host, otherHost] = [await addHost(server), await addHost(other)]
  const fields = { autoStart: 'on-connect' } as const
  const rule = await addRule(otherHost, 'local', fields)
  await openTerminal({ hostId: otherHost.id })
  await reaches(rule, ({ state }) => state === 'active')
  const [rival, stopped] = [
    await addRule(host, 'local', { ...fields, bindPort: rule.bindPort }),
    await addRule(host, 'local', fields),
  ]
  await openTerminal({ hostId: host.id })
  await reaches(rival, ({ state }) => state === 'error')
  await reaches(stopped, ({ state }) => state === 'active')
  await forwards.stop(stopped.id)

  await other.stop()
  await reaches(rule, ({ state }) => state === 'reconnecting')
  const last = await addRule(host, 'local', fields)
  server.dropConnections()
  // Once this rule is active, the connection has returned and its rules have been started, so the
  // two states below are not read too early.
  await reaches(last, ({ state }) => state === 'active')
  expect([rival, stopped].map(({ id }) => forwards.get(id).state)).toEqual(['error', 'stopped'])
  // Whoever connects again wants them all.
  await openTerminal({ hostId: host.id })
  await reaches(stopped, ({ state }) => state === 'active')
})

test.each([
  ['AUTH_FAILED', 'the server was still starting up'],
  ['NEEDS_INPUT', 'only the person can log in'],
])('after a loss, a forward that got %s returns with the terminal, since %s', async (kind) => {
  const { prompts, personal, save, addHost, addRule, reaches, openTerminal } = await setUp()
  const own = await startSshServer({ config: ['AuthenticationMethods publickey'] })
  onTestFinished(() => own.stop())
  const allowed = join(own.folder, 'authorized_keys')
  const file = makeKey(join(own.folder, 'locked'), '-N', 'open sesame')
  writeFileSync(allowed, readFileSync(`${file}.pub`))
  const key = keyIn(personal, { privateKey: readFileSync(file, 'utf8'), encrypted: true })
  await save(key)
  // A remembered passphrase lets the retry reach the server, which refuses the key. Otherwise the
  // retry needs the passphrase and may not ask for it, so it ends with NEEDS_INPUT.
  const remember = kind === 'AUTH_FAILED'
  prompts.answers.passphrase = () => ({ passphrase: 'open sesame', remember })
  const host = await addHost(own, { keyId: key.id })
  const rule = await addRule(host, 'local', { autoStart: 'on-connect' })
  await openTerminal({ hostId: host.id })
  await reaches(rule, ({ state }) => state === 'active')

  if (kind === 'AUTH_FAILED') writeFileSync(allowed, '')
  own.dropConnections()
  await reaches(rule, ({ error }) => error?.kind === kind)
  writeFileSync(allowed, readFileSync(`${file}.pub`))
  await reaches(rule, ({ state }) => state === 'active')
})

test('rules that start on connect and cannot listen cause no further logins', async () => {
  const { forwards, sessions, addHost, addRule, reaches } = await setUp()
  const host = await addHost(server)
  // The first rule asks the server to listen on port 1, the second wants the port that the test
  // server itself occupies here.
  const rules = [
    await addRule(host, 'remote', { autoStart: 'on-connect', bindPort: 1 }),
    await addRule(host, 'local', { autoStart: 'on-connect', bindPort: server.port }),
  ]
  const logins = server.accepted()
  await expect(forwards.start(rules[1]!.id)).rejects.toMatchObject({ code: 'FWD_BIND_IN_USE' })
  for (const rule of rules) await reaches(rule, ({ state }) => state === 'error')
  // Waiting until every connection is gone makes the login count below final for these starts.
  await eventually(() => sessions.connections.list().length === 0 && server.children().length === 0)
  expect(server.accepted() - logins).toBe(1)
})

test('rules that start with the application ask no questions, and one failure does not block others', async () => {
  const { forwards, prompts, addHost, addRule } = await setUp()
  const fields = { autoStart: 'on-app-start' } as const
  await addRule(await addHost(server, { keyId: null }), 'local', fields)
  const host = await addHost(server)
  const { bindPort } = await addRule(host, 'local', fields)
  await addRule(host, 'dynamic', { ...fields, bindPort })
  await addRule(host, 'local', { ...fields, bindAddress: '0.0.0.0' })
  await addRule(host)
  const states = (await forwards.startAppRules()).map(({ state }) => state)
  // In order: one of the two rules that share a port, the other one, the rule open to all
  // interfaces, and the host without a key. The last rule has no automatic start and does not
  // appear.
  expect(states.toSorted()).toEqual(['active', 'error', 'needs-approval', 'needs-input'])
  expect(prompts.kinds).not.toContain('auth')
})

test("a shared rule is approved exactly as shown, and only if the team's policy allows it", async () => {
  const { forwards, sessions, prompts, team, save, setPolicy, addHost, addRule } = await setUp()
  prompts.answers['team-host-changed'] = () => ({ accept: true })
  const host = await addHost(server, {}, team)
  const rule = await addRule(host)
  await expect(forwards.start(rule.id)).rejects.toMatchObject({ code: 'FWD_NEEDS_APPROVAL' })
  const before = (await forwards.approval(rule.id))!
  expect(before).toMatchObject({ shared: true, exposed: false, target: { port: server.port, hostKeys: [] } })

  // Connecting makes the host's key known, which changes what the approval covers. The key of the
  // approval fetched before no longer fits, so it has to be fetched again.
  await sessions.withHostConnection(host.id, async () => {})
  await expect(forwards.approve(rule.id, before.key)).rejects.toMatchObject({ code: 'FWD_RULE_CHANGED' })
  await forwards.approve(rule.id, (await forwards.approval(rule.id))!.key)
  expect((await forwards.start(rule.id)).state).toBe('active')

  await forwards.stop(rule.id)
  // From a teammate.
  await save({ ...rule, bindAddress: '0.0.0.0' })
  expect(await forwards.approval(rule.id)).toMatchObject({ exposed: true })
  await setPolicy(team, { 'forwards.loopbackOnly': true })
  // The policy is checked before the approval, so the refusal is POLICY_LOCKED although the edited
  // rule also waits for approval.
  await expect(forwards.start(rule.id)).rejects.toMatchObject({ code: 'POLICY_LOCKED' })
})

test('a shared rule restarts by itself after a connection loss, unless the way to its host was changed meanwhile', async () => {
  const { forwards, save, team, addHost, addRule, reaches } = await setUp()
  const host = await addHost(server, {}, team)
  const rule = await addRule(host)
  // The host's key is not known yet. The person trusts it while the forward connects.
  await forwards.approve(rule.id, (await forwards.approval(rule.id))!.key)
  const { fwdId } = await forwards.start(rule.id)
  const renamed = { ...host, label: 'renamed', notes: 'rack 4', updatedAt: 2 }
  await save(renamed)
  server.dropConnections()
  await reaches(rule, ({ state, fwdId: next }) => state === 'active' && next !== fwdId)
  // The new address still reaches the same server, but the approval was given for the old one, so
  // the retry stops and asks again.
  await save({ ...renamed, address: 'localhost', updatedAt: 3 })
  server.dropConnections()
  await reaches(rule, ({ state }) => state === 'needs-approval')
})

test('a shared rule that was approved before its host was known starts at the first connect', async () => {
  const { forwards, team, addHost, addRule, reaches, openTerminal } = await setUp()
  const host = await addHost(server, {}, team)
  const rule = await addRule(host, 'local', { autoStart: 'on-connect' })
  await forwards.approve(rule.id, (await forwards.approval(rule.id))!.key)
  await openTerminal({ hostId: host.id })
  await reaches(rule, ({ state }) => state === 'active')
})

test("trusting a host's key approves no change of another host that arrives meanwhile", async () => {
  const { forwards, deps, save, team, addHost, addRule, openTerminal } = await setUp()
  const relay = await addHost(server, {}, team)
  const rule = await addRule(relay)
  await forwards.approve(rule.id, (await forwards.approval(rule.id))!.key)
  const { writer } = deps
  const write = writer.save.bind(writer)
  // Slips a teammate's edit of the relay in just before the trusted key is written, the moment at
  // which a careless renewal of approvals would cover the edit too.
  writer.save = async (entity) => {
    if (entity.type === 'known_host') await save({ ...relay, address: 'relay.example.com', updatedAt: 2 })
    return write(entity)
  }
  await openTerminal({ hostId: (await addHost(server)).id })
  expect(await forwards.approval(rule.id)).toMatchObject({ target: { address: 'relay.example.com' } })
})

test.each(['stopping', 'closing all'])('%s does not wait for a forward that is asking for a password', async (way) => {
  const { forwards, sessions, prompts, addHost, addRule } = await setUp()
  // This answer never comes, so only cancelling the connect can end the start.
  prompts.answers.auth = () => new Promise(() => {})
  const { id } = await addRule(await addHost(server, { keyId: null }))
  const starting = forwards.start(id)
  await eventually(() => prompts.kinds.includes('auth'))
  await (way === 'stopping' ? forwards.stop(id) : sessions.closeAll())
  const stopped = { state: 'stopped' }
  // A start that is cancelled resolves with the stopped status instead of throwing.
  expect([await starting, ...forwards.status()]).toMatchObject([stopped, stopped])
})

test.each<[Partial<PortForwardRule>, Partial<PortForwardRule>, boolean]>([
  [{}, { bindAddress: '0.0.0.0', hostId: 'other' }, true],
  [{}, { bindAddress: ' ' }, true],
  [{ bindAddress: '127.0.0.2' }, { bindAddress: '' }, false],
  [{}, { bindAddress: 'localhost' }, false],
  [{ bindAddress: '[::1]' }, { bindAddress: '::1' }, true],
  [{}, { bindPort: 1 }, false],
  [{}, { kind: 'remote' }, false],
  [{ kind: 'remote' }, { kind: 'remote' }, true],
  [{ kind: 'remote' }, { kind: 'remote', hostId: 'other' }, false],
])('binds %j and %j overlap: %s', (one, other, overlaps) => {
  const host = hostIn({ id: 'vault' })
  expect(bindOverlaps(ruleFor(host, one), ruleFor(host, other))).toBe(overlaps)
})

// The two ends are cleaned on separate paths, the bind address by effectiveBindAddress and the
// destination by normalizeHostAddress, so both are checked.
test('an IPv6 address that was entered in brackets is used without them', () => {
  const ends = { kind: 'local', bindAddress: '[::1]', destHost: '[fd00::2]', destPort: 80 } as const
  const rule = toForwardRule(ruleFor(hostIn({ id: 'vault' }), ends))
  expect(rule).toMatchObject({ bindAddress: '::1', destHost: 'fd00::2' })
})
