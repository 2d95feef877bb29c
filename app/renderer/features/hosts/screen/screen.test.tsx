/*
 * Drives the hosts screen in a browser page with keys, clicks and menus, and checks the texts,
 * selection, tabs and requests that follow. The tests build on the records below or on small sets
 * of their own, which `openHostsScreen` takes along with answers to named requests. The object it
 * returns lets a test replace an answer, emit a change and list what was asked. An answer has to
 * be replaced before the event or click that makes the screen ask again. Stores and the viewport
 * outlive a test, so several tests register a cleanup.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { HostStatus } from '#contract/ipc/views/host-status'
import type { SshConfigLinkState } from '#contract/ipc/views/ssh-config'
import { internalError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { NotificationRecord } from '#core-model/notifications/notifications'
import { defaultSettings } from '#core-model/settings/settings'
import { makeLibrary } from '../../../../../test/profile/library.ts'
import { groupIn, hostIn, snippetIn, tagIn, viewOf } from '../../../../../test/profile/records.ts'
import { seriousFindings } from '../../../../../test/window/axe.ts'
import { LOCKED, UNLOCKED } from '../../../../../test/window/frame.tsx'
import { PERSONAL, VIEWED, chooseInMenu, entry, lastToast, openHostsScreen } from '../../../../../test/window/hosts.ts'
import { button } from '../../../../../test/window/kit.tsx'
import { applyLanguageChoice } from '../../../i18n/i18n.ts'
import { requestIntent } from '../../../state/intents.ts'
import { useNotificationsStore } from '../../../state/notifications.ts'
import { useUiStore } from '../../../state/ui.ts'
import { useWorkspaceDialogs } from '../../../workspace/dialogs.ts'
import { useFileConnections } from '../../../workspace/files/connections.ts'
import { useLeftBehind } from '../../../workspace/left-behind.ts'
import { patchPane } from '../../../workspace/status.ts'
import { useTabsStore } from '../../../workspace/tabs-store.ts'
import { tabs } from '../../../workspace/tabs.ts'

const live = tagIn(PERSONAL, 'live')
/**
 * Its port and user name are inherited by `inner`, which sets neither.
 */
const prod = groupIn(PERSONAL, { name: 'Prod', config: { sshPort: 2222, username: 'ops' } })
/**
 * An ordinary group here. It becomes the folder of the linked file through `groupId` in `LINK`.
 */
const mirror = groupIn(PERSONAL, { name: 'SSH config' })
/**
 * The label and the address differ, so a search for "gate" proves that addresses are searched too.
 */
const jump = hostIn(PERSONAL, { label: 'a', address: 'gate', tagIds: [live.id] })
/**
 * Lies in a folder but shares its tag with `a`, so a tag filter has to look beyond the top level
 * to find both.
 */
const inner = hostIn(PERSONAL, {
  label: 'inner',
  address: 'db',
  parentGroupId: prod.id,
  tagIds: [live.id],
  config: { hostChain: [jump.id] },
})
const included = hostIn(PERSONAL, { label: 'included', parentGroupId: mirror.id })
/**
 * At the top level, the grid of two columns has the rows Prod and SSH config, a and b, c and
 * theirs. The expected results of the key tests depend on these positions.
 */
const RECORDS = [
  live,
  prod,
  mirror,
  jump,
  inner,
  included,
  hostIn(PERSONAL, { label: 'b' }),
  hostIn(PERSONAL, { label: 'c' }),
  hostIn(VIEWED, { label: 'theirs' }),
]
/**
 * The host comes from an included file, not from `path` itself, and is read-only. It can therefore
 * neither leave its folder nor be deleted.
 */
const LINK: SshConfigLinkState = {
  enabled: true,
  path: '/home/al/.ssh/config',
  groupId: mirror.id,
  error: null,
  missingIncludes: [],
  hosts: [
    {
      hostId: included.id,
      alias: 'included',
      derived: false,
      file: '/home/al/.ssh/work',
      line: 3,
      readOnly: true,
      version: '1',
      identityFiles: [],
      identitiesOnly: false,
      notes: [],
    },
  ],
}

