/*
 * Browser tests that open a window with a simulated main process and check the notification panel,
 * its actions, attention reports, announcements and the session menu. `openWith` supplies the
 * initial list and waits until the store has loaded it, and `openHiddenSession` adds a session
 * whose tab is not in front. Tests then click or emit events, and check the page, the workspace
 * state and the requests recorded by `main`. Importing the feature's index registers the bell they
 * click.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { type NotificationRecord, normalizeTriggers } from '#core-model/notifications/notifications'
import { seriousFindings } from '../../../../test/window/axe.ts'
import { destination, forThisTest, openWindow } from '../../../../test/window/frame.tsx'
import { openWorkspace } from '../../../../test/window/workspace.ts'
import { registerNav, registerTabRenderer } from '../../frame/registry.ts'
import { isCheck, isSubmenu } from '../../kit/layers/menu-entries.ts'
import { useNotificationsStore } from '../../state/notifications.ts'
import { useUiStore } from '../../state/ui.ts'
import { notifyMenuEntry } from '../../workspace/notify-menu.ts'
import { setConnectOwner } from '../../workspace/connect-progress.ts'
import { bindSession, paneStatus, patchPane } from '../../workspace/status.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { tabs } from '../../workspace/tabs.ts'
import './index.ts'

/**
 * Matches the start of the name, so whatever follows the word does not matter.
 */
const bell = page.getByRole('button', { name: /^Notifications/ })
const panel = page.getByRole('dialog', { name: 'Notifications' })
const DAY = 86_400_000

/**
 * Counts on across the tests, so no two records share an id.
 */
let lastId = 0
const record = (title: string, more: Partial<NotificationRecord> = {}): NotificationRecord => ({
  id: `n${++lastId}`,
  kind: 'terminal.bell',
  severity: 'info',
  title,
  body: '',
  time: Date.now(),
  source: {},
  actions: [],
  read: false,
  ...more,
})
/**
 * Derives `unread` from the items to keep the two consistent. The four records of the first test,
 * one of them read, give 3.
 */
const snapshot = (...items: NotificationRecord[]) => ({ items, unread: items.filter(({ read }) => !read).length })

async function openWith(...items: NotificationRecord[]) {
  forThisTest(
    registerNav(destination('sessions', 1)),
    registerNav(destination('sftp', 2)),
    registerTabRenderer(() => <p>A tab</p>),
  )
  const main = await openWindow({
    'notifications.list': () => snapshot(...items),
    'notifications.markRead': () => undefined,
    'notifications.attention': () => undefined,
    'session.reconnect': () => undefined,
  })
  // Without this wait, a test could click the bell before the list has arrived.
  await expect.poll(() => useNotificationsStore.getState().loaded).toBe(true)
  return main
}

/** Opens a session in a tab behind another one. */
function openHiddenSession(sessionId: string): string {
  const spec = { target: { local: {} }, protocol: 'local' } as const
  const paneId = tabs.openSession(spec)
  // The tab and the workspace status each keep their own link to the session, so both must be set
  // for a session to be found by its id.
  tabs.attachSession(paneId, sessionId)
  bindSession(paneId, sessionId)
  // The second session takes the front, so a later check that the first pane is focused proves
  // that something moved there.
  tabs.openSession(spec)
  return paneId
}

test('the list is grouped by day and filtered by kind, and unknown kinds are listed under App', async () => {
  await openWith(
    record('db1 dropped', { severity: 'warning', body: 'The connection was lost.', actions: ['reconnect'] }),
    record('12 transfers finished', { kind: 'transfer.finished', severity: 'success', count: 12, read: true }),
    record('From the future', { kind: 'newer.kind', time: Date.now() - DAY, actions: ['newer', 'dismiss'] }),
    record('Old', { time: Date.now() - 3 * DAY }),
  )
  await bell.click()
  await expect.element(panel.getByText('db1 dropped')).toBeVisible()
  const days = panel.getByRole('region').elements()
  // Two records from today share a region. The oldest label depends on the date of the run, so
  // only the end of its weekday and the comma are matched.
  expect(days.map((day) => [day.ariaLabel, day.querySelectorAll('li').length])).toEqual([
    ['Today', 2],
    ['Yesterday', 1],
    [expect.stringMatching(/day, /), 1],
  ])
  expect(await seriousFindings()).toEqual([])
  await panel.getByRole('combobox', { name: 'Show' }).click()
  await page.getByRole('option', { name: 'App' }).click()
  await expect.element(panel.getByRole('listitem')).toMatchTextContent(/From the future/)
  // The one button left is the close button. `newer` is not a known action and `dismiss` gets no
  // link, so the title is not clickable either.
  expect(panel.getByRole('listitem').getByRole('button').elements()).toHaveLength(1)
})

