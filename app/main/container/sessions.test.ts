/*
 * Runs whole containers with a real core against a real SSH server, and checks what windows hear
 * of sessions, prompts, transfers and logs. The server is shared by all tests, while each test
 * starts its own container in `main`, which is closed after it. `addHost` stores a host, `open`
 * brings a session to `ready` as a window would, and `lock` and `unlock` share one PIN. Many
 * commands are typed with quotes inside a word, so that the echo of the typing cannot be taken for
 * the output.
 */
import { chmodSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { SessionTarget } from '#core-model/connect/session-request'
import { addTrustedHost, startContainer, type TestContainer, type TestWindow } from '../../../test/main/container.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { killCore } from '../../../test/system/processes.ts'
import { eventually, hostRecords, openRequest } from '../../../test/core/sessions.ts'
import { homeOf, makeFolder, type SshServer, startSshServer, TEST_PASSWORD } from '../../../test/servers/sshd.ts'
import { CORE_CRASHED } from './sessions.ts'

const SH = { local: { shell: '/bin/sh' } }
const PIN = '246810'

let server: SshServer
/**
 * Each test assigns this first, since the hook below closes whatever it holds.
 */
let main: TestContainer
beforeAll(async () => {
  server = await startSshServer()
})
afterEach(() => main.close())
afterAll(() => server.stop())

/**
 * `config` overrides the host's settings: `keyId: null`, for example, leaves a host without a key,
 * so that the login has to ask. `on` chooses another server than the shared one.
 */
async function addHost(config?: ConfigOverrides, on = server): Promise<{ hostId: string }> {
  const { entities, vaults } = main.container.app
  const { key, host } = hostRecords(on, await vaults.personal(), config)
  await entities.save(key)
  return { hostId: (await entities.save(host)).id }
}

/** Opens a session as its window would. The host's key is trusted. */
async function open(target: SessionTarget, window: TestWindow = main.window) {
  const { sessionId } = await window.invoke('session.open', openRequest(target))
  // Only a host has a key to confirm. The connection waits for this answer, so it must be given
  // before `ready` is awaited.
  if ('hostId' in target) {
    const { promptId } = await window.until('prompt.request')
    await window.send('prompt.respond', { promptId, kind: 'hostkey-new', response: { accept: true } })
  }
  await window.until('session.state', (event) => event.sessionId === sessionId && event.state === 'ready')
  const chunks = () => window.heard('session.data').filter((event) => event.sessionId === sessionId)
  // Joins the bytes before decoding, because a chunk may end in the middle of a character. It is
  // computed at each call and so grows with the output.
  const text = () => Buffer.concat(chunks().map(({ data }) => data)).toString()
  return {
    sessionId,
    text,
    type: (data: string) => window.send('session.write', { sessionIds: [sessionId], data }),
    shows: (part: string) => eventually(() => text().includes(part)),
  }
}

/**
 * The PIN is set first, since `unlock` needs it to get back in.
 */
async function lock(): Promise<void> {
  await main.container.app.lock.setPin(PIN)
  main.container.app.lock.lockNow()
}
const unlock = () => main.container.app.lock.unlock(PIN)

test('the beginning of a line that was typed into several terminals for the person goes on in all of them', async () => {
  main = await startContainer()
  const terminals = [await open(SH), await open(SH)]
  const sessionIds = terminals.map(({ sessionId }) => sessionId)
  const sourceId = sessionIds[0]!
  for (const sessionId of sessionIds) {
    // The shell prints `here`, while the typed line reads `he""re`. Seeing `here` therefore proves
    // that the line was run.
    const typing = { sessionId, row: '', text: 'echo he""re', run: false, goal: 'prompt', sourceId } as const
    // Asked again until the terminal takes the text, as its shell may not show a prompt yet.
    await expect.poll(() => main.invoke('session.type', typing)).toMatchObject({ problem: null })
  }
  // Enter goes to both terminals, with the source last in the list: the result must not depend on
  // the order.
  await main.send('session.write', { sessionIds: sessionIds.toReversed(), data: '\r', sourceId })
  await Promise.all(terminals.map(({ shows }) => shows('here')))
})

test('a long import holds up neither a first connection, nor a copy, nor lists, nor the closing of a window', async () => {
  main = await startContainer()
  const target = await addHost()
  const other = await main.openWindow()
  const committed = Promise.withResolvers<void>()
  // Stands for the import: a transaction that stays open until `committed` is resolved. Everything
  // up to that point must succeed meanwhile.
  const importing = main.container.app.entities.transaction(() => committed.promise)
  await open(target)
  const { sftpId } = await main.invoke('sftp.open', target)
  const [from, to] = [makeFolder(server), makeFolder(server)]
  writeFileSync(join(from, 'file'), '')
  const { xferId } = await main.invoke('xfer.start', {
    src: { target: { kind: 'local' }, paths: [join(from, 'file')] },
    dst: { target: { kind: 'sftp', sftpId }, dir: to },
    conflict: 'replace',
  })
  await main.until('xfer.done', (event) => event.xferId === xferId && event.status === 'ok')
  expect(await main.invoke('entities.list', { type: 'host' })).toHaveLength(1)
  other.frame.close()
  await expect.poll(() => main.desktop.windows()).toHaveLength(1)
  committed.resolve()
  await importing
})

test('reading states does not start the core, and simultaneous requests share one start', async () => {
  main = await startContainer()
  const sessionId = 'sess_unknown'
  await main.invoke('session.close', { sessionId })
  expect(await main.invoke('session.connectProgress', { id: sessionId })).toEqual({ progress: null, log: [] })
  // Neither closing an unknown session nor asking for its progress may start the core. The calls
  // below do.
  expect(main.sidecar.running).toBe(false)
  const [first, second] = await Promise.all([main.container.sessions(), main.container.sessions()])
  expect(first).toBe(second)
  await expect(main.invoke('session.reconnect', { sessionId })).rejects.toMatchObject({ code: 'NOT_FOUND' })
})

test('a host stops printing while its window acknowledges nothing, and continues afterwards', async () => {
  // An hour, so that the missing acknowledgements cannot time out during the test.
  main = await startContainer({ ackTimeoutMs: 3_600_000 })
  const other = await main.openWindow()
  const copy = join(server.folder, 'printed')
  writeFileSync(copy, '')
  // Made in advance and writable for everyone, so that the account on the server can write to it.
  chmodSync(copy, 0o666)
  const { sessionId, type, text } = await open(await addHost())
  // `tee` writes to the file what it also prints, so the file's size tells how far the host has
  // got, even when the output has not arrived.
  await type(`yes | tee ${copy}\r`)
  const printed = () => statSync(copy).size
  const core = await main.container.core()
  const { connId } = main.container.liveSessions!.session(sessionId).connection!
  // After a round trip over the same connection, all earlier output has arrived.
  const isStill = async () => {
    const before = printed()
    for (let trips = 0; trips < 20; trips++) await core.request('conn.probe', { connId })
    // The lower bound keeps the moment before the output begins from passing as a standstill.
    return text().length > 100_000 && printed() === before
  }
  await eventually(isStill)
  const [stoppedAt, shown] = [printed(), text().length]
  // That is 3,407,872. The output is plain ASCII, so characters and bytes are the same number
  // here.
  expect(shown).toBeLessThan(3.25 * 2 ** 20)

  // This window does not own the session. Its acknowledgement names the exact amount shown, and
  // still must not set the host going.
  await other.send('session.ack', { sessionId, bytes: shown })
  await eventually(isStill)
  expect([text().length, other.heard('session.data')]).toEqual([shown, []])
  // Repeated, since one acknowledgement may release only part of the output. The host has to print
  // over 4 MiB more, which a small remainder in some buffer could not explain.
  await eventually(async () => {
    await main.send('session.ack', { sessionId, bytes: 2 ** 30 })
    return printed() > stoppedAt + 2 ** 22
  })
})

test('while locked, output goes on, and the end of the session is told after the unlock', async () => {
  main = await startContainer()
  const { sessionId, text } = await open(await addHost())
  await lock()
  main.container.liveSessions!.write([sessionId], 'seq 50000; exit 7\r')
  await eventually(() => main.container.liveSessions!.session(sessionId).hasEnded)
  // All 50,000 numbers must be there in one piece. The terminal turns each line end into `\r\n`.
  expect(text()).toContain(Array.from({ length: 50_000 }, (_, index) => `${index + 1}\r\n`).join(''))
  // The session has ended by now, but the last state that the window heard is still the one from
  // before the lock.
  expect(main.heard('session.state').at(-1)).toMatchObject({ state: 'ready' })

  await unlock()
  expect(main.heard('session.state').at(-1)).toMatchObject({ sessionId, state: 'closed', exitCode: 7 })
  expect(main.heard('session.progress').at(-1)).toMatchObject({ id: sessionId, progress: { phase: 'ended' } })
})

test.each(['while unlocked', 'while locked'])(
  'after a crash of the core %s, each running session is reported once',
  async (when) => {
    main = await startContainer()
    // Three kinds of session meet the crash: one that has ended, one that is running, and below
    // one that waits for a password.
    const [ended, live] = [await open(SH), await open(await addHost({ password: TEST_PASSWORD }))]
    await ended.type('exit\r')
    await main.until('session.state', ({ state }) => state === 'closed')
    const asking = await main.invoke('session.open', openRequest(await addHost({ keyId: null })))
    await main.until('prompt.request', ({ kind }) => kind === 'auth')

    if (when === 'while locked') await lock()
    killCore()
    // The crash has to be noticed before the unlock, or the case `while locked` would not be
    // tested.
    await eventually(() => !main.container.liveSessions)
    if (when === 'while locked') await unlock()
    await open(SH)
    // The list must match exactly: the session that had ended is not reported again, and the other
    // two once each. The new session has become ready by now, so a late second report would show.
    expect(main.heard('session.state').filter(({ error }) => error)).toMatchObject(
      [live, asking].map(({ sessionId }) => ({ sessionId, state: 'error', error: CORE_CRASHED })),
    )
    expect(main.heard('session.progress').findLast(({ id }) => id === asking.sessionId)?.progress?.phase).toBe('failed')
    expect(main.container.prompts.openPrompts()).toEqual([])
    // The sessions of the crashed core are gone, and the new manager does not know their ids.
    await expect(main.invoke('session.reconnect', live)).rejects.toMatchObject({ code: 'NOT_FOUND' })
  },
)

test('after a crash of the core, the log from before stays beside that of the next try', async () => {
  main = await startContainer()
  const { vaults } = main.container.app
  await vaults.setLogging((await vaults.personal()).id, true)
  const { id: hostId } = await addTrustedHost(main, server)
  const logSizes = async () => (await main.invoke('logs.list', {})).map(({ byteLength }) => byteLength > 0)
  for (const word of ['before', 'after']) {
    const { sessionId } = await main.invoke('session.open', openRequest({ hostId }))
    await main.until('session.state', (event) => event.sessionId === sessionId && event.state === 'ready')
    // Types `echo b""efore`, so that `before` appears only in the output.
    await main.send('session.write', { sessionIds: [sessionId], data: `echo ${word[0]}""${word.slice(1)}\r` })
    await eventually(() => Buffer.concat(main.heard('session.data').map(({ data }) => data)).includes(word))
    if (word === 'before') killCore()
    else await main.invoke('session.close', { sessionId })
    // Fits both rounds: after the crash there is no manager and the length is undefined, and after
    // the close the list is empty.
    await eventually(() => !main.container.liveSessions?.list().length)
  }
  await expect.poll(logSizes).toEqual([true, true])
})

test('questions go to the window that asked; closing it ends everything that belongs to it, and nothing else', async () => {
  main = await startContainer()
  const { container } = main
  const window = await main.openWindow()
  const target = await addHost({ keyId: null })
  // While the core starts.
  const early = window.invoke('session.open', openRequest(SH))
  // Comes while the session is still being opened. It must be cancelled too, though it has no id
  // yet that the window could name.
  await container.closeSessionsOwnedBy(window.pageId)
  await expect(early).rejects.toMatchObject({ code: 'CANCELLED' })

  // A local shell asks nothing, so any question that reaches the main window would be one meant
  // for the other.
  const kept = await open(SH)
  await window.invoke('session.open', openRequest(target))
  await window.until('prompt.request')
  const closing = container.closeSessionsOwnedBy(window.pageId)
  // Opened before the closing is awaited. Only what the window owned at the time of the call may
  // end, so this session survives.
  const restored = await open(SH, window)
  await closing
  expect(container.liveSessions!.list().map(({ sessionId }) => sessionId)).toEqual([kept.sessionId, restored.sessionId])
  expect([main.heard('prompt.request'), container.prompts.openPrompts()]).toEqual([[], []])
})

test('windows hear which sessions and files stay where a host led before it was edited', async () => {
  main = await startContainer()
  const target = await addHost()
  const { sessionId } = await open(target)
  const { sftpId } = await main.invoke('sftp.open', target)
  const { entities } = main.container.app
  const host = await entities.get(target.hostId)
  if (host?.type !== 'host') throw new Error('The host is gone')
  // The session and the files stay connected to the old address, while the record now leads
  // elsewhere.
  await entities.save({ ...host, address: 'elsewhere.test' })
  await main.until('session.leftBehind', (left) => left.sessionIds[0] === sessionId && left.sftpIds[0] === sftpId)
  // With the old record back, the host leads again to where both are connected, and both lists
  // become empty.
  await entities.save(host)
  await main.until('session.leftBehind', ({ sessionIds, sftpIds }) => sessionIds.length + sftpIds.length === 0)
})

test('closing a profile leaves no connection on the core, which keeps running', async () => {
  main = await startContainer()
  const target = await addHost()
  await open(target)
  // A connection without a session, which the close must end as well.
  await main.container.liveSessions!.connections.open(target)
  await main.container.close()
  await eventually(() => server.children().length === 0)
  expect(main.sidecar.running).toBe(true)
})

test('a saved password is typed only for the own machine’s question about the own account', async () => {
  main = await startContainer()
  const bash = await startSshServer({ shell: '/bin/bash' })
  onTestFinished(bash.stop)
  const { username } = bash
  // The control character and the line break would interrupt or submit the prompt if they were
  // typed. Without them six letters remain, which is the length expected below.
  const target = await addHost({ password: '\x03sesa\nme' }, bash)
  const { sessionId, type, shows, text } = await open(target)
  await eventually(() => text().includes(`${username}@`))
  const offered = async (account: string) => {
    // Imitates the question of `sudo`. The quotes keep the typed line from containing the question
    // itself, and only the length of the answer is printed, never the answer.
    await type(`read -sp '[sudo] pass''word for ${account}: ' typed; echo "got \${#typed}"\r`)
    await eventually(() => text().endsWith(`[sudo] password for ${account}: `))
    const { isWanted } = await main.invoke('session.savedPassword', { sessionId })
    // The host has told who asks, and the password does not wait for a second answer.
    const exec = vi.spyOn(main.container.liveSessions!.connections, 'exec').mockReturnValue(new Promise(() => {}))
    // Enter follows at once, and must not overtake the password.
    void main.send('session.typeSavedPassword', { sessionId })
    await type('\r')
    // Zero means that only Enter arrived: nothing was typed for a question that is not wanted.
    await shows(`got ${isWanted ? 6 : 0}`)
    // The next round needs the real call again, to ask the host who is asking.
    exec.mockRestore()
    return isWanted
  }
  // The same terminal and the same form of question; only the account differs.
  expect([await offered(username), await offered('root')]).toEqual([true, false])
  const { entities } = main.container.app
  const host = await entities.get(target.hostId)
  if (host?.type !== 'host') throw new Error('The host is gone')
  await entities.save({ ...host, address: 'elsewhere.test' })
  // The terminal still runs on the old machine, but the saved password now belongs to a host at
  // another address.
  expect(await offered(username)).toBe(false)
  await entities.save(host)
  // Like ssh, this passes the keys on to a machine that can print any prompt and any question.
  const otherMachine = String.raw`ask() {
  printf %s "$1" && key=
  until [ "$key" = $'\r' ]; do key=$(head -c 1) && printf %s "$key"; done
}
# Meanwhile, a command runs in another terminal.
script -qc 'sleep 60' /dev/null < /dev/null > /dev/null &
stty raw -echo
ask "$USER@$(uname -n):other$ "
ask "[sudo] password for $USER: "
stty sane
kill $!
echo left`
  writeFileSync(join(homeOf(bash), 'other'), otherMachine)
  await type('bash ~/other\r')
  await eventually(() => text().endsWith(':other$ '))
  // The prompt shows the right account and machine name, and the question is worded correctly, yet
  // it comes from a program and not from the machine's own question.
  expect(await offered(username)).toBe(false)
  // Waits for the real shell's prompt after the script's last word, so that the next command is
  // typed into that shell.
  await eventually(() => /left\r\n[^]*\$ $/.test(text()))
  // And this to another terminal of the same machine.
  await type('script -q /dev/null\r')
  await eventually(() => /null\r\n[^]*\$ $/.test(text()))
  // A terminal within the terminal is still the same machine and account, so the password is
  // offered.
  expect(await offered(username)).toBe(true)
  // Now the prompt names another machine, and that alone is enough to withhold the password.
  await type(`PS1='${username}@elsewhere$ '\r`)
  await eventually(() => text().endsWith('elsewhere$ '))
  expect(await offered(username)).toBe(false)
  // Looks for the unbroken middle of the password, which would also be found if the control
  // characters had been dropped.
  expect(text()).not.toContain('sesa')
})

test('Enter that is pressed right after a text was inserted runs it', async () => {
  main = await startContainer()
  const bash = await startSshServer({ shell: '/bin/bash' })
  onTestFinished(bash.stop)
  const { sessionId, type, shows, text } = await open(await addHost({}, bash))
  await eventually(() => text().includes(`${bash.username}@`))
  // Not awaited, so that Enter is sent while the text may still be on its way. With `run: false`,
  // only that Enter can run the line.
  void main.invoke('session.type', { sessionId, row: '', text: 'echo in""serted', run: false, goal: 'view' })
  await type('\r')
  await shows('inserted')
})

test('a restored pane returns to its folder, whatever its name is', async () => {
  main = await startContainer()
  const target = await addHost({ shellIntegration: true })
  const { sessionId } = await main.invoke('session.open', openRequest(target))
  // The quote, the space and the `$(…)` would each change a command in which the name is not
  // quoted. The folder does not exist, so the shell's error repeats the name as it received it.
  const pane = { kind: 'host', protocol: 'ssh', ...target, cwd: "/it's $(gone)" } as const
  const stranger = { ...pane, ...(await addHost()) }
  // A pane of another host must not send its folder to this session.
  await expect(main.invoke('workspace.restorePane', { sessionId, pane: stranger })).rejects.toThrow('does not belong')
  // The host's key is not confirmed yet, so there is no shell. The return to the folder is only
  // scheduled.
  expect(await main.invoke('workspace.restorePane', { sessionId, pane })).toEqual({ scheduled: true })
  const { promptId } = await main.until('prompt.request')
  await main.send('prompt.respond', { promptId, kind: 'hostkey-new', response: { accept: true } })
  const text = () => Buffer.concat(main.heard('session.data').map(({ data }) => data)).toString()
  await eventually(() => text().includes(`cd: ${pane.cwd}: No such file`))
})

test.each(['its transfer is cancelled', 'its push is cancelled', 'the host hangs up'])(
  'a question leaves the window when %s',
  async (when) => {
    main = await startContainer()
    const { invoke, until } = main
    await addTrustedHost(main, server)
    const [localPath, dir] = [join(temporaryFolder(), 'file'), temporaryFolder()]
    // The file exists at the source and at the target, so a transfer with `ask` has a conflict to
    // ask about.
    for (const path of [localPath, join(dir, 'file')]) writeFileSync(path, 'text')
    // The default serves the case in which the host hangs up; the other two replace it.
    let end: () => unknown = server.dropConnections
    if (when === 'its transfer is cancelled') {
      const target = { kind: 'local' } as const
      const request = { src: { target, paths: [localPath] }, dst: { target, dir }, conflict: 'ask' as const }
      const { xferId } = await invoke('xfer.start', request)
      end = () => invoke('xfer.cancel', { xferId })
    } else {
      // Without a key the push has to ask for the login, which is the question to be withdrawn.
      const hostIds = [(await addHost({ keyId: null })).hostId]
      const { pushId } = await invoke('push.start', { hostIds, localPath, remoteDir: '~', conflict: 'skip' })
      if (when === 'its push is cancelled') end = () => invoke('push.cancel', { pushId })
    }
    const { promptId } = await until('prompt.request', ({ kind }) => kind !== 'hostkey-new')
    await end()
    await eventually(() => main.container.prompts.openPrompts().length === 0)
    // The window must be told as well, or it would go on showing a question that nobody waits for.
    expect(main.heard('prompt.withdrawn')).toContainEqual({ promptId })
    await eventually(() => server.children().length === 0)
  },
)