const open = () => openHostsScreen(RECORDS, { 'sshConfig.state': () => LINK })
/**
 * Takes the part of each accessible name before the first comma. Without an argument, options
 * count whether selected or not. It reads the page at once, so callers poll it after an action.
 */
const names = (selected?: true) =>
  page
    .getByRole('option', { selected })
    .elements()
    .map(({ ariaLabel }) => ariaLabel?.split(',')[0])
    .join(' ')
const tabTitles = () => tabs.listTabs().map(({ title }) => title)
const search = page.getByRole('searchbox')
const detail = page.getByRole('region', { name: 'Host details' })

/**
 * Waits until the menu is visible, because `elements()` does not wait, and until it is gone again,
 * so that the next call cannot read the old one. The right click goes to the host or folder like a
 * person's, so it can change the selection.
 */
async function menuOf(name: string): Promise<string[]> {
  await entry(name).click({ button: 'right' })
  await expect.element(page.getByRole('menu')).toBeVisible()
  const labels = page
    .getByRole('menuitem')
    .elements()
    .map(({ textContent }) => textContent)
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  return labels
}

// The second row: End goes to theirs, down has nowhere to go, and Shift with up extends to b,
// which takes in c between them. In the fourth, Shift with left adds c and the space removes it
// again. Home lands on a folder, which cannot be selected, so nothing is. After a slash the keys
// go to the search field, where Control+A selects the text and not the hosts.
test.each([
  ['{ArrowRight}{ArrowDown}', 'a'],
  ['{End}{ArrowDown}{Shift>}{ArrowUp}{/Shift}', 'b c theirs'],
  ['{Control>}a{/Control}', 'a b c theirs'],
  ['{End}{Shift>}{ArrowLeft}{/Shift} ', 'theirs'],
  ['{End}{Home}', ''],
  ['{Home}{Enter}{ArrowDown}', 'inner'],
  ['{Home}{Enter}{Backspace}{End}', 'theirs'],
  ['/inn{Control>}a{/Control}gate{ArrowDown}', 'a'],
  ['/inn{Enter}', 'inner'],
])('in a grid of two columns, %s selects "%s"', async (keys, selected) => {
  await open()
  await userEvent.keyboard(keys)
  await expect.poll(() => names(true)).toBe(selected)
})

test('a search or tag filter includes all folders, and keeps hidden hosts selected', async () => {
  await open()
  await entry('a').click()
  await entry('b').click({ modifiers: ['Shift'] })
  // A folder cannot join the selection, so the count below stays at two.
  await entry('Prod').click({ modifiers: ['Control'] })
  await button('Filter by tag').click()
  await page.getByRole('checkbox', { name: 'live, 2 hosts' }).click()
  await userEvent.keyboard('{Escape}')
  // The filter shows a and inner, while the selection is a and b. That makes one visible and one
  // hidden host.
  await expect.poll(() => names()).toBe('a inner')
  await expect.element(entry('inner')).toMatchTextContent('Prod · #live')
  await expect.element(page.getByRole('toolbar')).toMatchTextContent('2 selected (1 hidden)')
  expect(await seriousFindings()).toEqual([])
  // Each dialog has to repeat the hidden count, since its action also affects a host that is out
  // of sight.
  for (const name of ['Edit…', 'Move the selected hosts', 'Delete']) {
    await page.getByRole('toolbar').getByRole('button', { name, exact: true }).click()
    await expect.element(page.getByRole('dialog')).toMatchTextContent('2 selected (1 hidden)')
    await userEvent.keyboard('{Escape}')
  }
  await search.fill('zzz')
  // One click removes both the text and the tag filter. The selection of a and b has survived
  // both.
  await button('Clear search and filters').click()
  await expect.poll(() => names(true)).toBe('a b')
})

