/*
 * Checks what is left of running work when the application quits, the profile changes or the core
 * dies. Each test begins with `busyApplication`, which sets up a terminal, two forwards and a
 * half-done upload against a real SSH server, and returns the checks that go with them. The test
 * then interrupts all this in its own way and runs those checks: nothing may stay open, and the
 * upload must be able to continue. The server and the echo service are shared by all tests.
 */
import { randomBytes } from 'node:crypto'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { UnfinishedXfer } from '#contract/ipc/views/transfers'
import { addTrustedHost, type TestContainer } from '../../../test/main/container.ts'
import { type Echo, startEcho } from '../../../test/servers/echo.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { installation } from '../../../test/main/installation.ts'
import { cores, killCore } from '../../../test/system/processes.ts'
import { accepts, startSlowLine } from '../../../test/servers/servers.ts'
import { eventually, openRequest } from '../../../test/core/sessions.ts'
import { makeFolder, type SshServer, startSshServer } from '../../../test/servers/sshd.ts'
import { CORE_CRASHED } from './sessions.ts'

/**
 * Random bytes, so that a piece missing or written at the wrong place shows in the final
 * comparison.
 */
const BIG = randomBytes(24_000_000)
const PIN = '246810'

let server: SshServer
let echo: Echo
beforeAll(async () => {
  ;[server, echo] = await Promise.all([startSshServer(), startEcho()])
})
afterAll(() => {
  echo.stop()
  return server.stop()
})

/** A terminal, two forwards that also start with the application, and an upload that is too slow to end. */
async function busyApplication() {
  const app = installation()
  const main = await app.start()
  // Stands between the application and the server: the host below is saved with the port of this
  // line, so the test can slow or stall the connection.
  const line = await startSlowLine(server.port, 500_000)
  onTestFinished(line.stop)
  const host = await addTrustedHost(main, server, { sshPort: line.port })
  // One rule listens on this side and one on the server's. `autoStart` is what brings them back in
  // the next start without a request.
  const rules = await Promise.all(
    (['local', 'remote'] as const).map((kind) => echo.ruleVia(host, kind, { autoStart: 'on-app-start' })),
  )
  for (const rule of rules) {
    await main.container.app.entities.save(rule)
    await main.invoke('fwd.start', { ruleId: rule.id })
  }
  const { sessionId } = await main.invoke('session.open', openRequest({ hostId: host.id }))
  await main.until('session.state', ({ state }) => state === 'ready')
  const [file, dir] = [join(temporaryFolder(), 'big'), makeFolder(server)]
  writeFileSync(file, BIG)
  const { sftpId } = await main.invoke('session.openSftp', { sessionId })
  const { xferId } = await main.invoke('xfer.start', {
    src: { target: { kind: 'local' }, paths: [file] },
    dst: { target: { kind: 'sftp', sftpId }, dir },
    conflict: 'ask',
  })
  // Waits for the first bytes. An upload interrupted before that would leave nothing to continue,
  // and the later check for 'sha256' would not hold.
  await main.until('xfer.progress', ({ bytesDone }) => bytesDone > 0)

  const expectNothingLeft = async () => {
    line.open()
    // The server ends its processes a little after the connection is gone, so this is polled. The
    // ports are checked once after that.
    await eventually(() => server.children().length === 0)
    for (const { bindPort } of rules) expect(await accepts(bindPort)).toBe(false)
  }
  // Takes the container as an argument, because after a restart the upload is continued by another
  // one than began it.
  const expectResumable = async ({ invoke, until }: TestContainer) => {
    const place = { kind: 'host', hostId: host.id, label: host.label }
    const unfinished = await invoke('xfer.unfinished.list')
    expect(unfinished).toMatchObject([{ dst: { place, dir }, ageDays: 0 }])
    const [{ id }] = unfinished as [UnfinishedXfer]
    // Resuming does not connect by itself: it needs an open SFTP connection to the host, which the
    // next line provides.
    await expect(invoke('xfer.unfinished.resume', { id })).rejects.toMatchObject({ code: 'NOT_CONNECTED' })
    await invoke('sftp.open', { hostId: host.id })
    const next = await invoke('xfer.unfinished.resume', { id })
    // The continued upload has an id of its own, so the old `xferId` would never match here.
    const done = await until('xfer.done', (note) => note.xferId === next.xferId)
    // Only a file that was continued is checked.
    expect(done).toMatchObject({ status: 'ok', verified: 'sha256' })
    // The folder holds just the finished file, so no part file stayed behind, and the entry has
    // left the list.
    expect([readdirSync(dir), await invoke('xfer.unfinished.list')]).toEqual([['big'], []])
    expect(readFileSync(join(dir, 'big')).equals(BIG)).toBe(true)
  }
  const expectForwarding = async ({ invoke }: TestContainer) => {
    // Forwards start in the background after the application does. Two is the number of rules, one
    // local and one remote.
    await eventually(async () => (await invoke('fwd.status')).filter(({ state }) => state === 'active').length === 2)
    for (const rule of rules) expect(String(await echo.through(rule, Buffer.from('hello')))).toBe('hello')
  }
  return { app, main, line, rules, xferId, expectNothingLeft, expectResumable, expectForwarding }
}

