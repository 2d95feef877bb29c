/*
 * Drives a whole main container, with shells, an SSH server and stored profiles, and checks which
 * notifications reach the system, the windows and the stored list. SystemList stands between the
 * container and the desktop: it records what is shown, and tests emit 'click' on its entries as a
 * person would. Most tests open a session, cause an event and then wait for its title, since
 * notifications arrive some time after their cause. Whether the window is focused and what it
 * reports to show decide if an event counts as seen, so tests set both before the event.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { newId } from '#core-model/ids'
import { NOTIFY_TRIGGERS, type NotifyTrigger } from '#core-model/notifications/notifications'
import type { NotificationOptions, ShellNotification } from '../../desktop/desktop-shell.ts'
import { Listeners } from '../../desktop/listeners.ts'
import { eventually, openRequest } from '../../../test/core/sessions.ts'
import {
  addTrustedHost,
  containerForTest,
  LOCAL_SHELL,
  startContainer,
  type TestContainer,
  type TestOptions,
} from '../../../test/main/container.ts'
import { UNFINISHED_META } from '#sessions/transfers/unfinished'
import { ruleFor } from '../../../test/profile/records.ts'
import { freePort } from '../../../test/servers/servers.ts'
import { startSshServer } from '../../../test/servers/sshd.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { killCore } from '../../../test/system/processes.ts'

const PIN = '4711'

/** Simulates the system's list of notifications, and the person who clicks in it. */
class SystemList {
  /**
   * Entries are added when shown, not when created, and stay after closing with isOpen false.
   * Tests can therefore still see what was on screen earlier.
   */
  readonly shown: { options: NotificationOptions; events: Listeners<Record<string, () => void>>; isOpen: boolean }[] =
    []
  supported = () => true
  create = (options: NotificationOptions): ShellNotification => {
    const events = new Listeners<Record<string, () => void>>()
    const entry = { options, events, isOpen: false }
    return {
      on: (event, listener) => events.on(event, listener),
      show: () => {
        entry.isOpen = true
        this.shown.push(entry)
        events.emit('show')
      },
      close: () => void (entry.isOpen = false),
    }
  }
  get titles() {
    return this.shown.map(({ options }) => options.title)
  }
}

/**
 * The given options come last, so a test can also replace the notifications.
 */
async function start(options: TestOptions = {}) {
  const system = new SystemList()
  const main = await containerForTest({ notifications: system, ...options })
  return { system, main }
}

/**
 * Waits until the shell is ready before it sets the triggers, and checks that they are returned as
 * given. What the session prints is collected from its start, so shows() also finds text that came
 * before the call.
 */
async function openShell(main: TestContainer, triggers: readonly NotifyTrigger[]) {
  const { sessionId } = await main.invoke('session.open', LOCAL_SHELL)
  await main.until('session.state', ({ state }) => state === 'ready')
  expect(await main.invoke('notifications.setTriggers', { sessionId, triggers: [...triggers] })).toEqual(triggers)
  // The chunks are joined before decoding, because a character of several bytes may be split
  // between two of them.
  const text = () => Buffer.concat(main.heard('session.data').map(({ data }) => data)).toString()
  return {
    sessionId,
    type: (data: string) => main.send('session.write', { sessionIds: [sessionId], data }),
    shows: (part: string) => eventually(() => text().includes(part)),
  }
}

test('a bell in a hidden session is listed and shown; clicking it brings its window to the front and opens it', async () => {
  const { system, main } = await start()
  const { sessionId, type } = await openShell(main, ['bell'])
  // The window has the focus but reports another session as visible, so the bell rings in a hidden
  // one.
  await main.invoke('notifications.attention', { sessionIds: ['another'], transfers: false })
  await type("printf '\\a'\r")
  await eventually(() => system.titles.includes('Bell on Local terminal'))
  const { items, unread } = await main.until('notifications.changed')
  expect([items.map(({ kind }) => kind), unread]).toEqual([['terminal.bell'], 1])

  // Without the focus, the next check proves that the click brought the window to the front.
  main.window.frame.current.focused = false
  system.shown[0]!.events.emit('click')
  expect(main.window.frame.state().focused).toBe(true)
  expect(main.heard('notifications.activate')).toEqual([
    { id: items[0]!.id, action: 'open-session', source: { sessionId } },
  ])
  // The click has also marked the notification as read.
  expect((await main.invoke('notifications.list')).unread).toBe(0)
})

