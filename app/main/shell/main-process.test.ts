/*
 * Runs the main process with a test desktop that records dialogs, windows and reloads. Most tests
 * take a started container with one open window, then act as a page by invoking requests or as the
 * system by emitting desktop events and closing frames. Those about the start itself use
 * `makeMainProcess` and call `start` and `openFirstWindow` in that order. Many effects come after
 * the call that causes them has returned, so they are awaited with `expect.poll` or `until` before
 * the final checks.
 */
import { once } from 'node:events'
import { existsSync, mkdirSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import { runsCommand } from '#sessions/session/running-command'
import {
  LOCAL_SHELL,
  type TestContainer,
  containerForTest,
  makeMainProcess,
  START,
} from '../../../test/main/container.ts'
import { VERSION } from '#core-model/version'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { hostIn, snippetIn } from '../../../test/profile/records.ts'
import type { MessageBoxOptions } from '../../desktop/desktop-shell.ts'
import { entryForKeys } from '../../desktop/menus.ts'
import { IPC_INVOKE } from '../ipc/router.ts'
import { readLaunch } from './launch.ts'
import { commandLineAnswer, unknownArguments } from './usage.ts'

test('links that arrive while the profile opens are kept, and open no window', async () => {
  const { main, desktop } = await makeMainProcess(temporaryFolder())
  // The comma expression quits and then returns the promise of the end, so that the test runner
  // waits for the shutdown.
  onTestFinished(() => (desktop.quit(), desktop.ended))
  // Not awaited, so that the next two events arrive while the profile is still opening.
  const started = main.start([['--', 'ssh://first'], ['sftp://second']])
  desktop.events.emit('secondInstance', ['ssh://third'])
  desktop.events.emit('openLink', 'ssh://fourth')
  await started
  await main.openFirstWindow()
  // The order is that of arrival: first the links of this start, then the second instance, then
  // the opened link.
  expect(main.profile.container.links.take().map(({ address }) => address)).toEqual([
    'first',
    'second',
    'third',
    'fourth',
  ])
  expect(desktop.windows()).toHaveLength(1)
})

test('a second start shows the window that was used last, which alone opens the link', async () => {
  const { desktop, heard, openWindow } = await containerForTest()
  const { frame, until, invoke } = await openWindow()
  // Focus makes this the window used last. Minimizing it lets the final check prove that it was
  // brought back.
  frame.focus()
  frame.minimize()
  desktop.events.emit('secondInstance', ['ssh://alice@db1'])
  await until('link.pending')
  // `heard` belongs to the first window, which must not be told of a link that the other one
  // takes.
  expect(heard('link.pending')).toEqual([])
  expect(await invoke('links.take')).toMatchObject([{ username: 'alice', address: 'db1' }])
  expect(frame.state()).toMatchObject({ minimized: false, focused: true })
})

test('a profile switch answers first, runs once, and reloads every window with the new data', async () => {
  const main = await containerForTest()
  const { invoke, window, container: before } = main
  const other = await main.openWindow()
  // A host in the default profile tells the two apart: the new profile must list none, and the
  // default one must list it again.
  await before.app.entities.save(hostIn(await before.app.vaults.personal()))
  const { id } = await invoke('profiles.create', { name: 'Work' })
  // A failed switch has to clear `#isSwitching`; otherwise the valid switch after it would be
  // refused as BUSY.
  await expect(invoke('profiles.switch', { id: 'nobody' })).rejects.toMatchObject({ code: 'NOT_FOUND' })

  // Not awaited, so that the next request comes while this switch is under way.
  const switching = invoke('profiles.switch', { id })
  await expect(invoke('profiles.switch', { id: 'default' })).rejects.toMatchObject({ code: 'BUSY' })
  await switching
  // The answer arrives before the old container closes; the replacement starts in a later turn of
  // the event loop.
  expect(before.isClosed).toBe(false)
  // Windows reload only after `#isSwitching` is cleared, so once both have done so the switch back
  // below is accepted.
  await expect.poll(() => [window.frame.reloads, other.frame.reloads]).toEqual([1, 1])
  expect(await invoke('entities.list', { type: 'host' })).toEqual([])
  expect((await invoke('profiles.list')).active).toBe(id)

  await invoke('profiles.switch', { id: 'default' })
  await expect.poll(() => window.frame.reloads).toBe(2)
  expect(await invoke('entities.list', { type: 'host' })).toHaveLength(1)
})

test.each([
  ['closing the window', async ({ window }: TestContainer) => window.frame.close()],
  ['restarting', ({ invoke }: TestContainer) => invoke('app.relaunch')],
  ['switching the profile', ({ invoke }: TestContainer) => invoke('profiles.switch', { id: 'default' })],
  ['quitting', ({ invoke }: TestContainer) => invoke('app.menuRun', { id: 'role:quit' })],
  ['quitting by the keyboard', async ({ desktop }: TestContainer) => entryForKeys(desktop.menu, 'Ctrl+Q')?.click?.()],
])('%s asks first about input and about what runs, and does nothing if the person declines', async (_, leave) => {
  const main = await containerForTest()
  const { desktop, window, invoke } = main
  await invoke('window.setUnsaved', { unsaved: true })
  // No answer has been queued in `desktop.buttons`, so the question counts as declined.
  await leave(main)
  await expect.poll(() => desktop.dialogs).toMatchObject([{ message: 'Discard changes?' }])
  // With a command running as well, the second attempt must ask one question that covers both the
  // command and the unsaved input.
  await sleepingShell(main)
  await leave(main)
  await expect.poll(() => desktop.dialogs).toHaveLength(2)
  expect(desktop.dialogs[1]).toMatchObject({
    message: 'End everything that is still running?',
    detail: 'A command is running in 1 terminal.\nLocal terminal\n\nWhat you entered here will be lost.',
  })
  // Two refusals later there is no quit, the window is still there and its page was not reloaded.
  expect([desktop.isQuitting, desktop.windows().length, window.frame.reloads]).toEqual([false, 1, 0])

  // Queues the first button, which confirms, for the question that comes next.
  desktop.buttons.push(0)
  await leave(main)
  // Switching the profile ends in a reload of the window, the other ways in a quit.
  await expect.poll(() => desktop.isQuitting || window.frame.reloads === 1).toBe(true)
})

test('the question goes away with the work that it names, and nothing is closed', async () => {
  const main = await containerForTest()
  const { desktop, invoke, send } = main
  const sessionId = await sleepingShell(main)
  // This box is answered only by its abort signal, with the cancel button. If the question were
  // not withdrawn, `closing` would never settle.
  const box = vi.spyOn(desktop, 'messageBox').mockImplementation(({ signal, cancelId }: MessageBoxOptions) => {
    return new Promise((resolve) => signal?.addEventListener('abort', () => resolve(cancelId)))
  })
  const closing = invoke('window.mayClose', { sessionIds: [sessionId], sftpIds: [] })
  await expect.poll(() => box.mock.calls.length).toBe(1)
  // While one question is open, a second request is refused at once and shows no other box.
  expect(await invoke('window.mayClose', { sessionIds: [sessionId], sftpIds: [] })).toEqual({ mayClose: false })
  // This is Ctrl+C, which ends the sleeping command and with it the reason for the question.
  await send('session.write', { sessionIds: [sessionId], data: '\x03' })
  // A withdrawn question counts as a refusal, although nothing runs any more. Asking again then
  // succeeds without a box, which is why the box was shown once in all.
  expect(await closing).toEqual({ mayClose: false })
  expect(await invoke('window.mayClose', { sessionIds: [sessionId], sftpIds: [] })).toEqual({ mayClose: true })
  expect(box).toHaveBeenCalledOnce()
})

test('of windows that close together, the last asks about what belongs to none', async () => {
  const main = await containerForTest()
  const { desktop, container, window, invoke } = main
  // Accepts connections but never sends a byte, so the SSH connection of the run keeps waiting and
  // the run stays active. Port 0 lets the system choose a free one.
  const silent = createServer().listen(0, '127.0.0.1')
  onTestFinished(() => void silent.close())
  await once(silent, 'listening')
  const { port } = silent.address() as AddressInfo
  const personal = await container.app.vaults.personal()
  const host = await container.app.entities.save(hostIn(personal, { address: '127.0.0.1', config: { sshPort: port } }))
  const snippet = await container.app.entities.save(snippetIn(personal, {}))
  await container.sessions()
  await invoke('fleet.run.start', { snippetId: snippet.id, values: {}, hostIds: [host.id] })

  const other = await main.openWindow()
  // Both close in the same turn. The run belongs to neither window, so whichever is left last has
  // to ask.
  for (const { frame } of [window, other]) frame.close()
  await expect.poll(() => desktop.dialogs).toMatchObject([{ message: 'End everything that is still running?' }])
  // The question is declined, so one window stays open and the application goes on.
  expect([desktop.isQuitting, desktop.windows().length]).toEqual([false, 1])
})

/**
 * Opens a local shell, starts a long command in it and returns the session id once the command is
 * known to run. Callers rely on this, as a shell that waits at its prompt would not lead to the
 * same question.
 */
async function sleepingShell({ invoke, send, container }: TestContainer): Promise<string> {
  const { sessionId } = await invoke('session.open', LOCAL_SHELL)
  const session = container.liveSessions!.session(sessionId)
  // Input sent before the shell is ready for it could be lost, and a shell may take seconds to
  // start.
  await expect.poll(() => session.keyboard.typingProblem(), { timeout: 20_000 }).toBeUndefined()
  await send('session.write', { sessionIds: [sessionId], data: 'sleep 600\r' })
  // The shell may still be starting the command when the screen already shows it.
  await expect.poll(() => runsCommand(session, container.liveSessions!.connections)).toBe(true)
  return sessionId
}

test.each([
  ['is loaded anew', ({ window }: TestContainer) => void window.frame.reload()],
  ['closes', ({ window }: TestContainer) => window.frame.close()],
  ['dies', ({ desktop, window }: TestContainer) => desktop.events.emit('pageGone', window.pageId, 'crashed')],
])('a page that %s loses its sessions, and other pages keep theirs', async (_, leave) => {
  const main = await containerForTest()
  const other = await main.openWindow()
  // One session for each page, so the test can tell which of them ends.
  const [lost, kept] = [await main.invoke('session.open', LOCAL_SHELL), await other.invoke('session.open', LOCAL_SHELL)]
  // Both shells must have produced output first, so that the page is lost with a session that
  // really runs.
  await Promise.all([main.until('session.data'), other.until('session.data')])
  leave(main)
  // The closed state is heard through the other window, as the page that owned the session may be
  // gone.
  await other.until('session.state', ({ sessionId, state }) => sessionId === lost.sessionId && state === 'closed')
  expect(main.container.bridge.sessionsOwnedBy(other.pageId)).toEqual([kept.sessionId])
})

test('the next start opens the tabs of all windows once, but none of a window that was closed before', async () => {
  const dir = temporaryFolder()
  const first = await containerForTest({ dir })
  // One letter serves as pane id, serial path and host id, so each result shows which window its
  // tabs came from.
  const layout = (path: string) => {
    const spec = { kind: 'serial' as const, path }
    const root = { type: 'pane' as const, paneId: path, spec }
    const tabs = [{ title: '', root, viewMode: 'split' as const, focusedPaneId: path }]
    return { tabs, activeTabIndex: 0, sftpTabs: [{ hostId: path, title: path, after: 0 }] }
  }
  const restored = async ({ invoke }: Pick<TestContainer, 'invoke'>) =>
    (await invoke('workspace.loadLastSession'))?.sftpTabs.map(({ hostId }) => hostId)
  await first.invoke('workspace.saveLastSession', { layout: layout('a') })
  const [second, third] = [await first.openWindow(), await first.openWindow()]
  // The first window has the right to the last session. A window opened later gets none, or the
  // tabs would appear twice.
  expect(await restored(second)).toBeUndefined()
  await second.invoke('workspace.saveLastSession', { layout: layout('b') })
  await third.invoke('workspace.saveLastSession', { layout: layout('c') })
  third.frame.close()
  // Closing the third window removes its entry, so two of the three saved tabs remain. The quit
  // below must keep both.
  await expect.poll(() => first.container.app.settings.get().lastSftpTabs).toHaveLength(2)
  expect(await restored(first)).toEqual(['a'])
  first.desktop.quit()
  await first.desktop.ended

  const next = await containerForTest({ dir })
  // Window b saved `after` as 0 and gets 1 back, because the one tab of window a now comes before
  // its own.
  const sftpTabs = [
    { hostId: 'a', after: 0 },
    { hostId: 'b', after: 1 },
  ]
  const both = { tabs: [...layout('a').tabs, ...layout('b').tabs], sftpTabs }
  expect(await next.invoke('workspace.loadLastSession')).toMatchObject(both)
})

test('a window that is restored after its browser has ended reports that once', async () => {
  const { desktop, window } = await containerForTest()
  desktop.events.emit('pageGone', window.pageId, 'browser ended')
  // The first reload reports the lost browser. The second must stay silent, hence a single dialog
  // below.
  await window.frame.reload()
  await window.frame.reload()
  expect(desktop.dialogs).toMatchObject([{ detail: 'The browser that displays it ended. Its sessions were closed.' }])
})

test('a window that closes while the core starts leaves no session', async () => {
  const main = await containerForTest()
  // A second window keeps the application running when the first is destroyed; closing the last
  // one would end it.
  await main.openWindow()
  const opening = main.invoke('session.open', LOCAL_SHELL)
  main.window.frame.destroy()
  // The request may succeed or fail once its window is gone. Either is fine, as long as no session
  // remains.
  await Promise.allSettled([opening])
  await expect.poll(() => main.container.bridge.sessionsOwnedBy(main.window.pageId)).toEqual([])
})

test('closing the last window saves its position, ends the core and deletes copies of remote files', async () => {
  const dir = temporaryFolder()
  const { window, desktop, container, invoke } = await containerForTest({ dir })
  const core = await container.core()
  // Registered before the window closes, so that the end of the core cannot be missed.
  const coreEnded = new Promise((resolve) => core.onClose(resolve))
  mkdirSync(container.paths.editTemp)
  const place = { x: 40, y: 50, width: 1000, height: 700 }
  await window.frame.setBounds(place)
  // Maximized after the bounds were set: the next start must restore both the flag and the bounds
  // from before.
  await invoke('window.control', { action: 'toggleMaximize' })
  await invoke('window.control', { action: 'close' })
  await Promise.all([desktop.ended, coreEnded])
  // Lists what still exists. SQLite removes its -wal file when the last connection closes
  // properly, so its absence shows an orderly close.
  expect([join(dir, 'edit-in-place'), join(dir, 'velmarch.db-wal')].filter(existsSync)).toEqual([])

  expect((await containerForTest({ dir })).window.frame.options).toMatchObject({ bounds: place, maximized: true })
})

test('copies of remote files that a crash has left are deleted at the next start', async () => {
  const dir = temporaryFolder()
  const left = ['terminal-uploads', 'fetched-files'].map((name) => join(dir, name, 'copy'))
  for (const folder of left) mkdirSync(folder, { recursive: true })
  const { container } = await containerForTest({ dir })
  // Confirms that the names above are the folders the container uses. Without this, the last check
  // could pass for folders nobody cleans.
  expect([container.paths.uploadTemp, container.paths.pullTemp].map((path) => join(path, 'copy'))).toEqual(left)
  expect(left.filter(existsSync)).toEqual([])
})

test('a profile with a passphrase opens its window in the last position, even if the keyring is locked', async () => {
  const dir = temporaryFolder()
  const first = await containerForTest({ dir, hasKeyring: false })
  await first.invoke('lock.setPin', { pin: 'a long passphrase' })
  const place = { x: 40, y: 50, width: 1000, height: 700 }
  await first.window.frame.setBounds(place)
  await first.close()

  const { main, desktop } = await makeMainProcess(dir)
  onTestFinished(() => (desktop.quit(), desktop.ended))
  // Watches the keyring before the start, to prove that opening the window does not even ask for
  // its status.
  const status = vi.spyOn(desktop.secrets, 'status')
  await main.start([])
  await main.openFirstWindow()
  expect(desktop.windows()[0]?.options.bounds).toEqual(place)
  expect(status).not.toHaveBeenCalled()
})

// Each pair is a window and the one opened next. The first moves by 40 both ways. The second would
// reach 960 + 1000 = 1960 and 420 + 700 = 1120, so it goes to the corner. The third fills 1920 by
// 1080 and loses 40 each way, which keeps its far edges at 40 + 1880 = 1920 and 40 + 1040 = 1080.
test.each([
  [
    [100, 50, 1000, 700],
    [140, 90, 1000, 700],
  ],
  [
    [920, 380, 1000, 700],
    [0, 0, 1000, 700],
  ],
  [
    [0, 0, 1920, 1080],
    [40, 40, 1880, 1040],
  ],
] as const)('beside a window at %j the next opens at %j', async (...places) => {
  const [first, second] = places.map(([x, y, width, height]) => ({ x, y, width, height }))
  const { window, openWindow } = await containerForTest()
  await window.frame.setBounds(first!)
  expect((await openWindow()).frame.options.bounds).toEqual(second)
})

test('a second quit ends a shutdown that hangs', async () => {
  const { desktop, container } = await containerForTest()
  const hang = Promise.withResolvers<void>()
  // Bound before the spy replaces it, so that the real close can still run later.
  const close = container.close.bind(container)
  const closing = vi.spyOn(container, 'close').mockImplementation(() => hang.promise.then(close))
  let hasEnded = false
  void desktop.ended.then(() => (hasEnded = true))
  desktop.quit()
  await expect.poll(() => closing).toHaveBeenCalled()
  // The windows are gone already, while the process still waits for the container.
  expect([hasEnded, desktop.windows()]).toEqual([false, []])
  desktop.quit()
  await desktop.ended
  // Lets the real close run and waits for it, so that the container does not outlive the test.
  hang.resolve()
  await closing.mock.results[0]?.value
})

test('quitting while the profile opens closes it, and no window opens', async () => {
  const { main, desktop } = await makeMainProcess(temporaryFolder())
  const started = main.start([])
  // The close queues behind the opening, so the container is first built and then closed, and
  // asking for the first window gives none.
  desktop.quit()
  await Promise.all([started, desktop.ended])
  expect([main.profile.container.isClosed, await main.openFirstWindow()]).toEqual([true, undefined])
})

test("only requests from the top frame of the application's own page are answered", async () => {
  const { desktop } = await containerForTest()
  const url = pathToFileURL(readLaunch(START).entryPath).href
  // Calls the registered handler directly, as `invoke` would not let the test choose the frame.
  // The two calls differ only in `isTop`.
  const ask = (frame: { url: string; isTop: boolean }) =>
    desktop.handlers.get(IPC_INVOKE)!({ pageId: 1, frame }, 'app.info')
  expect(await ask({ url, isTop: true })).toMatchObject({ ok: true })
  expect(await ask({ url, isTop: false })).toEqual({
    ok: false,
    error: { code: 'FORBIDDEN', message: 'Untrusted sender' },
  })
})

test('the developer tools, which could read what is behind the lock screen, cannot be opened while locked', async () => {
  const { invoke, desktop } = await containerForTest()
  // A function, because the menu has to be searched again after each change of the lock.
  const tools = () => entryForKeys(desktop.menu, 'Ctrl+Shift+I')
  await invoke('lock.setPin', { pin: '123456' })
  await invoke('lock.lockNow')
  expect(tools()).toBeUndefined()
  await invoke('lock.unlock', { pin: '123456' })
  expect(tools()).toMatchObject({ role: 'toggleDevTools' })
})

test('questions on the command line are answered without starting, and what is neither these nor a link is named', () => {
  expect(commandLineAnswer(['--version'])).toBe(`Velmarch ${VERSION}`)
  expect(commandLineAnswer(['-h'])).toContain('--smoke-test')
  // A switch has to be an argument of its own; the same text inside a link does not count.
  expect(commandLineAnswer(['ssh://ann@example.com?--help'])).toBeUndefined()
  // The separator, the link and the known switch are accepted; the other two are returned in their
  // order.
  const args = ['--', 'ssh://ann@example.com', '--smoke-test=headless', '--nonsense', '/some/file']
  expect(unknownArguments(args)).toEqual(['--nonsense', '/some/file'])
})

test('an installed application ignores development settings in its environment', () => {
  const env = {
    VELMARCH_E2E: '1',
    VELMARCH_TEST_SECRET_PASSPHRASE: 'p',
    VELMARCH_PROFILE_DIR: '/a',
    VELMARCH_DEV_SERVER: 'http://a',
  }
  // When packaged, `readLaunch` reads these settings from an empty object, so all four fall back
  // to their defaults.
  expect(readLaunch({ ...START, env, isPackaged: true })).toMatchObject({
    isTestMode: false,
    testPassphrase: null,
    userData: undefined,
    devServer: undefined,
  })
  // The passphrase counts only in test mode: with '0' in place of '1', the 'p' is ignored.
  expect(readLaunch({ ...START, env: { ...env, VELMARCH_E2E: '0' } }).testPassphrase).toBeNull()
})
