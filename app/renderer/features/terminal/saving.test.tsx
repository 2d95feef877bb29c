/*
 * Runs the terminal workspace in a browser page against canned answers, and checks what is saved
 * and restored: single tabs, named workspaces and the last session. A test passes its answers to
 * openWorkspace, drives the app by clicks, keys or direct calls, pushes events with main.emit, and
 * reads from main.asked which requests were made. The tab samples and hostId are shared between
 * tests, so variants are made by spreading a sample into a new object. Many effects arrive
 * asynchronously and are therefore polled for.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { EntityView } from '#contract/ipc/views/entities'
import { newId } from '#core-model/ids'
import type { LayoutNode, PaneSpec, WorkspaceTab } from '#core-model/records/workspace'
import type { OpenTabs } from '#core-model/settings/settings-records'
import { groupIn, hostIn, vaultWith, viewOf } from '../../../../test/profile/records.ts'
import type { Answers } from '../../../../test/window/bridge.ts'
import { LOCKED, UNLOCKED, forThisTest } from '../../../../test/window/frame.tsx'
import { LONG_TIMEOUT, QUICK, openWorkspace } from '../../../../test/window/workspace.ts'
import { openDialog } from '../../workspace/dialogs.ts'
import { type TerminalSpec, isWaitingForFiles } from '../../workspace/panes.ts'
import { useToastStore } from '../../kit/layers/toast.ts'
import { openHosts } from '../../workspace/open-hosts.ts'
import { openWorkspaceTabs, toSavableWorkspaceTab } from '../../workspace/saved-tabs.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { openTemplate, saveTemplate } from '../../workspace/templates.ts'
import { bootTerminalFeature, restoreLastSession, startAutoSave } from './last-session.ts'

const LOCAL: TerminalSpec = { protocol: 'local', target: { local: {} } }
const hostId = newId()
const pane = (paneId: string, spec: PaneSpec): LayoutNode => ({ type: 'pane', paneId, spec })
/**
 * Each call yields the same paneId and host, which lets tests build several panes of one host and
 * saved layouts with clashing ids. Without an argument cwd is undefined, which toEqual treats like
 * a missing key.
 */
const web = (cwd?: string) => pane('web', { kind: 'host', hostId, protocol: 'ssh', title: 'web', cwd })
/**
 * Sizes, view mode, colour and a focus on the second pane are all set, so that a field lost on the
 * way through opening and saving shows up in the comparison.
 */
const SPLIT: WorkspaceTab = {
  title: 'deploy',
  root: {
    type: 'split',
    direction: 'column',
    sizes: [70, 30],
    children: [web('/srv'), pane('here', { kind: 'local', cwd: '/tmp' })],
  },
  viewMode: 'focus',
  focusedPaneId: 'here',
  color: 'teal',
}
/**
 * The title equals the device path, as an automatic title would, so it must not count as one that
 * a person chose. The line settings differ from the common 8 data bits, no parity and 1 stop bit,
 * so a fall back to those would be noticed.
 */
const SERIAL: WorkspaceTab = {
  title: '/dev/ttyS0',
  root: pane('line', {
    kind: 'serial',
    path: '/dev/ttyS0',
    line: { baud: 9600, dataBits: 7, stopBits: '2', parity: 'even', flow: 'xonxoff' },
  }),
  viewMode: 'split',
  focusedPaneId: 'line',
}

const button = (name: string | RegExp) => page.getByRole('button', { name })

/** Requests that store entities in memory. */
function vault(): Answers & { 'entities.list': () => EntityView[] } {
  // Keyed by id, so saving an entity again replaces it and the list does not grow. Tests rely on
  // that to tell an update from a second workspace.
  const records = new Map<string, EntityView>()
  return {
    'vaults.list': () => [vaultWith('owner')],
    'entities.list': () => [...records.values()],
    'entities.get': ({ id }) => records.get(id) ?? null,
    'entities.delete'({ ids }) {
      for (const id of ids) records.delete(id)
      return undefined
    },
    'entities.save'({ entity }) {
      // What is stored and returned is the view of the entity, the same form in which the list and
      // get requests answer.
      const stored = viewOf(entity) as EntityView
      records.set(stored.id, stored)
      return stored
    },
  }
}

