/*
 * Drives the palette in a browser page as a user would. A test opens a window whose main process
 * is a table of canned answers, presses Ctrl+K or Ctrl+T, types, and then reads the listed rows or
 * the panes that were opened. Importing ./index.ts registers the palette, so that import must stay
 * although it yields no name. To imitate data that changes under an open palette, a test replaces
 * an entry of `main.answers` and then emits the matching event.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { resolveHostConfig } from '#core-model/hosts/resolve-host'
import { ACTION_IDS } from '#core-model/settings/shortcuts'
import { contextOf, makeLibrary } from '../../../../test/profile/library.ts'
import { snippetIn, vaultWith, viewOf } from '../../../../test/profile/records.ts'
import { LOCKED, UNLOCKED, destination, dispatchKey, forThisTest, openWindow } from '../../../../test/window/frame.tsx'
import { openWorkspace } from '../../../../test/window/workspace.ts'
import { registerAction } from '../../commands/actions.ts'
import { registerNav, registerOverlay, registerTabRenderer } from '../../frame/registry.ts'
import { i18n } from '../../i18n/i18n.ts'
import { useWorkspaceDialogs } from '../../workspace/dialogs.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { tabs } from '../../workspace/tabs.ts'
import { LockOverlay } from '../lock/LockOverlay.tsx'
import { ACTIONS } from './action-rows.ts'
import './index.ts'

const library = makeLibrary(3)
const hosts = ['web 10', 'db', 'web 9'].map((label, at) => ({
  ...library.hosts[at]!,
  label,
  address: `10.0.0.${at}`,
  parentGroupId: null,
  config: { username: 'ops', moshEnabled: label === 'db' },
  revision: 0,
  dirty: false,
  localOnly: false,
}))

/**
 * A locator looks the element up at each use, so one constant serves before, during and after the
 * palette is open.
 */
const palette = page.getByRole('dialog')
/**
 * The first span of an option holds its label, so details and shortcuts stay out of the
 * comparison. It is a function so that `expect.poll` can read the rows again until they match.
 */
const rows = () =>
  page
    .getByRole('option')
    .elements()
    .map((row) => row.querySelector('span')!.textContent)
const press = (key: string) => userEvent.keyboard(`{Control>}${key}{/Control}`)

/**
 * With `loaded`, the answer for entities is held back until that promise resolves; without it, the
 * list arrives at once. Types other than hosts are answered with an empty list.
 */
async function openWithHosts(loaded?: Promise<void>) {
  const main = await openWindow({
    'entities.list': async ({ type }) => {
      await loaded
      return type === 'host' ? hosts : []
    },
    'hosts.resolve': ({ hostId }) =>
      resolveHostConfig(
        hosts.find(({ id }) => id === hostId)!,
        contextOf(library),
      ),
    'telnet.warned': () => false,
  })
  // Draws nothing, as these tests look at tabs and panes and not at a terminal.
  forThisTest(registerTabRenderer(() => null))
  return main
}

test('actions without a feature are not listed', async () => {
  // No tab renderer is registered here, so Ctrl+T opens nothing and "New tab" is missing from the
  // rows below.
  await openWindow()
  await press('t')
  expect(palette.query()).toBeNull()
  await press('k')
  await expect.poll(rows).toEqual(['Collapse or expand the sidebar', 'Go to Account & Sync', 'New window'])
  // With a tab renderer, text of this form would offer a direct connection, as "me@other" does in
  // the table of queries.
  await userEvent.keyboard('me@db')
  await expect.element(page.getByRole('paragraph').filter({ hasText: 'No matches' })).toBeVisible()
})

