/*
 * Tests the sessions overview in a real browser page, against a workspace whose main process is
 * replaced by handlers given to openWorkspace. A test opens terminals or supplies records, emits
 * session.state events as the main process would, shows the overview, and then reads the page by
 * roles and names. The import of index.ts is needed for its side effect, which registers the
 * destination. Expectations on elements retry, so they also wait for the lazily loaded screen.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { newId } from '#core-model/ids'
import { seriousFindings } from '../../../../test/window/axe.ts'
import { hostIn, vaultWith } from '../../../../test/profile/records.ts'
import { QUICK, openWorkspace } from '../../../../test/window/workspace.ts'
import { showSessionsOverview } from '../../frame/navigation.ts'
import { applyLanguageChoice } from '../../i18n/i18n.ts'
import { markOutput } from '../../workspace/status.ts'
import { activeTab } from '../../workspace/tabs-store.ts'
import './index.ts'

/**
 * A function and not a constant, so that each record gets its own ids.
 */
const record = () => ({
  id: newId(),
  vaultId: newId(),
  createdAt: 1,
  updatedAt: 1,
  revision: 1,
  dirty: false,
  localOnly: false,
})
/**
 * The entry in the navigation is a button as well, which is why the patterns start with ^ and tell
 * it from the rows by name.
 */
const row = (name: RegExp) => page.getByRole('button', { name })

/**
 * Leaves the menu open. The caller has to close it or choose an item before asking for another
 * menu.
 */
async function menuOf(title: string): Promise<(string | null)[]> {
  await page.getByRole('button', { name: `Actions for ${title}` }).click()
  await expect.element(page.getByRole('menu')).toBeVisible()
  return page
    .getByRole('menuitem')
    .elements()
    .map(({ textContent }) => textContent)
}