test('clicking a row runs its first action: it shows the tab of the session and reconnects it', async () => {
  // `dismiss` comes first on purpose: the click is expected to skip it and run `reconnect`.
  const dropped = record('db1 dropped', {
    actions: ['dismiss', 'reconnect', 'open-session'],
    source: { sessionId: 's1' },
  })
  const main = await openWith(dropped, record('Another'))
  const paneId = openHiddenSession('s1')
  await bell.click()
  // The name must match exactly, because the label of the close button is built from the same
  // title.
  await panel.getByRole('button', { name: 'db1 dropped', exact: true }).click()
  expect(tabOps.focusedPane()?.paneId).toBe(paneId)
  await expect.element(panel).not.toBeInTheDocument()
  expect([main.asked('session.reconnect'), main.asked('notifications.markRead')]).toEqual([
    [{ sessionId: 's1' }],
    [{ ids: [dropped.id] }],
  ])
})

test('a row says that a session is being reconnected only while that is so', async () => {
  const body = 'Velmarch is trying to reconnect.'
  // The record has the kind that can become outdated and offers no `reconnect`, so its body
  // depends on the pane state alone.
  await openWith(record('db1 dropped', { kind: 'session.disconnected', body, source: { sessionId: 's1' } }))
  const paneId = openHiddenSession('s1')
  patchPane(paneId, { state: 'reconnecting' })
  await bell.click()
  await expect.element(panel.getByText(body)).toBeVisible()
  // The panel stays open: the row has to react to the change of state by itself.
  patchPane(paneId, { state: 'ready' })
  await expect.element(panel.getByText(body)).not.toBeInTheDocument()
})

test('a row that offers to reconnect a session leaves it alone once it is connected again', async () => {
  const main = await openWith(record('db1 dropped', { actions: ['reconnect'], source: { sessionId: 's1' } }))
  const paneId = openHiddenSession('s1')
  patchPane(paneId, { state: 'ready' })
  await bell.click()
  await panel.getByRole('button', { name: 'db1 dropped', exact: true }).click()
  expect(tabOps.focusedPane()?.paneId).toBe(paneId)
  // The handler calls `reconnect` for any pane it finds, yet no request may reach the main process
  // for one that is `ready`.
  expect([paneStatus(paneId).state, main.asked('session.reconnect')]).toEqual(['ready', []])
})

test('a click on the question of a file pane shows that pane', async () => {
  await openWith(record('web is waiting', { actions: ['open-files'], source: { connectId: 'sftp:web' } }))
  const paneId = openHiddenSession('s1')
  // The source names no session, so this owner entry is the only way from the notification to the
  // pane.
  setConnectOwner('sftp:web', paneId)
  await bell.click()
  await panel.getByRole('button', { name: 'web is waiting', exact: true }).click()
  expect(tabOps.focusedPane()?.paneId).toBe(paneId)
})

test("a click in the system's list opens the tab of the session, or the Sessions screen if it is in another window", async () => {
  const main = await openWith()
  const paneId = openHiddenSession('s1')
  // Sends the event the main process emits for such a click; the panel is not involved.
  const activate = (sessionId: string) =>
    main.emit('notifications.activate', { id: 'n', action: 'open-session', source: { sessionId } })
  activate('s1')
  expect(tabOps.focusedPane()?.paneId).toBe(paneId)
  // No pane is bound to this id, so the session overview is shown instead.
  activate('elsewhere')
  await expect.element(page.getByText('sessions screen')).toBeVisible()
})

