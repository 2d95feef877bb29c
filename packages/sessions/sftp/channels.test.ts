/*
 * Tests SFTP channels against running SSH servers: how they share connections or get their own,
 * come back after a loss, leave nothing behind when cancelled, and run with root's rights. The two
 * servers started first serve several tests, so their logs and login counts keep growing, and a
 * test that reads those notes a starting value beforehand. Tests that limit sessions or rewrite
 * authorized_keys start a server of their own. What a server or a lost connection does shows up
 * with a delay, so such outcomes are polled with eventually.
 */
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import type { PromptResponse } from '#core-model/connect/prompts'
import { identityIn, keyIn } from '../../../test/profile/records.ts'
import { eventually, startSessions } from '../../../test/core/sessions.ts'
import { type SshServer, startSshServer, TEST_PASSWORD } from '../../../test/servers/sshd.ts'
import { asRoot } from '../../../test/system/as-root.ts'

let jump: SshServer
let server: SshServer
// With sudo set to ALL, the second server asks for a password before it gives root's rights, which
// the administrator tests below depend on.
beforeAll(async () => {
  ;[jump, server] = await Promise.all([startSshServer(), startSshServer({ sudo: 'ALL' })])
})
afterAll(() => Promise.all([jump.stop(), server.stop()]))

/**
 * Counts both servers, because a login through the jump host occupies each of them.
 */
const noLoginIsLeft = () => eventually(() => jump.children().length + server.children().length === 0)

asRoot('files open on the login of a terminal, which lasts until the last of them closes', async () => {
  const { sessions, core, prompts, addHost, openTerminal } = await startSessions()
  const { id: hostId, label } = await addHost(server, { keyId: null, hostChain: [(await addHost(jump)).id] })
  // Other tests log in to the same server, so only the difference to this count tells how many
  // logins this test caused.
  const logins = server.accepted()
  const terminal = await openTerminal({ hostId })
  const first = await sessions.openSftp(terminal.id)
  const second = await sessions.sftps.openFor({ hostId }, { progressId: 'pane' })
  expect(sessions.sftps.list()).toMatchObject([first, second].map(({ sftpId }) => ({ sftpId, hostId, label })))
  expect(sessions.sftps.liveSftpForHost(hostId)).toBe(second.sftpId)
  expect(sessions.progress.get('pane')).toMatchObject({ phase: 'ready', label })

  // This gives up the terminal's reference only. Each of the two channels still holds its own, so
  // the login has to stay.
  await sessions.close(terminal.id)
  // The second close finds the channel already gone from the map and must not release the
  // connection again, or the reference of the first channel would be used up. Its request to the
  // core may fail, hence allSettled.
  await Promise.allSettled([sessions.sftps.close(second.sftpId), sessions.sftps.close(second.sftpId)])
  await core.request('fs.list', { target: { kind: 'sftp', sftpId: first.sftpId }, path: first.home })
  await sessions.sftps.close(first.sftpId)
  await noLoginIsLeft()
  // One login served the terminal and both channels. The questions are the host keys of the two
  // machines and one password, since the target was added without a key.
  expect([server.accepted() - logins, prompts.kinds]).toEqual([1, ['hostkey-new', 'hostkey-new', 'auth']])
})

test('where a server allows one session to a connection, files and commands get one of their own', async () => {
  const narrow = await startSshServer({ config: ['MaxSessions 1'] })
  onTestFinished(() => narrow.stop())
  const { sessions, core, addHost, openTerminal } = await startSessions()
  const { id: hostId } = await addHost(narrow)
  const terminal = await openTerminal({ hostId })
  // The terminal already occupies the only session of its connection, so neither channel fits
  // there, and they look for room at the same time.
  const files = await Promise.all([sessions.openSftp(terminal.id), sessions.sftps.openFor({ hostId })])
  for (const { sftpId, home: path } of files) await core.request('fs.list', { target: { kind: 'sftp', sftpId }, path })
  expect(await sessions.hostStatus(hostId, { connect: true })).toMatchObject({ state: 'ok' })
  await Promise.all(files.map(({ sftpId }) => sessions.sftps.close(sftpId)))
  // Closing a channel waits for the release of its connection, so the list can be read without
  // polling. Only the connection of the terminal is left.
  expect(sessions.connections.list()).toHaveLength(1)
})