test('saved tabs open as they were saved, and a second time with new ids', async () => {
  await openWorkspace()
  const saved = [SPLIT, SERIAL]
  // Earlier versions saved automatic titles too.
  expect(openWorkspaceTabs(saved).map(toSavableWorkspaceTab)).toEqual([SPLIT, { ...SERIAL, title: '' }])
  // The ids of the samples are taken by the first opening, which kept them, so this one has to
  // assign others, also to the focused pane.
  openWorkspaceTabs(saved)
  const open = tabs.listTabs()
  // SPLIT has two panes and SERIAL one, so two openings make 2 × 3 = 6 different ids. A reused id
  // would shrink the set.
  expect(new Set(open.flatMap(({ paneIds }) => paneIds)).size).toBe(6)
  expect(open.map(({ customTitle }) => customTitle)).toEqual([true, false, true, false])
  // Tab 2 is the second copy of SPLIT. Its saved focus 'here' was the second leaf, so the focus
  // must now be the new id of that leaf.
  expect(open[2]?.focusedPaneId).toBe(open[2]?.paneIds[1])
})

test('the terminals of one host are numbered within a saved tab', async () => {
  await openWorkspace()
  // Both leaves say paneId 'web'. Two titles can come out only if the repeated id is replaced,
  // since panes are stored by id.
  const root: LayoutNode = { type: 'split', direction: 'row', sizes: [50, 50], children: [web(), web()] }
  openWorkspaceTabs([{ ...SPLIT, root }])
  const titles = Object.values(useTabsStore.getState().panes).map(({ title }) => title)
  expect(titles).toEqual(['web', 'web (2)'])
})

test('a quick connection is left out when tabs are saved automatically, and refused when one is saved manually', async () => {
  const { open } = await openWorkspace(vault())
  const local = await open(LOCAL)
  await open(QUICK, 'right')
  const tabId = tabs.activeTabId()!
  // Without the quick pane the split has one child left, so it is saved as a plain pane, and the
  // focus names the pane that remains.
  expect(toSavableWorkspaceTab(tabId)).toMatchObject({ root: { type: 'pane', paneId: local }, focusedPaneId: local })
  await expect(saveTemplate(tabId, 'both')).rejects.toThrow('Quick-connect panes cannot be saved')
  // The shortcut has to meet the same refusal as the direct call, but as a toast.
  await userEvent.keyboard('{Control>}s{/Control}')
  await expect.poll(() => useToastStore.getState().toasts).toMatchObject([{ title: 'Could not save the workspace' }])
  // Checked after the toast has appeared, when a dialog for the name would have been open already.
  expect(page.getByRole('dialog').query()).toBeNull()
})

test('a tab asks for its name once, shows unsaved changes, and is then saved to the same workspace', async () => {
  const store = vault()
  const { main, open } = await openWorkspace(store)
  await open(LOCAL)
  const mark = page.getByRole('tab').getByRole('img', { name: 'Unsaved workspace changes' })
  // Control stays down while s is pressed twice, which must still lead to a single question.
  await userEvent.keyboard('{Control>}ss{/Control}')
  // The spaces around the name are dropped: the record is expected to be called 'build'.
  await page.getByLabelText('Workspace name', { exact: true }).fill(' build ')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(mark.query()).toBeNull()

  const enter = (cwd: string) => main.emit('session.state', { sessionId: 's1', state: 'ready', cwd })
  // The first folder a session reports is where it started, not a move, so the tab stays unmarked.
  // The next one, /src, is a change.
  enter('/home/ada')
  expect(mark.query()).toBeNull()
  enter('/src')
  await expect.element(mark).toBeVisible()
  await userEvent.keyboard('{Control>}s{/Control}')
  await expect.element(mark).not.toBeInTheDocument()
  // One record in the list shows that the second save updated the first workspace. Its cwd shows
  // that the folder was taken at the time of that save.
  expect(store['entities.list']()).toMatchObject([{ name: 'build', tabs: [{ root: { spec: { cwd: '/src' } } }] }])
})

