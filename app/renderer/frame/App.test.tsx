/*
 * Runs the whole window in a real browser against a simulated main process. Each test opens a
 * window, optionally with answers for the requests it cares about, registers the features it needs
 * and then sends events, keys or clicks. Results are read from what is drawn, from the focus and
 * from the requests that were made. Registration and events take effect asynchronously, so most
 * checks wait for a visible result first, and checks that do not wait come after one that does.
 */
import { useState } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { createLogger, setLogSink } from '#core-model/logger'
import { defaultSettings } from '#core-model/settings/settings'
import { hostIn, vaultWith, viewOf } from '../../../test/profile/records.ts'
import { LOCKED, UNLOCKED, destination, dispatchKey, forThisTest, openWindow } from '../../../test/window/frame.tsx'
import { resolvedAlone } from '../../../test/window/workspace.ts'
import { savedChoice } from '../i18n/i18n.ts'
import { setUiScale } from '../theme/scale.ts'
import { installAppLog } from '../app-log.ts'
import { useLockState } from '../state/lock.ts'
import { entitiesQuery, useEntities, useResolvedHost } from '../state/queries.ts'
import { currentSettings, patchSettings } from '../state/settings.ts'
import { patchPane } from '../workspace/status.ts'
import { tabs } from '../workspace/tabs.ts'
import { lazyNamed } from './lazy.ts'
import { readAhead } from './lists-ahead.ts'
import { registerNav, registerOverlay, registerPane, registerTabRenderer } from './registry.ts'

const sidebar = page.getByRole('navigation', { name: 'Main navigation' })
/**
 * Waits until the main area matches. The text of neighbouring elements runs together without
 * spaces, which is why expected texts below look glued.
 */
const shows = (text: string | RegExp) => expect.element(page.getByRole('main')).toMatchTextContent(text)
const openLocal = (title: string) => tabs.openSession({ target: { local: {} }, protocol: 'local', title })
/**
 * Reads the page at once without retrying, so call it only after something has waited for the new
 * screen.
 */
const current = () => document.querySelector('[aria-current=page]')?.getAttribute('data-destination')
/**
 * Makes a function that throws, which serves both as the answer to a request and as a component
 * that cannot render.
 */
const refuse = (code: string) => (): never => {
  throw internalError(code)
}

function silenceLog(): string[] {
  const lines: string[] = []
  // The sink is shared by the whole module, so the previous one is put back when the test ends.
  const previous = setLogSink(({ msg }) => lines.push(msg))
  onTestFinished(() => void setLogSink(previous))
  return lines
}

test('destinations appear when they register, and open their screen or their most recent tab', async () => {
  const main = await openWindow()
  await shows('Loading…')
  expect(dispatchKey({ code: 'Digit1', altKey: true })).toBe(true)
  // Registered out of order on purpose. Hosts comes up first although settings has the lower
  // number, 1 against 10, because settings is placed at the bottom.
  forThisTest(
    registerNav({ ...destination('settings', 1), placement: 'bottom' }),
    registerNav({ ...destination('sftp', 30), tabScope: 'sftp', openTab: () => tabs.openSftp({ picker: true }) }),
    registerNav({ ...destination('sessions', 20), workspace: true }),
    registerNav(destination('hosts', 10)),
    registerPane('sftp', () => <p>files</p>),
  )
  await shows('hosts screen')

  openLocal('one')
  openLocal('two')
  // Ctrl+Tab goes from "two" round to "one", which makes "one" the most recent terminal tab. Alt+3
  // then opens an SFTP tab, as there is none yet.
  await userEvent.keyboard('{Control>}{Tab}{/Control}{Alt>}3{/Alt}')
  await shows('files')
  expect(current()).toBe('sftp')
  await sidebar.getByRole('button', { name: 'Sessions' }).click()
  await shows('oneNo renderer is registered for terminal panes.')
  expect(current()).toBe('sessions')
  // The tab of this destination is already in front, so a second click leads to its screen
  // instead.
  await sidebar.getByRole('button', { name: 'Sessions' }).click()
  await shows('sessions screen')
  // The key is handled but closes nothing, since a screen and not a tab is in front; the list of
  // tabs at the end of the test still has "one".
  expect(dispatchKey({ code: 'KeyW', ctrlKey: true, shiftKey: true })).toBe(true)

  // The click left the focus in the sidebar. End reaches settings at the bottom, and the arrow
  // down from there wraps round to Hosts.
  await userEvent.keyboard('{End}{Enter}')
  await shows('settings screen')
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(sidebar.getByRole('button', { name: 'Hosts' })).toHaveFocus()
  main.emit('app.command', { actionId: 'hosts.edit' })
  await shows('hosts screen')
  await page.getByRole('tab', { name: 'two' }).click({ button: 'middle' })
  expect(tabs.listTabs().map(({ title }) => title)).toEqual(['one', 'SFTP'])
})