test('the main process is told which sessions are visible, and only when that changes', async () => {
  const main = await openWith()
  // Turns each report into one string: the visible ids joined by commas, or an empty string if
  // there are none.
  const heard = () => main.asked('notifications.attention').map(({ sessionIds }) => sessionIds.join())
  const paneId = openHiddenSession('s1')
  tabs.focusPane(paneId)
  await expect.poll(() => heard().at(-1)).toBe('s1')
  useUiStore.getState().setActiveNav('sessions')
  await expect.poll(() => heard().at(-1)).toBe('')
  useUiStore.getState().setActiveNav('sftp')
  // Follows the change of screen in the same tick, so both fall into one delayed report.
  tabs.focusPane(paneId)
  await expect.poll(() => heard().at(-1)).toBe('s1')
  // Exactly three reports at the end: a repeated or intermediate one would shift this window.
  expect(heard().slice(-3)).toEqual(['s1', '', 's1'])
})

test('after a look at the bell, a menu or the sidebar, typing goes on in the terminal', async () => {
  const { open, main } = await openWorkspace({ 'notifications.list': () => snapshot(record('Bell')) })
  await open()
  const button = (name: RegExp) => page.getByRole('button', { name })
  for (const look of [
    async () => (await bell.click(), await expect.element(panel).toBeVisible(), await userEvent.keyboard('{Escape}')),
    async () => (await bell.click(), await expect.element(panel).toBeVisible(), await bell.click()),
    async () => (await button(/^New tab/).click(), await userEvent.keyboard('{Escape}')),
    async () => await button(/^Collapse sidebar/).click(),
  ]) {
    await look()
    await expect.element(panel).not.toBeInTheDocument()
    // The space and Enter matter. If the focus had stayed on a button, they would press it and not
    // reach the terminal.
    await userEvent.keyboard('a b{Enter}')
  }
  const written = main.sent('session.write').map(({ data }) => data)
  // Joined first, because the input may arrive in several writes. Four looks, each followed by the
  // same text, give four copies.
  expect(written.join('')).toBe('a b\r'.repeat(4))
  expect(useNotificationsStore.getState().items).toHaveLength(1)
})

test('new notifications are announced once, only the newest of several, and problems immediately', async () => {
  const old = record('Old news')
  const main = await openWith(old)
  // Live regions can exist while empty, so only those with some text count.
  const region = (role: 'status' | 'alert') => page.getByRole(role).filter({ hasText: /./ })
  const [bad, good] = [record('It broke', { severity: 'error', body: 'Badly' }), record('It works')]
  // `bad` and `good` arrive together with `bad` first, so only `bad` is announced. `old` was in
  // the initial list and is not news.
  main.emit('notifications.changed', snapshot(bad, good, old))
  await expect.element(region('alert')).toHaveTextContent('It broke. Badly')
  expect(region('status').elements()).toEqual([])
  const next = record('It works again', { severity: 'success' })
  main.emit('notifications.changed', snapshot(next, bad, good, old))
  await expect.element(region('status')).toHaveTextContent('It works again')
  expect(region('alert').elements()).toEqual([])
})

test('the session menu switches the notifications of a session, and its preset switches several', async () => {
  const main = await openWith()
  main.answers['notifications.triggers'] = () => ['bell']
  // Answers with the normalized triggers, so the menu shows the result and not just what was sent.
  main.answers['notifications.setTriggers'] = ({ triggers }) => normalizeTriggers(triggers)
  const checked = () => {
    const entry = notifyMenuEntry('s1')
    return isSubmenu(entry) ? entry.submenu.filter(isCheck).filter((item) => item.checked) : []
  }
  const choose = (id: string) => {
    const entry = notifyMenuEntry('s1')
    if (isSubmenu(entry))
      entry.submenu
        .filter(isCheck)
        .find((item) => item.id === id)
        ?.onSelect()
  }
  // The first call only makes the entry ask for the triggers; its result is ignored and the poll
  // below waits for the answer.
  checked()
  await expect.poll(() => checked().map(({ id }) => id)).toEqual(['notify-bell'])
  choose('notify-command')
  await expect.poll(() => checked().map(({ id }) => id)).toEqual(['notify-command', 'notify-bell'])
  choose('notify-preset')
  await expect.poll(() => checked().length).toBe(5)
  choose('notify-preset')
  // Switching the preset off also takes `notify-bell`, which was on before the preset, while
  // `notify-command` stays.
  await expect.poll(() => checked().map(({ id }) => id)).toEqual(['notify-command'])
})