// A restored shell may first report its login folder and then the saved one. Neither report may
// overwrite the folder of the workspace.
test('a workspace that is opened again keeps its folders, and is changed only when the person goes to another', async () => {
  const [id, vaultId] = [newId(), newId()]
  const tab: WorkspaceTab = { ...SERIAL, title: '', root: web('/srv/app'), focusedPaneId: 'web' }
  const { main } = await openWorkspace({
    'entities.get': () =>
      viewOf({ type: 'workspace_template', id, vaultId, createdAt: 0, updatedAt: 0, name: 'app', tabs: [tab] }),
    'workspace.restorePane': () => ({ scheduled: true }),
  })
  await openTemplate(id)
  await expect.element(page.getByRole('tab')).toMatchTextContent('app')
  const mark = page.getByRole('tab').getByRole('img', { name: 'Unsaved workspace changes' })
  const folder = () => toSavableWorkspaceTab(tabs.activeTabId()!)?.root
  // Folder reports mean something different before and after the restore was requested, so the
  // events wait for that request.
  await vi.waitUntil(() => main.asked('workspace.restorePane').length > 0, LONG_TIMEOUT)
  for (const cwd of ['/home/ada', '/srv/app', '/home/ada']) {
    // Checked before each report: at the start, after /home/ada and after /srv/app the saved
    // folder stands. Only the third report, which leaves /srv/app again, changes it.
    expect([folder(), mark.query()]).toEqual([web('/srv/app'), null])
    main.emit('session.state', { sessionId: 's1', state: 'ready', cwd })
  }
  await expect.element(mark).toBeVisible()
  expect(folder()).toEqual(web('/home/ada'))
})

test('a connection is saved with its jump hosts, under the name that is typed, and its pane becomes that host', async () => {
  const gateId = newId()
  // The id answered for the saved jump host must come back as the hostChain of the new host.
  const answers = { 'hosts.saveJumpHosts': () => [gateId], 'session.becomeHost': () => true }
  const { main, open } = await openWorkspace({ ...vault(), ...answers })
  const quick = { username: 'ada', address: 'web', port: 22, jump: [{ username: '', address: 'gate', port: 22 }] }
  const paneId = await open({ protocol: 'ssh', target: { quick } })
  openDialog({ kind: 'saveHost', paneId, target: quick })
  // Keys go to whatever has the focus, so typing has to wait until the dialog has moved it to the
  // label.
  await expect.element(page.getByRole('textbox', { name: 'Label' })).toHaveFocus()
  await userEvent.keyboard('db{Enter}')

  await expect.poll(() => tabs.getPane(paneId)?.title).toBe('db')
  const [{ entity }] = main.asked('entities.save') as [{ entity: EntityView<'host'> }]
  expect(entity).toMatchObject({ label: 'db', address: 'web', config: { username: 'ada', hostChain: [gateId] } })
  // The target now names the saved host by id, where it held the quick connection before.
  expect(tabs.getPane(paneId)).toMatchObject({ spec: { target: { hostId: entity.id } } })
})

test('a workspace is renamed once, not after Escape, and deleted only by a second click', async () => {
  const store = vault()
  const { main, open } = await openWorkspace(store)
  await open(LOCAL)
  await saveTemplate(tabs.activeTabId()!, 'old')
  openDialog({ kind: 'templates' })
  // The first round is abandoned with Escape, the second confirmed. If Escape saved as well, there
  // would be one more save request.
  for (const keys of ['lost{Escape}', 'new{Enter}']) {
    await button('Rename').click()
    await userEvent.keyboard(keys)
  }
  // Both clicks of a double click land here, and together they must not confirm the deletion.
  await button('Delete').dblClick()
  // Two saves: one that created 'old' and one that renamed it to 'new'. The record is still there
  // after the double click.
  expect([store['entities.list'](), main.asked('entities.save')]).toMatchObject([[{ name: 'new' }], { length: 2 }])
  await button('Confirm delete').click()
  // The open tab has to let go of the deleted workspace, or it would go on referring to a record
  // that is gone.
  await expect.poll(() => tabs.listTabs()[0]?.template).toBeNull()
  expect(store['entities.list']()).toEqual([])
})