test('while locked, a notification shows only the kind of event, and clicking it opens nothing', async () => {
  const { system, main } = await start()
  const { type } = await openShell(main, ['match'])
  const rules = [{ id: 'r', name: 'Secret plan', regex: '^plan' }]
  await main.invoke('settings.set', { patch: { 'notifications.rules': rules } })
  const { lock } = main.container.app
  await lock.setPin(PIN)
  // Prints only after the lock.
  await type(`while [ ! -e ${main.dir}/locked ]; do sleep 0.1; done; echo; echo plan b\r`)
  // The shell loops until the file exists, so writing it after the lock guarantees that the
  // matching line is printed while locked.
  lock.lockNow()
  writeFileSync(join(main.dir, 'locked'), '')
  await eventually(() => system.shown.length > 0)
  expect(system.shown[0]!.options).toMatchObject({ title: 'Terminal activity', body: '' })
  system.shown[0]!.events.emit('click')
  // Collects the items of every list sent to windows so far. While locked it stays empty: windows
  // are told neither of the match nor of the click.
  const listed = () => main.heard('notifications.changed').flatMap(({ items }) => items)
  expect([listed(), main.heard('notifications.activate')]).toEqual([[], []])

  await lock.unlock(PIN)
  await eventually(() => listed().length > 0)
  // Still unread, since a click while locked returns before the notification counts as clicked.
  expect(listed()).toMatchObject([{ title: 'Secret plan matched on Local terminal', body: 'plan b', read: false }])
})

test('notifications contain no password, even if the host echoes it', async () => {
  const { system, main } = await start()
  const { type, shows } = await openShell(main, NOTIFY_TRIGGERS)
  // The first rule would match the password if its echo were searched. The second matches the line
  // printed afterwards, which shows that searching goes on after the prompt.
  const rules = ['hunter', '^over'].map((regex) => ({ id: regex, name: regex, regex }))
  await main.invoke('settings.set', { patch: { 'notifications.rules': rules, 'notifications.whenInFront': true } })
  // The quotes split both words, so the echo of this command line contains neither 'Password: '
  // nor 'over'. Those texts appear only when the shell runs the commands. Plain read leaves the
  // terminal's echo on, so the password is printed.
  await type("printf 'Pass''word: '; read secret; echo o''ver\r")
  await shows('Password: ')

  await type('hunter2\r')
  await shows('over')
  // Waiting for the later line matters: by then a notification for the password's line would have
  // had its chance to appear.
  await eventually(() => system.shown.some(({ options }) => options.body === 'over'))
  expect(JSON.stringify([system.shown, await main.invoke('notifications.list')])).not.toContain('hunter2')
})

test('a dropped session and the forward that it ends are reported until they run again, and a finished transfer', async () => {
  const server = await startSshServer()
  onTestFinished(server.stop)
  const { system, main } = await start()
  // Without automatic reconnection the drop ends the session, and the test itself decides when it
  // runs again.
  const host = await addTrustedHost(main, server, { notify: ['bell', 'command'], autoReconnect: false })
  main.window.frame.current.focused = false
  const rule = ruleFor(host, { bindPort: await freePort() })
  await main.container.app.entities.save(rule)
  await main.invoke('fwd.start', { ruleId: rule.id })

  const { sessionId } = await main.invoke('session.open', openRequest({ hostId: host.id }))
  await main.until('session.state', ({ state }) => state === 'ready')
  // The session starts with the triggers of its host, though not in the order in which the host
  // lists them.
  expect(await main.invoke('notifications.triggers', { sessionId })).toEqual(['command', 'bell'])
  server.dropConnections()
  await eventually(() => system.titles.includes(`Disconnected from ${host.label}`))
  await eventually(() => system.titles.includes(`Port forwarding stopped: ${rule.label}`))

  const [file, folder] = [join(main.dir, 'report.txt'), join(main.dir, 'copies')]
  writeFileSync(file, 'text')
  mkdirSync(folder)
  const local = { kind: 'local' } as const
  await main.invoke('xfer.start', {
    src: { target: local, paths: [file] },
    dst: { target: local, dir: folder },
    conflict: 'ask',
  })
  await eventually(() => system.titles.includes('Transfer finished'))

  await main.invoke('session.reconnect', { sessionId })
  await main.invoke('fwd.start', { ruleId: rule.id })
  const unread = async () => (await main.invoke('notifications.list')).items.filter(({ read }) => !read)
  // Running again marks the disconnection and the stopped forward as read. The finished transfer
  // has nothing that could resolve it, so it alone stays unread.
  await eventually(async () => (await unread()).map(({ kind }) => kind).join() === 'transfer.finished')
})

