/*
 * Checks a session manager from end to end, mostly against two real SSH servers that are started
 * once for the file. A test makes its own layer with `startSessions`, opens terminals on it, and
 * breaks links or edits saved hosts under them. The layer records state events and questions in
 * order, and `untilState` and the assertions read these records, so an event may come before or
 * after the wait for it begins. Since the servers are shared, `noLoginIsLeft` also counts logins
 * that an earlier test has left open.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { Host } from '#core-model/hosts/hosts'
import { RpcError } from '#rpc/errors'
import type { RequestMethod } from '#rpc/methods'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { freePort } from '../../../test/servers/servers.ts'
import { eventually, openRequest, startSessions, type TestSessions } from '../../../test/core/sessions.ts'
import { type SshServer, startSshServer, TEST_PASSWORD } from '../../../test/servers/sshd.ts'
import { asRoot } from '../../../test/system/as-root.ts'
import { OSC_133_A } from './prompt-watch.ts'

let jump: SshServer
let server: SshServer
beforeAll(async () => {
  ;[jump, server] = await Promise.all([startSshServer(), startSshServer()])
})
afterAll(() => Promise.all([jump.stop(), server.stop()]))

const SH = { local: { shell: '/bin/sh' } }
/**
 * With no initial delay the quick retries follow at once, while the steady retry is an hour away.
 * A session that has reached the steady phase therefore makes no further timed attempt during a
 * test.
 */
const AT_ONCE = { reconnect: { initialDelaySec: 0, steadyDelaySec: 3600 } }
/**
 * The parent of the login shell is the server process that carries the connection. Killing that,
 * and not the shell, ends the link without an exit status, so the session sees a lost connection
 * and not a finished shell.
 */
const CUT_THE_LINK = 'kill -9 $PPID\r'
const noLoginIsLeft = () => eventually(() => jump.children().length + server.children().length === 0)
/**
 * `count` starts at 1 and covers the whole life of the layer: the first 'ready' comes from opening
 * a terminal, so the first reconnect is awaited with 2.
 */
const untilState = ({ states }: TestSessions, state: string, count = 1) =>
  eventually(() => states.filter((event) => event.state === state)[count - 1])

/** Serves telnet on loopback until the test ends. */
async function serve(onClient: (socket: Socket) => void) {
  // A socket without an 'error' listener would throw when the client resets it, and end the test
  // run. Port 0 lets the system choose a free port, which is known only after 'listening'.
  const listener = createServer((socket) => onClient(socket.on('error', () => {}))).listen(0, '127.0.0.1')
  // This stops new clients only. Sockets that were already accepted stay open until one of the
  // sides ends them.
  onTestFinished(() => void listener.close())
  await once(listener, 'listening')
  const { port } = listener.address() as AddressInfo
  return { quick: { username: '', address: '127.0.0.1', port } }
}

// Without a key the login needs a password, so opening asks three things: the host key of the jump
// host, that of the host, and the password. The count must still be three after the reconnect.
asRoot('a session behind a jump host comes back under its id, at its new size, without a question', async () => {
  const layer = await startSessions(AT_ONCE)
  const { sessions, prompts, states, addHost, openTerminal, entities } = layer
  const bastion = await addHost(jump)
  const host = await addHost(server, { keyId: null, hostChain: [bastion.id] })
  const terminal = await openTerminal({ hostId: host.id })
  const { id } = terminal
  expect(prompts.kinds).toEqual(['hostkey-new', 'hostkey-new', 'auth'])
  expect(sessions.progress.get(id)).toMatchObject({ phase: 'ready', label: host.label })
  expect((await sessions.session(id).secretScope())?.hostIds).toEqual([bastion.id, host.id])
  // Kept from before the cut, because the session has another connection afterwards. The last
  // lookup shows that the pool has dropped the lost one.
  const { connId } = sessions.session(id).info()

  // The size changes while there is no shell to receive it, so the next shell has to open with it.
  // `stty size` prints rows before columns: 100 columns by 30 rows come out as "30 100".
  sessions.onState(({ state }) => void (state === 'reconnecting' && sessions.session(id).resize(100, 30)))
  await terminal.type(CUT_THE_LINK)
  await untilState(layer, 'ready', 2)
  // Until then, what is typed might be meant for the old shell.
  await eventually(() => !sessions.session(id).keyboard.typingProblem())
  await terminal.type('stty size; exit 3\r')
  await untilState(layer, 'closed')
  expect(terminal.text).toContain('30 100')
  const lost = { state: 'reconnecting', attempt: 1, error: { kind: 'CONNECTION_LOST' } }
  // Matching an array also compares its length, so one state event more or less fails here. The
  // lost connection is reported twice with attempt 1 before the session is ready again.
  expect(states).toMatchObject(
    [...['connecting', 'authenticating', 'ready'].map((state) => ({ state })), lost, lost, { state: 'ready' }]
      .concat({ state: 'closed' })
      .map((event) => ({ ...event, sessionId: id })),
  )
  expect(states.at(-1)?.exitCode).toBe(3)
  expect(prompts.asked).toHaveLength(3)
  // One entry in the history: the reconnect has not added a second.
  expect(await entities.listAll('connection_history')).toMatchObject([{ hostId: host.id, protocol: 'ssh' }])
  expect(sessions.connections.get(connId!)).toBeUndefined()
  await noLoginIsLeft()
})