test('the last session is restored after the unlock; nothing connects automatically, and each pane returns to its folder', async () => {
  const { main } = await openWorkspace({
    'lock.status': () => LOCKED,
    'workspace.loadLastSession': () => ({
      tabs: [SERIAL, SPLIT],
      activeTabIndex: 5,
      sftpTabs: [{ hostId, title: 'SFTP · web' }],
    }),
    'workspace.restorePane': () => ({ scheduled: true }),
    'entities.list': () => [],
    'entities.get': () => null,
  })
  forThisTest(bootTerminalFeature())
  // Waits for a further status request after the boot, so that the empty list below is not simply
  // read too early.
  await vi.waitUntil(() => main.asked('lock.status').length > 1, LONG_TIMEOUT)
  expect(main.asked('workspace.loadLastSession')).toEqual([])
  main.emit('lock.state', UNLOCKED)

  // The stored index 5 is beyond the two tabs, and the last one, 'deploy', gets selected.
  await expect.element(page.getByRole('tab', { name: 'deploy', selected: true })).toBeVisible()
  // The host of the file pane was deleted.
  await expect.poll(() => tabs.listTabs().map(({ title }) => title)).toEqual(['/dev/ttyS0', 'deploy'])
  expect(main.asked('session.open')).toEqual([])
  const movedId = newId()
  // The host gets a new id while its pane is still waiting, so the reconnect must use the new id
  // and not the one in the saved session.
  main.emit('entities.changed', { types: ['host'], ids: [], moved: { [hostId]: movedId } })
  // Three are one serial pane and the two of SPLIT. The file pane is gone and is not counted.
  await button('Reconnect all (3)').click()
  const pane = { hostId: movedId, cwd: '/srv' }
  // Of the three, just the pane on a host asks for its folder to be restored. The local one
  // carries its folder in the open request, as the next check shows.
  await expect.poll(() => main.asked('workspace.restorePane')).toMatchObject([{ pane }])
  expect(main.asked('session.open').map(({ target }) => target)).toContainEqual({ local: { cwd: '/tmp' } })
})

test('the tabs of a host that was renamed and moved to another vault under the lock follow it at the unlock', async () => {
  const moved = viewOf(hostIn(vaultWith('owner'), { label: 'db' }))
  let host = viewOf(hostIn(vaultWith('owner'), { id: hostId }))
  // The answer reads the variable at each request, so assigning to it later changes what the app
  // is told.
  const { main, open } = await openWorkspace({
    'workspace.loadLastSession': () => null,
    'entities.get': () => host,
    'entities.list': () => [],
  })
  forThisTest(bootTerminalFeature())
  await open({ protocol: 'ssh', target: { hostId }, title: 'web' })
  await expect.element(page.getByRole('tab', { name: 'web' })).toBeVisible()
  main.emit('lock.state', LOCKED)
  // Changed between the two lock events and without an entities.changed event, so the app can
  // learn of it only by asking again at the unlock.
  host = moved
  main.emit('lock.state', UNLOCKED)
  await expect.element(page.getByRole('tab', { name: 'db' })).toBeVisible()
  expect(Object.values(useTabsStore.getState().panes)).toMatchObject([{ spec: { target: { hostId: moved.id } } }])
})

test('panes are named after the group that tells their host from others, also if it was chosen later, and follow it', async () => {
  const vault = vaultWith('owner')
  // Reassigned below. The list answer reads it when asked, so the new name is served after the
  // change event.
  let group = viewOf(groupIn(vault, { name: 'north' }))
  const web = viewOf(hostIn(vault, { parentGroupId: group.id }))
  // The second host is created without a group, so the group can tell the two apart.
  const hosts = [web, viewOf(hostIn(vault))]
  const { main, open } = await openWorkspace({
    'workspace.loadLastSession': () => null,
    'entities.list': ({ type }) => (type === 'host' ? hosts : type === 'group' ? [group] : []),
    'vaults.list': () => [vault],
  })
  forThisTest(bootTerminalFeature())
  await open({ protocol: 'ssh', target: { hostId: web.id }, title: 'web' })
  // An exact match is needed, as 'north · web' is also part of the name of the file tab that
  // follows.
  await expect.element(page.getByRole('tab', { name: 'north · web', exact: true })).toBeVisible()
  // The tab starts with no host and gets one afterwards, and the group must still be put between
  // the prefix and the host's name.
  tabs.retargetSftp(tabs.openSftp({ picker: true }), web.id, 'SFTP · web')
  await expect.element(page.getByRole('tab', { name: 'SFTP · north · web' })).toBeVisible()
  group = { ...group, name: 'south' }
  // No ids are given, so the names have to follow from the type alone.
  main.emit('entities.changed', { types: ['group'], ids: [] })
  await expect.element(page.getByRole('tab', { name: 'south · web', exact: true })).toBeVisible()
})