test('a search says whose host each of several namesakes is, also to a screen reader, and so does the way there', async () => {
  const customers = ['North', 'South'].map((name) => groupIn(PERSONAL, { name }))
  // Each customer gets a gate first, because the chain of its mail host needs the id of that gate.
  const records = customers.flatMap(({ id: parentGroupId }) => {
    const gate = hostIn(PERSONAL, { label: 'gate', parentGroupId })
    return [gate, hostIn(PERSONAL, { label: 'mail', parentGroupId, config: { hostChain: [gate.id] } })]
  })
  await openHostsScreen([...customers, ...records])
  await search.fill('mail')
  await expect.poll(() => names()).toBe('North · mail South · mail')
  await entry('South · mail').click()
  // The label and its value follow each other without a space in the text content, here "Through"
  // and "South · gate".
  await expect.element(detail).toMatchTextContent('ThroughSouth · gate')
})

test('whoever returns from a terminal finds the same folder and host', async () => {
  await open()
  await entry('Prod').dblClick()
  // Opening the host leaves this screen for the terminal, so the detail has to be restored on
  // return.
  await entry('inner').dblClick()
  await expect.element(detail).not.toBeInTheDocument()
  useUiStore.getState().setActiveNav('hosts')
  await expect.element(detail).toMatchTextContent('inner')
})

test('in a narrow window, the detail of several hosts opens over the list, which keeps them selected', async () => {
  await open()
  const { innerWidth, innerHeight } = window
  // Registered before the change, so that the old size comes back even if the test fails. Later
  // tests would otherwise run in the narrow window.
  onTestFinished(() => page.viewport(innerWidth, innerHeight))
  await page.viewport(700, 600)
  await entry('a').click()
  await entry('b').click({ modifiers: ['Shift'] })
  await page.getByRole('toolbar').getByRole('button', { name: 'Host details' }).click()
  await expect.element(detail).toMatchTextContent('2 hosts selected')
  await detail.getByRole('button', { name: 'Back to the list' }).click()
  await expect.poll(() => names(true)).toBe('a b')
})

test('menus and keys offer nothing that a view-only vault or the ssh_config file would refuse', async () => {
  await open()
  // Keeps what follows the file entries, which is the part that depends on the rights over the
  // hosts.
  const changes = async (name: string) => (await menuOf(name)).join('|').split('Pull a file…|')[1]
  expect(await changes('a')).toBe('Edit|Duplicate|Move to group…|Move to vault…|Copy to vault…|Delete')
  expect(await changes('theirs')).toBe('View|Copy to vault…')
  // Adds a to theirs, which the right click before has selected. The menu of a now speaks for
  // both, and the view-only one decides.
  await entry('a').click({ modifiers: ['Control'] })
  expect(await changes('a')).toBe('Copy to vault…')
  // Delete must do nothing for this selection. A dialog would get in the way of the next menu.
  await userEvent.keyboard('{Delete}')
  expect(await menuOf('SSH config')).toEqual(['Open', 'Connect to all hosts'])
  // Delete and F2 have no effect on the linked folder. Enter then opens it, Home goes to the
  // included host, and Delete has to refuse that one as well.
  await userEvent.keyboard('{Delete}{F2}{Enter}{Home}{Delete}')
  expect(await changes('included')).toBe('Edit|Duplicate|Copy to vault…')
  await expect.element(detail).toMatchTextContent('From ~/.ssh/work, line 3, a file your config includes')
  await search.fill('included')
  await entry('included').click()
  await button('Clear').click()
  // Dragging is another way to move a host out of its folder. It is refused too, with a message
  // that says why.
  await userEvent.dragAndDrop(entry('included'), button('All hosts'))
  await expect.poll(() => lastToast()?.title).toMatch(/^Hosts from ~\/.ssh\/config stay/)
})