// The quick connection runs through the jump host, but the host is first saved without one. The
// two routes differ, so `becomeHost` answers false and changes nothing until the saved `hostChain`
// names the same jump host.
asRoot('a connection that is saved as a host becomes that host, unless it leads elsewhere', async () => {
  const layer = await startSessions(AT_ONCE)
  const { sessions, prompts, entities, addHost, openTerminal } = layer
  const [bastion, host] = [await addHost(jump), await addHost(server)]
  const quickTo = ({ address, config }: Host) => ({ username: config.username!, address, port: config.sshPort! })
  const { id } = await openTerminal({ quick: { ...quickTo(host), jump: [quickTo(bastion)] } })
  expect(await entities.listAll('connection_history')).toMatchObject([{ routed: { jump: [quickTo(bastion)] } }])
  expect(prompts.kinds.length).toBeGreaterThan(0)

  const session = sessions.session(id)
  expect([await session.becomeHost(host.id), session.hostId]).toEqual([false, null])
  await layer.save({ ...host, config: { ...host.config, hostChain: [bastion.id] } })
  expect([await session.becomeHost(host.id), session.hostId, session.label]).toEqual([true, host.id, host.label])
  // Becoming the host adds a history entry under its id; the one from the quick connection,
  // without a host id, remains.
  const made = await entities.listAll('connection_history')
  expect(made.map(({ hostId }) => hostId)).toEqual(expect.arrayContaining([null, host.id]))
})

test('whoever shows the next shell knows whether the last one was cut off', async () => {
  const layer = await startSessions(AT_ONCE)
  const { id, type, session } = await layer.openTerminal({ hostId: (await layer.addHost(server)).id })
  const seen: unknown[] = []
  // The first event follows the dropped link and carries true. The second follows a shell that
  // ended through `exit` and carries false.
  session.hooks.nextShell.on((_reset, wasCutOff) => seen.push(wasCutOff))
  server.dropConnections()
  await untilState(layer, 'ready', 2)
  await eventually(() => !layer.sessions.session(id).keyboard.typingProblem())
  await type('exit\r')
  await untilState(layer, 'closed')
  // A shell that ends by itself leaves its session in the manager, which is why it can be
  // reconnected under the same id. Only `sessions.close` removes it.
  await session.reconnect()
  expect(seen).toEqual([true, false])
})

test('a text that is still being read, and keys that wait for it, do not reach the shell of the next connection', async () => {
  const layer = await startSessions(AT_ONCE)
  const { sessions, addHost, openTerminal } = layer
  const terminal = await openTerminal({ hostId: (await addHost(server)).id })
  const read = Promise.withResolvers<string>()
  // The read stays pending until the new shell is ready, so both this text and the line typed
  // behind it belong to a connection that is gone by then.
  const typed = sessions.session(terminal.id).keyboard.writeOnceRead(() => read.promise)
  // The shell removes the empty quotes, so "old" can appear only as the output of a command that
  // ran, never as the echo of the typed text. The same holds for "new" below.
  await terminal.type('echo ol""d\r')
  server.dropConnections()
  await untilState(layer, 'ready', 2)
  read.resolve('echo ol""d; ')
  await typed
  await eventually(() => !sessions.session(terminal.id).keyboard.typingProblem())
  await terminal.type('echo ne""w\r')
  expect(await terminal.until('new')).not.toContain('old')
})