test('a key moves the keyboard into the screen that is shown, where it stays when its control is removed', async () => {
  await openWindow()
  const Hosts = () => {
    const [isEmpty, setEmpty] = useState(true)
    return (
      <>
        <h1>My hosts</h1>
        {isEmpty && <button onClick={() => setEmpty(false)}>Add the first</button>}
      </>
    )
  }
  forThisTest(registerNav({ ...destination('hosts', 1), component: Hosts }))
  const title = page.getByRole('heading', { name: 'My hosts' })
  await expect.element(title).toHaveFocus()
  // Enter presses the button, which removes itself while it has the focus. Without a fallback the
  // focus would drop to the body, and the keyboard would lose its place in the screen.
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(title).toHaveFocus()
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  await expect.element(title).not.toHaveFocus()
  await userEvent.keyboard('{Alt>}1{/Alt}')
  await expect.element(title).toHaveFocus()
})

test('what a destination lists is read before it is opened, but not under the lock', async () => {
  const states: boolean[] = []
  const main = await openWindow({
    'entities.list'() {
      // Notes the lock state at the moment of each request, so the final check proves both that
      // there was one read and that it came after unlocking.
      states.push(useLockState.getState().locked)
      return []
    },
  })
  main.emit('lock.state', LOCKED)
  forThisTest(registerNav({ ...destination('forwarding', 2), lists: [readAhead(entitiesQuery('port_forward_rule'))] }))
  // Waits until the destination is drawn under the lock. Otherwise the unlock could come before a
  // premature read had any chance to happen.
  await expect.poll(() => document.querySelector('[data-destination=forwarding]')).not.toBeNull()
  main.emit('lock.state', UNLOCKED)
  await expect.poll(() => main.asked('entities.list')).toEqual([{ type: 'port_forward_rule' }])
  expect(states).toEqual([false])
})

test('a list that no screen shows is read again after each change, even one that happens meanwhile', async () => {
  const main = await openWindow({ 'entities.list': () => [] })
  forThisTest(registerNav({ ...destination('hosts', 2), lists: [readAhead(entitiesQuery('host'))] }))
  const isRead = (times: number) => expect.poll(() => main.asked('entities.list')).toHaveLength(times)
  await isRead(1)
  // Keeps the second read open so that another change can arrive during it. Its answer may predate
  // that change, hence the third read that is expected.
  const second = Promise.withResolvers<[]>()
  main.answers['entities.list'] = () => second.promise
  main.emit('entities.changed', { types: ['host'], ids: [] })
  await isRead(2)
  main.emit('entities.changed', { types: ['host'], ids: [] })
  second.resolve([])
  await isRead(3)
})

test('a feature that fails to render does not affect the rest of the window', async () => {
  const logged = silenceLog()
  // React reports errors caught while rendering to the console, which would clutter the output of
  // the test.
  const quiet = vi.spyOn(console, 'error').mockReturnValue()
  onTestFinished(() => quiet.mockRestore())
  await openWindow()
  forThisTest(
    registerOverlay({ id: 'broken', order: 1, component: refuse('OVERLAY') }),
    registerNav({ ...destination('hosts', 1), component: refuse('SCREEN') }),
    registerNav(destination('sessions', 2)),
  )
  await shows('Something went wrongSCREENTry again')
  await sidebar.getByRole('button', { name: 'Sessions' }).click()
  await shows('sessions screen')
  // One record for the overlay and one for the screen; switching to the working destination adds
  // none.
  expect(logged).toEqual(['feature failed to draw', 'feature failed to draw'])
})

test('a screen whose code did not load is loaded again on request', async () => {
  silenceLog()
  const quiet = vi.spyOn(console, 'error').mockReturnValue()
  onTestFinished(() => quiet.mockRestore())
  await openWindow()
  const load = vi.fn(async () => ({ Screen: () => <p>hosts screen</p> }))
  // Only the first call is rejected; later ones fall back to the function that succeeds. The count
  // of 1 below shows that nothing retries until the button is pressed.
  load.mockRejectedValueOnce(new Error('no file'))
  forThisTest(registerNav({ ...destination('hosts', 1), component: lazyNamed(load, 'Screen') }))
  await shows(/^Something went wrong/)
  expect(load).toHaveBeenCalledTimes(1)
  await page.getByRole('button', { name: 'Try again' }).click()
  await shows('hosts screen')
})