test('the ssh_config folder shows why an edit was undone, and cannot contain new groups', async () => {
  const main = await open()
  await entry('SSH config').dblClick()
  // The event carries the complete state of the link, so the fixture is repeated with just the
  // error changed.
  main.emit('sshConfig.changed', { ...LINK, error: 'A Host block already names a' })
  await expect.element(page.getByRole('alert')).toMatchTextContent('A Host block already names a')
  await button('Add').click()
  await page.getByRole('menuitem', { name: 'New group' }).click()
  // The form was opened from inside the linked folder, yet it must not propose that folder as the
  // parent.
  await expect.element(page.getByLabelText('Parent group', { exact: true })).toHaveTextContent('No group')
})

// The first two cases create a host in the linked folder, with a name that is taken and one with a
// wildcard. The third edits a value that comes from a read-only file.
test.each([
  ['New host', 'Label', 'included', 'already has a host with this name'],
  ['New host', 'Label', 'web-*', 'cannot contain * or ?'],
  ['Edit', 'SSH port', '2222', 'read from ~/.ssh/work'],
])(
  'values that the linked file cannot hold show an error at their field: %s, %s %s',
  async (action, label, text, message) => {
    const main = await open()
    await entry('SSH config').dblClick()
    if (action === 'Edit') await chooseInMenu('included', action)
    else {
      await button('Add').click()
      await page.getByRole('menuitem', { name: action }).click()
      // Filled in so that the label is the field that fails, not a missing address.
      await page.getByLabelText('Address', { exact: true }).fill('gate')
    }
    await page.getByLabelText(label, { exact: true }).fill(text)
    await button('Save').click()
    await expect.element(page.getByRole('alert')).toMatchTextContent(message)
    // Nothing was sent: the value is refused before the request to save.
    expect(main.asked('entities.save')).toEqual([])
  },
)

test('opening a host shows its existing terminal, and prefers a connected one', async () => {
  await open()
  await entry('a').dblClick()
  await expect.poll(tabTitles).toEqual(['a'])
  // Just one tab is open at this point, so the first key is the pane of a.
  const ready = Object.keys(useTabsStore.getState().panes)[0]!
  patchPane(ready, { state: 'ready' })
  // A newer pane that is still connecting must not displace the older one that is connected.
  patchPane(tabs.openSession({ target: { hostId: jump.id }, protocol: 'ssh', title: 'later' }), { state: 'connecting' })
  useUiStore.getState().setActiveNav('hosts')
  await expect.element(entry('a')).toMatchTextContent('Connected')
  await entry('a').dblClick()
  await expect.element(page.getByRole('tab', { selected: true })).toHaveAccessibleName(/^a\b/)
  // Still two tabs: opening the host went to an existing terminal instead of adding a third.
  expect(tabTitles()).toHaveLength(2)

  // Ties the pane to a session that is then listed as left behind. The host no longer counts as
  // connected through it, so opening goes to the other pane.
  tabs.attachSession(ready, 'old')
  useLeftBehind.setState({ sessionIds: ['old'] })
  onTestFinished(() => useLeftBehind.setState({ sessionIds: [] }))
  useUiStore.getState().setActiveNav('hosts')
  await expect.element(entry('a')).not.toMatchTextContent('Connected')
  await entry('a').dblClick()
  await expect.element(page.getByRole('tab', { selected: true })).toHaveAccessibleName(/^later\b/)
})

test('a host whose files are open is connected, even if its terminal has failed', async () => {
  await open()
  const paneId = tabs.openSession({ target: { hostId: jump.id }, protocol: 'ssh', title: 'a' })
  patchPane(paneId, { state: 'error' })
  useUiStore.getState().setActiveNav('hosts')
  await expect.element(entry('a')).toMatchTextContent('Failed')
  // The store is keyed by what `openSftp` returns. The open files outweigh the failed terminal,
  // which is still there.
  useFileConnections.setState({ [tabs.openSftp({ hostId: jump.id })]: 'connected' })
  // `true` replaces the whole state. Merging an empty object would leave the entry for later
  // tests.
  onTestFinished(() => useFileConnections.setState({}, true))
  useUiStore.getState().setActiveNav('hosts')
  await expect.element(entry('a')).toMatchTextContent('Connected')
})