test('it keeps reconnecting at a steady interval while the host is away, and immediately when the network changes', async () => {
  const layer = await startSessions(AT_ONCE)
  const { sessions, states, addHost, openTerminal, save } = layer
  const host = await addHost(server)
  const terminal = await openTerminal({ hostId: host.id })
  // Nothing listens on the new port, so the attempts after the cut are refused quickly and do not
  // time out.
  await save({ ...host, config: { ...host.config, sshPort: await freePort() } })
  await terminal.type(CUT_THE_LINK)
  // The quick attempts run out after the fifth, so the sixth is the first steady one. From there
  // `maxAttempts` is undefined, because the session no longer counts towards an end.
  const steady = await eventually(() => states.find((event) => event.steady))
  expect(steady).toMatchObject({ attempt: 6, error: { kind: 'CONNECTION_REFUSED' } })
  expect(sessions.progress.get(terminal.id)).toMatchObject({ phase: 'retrying', attempt: 6, maxAttempts: undefined })

  await save(host)
  // This calls `retryNow` on the open sessions, which replaces the wait of 3600 seconds. The
  // attempt count starts again, so the last 'reconnecting' before 'ready' carries 1.
  sessions.onNetworkChange()
  await untilState(layer, 'ready', 2)
  expect(states.at(-2)).toMatchObject({ state: 'reconnecting', attempt: 1 })
})

test('a connection that breaks after each login is opened ever more slowly', async () => {
  const layer = await startSessions({ reconnect: { initialDelaySec: 0, maxAttempts: 3, steadyDelaySec: 3600 } })
  const { sessions, states, addHost, openTerminal } = layer
  const { id } = await openTerminal({ hostId: (await addHost(server)).id })
  // The listener misses the 'ready' of the opening, which has already happened. The separate drop
  // below therefore has to start the chain of broken logins.
  sessions.onState(({ state }) => state === 'ready' && server.dropConnections())
  server.dropConnections()
  await eventually(() => states.find((event) => event.steady))
  // One 'ready' comes from the opening and one from each of the three attempts: 1 + 3 = 4. If a
  // login that breaks at once cleared the history of failures, the session would go round without
  // delay and never reach the steady wait.
  expect(states.filter(({ state }) => state === 'ready')).toHaveLength(4)
  expect(sessions.session(id).keepsBreaking).toBe(true)
})

test('it reconnects by itself on a new route to the same machine, but not to another machine', async () => {
  const layer = await startSessions(AT_ONCE)
  const { sessions, addHost, openTerminal, save } = layer
  const [host, other] = [await addHost(server), await addHost(jump)]
  const terminal = await openTerminal({ hostId: host.id })
  // The address stays and only the route changes, now through the other server, so the session
  // follows without asking.
  await save({ ...host, config: { ...host.config, hostChain: [other.id] } })
  await terminal.type(CUT_THE_LINK)
  await untilState(layer, 'ready', 2)

  // The record keeps its id but takes over the whole configuration of the other host, so the same
  // host now leads to a different machine.
  await save({ ...host, config: other.config })
  // Until then, what is typed might be meant for the old shell.
  await eventually(() => !sessions.session(terminal.id).keyboard.typingProblem())
  await terminal.type(CUT_THE_LINK)
  expect(await untilState(layer, 'error')).toMatchObject({ error: { kind: 'OTHER_MACHINE' } })
  // The attempt that reached the other machine must not leave its login open there.
  await noLoginIsLeft()
  // What is refused to an automatic reconnect is allowed when it is requested explicitly.
  await sessions.session(terminal.id).reconnect()
  expect(sessions.find(terminal.id)?.info()).toMatchObject({ state: 'ready' })
})

test('what a teammate has changed about the host is asked once: it reconnects where the person accepts, or not at all', async () => {
  const layer = await startSessions(AT_ONCE)
  const { prompts, addHost, openTerminal, save, team } = layer
  prompts.answers['team-host-changed'] = () => ({ accept: true })
  const host = await addHost(server, {}, team)
  const terminal = await openTerminal({ hostId: host.id })
  // The id and the vault are left out, so saving the rest over `host` changes where it leads and
  // not which record it is.
  const { id: _id, vaultId: _vaultId, ...other } = await addHost(jump, {}, team)
  await save({ ...host, ...other })
  await terminal.type(CUT_THE_LINK)
  await untilState(layer, 'ready', 2)

  // The answer is looked up when the question is asked, so it has to be replaced before the next
  // cut. Saving the first record again is a second change, and it needs a new decision.
  prompts.answers['team-host-changed'] = () => ({ accept: false })
  await save(host)
  // Until then, what is typed might be meant for the old shell.
  await eventually(() => !layer.sessions.session(terminal.id).keyboard.typingProblem())
  await terminal.type(CUT_THE_LINK)
  expect(await untilState(layer, 'error')).toMatchObject({ error: { kind: 'TEAM_HOST_CHANGED' } })
  // The second connection in a row that broke at once has longer waits, which count as attempts.
  expect(layer.states.at(-2)?.attempt).toBe(2)
})

