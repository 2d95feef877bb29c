/*
 * Drives the workspace through tabs and tabOps and reads the outcome back from the stores, mostly
 * as the list of titles that strip returns. Titles double as handles: panes are opened under short
 * names, and paneNamed returns the first terminal with that title. The stores are reset before
 * each test, so every test builds its own tabs. The last two install a fake bridge, which records
 * what the window asks before it closes tabs.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { newId } from '#core-model/ids'
import { installFakeBridge } from '../../../test/window/bridge.ts'
import { resetStores } from '../../../test/window/frame.tsx'
import { applyLanguageChoice, i18n } from '../i18n/i18n.ts'
import { useUiStore } from '../state/ui.ts'
import { getSessionAppearance, setSessionAppearance, useSessionAppearanceStore } from './appearance.ts'
import { requestCloseTab, requestCloseTabs } from './close-requests.ts'
import { openPaneTarget } from './files/targets.ts'
import { type TerminalSpec, hostIdOf } from './panes.ts'
import { patchPane } from './status.ts'
import { tabOps } from './tab-ops.ts'
import { findTab, tabOfPane, useTabsStore } from './tabs-store.ts'
import { tabs } from './tabs.ts'

const host = (title: string): TerminalSpec => ({ target: { hostId: title }, protocol: 'ssh', title })
const open = (title: string) => tabOfPane(tabs.openSession(host(title)))!.id
/**
 * One tab with a pane for each letter: 'abc' gives three panes titled a, b and c.
 */
const grid = (titles: string) => tabOps.openWorkspace(titles.split('').map(host))
const paneNamed = (title: string) => tabOps.allTerminalPanes().find((pane) => pane.title === title)!.paneId
/** The titles of all tabs, with a star for the active one. */
const strip = () => tabs.listTabs().map(({ id, title }) => (id === tabs.activeTabId() ? `*${title}` : title))

beforeEach(resetStores)

test('a new tab opens after the active one, and closing a tab activates the next', () => {
  const [a, b] = [open('a'), open('b')]
  tabs.activateTab(a)
  const c = open('c')
  expect(strip()).toEqual(['a', '*c', 'b'])
  tabs.closeTab(c)
  expect(strip()).toEqual(['a', '*b'])
  // An index past the end puts a last and a negative one puts it first. That leaves b at the right
  // end, so its left neighbour has to take over when it closes.
  tabs.moveTab(a, 9)
  tabs.moveTab(a, -1)
  tabs.closeTab(b)
  expect(strip()).toEqual(['*a'])
  tabs.closePane(paneNamed('a'))
  expect(useTabsStore.getState()).toEqual({ tabs: [], panes: {}, activeTabId: null })
})

test('titles are numbered, follow their panes and their host, and can be customized', async () => {
  const first = open('web')
  open('web')
  // web and web (2) are already open, so the copy becomes web (3) and stands right after the first
  // tab.
  tabs.duplicateTab(first)
  tabs.openSftp({ hostId: 'web', title: 'SFTP · web' })
  tabs.openSession({ target: { hostId: 'web' }, protocol: 'ssh', title: 'web · logs', tmuxSession: 'logs' })
  tabs.retitleHost('web', 'shop', 'SFTP · shop')
  tabs.renameTab(first, ' mine ')
  // A custom title gets no +1, although the tab now holds two panes. The blank name further down
  // brings back the automatic shop +1.
  tabOps.splitFocused('down', first)
  tabs.openSession({ target: { local: {} }, protocol: 'local' })
  expect(strip()).toEqual(['mine', '*Local', 'shop (3)', 'SFTP · shop', 'shop · logs', 'shop (2)'])
  tabs.renameTab(first, ' ')
  expect(strip()[0]).toBe('shop +1')

  // Without a host there is no pane to reuse, so the third call opens a second one, titled Own
  // (2).
  for (const picker of [true, false, false]) tabs.openSftp({ picker, title: picker ? 'New' : 'Own' })
  i18n.addResourceBundle('de', 'sessions', { protocol: { local: 'Lokal' } })
  onTestFinished(() => applyLanguageChoice('en'))
  await i18n.changeLanguage('de')
  tabs.retitleHostless('Neu', 'Eigene')
  expect(strip()).toEqual([
    'shop +1',
    'Lokal',
    'Neu',
    'Eigene',
    '*Eigene (2)',
    'shop (3)',
    'SFTP · shop',
    'shop · logs',
    'shop (2)',
  ])
})