test('theme, accent and language follow the settings, and a refused change is not shown', async () => {
  const main = await openWindow({ 'settings.set': refuse('POLICY_LOCKED') }, { style: 'overlay' })
  forThisTest(registerNav(destination('hosts', 1)), registerNav(destination('sessions', 2)))
  const root = document.documentElement
  const accent = () => getComputedStyle(root).getPropertyValue('--velmarch-accent')
  // The accent before any change, kept so that the end of the test can tell that the defaults
  // bring it back.
  const plain = accent()

  main.emit('settings.changed', { ...defaultSettings(), appTheme: 'dark', appAccent: '#ff8800', language: 'de' })
  setUiScale('large')
  await expect.element(page.getByRole('navigation', { name: 'Hauptnavigation' })).toMatchTextContent(/Hosts.*Sitzungen/)
  expect([root.lang, getComputedStyle(root).colorScheme, accent()]).toEqual(['de', 'dark', '#ff8800'])
  expect(getComputedStyle(root).fontSize).toBe('18px')
  // Only the last report counts, because the window also reports its look on opening and may do so
  // between the changes.
  await expect
    .poll(() => main.asked('window.setTitleBar').at(-1))
    .toMatchObject({ scheme: 'dark', height: 45, color: '#111c36' })

  const before = currentSettings()
  await expect(patchSettings({ appTheme: 'light' })).rejects.toMatchObject({ code: 'POLICY_LOCKED' })
  // Compares identity, not content: a refused change must leave the very same settings object in
  // place.
  expect(currentSettings()).toBe(before)
  main.emit('settings.changed', defaultSettings())
  await expect.poll(() => [root.lang, root.dataset['theme'], accent()]).toEqual(['en', undefined, plain])
})

test('the width and the scale decide about the sidebar until the person does', async () => {
  await openWindow()
  const isExpanded = (expected: boolean) =>
    expect.element(page.getByRole('button', { name: /sidebar/ })).toHaveAttribute('aria-expanded', String(expected))
  // At 999 pixels the sidebar is collapsed, yet the compact scale expands it at the same width, so
  // the limit depends on both.
  await page.viewport(999, 600)
  await isExpanded(false)
  setUiScale('compact')
  await isExpanded(true)
  // From here on the choice is the person's: widening to 1200 pixels no longer expands the
  // sidebar, and the choice is stored.
  await userEvent.keyboard('{Control>}{Shift>}b{/Shift}{/Control}')
  await page.viewport(1200, 600)
  await isExpanded(false)
  expect(localStorage.getItem('velmarch.sidebar.collapsed')).toBe('1')
})

test('the key of a destination is named where it acts, and not while a terminal gets it', async () => {
  await openWindow()
  forThisTest(registerNav(destination('hosts', 1)), registerNav(destination('forwarding', 2)))
  await sidebar.getByRole('button', { name: 'Port forwarding' }).hover()
  // The key belongs to the destination and not to its position: this is the second of two entries,
  // yet its key is Alt+6.
  await expect.element(page.getByRole('tooltip')).toMatchTextContent('Port forwarding Alt+6')

  // A focused text field with this class is enough to count as a terminal, so no real one has to
  // be started.
  const terminal = document.createElement('textarea')
  terminal.className = 'xterm'
  document.body.append(terminal)
  onTestFinished(() => terminal.remove())
  terminal.focus()
  await sidebar.getByRole('button', { name: 'Hosts' }).hover()
  await expect.element(page.getByRole('tooltip')).not.toBeInTheDocument()
})