test('it stops reconnecting after a refused login behind a jump host, or if the host was deleted', async () => {
  const layer = await startSessions(AT_ONCE)
  const { sessions, states, addHost, openTerminal, save, entities, setPolicy, team } = layer
  const host = await addHost(server, { hostChain: [(await addHost(jump, {}, team)).id] }, team)
  const terminal = await openTerminal({ hostId: host.id })
  layer.prompts.answers['team-host-changed'] = () => ({ accept: true })
  // The host is then saved without a key while the policy permits nothing but keys, so the login
  // at the host fails although the jump host still accepts its own.
  await setPolicy(team, { 'hosts.keysOnly': true })
  await save({ ...host, config: { ...host.config, keyId: null } })
  await terminal.type(CUT_THE_LINK)
  await untilState(layer, 'error')
  // Behind a jump host the refusal is tried again up to attempt 5 and then ends in an error. A
  // refused connection would go on to a steady attempt 6.
  expect(states.at(-2)?.attempt).toBe(5)
  // Hops count from 0: the jump host is 0 and the host behind it is 1. The progress keeps the
  // cause at that hop, while the rejected promise below reports only that a hop has failed.
  expect(sessions.progress.get(terminal.id)?.failure).toMatchObject({ kind: 'AUTH_FAILED', hop: 1 })

  await expect(sessions.session(terminal.id).reconnect()).rejects.toMatchObject({ kind: 'HOP_FAILED' })
  await save(host)
  await sessions.session(terminal.id).reconnect()
  await entities.delete([host.id])
  // Until then, what is typed might be meant for the old shell.
  await eventually(() => !sessions.session(terminal.id).keyboard.typingProblem())
  await terminal.type(CUT_THE_LINK)
  // The third error: the refused login gave the first, and the reconnect that was rejected gave
  // the second.
  expect(await untilState(layer, 'error', 3)).toMatchObject({ error: { kind: 'NOT_FOUND' } })
  // As above.
  expect(states.at(-2)?.attempt).toBe(2)
})

