/*
 * Runs whole containers and checks what windows can ask and hear while a profile opens, is locked,
 * has failed or is closing. A test acts as a window through `invoke` and `send`, and reads what
 * came back with `until`, `heard` or `window.events`. Other calls go straight to the container and
 * so pass around the gate. Where a folder is given to two containers in turn, the second shows
 * what the first left on disk.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { ENTITY_TYPES } from '#core-model/base'
import { LOCAL_SHELL, containerForTest } from '../../../test/main/container.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { fakeUptime } from '../../../test/system/uptime.ts'
import { hostIn } from '../../../test/profile/records.ts'

const PIN = '4711'

/**
 * Makes a refusal a plain value: the `code` of the error, or 'passed' for any answer. Several
 * requests can then go through one Promise.all without the first refusal hiding the others.
 */
const codeOf = (answer: Promise<unknown>) => answer.then(() => 'passed').catch((error: { code: string }) => error.code)

test('the core starts with the first session, and none is created after closing', async () => {
  const { invoke, until, container, sidecar } = await containerForTest()
  // Opening a profile must not start the core; it runs from the first request that needs it.
  expect(sidecar.running).toBe(false)
  await invoke('session.open', LOCAL_SHELL)
  await until('session.data')
  await container.close()
  await expect(container.sessions()).rejects.toMatchObject({ code: 'CLOSED' })
  expect(await codeOf(invoke('settings.get'))).toBe('CLOSED')
})

test('without a keyring, a new profile waits for its first passphrase, and later for the same one', async () => {
  const dir = temporaryFolder()
  const first = await containerForTest({ dir, hasKeyring: false })
  // The same request is put to the gate twice: it passes while the profile has no passphrase yet,
  // and is refused once there is one. Otherwise a locked window could replace the passphrase.
  const setPin = { kind: 'invoke', channel: 'lock.setPin' } as const
  await expect(first.invoke('vaults.list')).rejects.toMatchObject({
    code: 'LOCKED',
    details: { channel: 'vaults.list' },
  })
  expect(first.container.gate(setPin)).toBeUndefined()
  await first.container.lock!.setPin('a long passphrase')
  const vaults = await first.invoke('vaults.list')
  await first.close()

  // `hasKeyring` is left out here, and the mode is still 'passphrase': it comes from what the
  // first container stored, not from this option.
  const { container, invoke } = await containerForTest({ dir })
  expect(container.lockStatus()).toMatchObject({ locked: true, hasPin: true, mode: 'passphrase' })
  expect(container.gate(setPin)).toMatchObject({ code: 'LOCKED' })
  await container.lock!.unlock('a long passphrase')
  expect(await invoke('vaults.list')).toEqual(vaults)
})

test.each([
  ['velmarch.db', 'database', 'database-corrupt'],
  ['secrets.bin', 'secrets', 'keychain'],
])('a damaged %s makes the profile unavailable, not locked', async (file, step, reason) => {
  const dir = temporaryFolder()
  // The first container creates valid files and closes them, so the second start fails because of
  // the damage and not because a file is absent.
  await (await containerForTest({ dir })).close()
  writeFileSync(join(dir, file), 'damaged '.repeat(600))

  const { container, invoke, send } = await containerForTest({ dir })
  expect(container.failure).toMatchObject({ step, reason })
  expect([container.profileStatus().state, container.lockStatus().locked]).toEqual(['unavailable', false])
  // A failure outranks the lock in the gate, so even `lock.unlock` gets PROFILE_UNAVAILABLE.
  // Opening a file dialog still works.
  const answers = [invoke('lock.unlock', { pin: PIN }), invoke('settings.get'), invoke('dialog.openFile', {})]
  expect(await Promise.all(answers.map(codeOf))).toEqual(['PROFILE_UNAVAILABLE', 'PROFILE_UNAVAILABLE', 'passed'])
  // `session.ack` is let through in a locked profile, but an unavailable one takes no sends at
  // all.
  expect(await send('session.ack', { sessionId: 'any', bytes: 1 })).toBe(false)
})