test.each(['lock', 'profile'])(
  'blocked by the %s, no key acts and nothing of the work can be seen or reached',
  async (by) => {
    const main = await openWindow({ 'window.new': () => ({ windowId: 2 }) })
    forThisTest(registerNav(destination('hosts', 1)))
    openLocal('secret')
    await shows('secret')
    expect(document.title).toBe('secret – Velmarch')
    const profile = { state: 'unavailable', dir: '', failure: null, recovered: null, recoveryError: null } as const
    if (by === 'lock') main.emit('lock.state', LOCKED)
    else main.emit('profile.state', profile)

    // Tries the keys for closing a tab, opening a window, toggling the sidebar, going to a
    // destination and opening the menu, all while blocked.
    await userEvent.keyboard('{Control>}{Shift>}wnb{/Shift}{/Control}{Alt>}1{/Alt}{F10}{Alt}')
    main.emit('app.command', { actionId: 'tab.close' })
    // innerText leaves out what CSS hides, which matters because the blocked content stays in the
    // document and merely becomes invisible.
    expect(document.body.innerText).not.toContain('secret')
    expect(document.title).toBe('Velmarch')
    expect(
      page
        .getByRole('button')
        .elements()
        .map((button) => button.ariaLabel),
    ).toEqual(['Minimize', 'Maximize', 'Close'])
    expect([tabs.listTabs().length, main.asked('window.new'), page.getByRole('menu').query()]).toEqual([1, [], null])

    main.emit('lock.state', UNLOCKED)
    main.emit('profile.state', { ...profile, state: 'ready' })
    // The same keys work once both blocks are lifted, which shows that they failed above because
    // of the block and not because the test pressed them wrongly.
    await userEvent.keyboard('{Control>}{Shift>}wn{/Shift}{/Control}')
    expect([tabs.listTabs().length, main.asked('window.new').length]).toEqual([0, 1])
  },
)

test('requests that were refused during a locked start are repeated, and log records are sent', async () => {
  silenceLog()
  forThisTest(installAppLog())
  localStorage.setItem('velmarch.ui.language', 'en')
  const locked = refuse('LOCKED')
  const main = await openWindow({
    'lock.status': () => LOCKED,
    'settings.get': locked,
    'account.status': locked,
    'sync.status': locked,
  })
  // Ten more records than are kept: of 0 to 59 the last 50 remain, so the batch starts with
  // "record 10".
  for (let at = 0; at < 60; at++) createLogger('x'.repeat(100)).info(`record ${at}`, { password: 'hunter2' })
  expect(main.sent('log.write')).toEqual([])
  // Settings that could not be read under the lock must not overwrite the language saved earlier.
  expect(savedChoice()).toBe('en')

  main.answers['settings.get'] = () => ({ ...defaultSettings(), appTheme: 'dark' })
  main.answers['account.status'] = () => ({ mode: 'account', locked: false })
  main.answers['sync.status'] = () => ({ status: 'offline', pending: 2 })
  main.emit('lock.state', UNLOCKED)
  await expect.element(page.getByTitle('2 waiting to sync')).toMatchTextContent('Offline')
  main.emit('sync.state', { status: 'idle', pending: 2 })
  await expect.element(page.getByTitle('2 waiting to sync')).toMatchTextContent('Partly synced')
  expect(document.documentElement.dataset['theme']).toBe('dark')
  const [{ records } = { records: [] }, ...more] = main.sent('log.write')
  // The empty rest means that everything arrived in a single batch.
  expect([records.length, records[0]?.msg, more]).toEqual([50, 'record 10', []])
  expect(JSON.stringify(records)).not.toContain('hunter2')
})

test('whoever has vaults that are in use but not synced does not read that all is synced', async () => {
  const main = await openWindow({ 'account.status': () => ({ mode: 'account', locked: false }) })
  const closed = { vaultId: 'ops', teamId: 'team', name: 'Ops', code: 'TEAM_VAULT_WITHHELD' }
  for (const [isHidden, text] of [
    [false, 'Partly synced'],
    [true, 'Synced'],
  ] as const) {
    main.emit('sync.state', { status: 'idle', pending: 0, closedVaults: [{ ...closed, isHidden }] })
    // Without the exact match, "Synced" would also be found inside "Partly synced", and the second
    // round would prove nothing.
    await expect.element(page.getByRole('button', { name: text, exact: true })).toBeVisible()
  }
})

test('a change re-renders only the components that show it', async () => {
  const main = await openWindow()
  const draws: string[] = []
  // Records each render under its name and then returns that name as the content.
  const counted = (name: string) => () => (draws.push(name), name)
  forThisTest(
    registerNav({ ...destination('hosts', 1), icon: counted('button') }),
    registerOverlay({ id: 'overlay', order: 1, component: counted('overlay') }),
    registerTabRenderer(counted('tab')),
  )
  const paneId = openLocal('one')
  await shows('tab')
  // Empties the array in place, since the counting components hold on to this very array. The wait
  // before it keeps the first renders out of the count.
  draws.length = 0

  main.emit('settings.changed', { ...defaultSettings(), fontSize: 20, appTheme: 'light' })
  main.emit('window.state', { focused: false, maximized: true, fullscreen: false })
  main.emit('sync.state', { status: 'syncing', pending: 1 })
  patchPane(paneId, { unread: true })
  tabs.attachSession(paneId, 'sess_1')
  tabs.renameTab(tabs.activeTabId()!, 'renamed')
  // The new title is the last change made, so once it is visible the earlier ones have had their
  // chance to cause a render.
  await expect.element(page.getByRole('tab', { name: 'renamed' })).toBeVisible()
  expect(draws).toEqual([])
})