asRoot.each([
  'start',
  'team-host-changed',
  'username',
  'conn.open',
  'hostkey-new',
  'auth',
  'connected',
  'shell.open',
  'ready',
])('a session that is closed twice at %s ends once and leaves nothing behind', async (stage) => {
  const { sessions, core, prompts, states, addHost, save, team } = await startSessions()
  // With neither a key nor a username, both are asked for, which makes the stages 'username' and
  // 'auth' reachable.
  const host = await addHost(server, { keyId: null, username: null }, team)
  const { ctx } = await sessions.connections.resolve({ hostId: host.id })
  // Checks the host as it is now, without asking. The startup command saved next is then a change
  // to a known team host and brings up the 'team-host-changed' question.
  await sessions.connections.teamHosts.check([{ host, resolved: ctx.resolved }], { interactive: false })
  await save({ ...host, config: { ...host.config, startupCommand: 'true' } })

  const closed = Promise.withResolvers<unknown>()
  // `id` is declared further down, and reading it before `start` has returned would throw. A stage
  // must therefore not be reached synchronously within `start`, which is why 'start' itself is
  // reported after it.
  const reach = (reached: string): void => {
    // The second call finds the first under way and gets the same promise, so the session is torn
    // down once.
    if (reached === stage) closed.resolve(Promise.all([sessions.close(id), sessions.close(id)]))
  }
  // The questions are answered even after the close: a late answer must not start anything.
  prompts.answers['team-host-changed'] = () => (reach('team-host-changed'), { accept: true })
  prompts.answers['hostkey-new'] = () => (reach('hostkey-new'), { accept: true })
  prompts.answers.auth = ({ name }) => {
    reach(name ? 'username' : 'auth')
    return { answers: [name ? server.username : TEST_PASSWORD] }
  }
  const sent: RequestMethod[] = []
  const request = core.request.bind(core)
  core.request = (method, params, options) => {
    // The request is sent before the stage is reported, so the close meets a request that is
    // already under way.
    const answer = request(method, params, options)
    sent.push(method)
    reach(method)
    return answer
  }
  sessions.connections.onConnected(() => reach('connected'))
  sessions.onState(({ state }) => state === 'ready' && reach(state))
  const removed: string[] = []
  sessions.onSessionRemoved((sessionId) => removed.push(sessionId))
  const released: string[] = []
  const release = sessions.connections.release.bind(sessions.connections)
  sessions.connections.release = (connId) => (released.push(connId), release(connId))

  const id = sessions.start(openRequest({ hostId: host.id }))
  // Has to be taken before any close: a finished close forgets the first connect, and asking for
  // it then would be rejected as not found. Since it is awaited below, it must also settle without
  // an error when the session is closed early.
  const settled = sessions.whenConnected(id)
  reach('start')
  await Promise.all([closed.promise, settled])
  await noLoginIsLeft()
  expect(states.filter(({ endedAt }) => endedAt)).toEqual([states.at(-1)])
  expect(states.at(-1)?.state).toBe('closed')
  expect(removed).toEqual([id])
  // A connection is given back once if the session had got one, which is so from 'connected' on.
  // Closed at an earlier stage, the session holds nothing to release.
  expect(released).toHaveLength(['connected', 'shell.open', 'ready'].includes(stage) ? 1 : 0)
  expect(sent.includes('conn.open')).toBe(!['start', 'team-host-changed', 'username'].includes(stage))
  expect([sessions.list(), sessions.connections.list(), sessions.progress.list()]).toEqual([[], [], []])
})

test('a session whose output is not read is closed without waiting for the host', async () => {
  const { sessions, addHost, openTerminal, core } = await startSessions()
  const terminal = await openTerminal({ hostId: (await addHost(server)).id })
  // A promise that never settles stands for a reader that never finishes with the output. With
  // `yes` writing without end, more is always waiting when the session is closed.
  sessions.session(terminal.id).hooks.data.on(() => new Promise(() => {}))
  await terminal.type('yes\r')
  await eventually(() => terminal.text.length >= 1024 * 1024)
  // The stream is looked up while the session still exists, because its info cannot be read after
  // the close.
  const { exited } = core.stream(sessions.session(terminal.id).info().sid!)
  await sessions.close(terminal.id)
  // `exited` comes first in the race and wins only if it has already settled. Otherwise the string
  // wins, which has no `reason`, so a close that returns before the stream has ended fails here.
  expect(await Promise.race([exited, Promise.resolve('not yet')])).toHaveProperty('reason')
  await noLoginIsLeft()
})

test('closing all also closes connections that others use, and no new one is opened afterwards', async () => {
  const { sessions, addHost, openTerminal } = await startSessions()
  const { id: hostId } = await addHost(server)
  await openTerminal({ hostId })
  // A second use of the host that belongs to no session. Closing the sessions alone would leave it
  // open.
  await sessions.connections.open({ hostId })
  await sessions.closeAll()
  await noLoginIsLeft()
  await expect(sessions.withHostConnection(hostId, async () => {})).rejects.toMatchObject({ code: 'CANCELLED' })
})

test('a session that stays where its host led before does not get the secrets of the host', async () => {
  const { sessions, addHost, openTerminal, save } = await startSessions()
  const bastion = await addHost(jump)
  const { quick } = await serve(() => {})
  const host = await addHost(server, { hostChain: [bastion.id], telnetPort: quick.port })
  const ids = [
    (await openTerminal({ hostId: host.id })).id,
    (await sessions.open(openRequest({ hostId: host.id }, 'telnet'))).sessionId,
  ]
  // The answers keep the order of `ids`: SSH first, then telnet.
  const mayHaveSecrets = () => Promise.all(ids.map(async (id) => (await sessions.session(id).secretScope()) !== null))
  // Starts from the record as it was created and not as it was last saved, so edits do not add up,
  // and an empty change restores the record.
  const edit = (record: Host, change: ConfigOverrides) => save({ ...record, config: { ...record.config, ...change } })
  expect(await mayHaveSecrets()).toEqual([true, true])
  // Moving the jump host's port changes the way of the SSH session only. The telnet session does
  // not pass through it and keeps its access.
  await edit(bastion, { sshPort: server.port })
  expect(await mayHaveSecrets()).toEqual([false, true])
  await edit(bastion, {})
  await edit(host, { username: 'somebody' })
  expect(await mayHaveSecrets()).toEqual([false, true])
  // This edit also brings back the old username, so the SSH session regains its access in the same
  // step in which the telnet session loses it.
  await edit(host, { telnetPort: 23 })
  expect(await mayHaveSecrets()).toEqual([true, false])
})