// The two counts lie on either side of the limit: 20 hosts connect at once, 21 ask first. The
// hosts are in a subfolder of Prod, so the action has to reach below the folder itself.
test.each([20, 21])('a folder of %i hosts is connected, above 20 after a confirmation', async (count) => {
  const below = groupIn(PERSONAL, { parentGroupId: prod.id })
  await openHostsScreen([
    prod,
    below,
    ...Array.from({ length: count }, () => hostIn(PERSONAL, { parentGroupId: below.id })),
  ])
  await chooseInMenu('Prod', 'Connect to all hosts')
  if (count > 20) await page.getByRole('dialog').getByRole('button', { name: 'Connect' }).click()
  await expect.poll(tabTitles).toHaveLength(count)
})

test('another screen can select a host; its detail and its ssh command include inherited settings', async () => {
  const copy = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  // The folder and its hosts refer to each other, so the chain starts empty and is filled once the
  // hosts have ids. Both hosts thus inherit a chain that contains themselves.
  const edge = groupIn(PERSONAL, { config: { hostChain: [] } })
  const [outer, behind] = ['outer', 'behind'].map((address) => hostIn(PERSONAL, { address, parentGroupId: edge.id }))
  edge.config.hostChain!.push(outer!.id, behind!.id)
  await openHostsScreen([prod, edge, outer!, behind!, { ...jump, config: { hostChain: [outer!.id] } }, inner])
  // The search hides every host, so the request from elsewhere has to bring its host into view
  // despite it.
  await search.fill('zzz')
  requestIntent('hosts', { select: inner.id })
  await expect.element(entry('inner')).toHaveAttribute('aria-selected', 'true')
  await expect.element(detail).toMatchTextContent('ops (from group Prod)Port2222 (from group Prod)')
  await chooseInMenu('inner', 'Copy ssh command')
  // The port and user come from Prod. The chain of inner names gate, which itself goes through
  // outer. The chain that outer inherits contains outer, and following it adds no further hop, so
  // the result is "outer,gate".
  await expect.poll(() => copy.mock.calls).toEqual([['ssh -p 2222 -J outer,gate ops@db']])
})

test('a host that has only a telnet port is opened over telnet, after the warning', async () => {
  await openHostsScreen([hostIn(PERSONAL, { label: 'switch', config: { telnetPort: 23 } })], {
    'telnet.warned': () => false,
  })
  await entry('switch').dblClick()
  // The warning comes first: no tab may exist until it is answered.
  await expect.poll(() => useWorkspaceDialogs.getState().dialogs).toMatchObject([{ kind: 'telnetWarning' }])
  expect(tabTitles()).toEqual([])
})

test('a chosen host that a search hides cannot be connected to by mistake', async () => {
  await open()
  await entry('a').click()
  await expect.element(detail.getByRole('button', { name: 'Connect' })).toBeVisible()
  // The selection outlives the search, as the last step shows, but a button for a host that is out
  // of sight has to go.
  await search.fill('inner')
  await expect.element(detail.getByRole('button', { name: 'Connect' })).not.toBeInTheDocument()
  await search.fill('')
  await expect.element(detail.getByRole('button', { name: 'Connect' })).toBeVisible()
})

test('the detail of a host warns that its jump host no longer exists', async () => {
  // The chain names a host that is not among the records, as if it had been deleted.
  await openHostsScreen([{ ...jump, config: { hostChain: [inner.id] } }])
  await expect.element(detail).toMatchTextContent('No longer exists: Host chain')
})

/**
 * The values lead to edge cases. 90,061 seconds are one day, one hour and 61 seconds, shown as "1
 * d 1 h". 89.6 percent becomes 90 in the meter. The disk of size zero has to give 0, not a failed
 * division. Null leaves out the memory.
 */