test('terminals and running forwards are listed with their states, and with the actions that apply to them', async () => {
  const route = { kind: 'local', bindAddress: '127.0.0.1', bindPort: 8080, destHost: 'db', destPort: 5432 } as const
  // The empty label makes the mapping the title, and the host id belongs to no record, which gives
  // the words "(deleted host)" further down.
  const rule = () =>
    ({ ...record(), ...route, type: 'port_forward_rule', label: '', hostId: newId(), autoStart: 'none' }) as const
  const [running, stopped] = [rule(), rule()]
  const { main, open } = await openWorkspace({
    'entities.list': ({ type }) => (type === 'port_forward_rule' ? [running, stopped] : []),
    'fwd.status': () => [
      { ruleId: running.id, state: 'active', activeConnections: 0 },
      { ruleId: stopped.id, state: 'stopped', activeConnections: 0 },
    ],
    'fwd.stop': () => {},
  })
  // Both terminals have the same title, so they are listed as #1 and #2. Their sessions are s1 and
  // s2, in the order of opening.
  const first = await open()
  await open()
  main.emit('session.state', { sessionId: 's2', state: 'error', error: { code: 1, kind: 'X', message: 'No route' } })
  showSessionsOverview()

  // One of two terminals has failed and the forward is not part of the badge, so the count is 1.
  await expect.element(row(/^Sessions\s*1/)).toBeVisible()
  await expect.element(row(/^localhost:8080 → db:5432 via .*Active/)).toBeVisible()
  expect(await seriousFindings()).toEqual([])
  expect(await menuOf('ada@web #2')).toEqual([
    'Open',
    'Reconnect',
    'Duplicate session',
    'Share session…',
    'Connection steps',
    'Close',
  ])
  // Closes the menu that menuOf left open, before the next one is asked for.
  await userEvent.keyboard('{Escape}')
  expect(await menuOf('localhost:8080 → db:5432 via (deleted host)')).toEqual(['Open', 'Stop forward'])
  // The menu is still open from the line above. With its only running forward stopped, the whole
  // region goes and not just the row.
  await page.getByRole('menuitem', { name: 'Stop forward' }).click()
  await expect.element(page.getByRole('region', { name: 'Port forwards' })).not.toBeInTheDocument()

  // From #2 the arrow leads to #1, as the rows are in the order of the tabs.
  row(/^ada@web #2.*Failed: No route/)
    .element()
    .focus()
  await userEvent.keyboard('{ArrowUp}')
  await expect.element(row(/^ada@web #1.*Connected · just now/)).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('region', { name: 'Terminals' })).not.toBeInTheDocument()
  // Enter has left the overview and put the first pane in front.
  expect(activeTab()?.focusedPaneId).toBe(first)

  markOutput(first, 'last words', false)
  // Now neither terminal is running, so the name of the entry must end after the word, without a
  // count.
  main.emit('session.state', { sessionId: 's1', state: 'closed' })
  await expect.element(row(/^Sessions$/)).toBeVisible()
})

// The last two cases differ only in the error, which turns the sign of a closed terminal from off
// to error. The second case needs output that looks like a prompt, since its state is the same as
// in the first.
test.each([
  { state: 'ready', sign: 'on' },
  { state: 'ready', output: 'Password: ', sign: 'waiting' },
  { state: 'reconnecting', sign: 'busy' },
  { state: 'closed', sign: 'off' },
  { state: 'closed', error: { code: 1, kind: 'X', message: 'Killed' }, sign: 'error' },
] as const)('a terminal has the same sign everywhere (%j)', async ({ sign, output, ...event }) => {
  const { main, open } = await openWorkspace()
  const paneId = await open()
  main.emit('session.state', { sessionId: 's1', ...event })
  if (output) markOutput(paneId, output, true)
  // Icons without a tone are no signs and are filtered out.
  const signs = () =>
    Array.from(document.querySelectorAll<SVGElement>('[role=tab] svg, main svg'), (svg) => svg.dataset.tone).filter(
      Boolean,
    )
  // One sign is in the tab and one in the main area. The same pair is expected again after the
  // pane has given way to the overview, where the second sign is that of the row.
  await expect.poll(signs).toEqual([sign, sign])
  showSessionsOverview()
  await expect.poll(signs).toEqual([sign, sign])
})

// A remote forward listens on the host and a local or dynamic one on this computer, so the host's
// name changes sides. A loopback destination of a local forward is the host itself: ::1 with port
// 5432 becomes web:5432.
test.each([
  [{ kind: 'remote', destHost: 'localhost', destPort: 3000 }, 'web:8080 → localhost:3000'],
  [{ kind: 'remote', destHost: 'db', destPort: 3000 }, 'web:8080 → db:3000 via this computer'],
  [{ kind: 'local', destHost: '::1', destPort: 5432 }, 'localhost:8080 → web:5432'],
  [{ kind: 'dynamic' }, 'localhost:8080 → SOCKS proxy via web'],
] as const)('a forward says where it listens and leads (%j)', async (fields, text) => {
  const host = hostIn(vaultWith('owner'), { label: 'web' })
  // The label moves the mapping into the detail, where the test looks for it. The rule is in the
  // same vault as its host, so that it is not dropped as foreign.
  const rule = { ...record(), ...fields, type: 'port_forward_rule', label: 'Hook', vaultId: host.vaultId } as const
  const more = { hostId: host.id, bindAddress: '127.0.0.1', bindPort: 8080, autoStart: 'none' } as const
  await openWorkspace({
    'entities.list': ({ type }) =>
      type === 'port_forward_rule' ? [{ ...rule, ...more }] : type === 'host' ? [{ ...record(), ...host }] : [],
    'fwd.status': () => [{ ruleId: rule.id, state: 'active', activeConnections: 0 }],
  })
  showSessionsOverview()
  await expect.element(page.getByText(text)).toBeVisible()
})

test('failures are told in the language of the window, also those from before it was changed', async () => {
  const { main, open } = await openWorkspace()
  await open()
  // The message in the event is empty, so the sentence on the page can only come from the fault.
  const details = { fault: { kind: 'DNS_FAILED', host: 'web', address: 'web.test' } }
  main.emit('session.state', {
    sessionId: 's1',
    state: 'error',
    error: { code: 1, kind: 'DNS_FAILED', message: '', details },
  })
  showSessionsOverview()
  await expect.element(page.getByText('Failed: The name web.test could not be found.')).toBeVisible()
  // Registered before the language changes, so that English comes back for later tests even if the
  // last expectation fails.
  onTestFinished(() => applyLanguageChoice('en'))
  // The error is not sent again. The row on the page has to change its language from the fault it
  // already holds.
  await applyLanguageChoice('de')
  await expect.element(page.getByText('Fehlgeschlagen: Der Name web.test wurde nicht gefunden.')).toBeVisible()
})

test('the history can be searched, reconnects, and is cleared only after a confirmation', async () => {
  // Entries are in the own vault unless another is given; the second vault is for the one that
  // must not be listed.
  const [own, team] = [vaultWith('owner'), vaultWith('edit')]
  const entry = (label: string, connectedAt: number, vaultId = own.id) =>
    ({
      ...record(),
      vaultId,
      type: 'connection_history',
      hostId: null,
      quick: { username: 'ada', address: 'web', port: 2222 },
      protocol: 'ssh',
      label,
      connectedAt,
    }) as const
  const routed = { username: 'ada', address: 'db', port: 22, jump: [{ username: '', address: 'gate', port: 22 }] }
  // Reassigned by the history.clear handler, so that the next listing is empty. The entries are
  // given oldest first, to show that the screen sorts them.
  let entries = [
    { ...entry('Behind', 0), quick: undefined, routed },
    entry('Old', 1),
    entry('New', 2),
    entry('Planted', 3, team.id),
  ]
  const { main } = await openWorkspace({
    'entities.list': ({ type }) => (type === 'connection_history' ? entries : []),
    'vaults.list': () => [own, team],
    'history.clear': () => void (entries = []),
    'fwd.status': () => [],
  })
  showSessionsOverview('history')
  const items = page.getByRole('list', { name: 'Connection history' }).getByRole('listitem')
  // Planted has the latest time but is in the other vault. New being first shows both the order
  // and that Planted is left out.
  await expect.element(items.first()).toMatchTextContent(/^New/)
  // Spaces around the text and capitals must not matter.
  await page.getByRole('searchbox', { name: 'Search history' }).fill(' OLD ')
  await expect.element(items).toHaveLength(1)
  await items.getByRole('button', { name: 'Connect' }).click()
  await expect.poll(() => main.asked('session.open')).toMatchObject([QUICK])

  // Connecting led away from the overview, so it is opened again for the next step.
  showSessionsOverview('history')
  await page.getByRole('searchbox', { name: 'Search history' }).fill('behind')
  await items.getByRole('button', { name: 'Connect' }).click()
  // Index 1 is the second request. It must carry the whole route with its jump host, which this
  // entry keeps in routed and not in quick.
  await expect.poll(() => main.asked('session.open')[1]).toMatchObject({ target: { quick: routed } })

  showSessionsOverview('history')
  // The first button only opens the question; the second one, named in full, does the clearing.
  await page.getByRole('button', { name: 'Clear', exact: true }).click()
  await page.getByRole('button', { name: 'Clear history' }).click()
  await expect.element(page.getByText('No recent connections')).toBeVisible()
})