test('a telnet host that is reached while its session is being closed is not left connected', async () => {
  const { sessions, core } = await startSessions()
  const ended = Promise.withResolvers<unknown>()
  // Without `resume` nobody would read from the socket, and Node would not report its end.
  const target = await serve((socket) => socket.on('close', ended.resolve).resume())
  const request = core.request.bind(core)
  core.request = async (method, params, options) => {
    if (method !== 'telnet.open') return request(method, params, options)
    // Waiting for the real answer first means that the host is connected by the time the session
    // is told that the open was cancelled. The session id it would need to close the stream never
    // reaches it that way.
    await request(method, params)
    // The answer and the cancel cross.
    void sessions.close(id)
    throw new RpcError('CANCELLED', 'cancelled')
  }
  const id = sessions.start(openRequest(target, 'telnet'))
  await ended.promise
})

test('a prompt mark in the very first output arrives when the session is already attached', async () => {
  // An idle time of one hour rules out that silence makes the session ready, so only the prompt
  // mark can.
  const { sessions } = await startSessions({ readyIdleMs: 3_600_000 })
  const typed: Buffer[] = []
  const target = await serve((socket) => socket.on('data', (bytes: Buffer) => typed.push(bytes)).write(OSC_133_A))
  const heard: string[] = []
  // Listeners are called within `start`, before the session connects, so these hooks are in place
  // before the first byte arrives.
  sessions.onSession((session) => {
    // The reply is written from within the hook. It reaches the host only if the session can
    // already send at that moment.
    session.hooks.atPrompt.on(() => {
      heard.push('prompt')
      session.keyboard.write('hello')
    })
    session.hooks.output.on(() => heard.push('output'))
    session.hooks.data.on(() => void heard.push('data'))
  })
  await sessions.open(openRequest(target, 'telnet'))
  await eventually(() => String(Buffer.concat(typed)) === 'hello')
  // What follows is the echo.
  expect(heard.slice(0, 3)).toEqual(['prompt', 'output', 'data'])
})

test('text for a telnet host is encoded in its charset, or not sent at all, and the status is idle after the login', async () => {
  const { sessions, addHost, openTerminal } = await startSessions()
  // Written as latin1, these characters become one byte each. In UTF-8, '\xff' would become two
  // bytes and no longer be a telnet command.
  const [WILL_ECHO, WONT_ECHO] = ['\xff\xfb\x01', '\xff\xfc\x01']
  const { quick } = await serve((socket) => {
    socket.write(`${WILL_ECHO}Password: `, 'latin1')
    // The ü matches only if it arrives as a single byte. Sent as UTF-8 it would be read here as
    // two characters, and the second prompt would never come.
    socket.on(
      'data',
      (bytes) => bytes.toString('latin1').includes('grün') && socket.write(`${WONT_ECHO}\r\n$ `, 'latin1'),
    )
  })
  const host = await addHost(server, { telnetPort: quick.port, charset: 'ISO-8859-1' })
  const terminal = await openTerminal({ hostId: host.id }, 'telnet')
  await eventually(() => sessions.find(terminal.id)?.info()?.status === 'awaiting-input')
  const wasSecret: boolean[] = []
  // Read at the moment of the input, because the host's answer ends the secret entry soon after.
  sessions.session(terminal.id).hooks.input.on(() => wasSecret.push(sessions.session(terminal.id).isAwaitingSecret))
  const unsent: unknown[] = []
  sessions.onUnsent((text) => unsent.push(text))
  // ISO-8859-1 has no '–', so the whole line is held back and not just that character. A shortened
  // command could name another file.
  await terminal.type('rm draft–2.txt\r')
  expect(unsent).toEqual([{ sessionId: terminal.id, character: '–', charset: 'ISO-8859-1' }])
  await terminal.type('grün\r')
  await terminal.until(/\$ $/)
  // One entry, because the line that was not sent does not count as input.
  expect(wasSecret).toEqual([true])
  expect(sessions.session(terminal.id).keyboard.type(() => 'rm draft–2.txt')).toBe('charset')
  expect(sessions.find(terminal.id)?.info()?.status).toBe('idle')
})