const STATUS: HostStatus = {
  at: Date.now(),
  uptimeSec: 90_061,
  load: [0.5, 1, 2.25],
  cpus: null,
  cpuPercent: 89.6,
  memory: null,
  truncated: false,
  disks: [{ mount: '/', sizeBytes: 0, usedBytes: 0, availableBytes: 0 }],
  moreDisks: 0,
  failedUnits: ['x.service'],
  moreFailed: 3,
}

test('the status card logs in only on request, and shows why that failed', async () => {
  const main = await openHostsScreen(RECORDS, { 'hosts.status': () => ({ state: 'not-connected' }) })
  await entry('a').click()
  // Choosing a host asks without `connect`, so looking at it does not log in.
  await expect.poll(() => main.asked('hosts.status')).toEqual([{ hostId: jump.id }])
  main.answers['hosts.status'] = () => Promise.reject(internalError('INTERNAL', 'refused'))
  await button('Refresh').click()
  await expect.element(detail.getByRole('alert')).toMatchTextContent('Could not read the status: refused')
  // Answers with a status just when `connect` is set, so the text below proves that the button
  // sends it.
  main.answers['hosts.status'] = ({ connect }) =>
    connect ? { state: 'ok', status: STATUS } : { state: 'not-connected' }
  await button('Refresh').click()
  await expect.element(detail).toMatchTextContent('Uptime1 d 1 hFailed servicesx.serviceand 3 more')
  // Two meters: the processor, rounded, and the empty disk.
  expect(
    page
      .getByRole('meter')
      .elements()
      .map(({ ariaValueNow }) => ariaValueNow),
  ).toEqual(['90', '0'])
  expect(await seriousFindings()).toEqual([])

  // With a new address, the old numbers may describe another machine and have to disappear.
  const moved = { ...jump, address: 'new.example' }
  main.answers['entities.list'] = ({ type }) => (type === 'host' ? [viewOf(moved)] : [])
  main.emit('entities.changed', { types: ['host'], ids: [jump.id] })
  await expect.element(detail).toMatchTextContent('new.example')
  await expect.element(detail).not.toMatchTextContent('Uptime')
})

test('the status card writes its numbers as the language does', async () => {
  await openHostsScreen(RECORDS, { 'hosts.status': () => ({ state: 'ok', status: STATUS }) })
  await entry('a').click()
  // The language applies to the whole page, so it is set back even if an expectation fails.
  onTestFinished(() => applyLanguageChoice('en'))
  await applyLanguageChoice('de')
  const german = page.getByRole('region', { name: 'Details zum Host' })
  // The text keeps the decimal that the meter rounds away, with a comma as in German.
  await expect.element(german).toMatchTextContent('CPU89,6 %Last 0,5 · 1 · 2,25')
})

test('reachability is checked again after an unlock, and for a new address', async () => {
  const main = await openHostsScreen([jump], {
    'settings.get': () => ({ ...defaultSettings(), 'hosts.reachability': true }),
    'hosts.reachability': () => ({ state: 'down', outcome: 'refused' }),
  })
  await expect.element(entry('a')).toMatchTextContent('the connection was refused')
  // Locking removes the old result. The answer changes before the unlock, so the new text can come
  // from a new check alone.
  main.emit('lock.state', LOCKED)
  await expect.poll(() => document.body.textContent).not.toContain('refused')
  main.answers['hosts.reachability'] = () => ({ state: 'up', ms: 4 })
  main.emit('lock.state', UNLOCKED)
  await expect.element(entry('a')).toMatchTextContent('Reachable (4 ms)')
  // Nine instead of four milliseconds tells the check of the new address from the previous result.
  main.answers['hosts.reachability'] = () => ({ state: 'up', ms: 9 })
  const moved = { ...jump, address: 'new.example' }
  main.answers['entities.list'] = ({ type }) => (type === 'host' ? [viewOf(moved)] : [])
  main.emit('entities.changed', { types: ['host'], ids: [jump.id] })
  await expect.element(entry('a')).toMatchTextContent('Reachable (9 ms)')
})