test('while locked, nothing is answered or sent but the output of terminals; windows get the rest after the unlock, in order', async () => {
  const { container, desktop, invoke, send, until, window, heard } = await containerForTest()
  const { app, options } = container
  await app.lock.setPin(PIN)
  const { sessionId } = await invoke('session.open', LOCAL_SHELL)
  await until('session.data')

  desktop.events.emit('lockScreen')
  // Marks the place in the list of events, so that what was heard before the lock is not counted
  // as sent during it.
  const before = window.events.length
  expect(await codeOf(invoke('entities.list', { type: 'host' }))).toBe('LOCKED')
  expect(await send('session.write', { sessionIds: [sessionId], data: 'exit\r' })).toBe(false)
  // The gate looks at the channel alone and lets both through. The difference is made further on
  // by the content: a cursor position report, which a terminal sends by itself, is accepted, and
  // typed text is not.
  const reports = ['\x1b[1;1R', 'exit\r'].map((data) => send('session.report', { sessionId, data }))
  expect(await Promise.all(reports)).toEqual([true, false])
  // More than the core sends without an answer, so a program would stop if nobody took its output.
  container.liveSessions!.write([sessionId], 'yes | head -c 5000000; echo is do""ne\r')
  // Counts the bytes already acknowledged. With 1000 bytes at one poll and 2500 at the next, the
  // second acknowledges 1500.
  let taken = 0
  await expect
    .poll(
      async () => {
        // The shell echoes the command line with `do""ne`, but prints `done` when it runs it. So
        // 'is done' is found in the output of the command and not in its echo.
        const output = Buffer.concat(heard('session.data').map(({ data }) => data))
        await send('session.ack', { sessionId, bytes: output.length - taken })
        taken = output.length
        return output.includes('is done')
      },
      { timeout: 20_000 },
    )
    .toBe(true)
  // Both kinds of event arrive during the lock and must be held back. Presence is sent twice to
  // show that the later state replaces the earlier one.
  desktop.events.emit('secondInstance', ['ssh://db1'])
  for (const name of ['Ann', 'Bob']) options.events.emit('presence.state', { host: [{ userId: name, name }] })
  // A wrong PIN must not release anything that was held back.
  await app.lock.unlock('0000')
  const told = new Set(window.events.slice(before).map(({ event }) => event))
  expect([...told.difference(new Set(['lock.state', 'window.state']))]).toEqual(['session.data'])

  const unlockAt = window.events.length
  await app.lock.unlock(PIN)
  const missed = new Set(window.events.slice(unlockAt).map(({ event }) => event))
  // A Set keeps the order in which names were first added, so this compares the first appearance
  // of each event. The lock state comes first, then the missed events, then the two general
  // refreshes.
  const order = ['lock.state', 'link.pending', 'presence.state', 'entities.changed', 'settings.changed']
  expect([...missed].filter((event) => order.includes(event))).toEqual(order)
  expect(heard('presence.state')).toEqual([{ host: [{ userId: 'Bob', name: 'Bob' }] }])
  expect(heard('entities.changed')).toContainEqual({ types: ENTITY_TYPES, ids: [] })
  expect(await invoke('links.take')).toMatchObject([{ address: 'db1' }])
})

test('what was read for a window just before a lock reaches it after the unlock, or not at all', async () => {
  const { container, invoke, close } = await containerForTest()
  const { app } = container
  await app.lock.setPin(PIN)
  // The lock falls in the same turn as the request, before its answer can arrive. The result tells
  // whether the profile was locked at the moment the answer came.
  const readAtLock = () => {
    const answer = invoke('vaults.list').then(() => container.isLocked())
    app.lock.lockNow()
    return answer
  }
  const answer = readAtLock()
  expect(await app.lock.unlock('0000')).toBe(false)
  expect(await app.lock.unlock(PIN)).toBe(true)
  expect(await answer).toBe(false)
  // This time no unlock follows. Closing must end the waiting request with an error, or it would
  // hang.
  const last = codeOf(readAtLock())
  await close()
  expect(await last).toBe('CLOSED')
})

test('only the reported activity of a person delays the idle lock, not what a window asks by itself', async () => {
  const { container, invoke, send } = await containerForTest()
  await Promise.all([container.app.lock.setPin(PIN), container.core()])
  fakeUptime()
  await invoke('settings.set', { patch: { 'security.autoLockMinutes': 1 } })

  // The limit is 60 seconds. Activity at 50 restarts the count, so at 100 just 50 seconds have
  // passed and the profile is still open.
  vi.advanceTimersByTime(50_000)
  expect(await send('lock.activity', {})).toBe(true)
  vi.advanceTimersByTime(50_000)
  expect(container.isLocked()).toBe(false)
  // These three requests come 50 seconds after the last activity. If one of them counted as
  // activity, the profile would still be open 10 seconds later.
  await send('session.write', { sessionIds: ['any'], data: '\x1b[12;40R' })
  await invoke('workspace.saveLastSession', { layout: { tabs: [], activeTabIndex: 0, sftpTabs: [] } })
  await invoke('recordings.list')
  vi.advanceTimersByTime(10_000)
  expect(container.isLocked()).toBe(true)
})

test('changes reach every window, and the registration of links follows its setting', async () => {
  const main = await containerForTest()
  const other = await main.openWindow()
  const { entities, vaults } = main.container.app
  const hosts = [hostIn(await vaults.personal()), hostIn(await vaults.personal())]
  await entities.transaction(async (inner) => {
    for (const host of hosts) await inner.save(host)
  })
  // Two saves in one transaction arrive as one event with both ids, in the order of saving, also
  // in a window that did not ask for them.
  expect(await other.until('entities.changed')).toEqual({ types: ['host'], ids: hosts.map(({ id }) => id) })

  for (const enabled of [true, false]) {
    await main.invoke('settings.set', { patch: { 'links.handleSsh': enabled } })
    expect(await main.invoke('links.status')).toEqual({ enabled, registered: enabled })
  }
})

test('quitting while the passphrase is being checked leaves no database open', async () => {
  const main = await containerForTest({ hasKeyring: false })
  // Deliberately not awaited: closing has to begin while the check is still running, and must wait
  // for it before it closes the database.
  const unlocking = main.container.lock!.unlock('a long passphrase')
  await main.container.close()
  await unlocking
  // Any further file with this prefix would be a sign of a database that was not closed.
  expect(readdirSync(main.dir).filter((name) => name.startsWith('velmarch.db'))).toEqual(['velmarch.db'])
})