test('a local shell starts even if its folder was deleted, but not if a policy forbids it, even on reconnect', async () => {
  const layer = await startSessions()
  const { sessions, openTerminal, setPolicy, team } = layer
  const terminal = await openTerminal({ local: { ...SH.local, cwd: '/no/such/folder' } })
  // The shell kills itself, which counts as its end and not as a failure: the state is 'closed',
  // with the signal in place of an exit code.
  await terminal.type('kill -9 $$\r')
  expect(await untilState(layer, 'closed')).toMatchObject({ exitSignal: 'SIGKILL' })
  await setPolicy(team, { 'localShell.allowed': false })
  // The policy is checked before a session is made, so `start` throws directly and no failed
  // session is added to the list.
  expect(() => sessions.start(openRequest(SH))).toThrow('A team policy turns off local terminals')
  await expect(sessions.session(terminal.id).reconnect()).rejects.toMatchObject({ code: 'POLICY_LOCKED' })
})

test('mosh is refused behind a jump host before connecting, and goes on when its direct connection ends', async () => {
  const { sessions, prompts, addHost, openTerminal } = await startSessions()
  const { id: hostId } = await addHost(server, { hostChain: [(await addHost(jump)).id] })
  await expect(sessions.open(openRequest({ hostId }, 'mosh'))).rejects.toMatchObject({ code: 'MOSH_CHAIN_UNSUPPORTED' })
  // The refused session stays listed with its error until it is closed. No question was asked, so
  // it failed before any login.
  expect(sessions.list()).toMatchObject([{ state: 'error', status: 'error' }])
  expect(prompts.asked).toEqual([])

  const terminal = await openTerminal({ hostId: (await addHost(server, { moshPortRange: '61100:61900' })).id }, 'mosh')
  expect(await sessions.osDetect.loginShell(sessions.session(terminal.id).origin)).toBe('posix')
  server.dropConnections()
  // Mosh needs the SSH connection only to start. The session then goes on without one, and the
  // login shell must still be known.
  await eventually(() => !sessions.session(terminal.id).connection)
  expect(await sessions.osDetect.loginShell(sessions.session(terminal.id).origin)).toBe('posix')
  // The echo of the typed line shows the formula; only a shell that ran it prints 6 * 7 as <42>.
  await terminal.type('echo "<$((6 * 7))>"\r')
  await terminal.until('<42>')
})

test('unplugging a serial device ends the session with an error, without reconnecting', async () => {
  const layer = await startSessions(AT_ONCE)
  const path = join(temporaryFolder(), 'line')
  // The line itself does not echo, so the "ping" that comes back has passed through `cat` on the
  // other end.
  const device = spawn('socat', [`pty,raw,echo=0,link=${path}`, 'exec:cat'])
  onTestFinished(() => void device.kill())
  // The link appears only once socat has made its terminal, and opening the path earlier would
  // fail.
  await eventually(() => existsSync(path))
  const serial = { path, baud: 9600, dataBits: 8, stopBits: '1', parity: 'none', flow: 'none' } as const
  const terminal = await layer.openTerminal({ serial }, 'serial')
  await terminal.type('ping')
  await terminal.until('ping')
  device.kill()
  await untilState(layer, 'error')
  // The complete list shows that no 'reconnecting' came in between, although these options would
  // allow a retry without delay.
  expect(layer.states.map(({ state }) => state)).toEqual(['connecting', 'ready', 'error'])
})

test('turning off auto-reconnect applies to open sessions too', async () => {
  const { app, sessions, addHost, openTerminal } = await startSessions()
  const terminal = await openTerminal({ hostId: (await addHost(server)).id })
  // Changed after the session was opened, so the setting has to be read when the link breaks and
  // not when the session starts.
  await app.settings.set({ 'ssh.autoReconnect': false })
  await terminal.type(CUT_THE_LINK)
  // Waits for the first state after 'ready', whichever it is. A session that still tried to
  // reconnect would show 'reconnecting' here and fail the next check.
  await eventually(() => sessions.find(terminal.id)?.info()?.state !== 'ready')
  expect(sessions.find(terminal.id)?.info()?.state).toBe('error')
})