test('a host says when the person last connected to it, also after a new connection', async () => {
  const day = 86_400_000
  let connectedAt = Date.now() - 3 * day
  // The answer reads the variable at each request, so moving it by a day below changes what the
  // next request returns.
  const main = await openHostsScreen([jump], { 'history.lastConnected': () => ({ [jump.id]: connectedAt }) })
  await expect.element(entry('a')).toMatchTextContent('3 days ago')
  connectedAt += day
  main.emit('entities.changed', { types: ['connection_history'], ids: [] })
  await expect.element(entry('a')).toMatchTextContent('2 days ago')
})

test('a snippet that is chosen for several hosts is shown, and runs on these', async () => {
  const uptime = snippetIn(PERSONAL, { name: 'Uptime', script: 'uptime -p' })
  // The run is refused on purpose: the dialog stays open with the reason, and the request can
  // still be examined.
  const main = await openHostsScreen([jump, inner, uptime], {
    'fleet.run.start': () => Promise.reject(internalError('INTERNAL', 'not now')),
  })
  // Prod is not among the records, so inner is listed beside a, and Control+A takes both.
  await userEvent.keyboard('{Control>}a{/Control}')
  await expect.element(detail.getByRole('list', { name: 'Hosts' })).toMatchTextContent('agate')
  await detail.getByRole('combobox', { name: 'Run a snippet…' }).click()
  await page.getByRole('option', { name: 'Uptime' }).click()
  await expect.element(page.getByRole('dialog')).toMatchTextContent('uptime -p')
  await page.getByRole('radio', { name: 'Collect results' }).click()
  await button('Run on 2 hosts').click()
  await expect.element(page.getByRole('dialog')).toMatchTextContent('not now')
  expect(main.asked('fleet.run.start')).toMatchObject([{ hostIds: [jump.id, inner.id], script: 'uptime -p' }])
  expect(await seriousFindings()).toEqual([])
})

// Both layouts draw just part of the list, so the position comes from `aria-posinset` and not from
// the number of elements.
test.each(['grid', 'list'] as const)(
  'the %s of 2,000 hosts draws what is in view, and follows the cursor',
  async (hostsView) => {
    // All hosts go into a vault that the screen has, without tags, since neither the vaults nor
    // the tags of the made library are passed along.
    const hosts = makeLibrary(2000, 0).hosts.map((host) => ({ ...host, vaultId: PERSONAL.id, tagIds: [] }))
    await openHostsScreen(hosts, { 'settings.get': () => ({ ...defaultSettings(), hostsView }) })
    await userEvent.keyboard('{End}')
    const last = page.getByRole('option', { selected: true })
    await expect.element(last).toBeInViewport({ ratio: 0.99 })
    await expect.element(last).toHaveAttribute('aria-posinset', '2000')
    expect(page.getByRole('option').length).toBeLessThan(50)
    await userEvent.keyboard('{Escape}/example')
    // The new result has to start at its top, although the list was scrolled to the end.
    await expect.element(page.getByRole('option').first()).toHaveAttribute('aria-posinset', '1')
  },
)

test('a failed request shows its error and can be repeated', async () => {
  const main = await openHostsScreen([], {
    'entities.list': () => Promise.reject(internalError('INTERNAL', 'disk full')),
  })
  await expect.element(page.getByText('disk full')).toBeVisible()
  main.answers['entities.list'] = () => []
  await button('Refresh').click()
  await expect.element(page.getByText('No hosts yet')).toBeVisible()
  // With no hosts to choose from, the cursor waits where an address can be typed.
  await expect.element(page.getByRole('textbox', { name: 'Quick connect' })).toHaveFocus()
})

test('without any hosts, the screen shows that a team waits to be accepted', async () => {
  await openHostsScreen([], { 'sync.status': () => ({ status: 'idle', pending: 0, teamsAttention: 1 }) })
  await button('Open Teams').click()
  expect(useUiStore.getState().settingsSection).toBe('account')
})