test('a key that goes to the terminal one is in is not shown', async () => {
  await openWindow()
  forThisTest(registerAction('nav.hosts', () => {}))
  await press('k')
  await expect.element(page.getByRole('option', { name: 'Go to Hosts Alt+1' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // A focused textarea with the class `xterm` is enough to pass for a terminal. It has to have the
  // focus before the palette opens.
  const terminal = document.body.appendChild(document.createElement('textarea'))
  forThisTest(() => terminal.remove())
  terminal.className = 'xterm'
  terminal.focus()
  await press('k')
  // `exact` matters: without it, the name would also match "Go to Hosts Alt+1", and the test would
  // pass with the shortcut still shown.
  await expect.element(page.getByRole('option', { name: 'Go to Hosts', exact: true })).toBeVisible()
})

test.each(ACTIONS.filter(({ action }) => action))('the row $name runs its action', async ({ name, action }) => {
  await openWindow()
  tabOps.openWorkspace([1, 2].map(() => ({ target: { local: {} }, protocol: 'local' })))
  const ran: string[] = []
  // Each action is replaced by a recorder, except the one that opens the palette, which the next
  // step needs.
  forThisTest(...ACTION_IDS.filter((id) => id !== 'palette.open').map((id) => registerAction(id, () => ran.push(id))))
  await press('k')
  await page.getByRole('combobox').fill(i18n.t(`palette:actions.${name}`))
  await userEvent.keyboard('{Enter}')
  // Compares the whole list, so a row that also ran another action, or ran its own twice, would
  // fail.
  await expect.poll(() => ran).toEqual([action])
})

test.each([
  ['', ['db', 'web 9', 'web 10', 'Collapse or expand the sidebar', 'Go to Account & Sync', 'New tab', 'New window']],
  ['web', ['web 9', 'web 10', 'Telnet: web 9', 'Telnet: web 10']],
  ['telnet db', ['Telnet: db']],
  ['w9', ['web 9', 'Telnet: web 9']],
  [
    'b ',
    [
      'db',
      'web 9',
      'web 10',
      'Telnet: db',
      'Telnet: web 9',
      'Telnet: web 10',
      'Collapse or expand the sidebar',
      'New tab',
      'Go to Account & Sync',
    ],
  ],
  ['sign in', ['Go to Account & Sync']],
  ['ops@10.0.0.1', ['db']],
  ['me@10.0.0.1', ['Connect to me@10.0.0.1']],
  ['10.0.0.9', ['Connect to 10.0.0.9']],
  ['me@other', ['Connect to me@other']],
  ['ssh -p 2200 db1', ['Connect to db1:2200']],
  ['telnet://router', ['Connect to telnet://router:23']],
])('the query %j lists %j', async (query, expected) => {
  await openWithHosts()
  await press('k')
  await page.getByRole('combobox').fill(query)
  await expect.poll(rows).toEqual(expected)
})

test('a screen reader hears what Enter would open, and how many there are', async () => {
  await openWithHosts()
  await press('k')
  const said = palette.getByRole('status')
  await userEvent.keyboard('web')
  // The highlighted entry with its detail, then the count: web 9, web 10 and a telnet row for each
  // make 4.
  await expect.element(said).toHaveTextContent('web 9, ops@10.0.0.2. 4 matches')
  await userEvent.keyboard('?')
  await expect.element(said).toHaveTextContent('No matches')
})

test('an action that is typed exactly comes before a host that merely has its letters in order', async () => {
  // Has the letters of "lock" in order but never next to each other, so it matches less closely
  // than the action's label, which begins with the word.
  const label = 'l-o-c-k'
  await openWindow({ 'entities.list': ({ type }) => (type === 'host' ? [{ ...hosts[0]!, label }] : []) })
  forThisTest(
    registerTabRenderer(() => null),
    registerAction('lock.now', () => {}),
  )
  await press('k')
  await page.getByRole('combobox').fill('lock')
  await expect.poll(rows).toEqual(['Lock Velmarch', label, `Telnet: ${label}`])
})

test('what a teammate saved for an address does not hide the address itself', async () => {
  const team = { ...vaultWith('edit'), id: hosts[0]!.vaultId }
  const main = await openWithHosts()
  // Set before the palette opens. Without this vault, the same query lists db alone, as the table
  // above shows.
  main.answers['vaults.list'] = () => [team]
  await press('k')
  await page.getByRole('combobox').fill('ops@10.0.0.1')
  await expect.poll(rows).toEqual(['Connect to ops@10.0.0.1', 'db'])
})

test('a host opens with Mosh if that is enabled, and with telnet only after a warning', async () => {
  await openWithHosts()
  await press('k')
  // Anchored, because an option's name also contains its detail, and "Telnet: db" must not match.
  await page.getByRole('option', { name: /^db/ }).click()
  await expect.poll(() => tabOps.focusedPane()).toMatchObject({ title: 'db', spec: { protocol: 'mosh' } })
  await press('k')
  // ArrowUp on the first row wraps round to the last, which is the telnet row.
  await userEvent.keyboard('web 9{ArrowUp}{Enter}')
  await expect
    .poll(() => useWorkspaceDialogs.getState().dialogs)
    .toMatchObject([{ kind: 'telnetWarning', label: 'web 9' }])
  // Still only the tab of db: telnet has opened nothing while its warning is unanswered.
  expect(tabs.listTabs()).toHaveLength(1)
})

test('selected hosts open as one workspace, in the order of selection', async () => {
  await openWithHosts()
  await press('t')
  await page.getByRole('checkbox', { name: 'Select web 10' }).click()
  // ArrowDown leads from web 10 to db, and Ctrl+Enter adds the highlighted host to the selection
  // instead of opening it.
  await userEvent.keyboard('{ArrowDown}{Control>}{Enter}{/Control}')
  await expect.element(palette.getByRole('button', { name: 'Open 2 as workspace' })).toBeVisible()
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}')
  // The list shows db before web 10, so this order can only come from the selection.
  await expect.poll(() => tabOps.allTerminalPanes().map(({ title }) => title)).toEqual(['web 10', 'db'])
  expect(tabs.listTabs()).toHaveLength(1)
})

test('a selected host that is deleted meanwhile is left out', async () => {
  const main = await openWithHosts()
  await press('t')
  for (const name of ['Select db', 'Select web 9']) await page.getByRole('checkbox', { name }).click()
  // The new answer must be in place before the event, which makes the window ask again.
  main.answers['entities.list'] = () => hosts.filter(({ label }) => label !== 'db')
  main.emit('entities.changed', { types: ['host'], ids: [hosts[1]!.id] })
  // The click waits for a button with this count, and so for the deleted host to leave the
  // selection.
  await palette.getByRole('button', { name: 'Open 1 as workspace' }).click()
  await expect.poll(() => tabOps.allTerminalPanes().map(({ title }) => title)).toEqual(['web 9'])
})

test('Enter chooses once all entries have loaded', async () => {
  const loaded = Promise.withResolvers<void>()
  await openWithHosts(loaded.promise)
  await press('k')
  // Actions are listed before the hosts have arrived, so an early Enter would have something wrong
  // to choose.
  await expect.poll(rows).toContain('New window')
  await userEvent.keyboard('w{Enter}')
  // Enter was pressed but is held back: the palette stays open until the hosts are there, and then
  // web 9 is chosen as the best match for "w".
  await expect.element(palette).toBeVisible()
  loaded.resolve()
  await expect.poll(() => tabOps.allTerminalPanes().map(({ title }) => title)).toEqual(['web 9'])
})

test('a highlighted host that is deleted meanwhile gives its place to no other', async () => {
  const main = await openWithHosts()
  await press('k')
  await expect.element(page.getByRole('option', { name: /^db/ })).toHaveAttribute('aria-selected', 'true')
  main.answers['entities.list'] = () => hosts.filter(({ label }) => label !== 'db')
  main.emit('entities.changed', { types: ['host'], ids: [hosts[1]!.id] })
  await expect.element(page.getByRole('option', { name: /^db/ })).not.toBeInTheDocument()
  // The highlighted row is gone, so Enter does nothing rather than opening the host that moved
  // into its place. An arrow key highlights a row again.
  await userEvent.keyboard('{Enter}')
  expect(tabs.listTabs()).toEqual([])
  await userEvent.keyboard('{ArrowDown}{Enter}')
  await expect.poll(() => tabOps.allTerminalPanes().map(({ title }) => title)).toEqual(['web 9'])
})

test('a snippet is found by its script, shows its vault, and is pasted, or run with Ctrl', async () => {
  const vaults = [vaultWith('owner'), vaultWith('edit')]
  const snippet = viewOf(snippetIn(vaults[1]!, { name: 'Load', script: 'uptime' }))
  const { typed, open } = await openWorkspace({
    'vaults.list': () => vaults,
    'entities.list': ({ type }) => (type === 'snippet' ? [snippet] : []),
  })
  await open()
  for (const keys of ['{Enter}', '{Control>}{Enter}{/Control}']) {
    await press('k')
    // Occurs only in the script "uptime", not in the name "Load".
    await page.getByRole('combobox').fill('upti')
    // Waits for the highlight, as the keys that follow act on the highlighted row.
    await expect.element(page.getByRole('option', { name: /^Load.*edit/ })).toHaveAttribute('aria-selected', 'true')
    await userEvent.keyboard(keys)
  }
  // The first is pasted and left at the prompt; the second is also submitted.
  expect(typed()).toEqual(['uptime', 'uptime⏎'])
})

test('keys of an input method neither select nor close anything; Escape restores the focus', async () => {
  await openWindow()
  forThisTest(registerNav({ ...destination('hosts', 1), component: () => <input /> }))
  await page.getByRole('textbox').click()
  await press('k')
  await expect.poll(rows).not.toEqual([])
  // `isComposing` marks keys that belong to an unfinished composition. The "a" typed next arrives
  // in the search field, which proves that neither key closed the palette.
  for (const key of ['Enter', 'Escape']) dispatchKey({ key, isComposing: true })
  await userEvent.keyboard('a')
  await expect.element(page.getByRole('combobox')).toHaveValue('a')
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('textbox')).toHaveFocus()
})

test('the lock closes the palette and keeps it closed; the focus then returns to its previous place', async () => {
  const main = await openWithHosts()
  forThisTest(
    registerNav({ ...destination('hosts', 1), component: () => <input /> }),
    registerOverlay({ id: 'lock', order: 1000, component: LockOverlay }),
  )
  await page.getByRole('textbox').click()
  await press('k')
  await expect.element(palette).toBeVisible()
  main.emit('lock.state', LOCKED)
  await press('k')
  // Asks the DOM itself, because a role locator passes over hidden elements and could not tell a
  // hidden palette from a closed one.
  expect(document.querySelector('[role=combobox]')).toBeNull()
  main.emit('lock.state', UNLOCKED)
  // Searched within the main area, so that a field of the lock screen cannot be taken for it.
  await expect.element(page.getByRole('main').getByRole('textbox')).toHaveFocus()
  expect(palette.query()).toBeNull()
})