test('a lost channel of a file pane comes back under its id, and a host that refuses the login is left alone', async () => {
  const own = await startSshServer()
  onTestFinished(() => own.stop())
  const { sessions, core, addHost } = await startSessions({ reconnect: { initialDelaySec: 0.01 } })
  const host = await addHost(own)
  const { sftpId, home: path } = await sessions.sftps.openFor(
    { hostId: host.id },
    { progressId: 'pane', returns: true },
  )
  const returned: string[] = []
  sessions.sftps.onReturned((id) => returned.push(id))
  own.dropConnections()
  // The loss is noticed, a retry is scheduled after about 10 ms, and the channel is opened again
  // with its old id.
  await eventually(() => returned.length > 0)
  expect(returned).toEqual([sftpId])
  await core.request('fs.list', { target: { kind: 'sftp', sftpId }, path })

  // Counts logins that ended before they were authenticated. The match is null when there are
  // none, hence the zero.
  const refusals = () => own.log().match(/^Connection (closed|reset) by authenticating user/gm)?.length ?? 0
  // Without any authorized key the server refuses the next automatic login.
  writeFileSync(join(own.folder, 'authorized_keys'), '')
  own.dropConnections()
  await eventually(() => refusals() === 1)
  // A terminal that the person opens brings the files back with it.
  writeFileSync(join(own.folder, 'authorized_keys'), own.publicKey)
  // A new connection to the host triggers an immediate retry of its waiting channels, without the
  // long interval that follows a refusal.
  const other = await sessions.connections.open({ hostId: host.id })
  await eventually(() => returned.length === 2)
  // The channel shares the connection just opened: there is no second one in the list, and no
  // further login was refused.
  expect([sessions.connections.list(), refusals()]).toEqual([[other], 1])
  await sessions.sftps.close(sftpId)
})

test('a lost channel comes back although the host, which is starting up, refuses the login once', async () => {
  const own = await startSshServer()
  onTestFinished(() => own.stop())
  // After a refusal, retries continue at the long interval. One second keeps the test short, yet
  // leaves time to restore the key before the second attempt.
  const { sessions, addHost } = await startSessions({ reconnect: { initialDelaySec: 0.01, steadyDelaySec: 1 } })
  const host = await addHost(own)
  const { sftpId } = await sessions.sftps.openFor({ hostId: host.id }, { returns: true })
  const heard: unknown[] = []
  // Records whether the channel is still being retried at the moment its loss is reported, which
  // tells a passing loss (true) from giving up (false).
  sessions.sftps.onLost((id) => heard.push(sessions.sftps.isReturning(id)))
  sessions.sftps.onReturned((id) => heard.push(id))
  const refusals = () => own.log().match(/^Connection (closed|reset) by authenticating user/gm)?.length ?? 0
  writeFileSync(join(own.folder, 'authorized_keys'), '')
  own.dropConnections()
  await eventually(() => refusals() === 1)
  writeFileSync(join(own.folder, 'authorized_keys'), own.publicKey)
  await eventually(() => heard.length === 2)
  // The loss was reported while a retry was pending, then the second attempt succeeded. Coming
  // back also clears the mark of the refusal, so the next loss may again be refused once.
  expect(heard).toEqual([true, sftpId])

  writeFileSync(join(own.folder, 'authorized_keys'), '')
  own.dropConnections()
  await eventually(() => heard.length === 4)
  // The key stays away this time. The first refusal is retried, the second one ends the attempts,
  // and the loss is reported again, now with nothing pending.
  expect(heard.slice(2)).toEqual([true, false])
  // The count covers the whole log: one refusal from the first loss and two from the second.
  await eventually(() => refusals() === 3)
})