// The first and third have the same title, so the button is what tells the person how to open the
// vault.
test.each([
  ['TEAM_DEVICE_GATED', 'Closed on this device: Ops', 'App lock', 'security'],
  ['TEAM_NOT_ACCEPTED', 'Shared with you: Ops', 'Teams', 'account'],
  ['SSO_REQUIRED', 'Closed on this device: Ops', 'Account & Sync', 'account'],
])('a vault with %s is named, with the reason and the way to open it', async (code, title, remedy, section) => {
  const vault = { vaultId: 'v', teamId: 't', name: 'Ops', code, isHidden: true }
  await openHostsScreen([], { 'sync.status': () => ({ status: 'idle', pending: 0, closedVaults: [vault] }) })
  await expect.element(page.getByText(title)).toBeVisible()
  await button(remedy).click()
  expect(useUiStore.getState().settingsSection).toBe(section)
})

test('where the hosts of a vault were, a notice says that the access has ended, until it is dismissed or given again', async () => {
  // Already read, because the notice on this screen must not depend on that.
  const taken = (name: string, vaultId: string): NotificationRecord => ({
    id: newId(),
    kind: 'team.accessChanged',
    severity: 'info',
    title: 'Your access in Ops changed',
    body: `You no longer have access to ${name}.`,
    time: 1,
    source: { vaultId },
    actions: [],
    read: true,
  })
  const ended = taken('Prod', newId())
  const main = await openHostsScreen([])
  // The second concerns a vault that the person has, so its notice must not appear: the access was
  // given again. The first names a vault id that no vault has.
  useNotificationsStore.setState({ items: [ended, taken('Viewed', VIEWED.id)] })
  await expect.element(page.getByText('You no longer have access to Prod.', { exact: true })).toBeVisible()
  await button('Dismiss').click()
  expect(main.asked('notifications.remove')).toEqual([{ id: ended.id }])
})

test('quick connect refuses invalid input, lists ignored options, and can save its target', async () => {
  await open()
  const field = page.getByRole('textbox', { name: 'Quick connect' })
  await field.click()
  // The field is empty, so Enter connects to nothing and explains the expected form.
  await userEvent.keyboard('{Enter}')
  await expect.element(field).toHaveAccessibleDescription(/^Enter \[user@\]host/)
  // The slash is typed and removed to show that it stays text in this field, while elsewhere it
  // jumps to the search. The forwarding is left out of the connection and named in a message.
  await userEvent.keyboard('ssh -p 2200 -L 1:a:1 ada@web/{Backspace}{Enter}')
  await expect.poll(tabTitles).toEqual(['ada@web'])
  expect(lastToast()?.description).toContain('-L')
  useUiStore.getState().setActiveNav('hosts')
  await expect.element(button('Save as host…')).toBeVisible()
  await field.click()
  await userEvent.keyboard('{ArrowUp}')
  // Arrow up recalls the input as it was typed, including the option that was ignored.
  await expect.element(field).toHaveValue('ssh -p 2200 -L 1:a:1 ada@web')
})

test('a series of changes fetches the hosts once more, not once for each', async () => {
  const main = await openHostsScreen([jump])
  // Holds the first fetch open while ten changes arrive, so that they have to be gathered.
  const slow = Promise.withResolvers<never[]>()
  const before = main.asked('entities.list').length
  main.answers['entities.list'] = () => slow.promise
  for (let change = 0; change < 10; change++) main.emit('entities.changed', { types: ['host'], ids: [] })
  main.answers['entities.list'] = () => [{ ...jump, label: 'newest', revision: 0, dirty: false, localOnly: false }]
  // The first fetch ends with an empty list, so "newest" can come from the second alone. Two
  // requests in total: the one in progress and one for all the changes during it.
  slow.resolve([])
  await expect.element(entry('newest')).toBeVisible()
  expect(main.asked('entities.list').length - before).toBe(2)
})