// Here (2) is part of the host's own name and not an added number, so a rename must not cut it
// off, and the copy becomes web (2) (2).
test('the panes of a host whose own name ends with a number never get the name of another host', () => {
  const target = { hostId: 'two' }
  const first = tabs.openSession({ target, protocol: 'ssh', title: 'web (2)' })
  tabs.retitleHost('two', 'web (2)', 'SFTP · web (2)')
  tabs.duplicateTab(tabs.listTabs().find(({ paneIds }) => paneIds.includes(first))!.id)
  tabs.retargetSftp(tabs.openSftp({ picker: true, title: 'New' }), 'two', 'SFTP · web (2)')
  expect(strip()).toEqual(['web (2)', 'web (2) (2)', '*SFTP · web (2)'])
})

test('panes follow a host that moves to another vault', () => {
  const origin = host('web')
  for (const id of ['web', 'db']) open(id)
  tabs.openSftp({ hostId: 'web', title: 'files' })
  tabs.openSftp({ sessionId: 'one', title: 'more', origin })
  tabs.followHosts({ web: 'new' })
  const { panes } = useTabsStore.getState()
  // The last pane has no host of its own, so it gives null; its new id is found in the origin.
  expect(Object.values(panes).map((pane) => hostIdOf(pane))).toEqual(['new', 'db', 'new', null])
  expect(Object.values(panes).at(-1)).toMatchObject({ origin: { target: { hostId: 'new' } } })
})

test('when a pane closes, the focus goes to the one that takes its place', () => {
  grid('abcd')
  tabs.focusPane(paneNamed('c'))
  // The order is a, b, c, d, so without c its index 2 belongs to d. Once d has closed too, index 2
  // is empty and b, now the last, gets the focus.
  tabs.closePane(paneNamed('c'))
  expect(tabOps.focusedPane()?.title).toBe('d')
  tabs.closePane(paneNamed('d'))
  expect(tabOps.focusedPane()?.title).toBe('b')
})

test('a full tab refuses every way to add a pane, and nothing changes', () => {
  // Sixteen letters fill a tab; the seventeen of the last attempt below are one too many.
  const full = grid('abcdefghijklmnop')
  // openSession copies a theme before the pane can be refused, so a copy that stayed behind would
  // show in the comparison.
  setSessionAppearance(paneNamed('a'), { themeId: 'nord' })
  const other = open('z')
  const before = [useTabsStore.getState(), useSessionAppearanceStore.getState().byPane]
  for (const overfill of [
    () => tabOps.splitFocused('right', full),
    () => tabOps.mergeTabs([other, full]),
    () => tabOps.movePaneToTab(paneNamed('z'), full),
    () => grid('abcdefghijklmnopq'),
  ])
    expect(overfill).toThrow(expect.objectContaining({ code: 'PANE_LIMIT' }))
  expect([useTabsStore.getState(), useSessionAppearanceStore.getState().byPane]).toEqual(before)
})

test('a moved pane always exists in the store, and other tabs keep their identity', () => {
  const bystander = findTab(open('x'))
  const [group, single] = [grid('abc'), open('d')]
  const { panes } = useTabsStore.getState()
  // Collects the panes object of every state from here on. If only one is found, no step rebuilt
  // the map, as removing a pane and adding it again in two commits would.
  const seen = new Set<object>()
  onTestFinished(useTabsStore.subscribe((state) => seen.add(state.panes)))

  // single is given twice but counts once: three panes and one more make a +3.
  tabOps.mergeTabs([group, single, single])
  expect(strip()).toEqual(['x', '*a +3'])
  tabOps.movePaneToNewTab(paneNamed('a'))
  expect(strip()).toEqual(['x', 'b +2', '*a'])
  tabOps.movePaneToTab(paneNamed('a'), group)
  tabs.focusPane(paneNamed('c'))
  tabOps.splitTabIntoTabs(group)
  expect(strip()).toEqual(['x', 'b', '*c', 'd', 'a'])
  expect(seen.size === 1 && seen.has(panes)).toBe(true)
  expect(useTabsStore.getState().tabs[0]).toBe(bystander)
})