test('several panes of one host, and its files, connect after its first one, whose password then serves them all', async () => {
  const { main } = await openWorkspace({
    'workspace.loadLastSession': () => ({
      tabs: [SERIAL, ...['one', 'two', 'three'].map((title) => ({ ...SERIAL, title, root: web() }))],
      activeTabIndex: 0,
      sftpTabs: [{ hostId, title: 'SFTP · web' }],
    }),
    'workspace.restorePane': () => ({ scheduled: true }),
  })
  // Lists the protocols in the order of the requests, which shows both how many sessions were
  // opened and which came first.
  const opened = () => main.asked('session.open').map(({ protocol }) => protocol)
  await restoreLastSession()
  const areFilesWaiting = () => Object.values(useTabsStore.getState().panes).some(isWaitingForFiles)
  // Five are the serial pane, three terminals of one host and its file pane.
  await button('Reconnect all (5)').click()
  // Serial does not wait for anything. Of the three ssh terminals one goes ahead, and the other
  // two and the files are held back.
  await expect.poll(opened).toEqual(['serial', 'ssh'])
  expect(areFilesWaiting()).toBe(true)
  // Session s2 is the second one opened, the first ssh terminal. Once it is ready, the remaining
  // two open and the files stop waiting.
  main.emit('session.state', { sessionId: 's2', state: 'ready' })
  await expect.poll(opened).toEqual(['serial', 'ssh', 'ssh', 'ssh'])
  await expect.poll(areFilesWaiting).toBe(false)
})

test('opening a host first connects its terminal of the last session, and then opens another one', async () => {
  const { main } = await openWorkspace({
    'workspace.loadLastSession': () => ({
      tabs: [{ ...SERIAL, title: 'web', root: web() }],
      activeTabIndex: 0,
      sftpTabs: [],
    }),
    'workspace.restorePane': () => ({ scheduled: true }),
  })
  await restoreLastSession()
  const open = () =>
    openHosts([{ id: hostId, label: 'web' }], 'tab', async () => ({
      protocol: 'ssh',
      target: { hostId },
      title: 'web',
    }))
  // The same call twice: round 1 connects the restored terminal, so there is one session and still
  // one tab. Round 2 finds none waiting and adds a tab.
  for (const count of [1, 2]) {
    await open()
    await expect.poll(() => main.asked('session.open').length).toBe(count)
    expect(tabs.listTabs()).toHaveLength(count)
  }
})

test('a tab that was opened before the last session was restored stays active', async () => {
  const { open } = await openWorkspace({
    'workspace.loadLastSession': () => ({ tabs: [SERIAL], activeTabIndex: 0, sftpTabs: [] }),
  })
  await open()
  await restoreLastSession()
  // Seeing the restored tab first proves that the restore took place before the selection is
  // judged.
  await expect.element(page.getByRole('tab', { name: '/dev/ttyS0' })).toBeVisible()
  await expect.element(page.getByRole('tab', { selected: true })).toHaveAccessibleName('ada@web')
})