test('a file pane that would have to ask something comes back with a terminal, which asks', async () => {
  const { sessions, prompts, addHost } = await startSessions({ reconnect: { initialDelaySec: 0.01 } })
  // Accepted for this one time, the host key is unknown again at the next connect, so an automatic
  // reconnect would have to ask.
  prompts.answers['hostkey-new'] = () => ({ accept: true, once: true })
  const host = await addHost(server)
  const { sftpId } = await sessions.sftps.openFor({ hostId: host.id }, { returns: true })
  // The log already holds lines from other tests, so only what follows this position counts.
  const tries = server.log().length
  server.dropConnections()
  // isReturning is also false before the loss has been noticed. Waiting for the log first keeps
  // the next check from passing too early.
  await eventually(() => /Connection (closed|reset)/.test(server.log().slice(tries)))
  await eventually(() => !sessions.sftps.isReturning(sftpId))
  // The automatic attempt gave up without asking: this is still the question of the first connect.
  expect(prompts.kinds).toEqual(['hostkey-new'])
  await sessions.connections.open({ hostId: host.id })
  // The channel was given up but not forgotten, so the connection opened above brings it back. The
  // only new question is the one that this connection asked.
  await eventually(() => sessions.sftps.list().some((channel) => channel.sftpId === sftpId))
  expect(prompts.kinds).toEqual(['hostkey-new', 'hostkey-new'])
})

test('the channels of a broken connection are removed', async () => {
  const { sessions, addHost, openTerminal } = await startSessions()
  const terminal = await openTerminal({ hostId: (await addHost(server, { autoReconnect: false })).id })
  const files = await Promise.all([sessions.openSftp(terminal.id), sessions.openSftp(terminal.id)])
  const lost: string[] = []
  sessions.sftps.onLost((sftpId) => lost.push(sftpId))
  // The parent of the login shell is the server process that carries the connection, so killing it
  // ends the terminal and both channels at once.
  await terminal.type('kill -9 $PPID\r')
  await eventually(() => sessions.find(terminal.id)?.info()?.state === 'error')
  expect(sessions.sftps.list()).toEqual([])
  // Neither channel was opened with returns, so each id is reported once. Sorting makes the order
  // of the reports irrelevant.
  expect(lost.toSorted()).toEqual(files.map(({ sftpId }) => sftpId).toSorted())
  await expect(sessions.openSftp(terminal.id)).rejects.toMatchObject({ code: 'NOT_CONNECTED' })
})

asRoot.each(['password', 'opening'])(
  'a connect of a file pane that is cancelled at %s leaves nothing',
  async (stage) => {
    const { sessions, addHost } = await startSessions()
    const { id: hostId } = await addHost(server, { keyId: null })
    sessions.progress.onChange((id, progress) => {
      // A connection in the list while the last stage is active means that the login is done and
      // the channel is still being opened.
      const isOpening = progress?.stages.at(-1)?.status === 'active' && sessions.connections.list().length > 0
      if (stage === 'opening' ? isOpening : progress?.wait?.kind === stage) sessions.cancelConnect(id)
    })
    await expect(sessions.sftps.openFor({ hostId }, { progressId: 'pane' })).rejects.toMatchObject({
      code: 'CANCELLED',
    })
    await noLoginIsLeft()
    // The progress stays empty too, because events that arrive after the abort are ignored,
    // including the failure itself.
    expect([sessions.sftps.list(), sessions.progress.list(), sessions.connections.list()]).toEqual([[], [], []])
  },
)