test('quitting leaves no port, process or login; the next start restores forwards and finishes the upload', async () => {
  const { app, expectNothingLeft, expectResumable, expectForwarding } = await busyApplication()
  await app.quit()
  await expectNothingLeft()
  // Checked after the server is free of logins: the core process itself must be gone too.
  expect(cores()).toEqual([])
  const main = await app.start()
  await expectForwarding(main)
  await expectResumable(main)
})

test('another profile gets nothing of the previous one, which finds its upload again', async () => {
  const { main, xferId, expectNothingLeft, expectResumable, expectForwarding } = await busyApplication()
  const { invoke, window } = main
  await invoke('xfer.pause', { xferId })
  await invoke('profiles.switch', await invoke('profiles.create', { name: 'Work' }))
  // The window reloads for the new profile. Checks made before that could still meet the old one.
  await eventually(() => window.frame.reloads === 1)
  await expectNothingLeft()
  for (const channel of ['xfer.list', 'xfer.unfinished.list', 'fwd.status'] as const)
    expect(await invoke(channel)).toEqual([])
  expect(main.container.liveSessions).toBeUndefined()
  const core = await main.container.core()
  // Asks the core directly, past the services: it must not know the transfer of the other profile
  // either.
  await expect(core.request('xfer.resume', { xferId })).rejects.toMatchObject({ kind: 'NOT_FOUND' })

  await invoke('profiles.switch', { id: 'default' })
  // The count goes on from the first switch, so 2 means one more reload.
  await eventually(() => window.frame.reloads === 2)
  await expectForwarding(main)
  await expectResumable(main)
})

test('a crash of the core while locked is reported after the unlock, and its upload continues with the next core', async () => {
  const { main, rules, xferId, expectNothingLeft, expectResumable } = await busyApplication()
  const { lock } = main.container.app
  await lock.setPin(PIN)
  lock.lockNow()
  killCore()
  await expectNothingLeft()
  // The session manager disappears once the crash has been noticed. Without this wait, the next
  // line could pass just because nothing had happened yet.
  await eventually(() => !main.container.liveSessions)
  // The failure is held back by the lock and reaches the window after the unlock.
  expect(main.heard('xfer.done')).toEqual([])
  await lock.unlock(PIN)
  expect(await main.until('xfer.done')).toMatchObject({ xferId, status: 'failed', error: CORE_CRASHED })
  // The last two events are one for each forward, in the order of the rules.
  expect(main.heard('fwd.state').slice(-2)).toMatchObject(rules.map(({ id }) => ({ ruleId: id, error: CORE_CRASHED })))
  await expectResumable(main)
})

test('a silent connection does not delay switching to another profile', async () => {
  const { main, line, rules } = await busyApplication()
  const { invoke, window } = main
  await invoke('sftp.open', { hostId: rules[0]!.hostId })
  // From here on the server no longer answers, so a close that waited for it would hang.
  line.stall()
  // The person agrees to end the upload.
  main.desktop.buttons.push(0)
  await invoke('profiles.switch', await invoke('profiles.create', { name: 'Work' }))
  await eventually(() => window.frame.reloads === 1)
  // The local port must be free although the line is still stalled.
  expect(await accepts(rules[0]!.bindPort)).toBe(false)
})