test('a terminal returns to its tmux session, which no workspace can choose', async () => {
  // The map goes from pane id to tmux session, and is accepted from the last session.
  const tab = { ...SERIAL, title: '', root: web(), focusedPaneId: 'web', tmuxSessions: { web: 'work' } }
  const { main } = await openWorkspace({
    'workspace.loadLastSession': () => ({ tabs: [tab], activeTabIndex: 0, sftpTabs: [] }),
    'workspace.saveLastSession': () => {},
    'workspace.restorePane': () => ({ scheduled: true }),
  })
  await restoreLastSession()
  forThisTest(startAutoSave(0))
  const other = pane('other', { kind: 'host', hostId: newId(), protocol: 'ssh' })
  // The cast passes a field that the type does not allow, as a stored workspace might contain it.
  // It has to be ignored.
  openWorkspaceTabs([{ ...tab, root: other, tmuxSessions: { other: 'work' } } as WorkspaceTab])
  // One pane waits, the restored one. The pane of the workspace connects without this click.
  await button('Reconnect all (1)').click()
  const sessions = () => main.asked('session.open').map(({ tmuxSession }) => tmuxSession)
  // Compared as sets, because the order in which the two sessions open does not matter.
  await expect.poll(() => new Set(sessions())).toEqual(new Set(['work', undefined]))
  const saved = () =>
    main
      .asked('workspace.saveLastSession')
      .at(-1)
      ?.layout.tabs.map((each) => each.tmuxSessions)
  await expect.poll(saved).toEqual([{ web: 'work' }, undefined])
})

// The number in 'after' tells how many terminal tabs stand before the file tab: 0 puts it first, 1
// behind the serial tab, and undefined at the end.
test('files are restored between the same terminals', async () => {
  const { main } = await openWorkspace({
    'workspace.loadLastSession': () => ({
      tabs: [SERIAL, SPLIT],
      activeTabIndex: 0,
      sftpTabs: [0, 1, 1, undefined].map((after, index) => ({ hostId, title: `files ${index}`, after })),
    }),
    'workspace.saveLastSession': () => {},
  })
  await restoreLastSession()
  const titles = ['files 0', '/dev/ttyS0', 'files 1', 'files 2', 'deploy', 'files 3']
  expect(tabs.listTabs().map(({ title }) => title)).toEqual(titles)
  forThisTest(startAutoSave(0))
  // Broadcasting is not part of what is saved, but the change in the store sets off the first
  // save.
  tabs.setBroadcast(tabs.activeTabId()!, true)
  await expect.poll(() => main.asked('workspace.saveLastSession')).toHaveLength(1)
  const [{ layout }] = main.asked('workspace.saveLastSession') as [{ layout: OpenTabs }]
  // The tab that had no number is saved with 2, as both terminals stand before it.
  expect(layout.sftpTabs.map(({ after }) => after)).toEqual([0, 1, 1, 2])
})

test('the layout is saved when it or a folder changes, never twice in the same state, and after an unlock', async () => {
  const { main, open } = await openWorkspace({ 'workspace.saveLastSession': () => {} })
  await open(LOCAL)
  // Must come before startAutoSave, so that its timers are the fake ones. Other clocks stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  forThisTest(startAutoSave(), () => void vi.useRealTimers())
  // Returns the tabs of the saves that the change caused within a second, so an empty list means
  // that nothing was saved.
  function savedAfter(change: () => void) {
    const before = main.asked('workspace.saveLastSession').length
    change()
    vi.advanceTimersByTime(1000)
    return main
      .asked('workspace.saveLastSession')
      .slice(before)
      .map(({ layout }) => layout.tabs)
  }
  const enter = (cwd: string) => main.emit('session.state', { sessionId: 's1', state: 'ready', cwd })

  // Two changes in quick succession are joined into one save, which holds the later folder.
  expect(savedAfter(() => ['/a', '/b'].forEach(enter))).toMatchObject([[{ root: { spec: { cwd: '/b' } } }]])
  // The store changes, but the layout to be saved is equal to the last one, so no request is made.
  expect(savedAfter(() => tabs.setBroadcast(tabs.activeTabId()!, true))).toEqual([])
  main.emit('lock.state', LOCKED)
  expect(savedAfter(() => enter('/c'))).toEqual([])
  // The folder entered under the lock was not lost: the unlock alone, without a further change,
  // saves it.
  expect(savedAfter(() => main.emit('lock.state', UNLOCKED))).toMatchObject([[{ root: { spec: { cwd: '/c' } } }]])
})