test('a list is fetched again only when its type changes', async () => {
  const main = await openWindow({ 'entities.list': () => [] })
  const Lists = () => <p>{useEntities('host').status + useEntities('tag').status}</p>
  forThisTest(registerNav({ ...destination('hosts', 1), component: Lists }))
  await shows('successsuccess')
  // The repeated "host" must lead to one request, "snippet" to none because no list shows it, and
  // the tags must not be asked for again.
  main.emit('entities.changed', { types: ['host', 'host', 'snippet'], ids: [] })
  await expect.poll(() => main.asked('entities.list').map(({ type }) => type)).toEqual(['host', 'tag', 'host'])
})

test('records that change are fetched alone: the lists get them, and lose those that were deleted', async () => {
  const [own, shared] = [vaultWith('owner'), vaultWith('edit')]
  let rows = [hostIn(own, { label: 'a' }), hostIn(own, { label: 'b' }), hostIn(shared, { label: 'c' })].map(viewOf)
  const [a, b, c] = rows
  const main = await openWindow({
    'entities.list': ({ vaultId = '', ids }) =>
      rows.filter((row) => row.vaultId.includes(vaultId) && (ids?.includes(row.id) ?? true)),
  })
  const labels = (list?: { label: string }[]) => list?.map(({ label }) => label).join('')
  const Lists = () => <p>{`${labels(useEntities('host').data)} ${labels(useEntities('host', own.id).data)}`}</p>
  forThisTest(registerNav({ ...destination('hosts', 1), component: Lists }))
  await shows('abc ab')
  const added = viewOf(hostIn(shared, { label: 'd' }))
  // The host "c" changes without being named in the event. The list must keep the old label, which
  // proves that only the named records were fetched.
  rows = [{ ...a!, label: 'A' }, { ...c!, label: 'not reported' }, added]
  main.emit('entities.changed', { types: ['host'], ids: [a!.id, b!.id, added.id] })
  // "b" was named but not returned, so it disappears; "d" is in the shared vault and joins only
  // the list of all hosts.
  await shows('Acd A')
})

test('what changes while a first answer is under way is not missed', async () => {
  const host = hostIn(vaultWith('owner'))
  const first = Promise.withResolvers<void>()
  let sshPort = 1
  // The argument is evaluated when the request arrives, before the wait. The first answers
  // therefore carry port 1 even though they are released after the change, and only a repeated
  // request can deliver port 2.
  async function answer<Result>(result: Result): Promise<Result> {
    await first.promise
    return result
  }
  const now = () => ({ ...host, config: { sshPort } })
  const main = await openWindow({
    'entities.list': () => answer([viewOf(now())]),
    'hosts.resolve': () => answer(resolvedAlone(now())),
  })
  const Host = () => (
    <p>{`${useEntities('host').data?.[0]?.config.sshPort} ${useResolvedHost(host.id).data?.sshPort.value}`}</p>
  )
  forThisTest(registerNav({ ...destination('hosts', 1), component: Host }))
  await shows('undefined undefined')
  sshPort = 2
  main.emit('entities.changed', { types: ['host'], ids: [host.id] })
  first.resolve()
  await shows('2 2')
})

test('a resolved host is fetched again when the personal login for it changes', async () => {
  const host = hostIn({ id: newId() })
  const main = await openWindow({ 'hosts.resolve': () => resolvedAlone(host) })
  const Resolved = () => <p>{useResolvedHost(host.id).status}</p>
  forThisTest(registerNav({ ...destination('hosts', 1), component: Resolved }))
  await shows('success')
  // The event names neither the host nor its type, yet the resolved host depends on the login, so
  // a second request is expected.
  main.emit('entities.changed', { types: ['personal_credential'], ids: [] })
  await expect.poll(() => main.asked('hosts.resolve')).toHaveLength(2)
})