describe('as administrator', () => {
  asRoot('beside a terminal on a server that allows one session, they get a connection of their own', async () => {
    // Sudo needs no password here, so the session limit is the only obstacle.
    const narrow = await startSshServer({ sudo: 'NOPASSWD: ALL', config: ['MaxSessions 1'] })
    onTestFinished(() => narrow.stop())
    const { sessions, addHost, openTerminal } = await startSessions()
    const terminal = await openTerminal({ hostId: (await addHost(narrow)).id })
    expect(await sessions.openSftp(terminal.id, { asRoot: true })).toMatchObject({ asRoot: true })
  })

  asRoot('the password of the login is tried unasked, and the channel serves nobody else', async () => {
    const { sessions, prompts, addHost } = await startSessions()
    const { id: hostId } = await addHost(server, { keyId: null })
    expect(await sessions.sftps.openFor({ hostId }, { asRoot: true })).toMatchObject({ asRoot: true })
    // The single auth question belongs to the login, and sudo reused its answer. The lookup
    // without asRoot finds nothing, since it matches only channels with ordinary rights.
    expect([prompts.kinds, sessions.sftps.liveSftpForHost(hostId)]).toEqual([['hostkey-new', 'auth'], undefined])
  })

  asRoot(
    'a machine whose host key is not the expected one gets no saved password, here and in its terminal',
    async () => {
      const { sessions, prompts, addHost, openTerminal, save, entities } = await startSessions()
      const { id: hostId } = await addHost(server, { password: TEST_PASSWORD })
      const terminal = await openTerminal({ hostId })
      expect(await sessions.session(terminal.id).secretScope()).not.toBeNull()
      await sessions.close(terminal.id)
      const [key] = await entities.listAll('known_host')
      // The stored key can no longer match the one that the server presents, as if another machine
      // answered at this address.
      await save({ ...key!, keyType: 'ssh-rsa', publicKey: 'AAAA' })
      prompts.answers['hostkey-new'] = () => ({ accept: true, once: true })
      const suspect = await openTerminal({ hostId })
      expect(await sessions.session(suspect.id).secretScope()).toBeNull()
      await sessions.openSftp(suspect.id, { asRoot: true })
      // The person still gets asked, but may neither save the password nor use the saved one.
      expect(prompts.asked.at(-1)).toMatchObject({ kind: 'auth', payload: { sudo: true, canSave: false } })
      expect(prompts.asked.at(-1)!.payload).not.toHaveProperty('canUseSaved')
    },
  )

  asRoot(
    'a saved password is offered, not tried; one that works is saved on the host, not on its identity',
    async () => {
      const { sessions, prompts, addHost, save, entities, personal } = await startSessions()
      const key = keyIn(personal, { privateKey: server.privateKey })
      const identity = identityIn(personal, { username: server.username, keyId: key.id, password: 'outdated' })
      await save(key, identity)
      const host = await addHost(server, { identityId: identity.id })
      // The first answer ends the first open. The second open uses the other two: the outdated
      // password fails, then the typed one works and is saved.
      const answers: PromptResponse<'auth'>[] = [
        { cancel: true },
        { answers: [], useSaved: true },
        { answers: [TEST_PASSWORD], save: true },
      ]
      const waits: unknown[] = []
      prompts.answers.auth = () => {
        // Read while the question is open, to check that the file pane shows what it is waiting
        // for.
        waits.push(sessions.progress.get('pane')?.wait?.kind)
        return answers.shift()!
      }
      const open = () => sessions.sftps.openFor({ hostId: host.id }, { asRoot: true, progressId: 'pane' })
      await expect(open()).rejects.toMatchObject({ code: 'AUTH_CANCELLED', details: { sudo: 'cancelled' } })
      expect(sessions.connections.list()).toEqual([])
      await open()
      const [offer, retry] = prompts.asked.slice(-2).map(({ payload }) => payload)
      // One wrong password out of three allowed leaves two attempts. The saved password is not
      // offered again, since it is the one that just failed.
      expect([offer, retry]).toMatchObject([{ sudo: true, canUseSaved: true }, { attemptsLeft: 2 }])
      expect(retry).not.toHaveProperty('canUseSaved')
      expect(waits).toEqual(['password', 'password', 'password'])
      expect(await entities.get(host.id)).toHaveProperty('config.password', TEST_PASSWORD)
      expect(await entities.get(identity.id)).toHaveProperty('password', 'outdated')
    },
  )
})

test('a host with wake-on-LAN is woken before connecting, but not before an automatic reconnect', async () => {
  const { sessions, addHost } = await startSessions()
  const socket = createSocket('udp4').bind(0, '127.0.0.1')
  onTestFinished(() => void socket.close())
  // The port is chosen by the system and can be read only once the socket is bound.
  await once(socket, 'listening')
  const wake = { wakeMac: '01:02:03:04:05:06', wakeAddress: '127.0.0.1', wakePort: socket.address().port }
  const host = await addHost(server, { ...wake, wakeBeforeConnect: true })
  const packets: Buffer[] = []
  socket.on('message', (packet) => packets.push(packet))
  const connections = sessions.connections
  // The connection is released at once, so that the next call has to connect anew instead of
  // sharing it.
  await connections.release((await connections.open({ hostId: host.id }, { isAutomatic: true })).connId)
  await sessions.withHostConnection(host.id, async () => {})
  // Exactly one packet, from the second connect: six bytes of ff and sixteen times the six-byte
  // address, 102 bytes in all. A wake-up by the automatic connect would have added another.
  await expect.poll(() => packets).toEqual([Buffer.from(`${'ff'.repeat(6)}${'010203040506'.repeat(16)}`, 'hex')])
  await expect(sessions.wake((await addHost(server)).id)).rejects.toMatchObject({ code: 'WAKE_NOT_SET' })
})