test('a question of a file pane is told only while nobody sees it, leads there, and goes with its profile', async () => {
  const { system, main } = await start()
  const server = await startSshServer()
  onTestFinished(() => server.stop())
  const host = await addTrustedHost(main, server)
  // Each call saves a copy of the host under a new id and without its key, so that the connection
  // stops at the question for a password.
  const connect = async (label: string, isSeen: boolean) => {
    const hostId = newId()
    await main.container.app.entities.save({
      ...host,
      id: hostId,
      label,
      config: { ...host.config, keyId: null },
    })
    // The caller chooses this id, so the window can report the pane as visible before the
    // connection begins.
    const progressId = `sftp:host:${hostId}:${newId()}`
    await main.invoke('notifications.attention', { sessionIds: isSeen ? [progressId] : [], transfers: false })
    // Nobody answers the question, so the call stays open. The catch keeps its later failure from
    // becoming an unhandled rejection.
    main.invoke('sftp.open', { hostId, progressId }).catch(() => {})
    await eventually(async () => (await main.invoke('notifications.list')).items[0]?.source.connectId === progressId)
    return { progressId, title: `${label} is waiting for your password` }
  }
  const seen = await connect('Web', true)
  const hidden = await connect('Mail', false)
  // The question in the visible pane is listed too, but already read and without a system
  // notification.
  expect(system.titles).toEqual([hidden.title])
  const { items } = await main.invoke('notifications.list')
  expect(items.map(({ read, source, actions }) => [read, source, actions])).toEqual([
    [false, { connectId: hidden.progressId }, ['open-files']],
    [true, { connectId: seen.progressId }, ['open-files']],
  ])
  await main.close()
  // Closing the profile also takes its notification off the screen.
  expect(system.shown.map(({ isOpen }) => isOpen)).toEqual([false])
})

test('a crash of the core is told for the session that it has ended', async () => {
  const { system, main } = await start()
  main.window.frame.current.focused = false
  // With no triggers set, the disconnection is still reported: triggers do not govern it.
  await openShell(main, [])
  killCore()
  await eventually(() => system.titles.includes('Disconnected from Local terminal'))
})

test('an unfinished transfer is reported at the next start, and not again', async () => {
  const dir = temporaryFolder()
  let titles: string[] = []
  let before: string[] = []
  // Each start sees the ids that the previous round stored. The first sees none, the second
  // reports 'one', the third sees 'one' again and stays silent, and the fourth reports two new
  // ones out of three.
  for (const ids of [['one'], ['one'], ['one', 'two', 'three'], []]) {
    const { main } = await start({ dir })
    const { app, notifications } = main.container
    const { meta } = app.store
    // The report is made while the profile opens, so the test waits until its ids are recorded
    // before it reads the titles.
    await expect.poll(async () => (await meta.get('device.notifications.unfinishedReported')) ?? []).toEqual(before)
    titles = notifications.hub.store.list().map(({ title }) => title)
    // Written straight to storage, with the prefix under which the profile keeps this device's
    // values, so no real transfer has to be interrupted.
    await meta.set(
      `device.${UNFINISHED_META}`,
      ids.map((id) => ({ id })),
    )
    before = ids
    await main.close()
  }
  // Newest first. The older title is still there because the list is kept across starts.
  expect(titles).toEqual(['2 unfinished transfers', '1 unfinished transfer'])
})

test('root is told once that the browser has no sandbox', async () => {
  const options = { dir: temporaryFolder(), isRoot: true }
  const isShown = async (main: TestContainer, count: number) =>
    expect.poll(async () => (await main.invoke('notifications.list')).items.length).toBe(count)
  // Both starts share one folder, so the second finds what the first has stored.
  const first = await startContainer(options)
  await isShown(first, 1)
  await first.container.app.store.meta.set(`device.${UNFINISHED_META}`, [{ id: 'one' }])
  await first.close()
  // Comes after it, if it came again.
  const second = await startContainer(options)
  await isShown(second, 2)
  const { items } = await second.invoke('notifications.list')
  expect(items.map(({ title }) => title)).toEqual(['1 unfinished transfer', 'Velmarch is running as root'])
  await second.close()
})