test.each(['b', 'c'])('joining tabs leaves the keyboard where it was, in %s', (typedIn) => {
  const [target, joined] = [grid('ab'), grid('cd')]
  // The target's own focus is on b in both cases. With c, the joined tab is the active one, so its
  // focus has to win.
  tabs.focusPane(paneNamed('b'))
  tabs.focusPane(paneNamed(typedIn))
  tabOps.mergeTabs([target, joined])
  expect(tabOps.focusedPane()?.title).toBe(typedIn)
})

test('a duplicated tab has the layout and the theme, but neither the sessions nor the broadcast', () => {
  const source = grid('ab')
  tabs.attachSession(paneNamed('b'), 'sess_1')
  setSessionAppearance(paneNamed('b'), { themeId: 'nord', fontSize: 80 })
  tabs.focusPane(paneNamed('b'))
  tabs.setBroadcast(source, true)
  tabs.setTabColor(source, 'red')
  expect(findTab(tabs.duplicateTab(source))).toMatchObject({ title: 'a (2) +1', broadcast: false, color: 'red' })
  expect(tabOps.focusedPane()).toMatchObject({ title: 'b (2)', sessionId: null })
  expect(getSessionAppearance(paneNamed('b (2)'))).toEqual({ themeId: 'nord' })
})

test('the focus view shows one pane and cycles through them', () => {
  tabs.toggleViewMode(grid('abc'))
  // The focus is on a, the first pane, so going left wraps around to c.
  expect(tabOps.focusDirection('left')).toBe(true)
  const visible = () => ['a', 'b', 'c'].filter((title) => tabOps.isPaneVisible(paneNamed(title)))
  expect(visible()).toEqual(['c'])
  useUiStore.getState().setActiveNav('hosts')
  expect(visible()).toEqual([])
})

test('the open file pane of a host is reused, and one of a quick connection remembers its target', () => {
  const pane = tabs.openSftp({ hostId: 'web' })
  expect(tabs.openSftp({ hostId: 'web' })).toBe(pane)
  expect(tabs.openSftp({ hostId: 'web', duplicate: true })).not.toBe(pane)
  const spec: TerminalSpec = { target: { quick: { username: 'me', address: 'db', port: 22 } }, protocol: 'ssh' }
  // The file pane is given only the session id; its origin comes from the terminal that holds this
  // session.
  tabs.attachSession(tabs.openSession(spec), 'sess_1')
  expect(tabs.getPane(tabs.openSftp({ sessionId: 'sess_1' }))).toMatchObject({ origin: spec, title: 'SFTP' })
})

test('tabs close at once if nothing is connected in them, and otherwise only if that loses no work', async () => {
  let mayClose = false
  const main = installFakeBridge({ 'window.mayClose': () => ({ mayClose }) })
  const [a, b, c] = [open('a'), open('b'), open('c')]
  tabs.attachSession(paneNamed('b'), 'sess_b')
  patchPane(paneNamed('b'), { state: 'ready' })
  requestCloseTab(c)
  expect(strip()).toEqual(['a', '*b'])
  requestCloseTabs([a, b])
  // The answer arrives later, so the test waits for the question before it checks that both tabs
  // are still open. a stays too, although nothing is connected in it.
  await expect.poll(() => main.asked('window.mayClose')).toEqual([{ sessionIds: ['sess_b'], sftpIds: [] }])
  expect(strip()).toEqual(['a', '*b'])
  mayClose = true
  requestCloseTabs([a, b])
  await expect.poll(strip).toEqual([])
})

test('closing all tabs that share a file channel asks about its copies', async () => {
  const main = installFakeBridge({
    'sftp.open': () => ({ sftpId: 's1', home: '/' }),
    'window.mayClose': () => ({ mayClose: true }),
  })
  const hostId = newId()
  for (const duplicate of [false, true])
    await openPaneTarget({ kind: 'host', hostId, label: 'web' }, tabs.openSftp({ hostId, duplicate }))
  requestCloseTabs(tabs.listTabs().map(({ id }) => id))
  await expect.poll(() => strip().length).toBe(0)
  // Two tabs use the channel, but there is one question and it lists s1 once.
  expect(main.asked('window.mayClose')).toEqual([{ sessionIds: [], sftpIds: ['s1'] }])
})
