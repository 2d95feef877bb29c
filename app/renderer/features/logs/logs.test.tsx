/*
 * Tests the log search functions directly, and the logs screen and log tabs in a real browser page
 * with a faked bridge. Most tests open the screen through one helper, whose answers work on a
 * stored list that bookmarking and deleting replace, so a later fetch shows the effect as the real
 * app would. The requests that the bridge has recorded prove what was, or was not, read and
 * changed. Polling assertions are used where the page needs time to follow.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { toB64, utf8 } from '#core-model/bytes'
import { internalError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { LogEvent } from '#core-model/terminal/session-log'
import { vaultWith } from '../../../../test/profile/records.ts'
import { seriousFindings } from '../../../../test/window/axe.ts'
import type { Answers } from '../../../../test/window/bridge.ts'
import { openWindow } from '../../../../test/window/frame.tsx'
import { button } from '../../../../test/window/kit.tsx'
import { logIn } from '../../../../test/window/recordings.ts'
import { dialogButton, field, option } from '../../../../test/window/records.ts'
import { openWorkspace } from '../../../../test/window/workspace.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { findMatches, foldCase } from './log-search.ts'
import './index.ts'

/**
 * The vault in which the person may do everything; its logging is on, so the settings test has
 * something to turn off.
 */
const own = { ...vaultWith('owner'), name: 'Home', loggingEnabled: true }
const theirs = { ...vaultWith('view'), name: 'Ops' }
const day = 86_400_000
/**
 * The other two start one day and seven days before this one, so by date the order is db-1, gate,
 * Local session.
 */
const newest = logIn(own, 'db-1')
/**
 * The empty label makes the row fall back to "Local session", the name that the tests look for.
 */
const old = logIn(own, '', { protocol: 'local', startedAt: newest.startedAt - 7 * day, comment: 'Upgrade' })
/**
 * The author's id is a new one that no team contains, so the row has to say "By a former member".
 */
const shared = logIn(theirs, 'gate', { startedAt: newest.startedAt - day, bookmarked: true, authorUserId: newId() })

/**
 * Makes one output event for each string, with its index in the first place. The data is base64 of
 * UTF-8, which fits the charset that the answers to `logs.read` give.
 */
const printed = (...outputs: string[]): LogEvent[] => outputs.map((output, at) => [at, 'o', toB64(utf8(output))])
/** Opens the screen over stored logs that the requests can change. */
async function open(answers: Answers = {}, stored = [newest, old, shared]) {
  // The answers read `stored` at each call, so a change made by one request is seen by the next
  // `logs.list`. A test's own answers come last and replace these.
  const main = await openWindow({
    'vaults.list': () => [own, theirs],
    'logs.list': () => stored,
    'logs.read': () => ({ events: printed('Error 1\r\n', 'error 2'), truncated: false, charset: 'UTF-8' }),
    'logs.bookmark': ({ logId, ...change }) =>
      void (stored = stored.map((log) => (log.id === logId ? { ...log, ...change } : log))),
    'logs.delete': ({ logIds }) => void (stored = stored.filter(({ id }) => !logIds.includes(id))),
    ...answers,
  })
  // Waits until the list is there. A test that passes its own logs therefore needs one labelled
  // db-1 among them.
  await expect.element(option('db-1')).toBeVisible()
  return main
}
/**
 * The names of the rows from top to bottom. Options of an open sort menu would be collected too,
 * so callers poll until it has closed.
 */
const shown = () =>
  page
    .getByRole('option')
    .elements()
    .map((row) => row.querySelector('.font-semibold')?.textContent)
const text = () => page.getByRole('document', { name: 'Log text' })

// In "aaaa" the search goes on at 2 after the match at 0, so 1 is not reported. A plain
// lower-casing would make two characters of "İ" and move the second case to 2 and 12. For 1500
// letters the loop stops at 1001 matches, which is how a caller can tell that there are more than
// 1000.
test.each([
  ['no overlaps', 'aaaa', 'AA', [0, 2]],
  ['the places in the text itself', 'İstanbul, istanbul', 'stanbul', [1, 11]],
  ['one more than are counted', 'a'.repeat(1500), 'a', Array.from({ length: 1001 }, (_, at) => at)],
  ['nothing for no query', 'a', '', []],
])('a search in a log finds %s', (_, content, query, places) => {
  // The caller folds the content, but not the query: `findMatches` does that itself.
  expect(findMatches(foldCase(content), query)).toEqual(places)
})

test('logs are found by any of their details, and can be sorted with bookmarks first', async () => {
  await open()
  await expect.poll(shown).toEqual(['db-1', 'gate', 'Local session'])
  await expect.element(option('gate')).toMatchTextContent('By a former member')
  // No field is clicked first, so the slash key has to lead to the search. The two words stand in
  // different fields of the log, and in another case.
  await userEvent.keyboard('/LOCAL upgr')
  await expect.poll(shown).toEqual(['Local session'])
  await userEvent.keyboard('{Escape}')
  await page.getByRole('combobox', { name: 'Sort' }).click()
  await page.getByRole('option', { name: 'Bookmarked first' }).click()
  // Only gate is bookmarked, so it moves ahead of the newer db-1; the rest stay sorted by date.
  await expect.poll(shown).toEqual(['gate', 'db-1', 'Local session'])
  await option('Local session').getByTitle('Bookmark').click()
  // Among the two bookmarked logs the date decides again, so the week-old one comes after gate.
  await expect.poll(shown).toEqual(['gate', 'Local session', 'db-1'])
})

test('the row of a log names its author, and whoever has sent it under that name', async () => {
  const [ada, ben, me] = ['Ada', 'Ben', 'Me'].map((name) => {
    return { userId: newId(), name, email: `${name}@example.com`, role: 'member' as const, totpEnabled: true }
  })
  const members = [ada!, ben!, me!]
  const ownerId = ada!.userId
  const team = { id: newId(), name: 'Ops', ownerId, pendingOwnerId: null, require2fa: false, members }
  // Without an author the id is null, as in a log that names none; `updatedBy` is the person who
  // sent it.
  const from = (label: string, author?: typeof ada, sender?: typeof ada) =>
    logIn(theirs, label, { authorUserId: author?.userId ?? null, updatedBy: sender?.userId })
  await open(
    {
      'account.status': () => ({ mode: 'account', locked: false, user: { id: me!.userId, ...me! } }),
      'teams.list': () => [team],
    },
    [
      newest,
      from('a', ada, ada),
      from('b', ada, ben),
      from('c', me, ben),
      from('d', undefined, ben),
      from('e', me, me),
    ],
  )
  const size = '2.0 KiB'
  // These belong to the rows a to d. Row c names the person themselves, because Ben has sent it;
  // row d has no author, so the sender counts as one.
  const shown = [
    `By Ada · ${size}`,
    `By Ada, sent by Ben · ${size}`,
    `By Me, sent by Ben · ${size}`,
    `By Ben · ${size}`,
  ]
  for (const meta of shown) await expect.element(page.getByText(meta, { exact: true })).toBeVisible()
  // The match must be exact: the text of a row with an author contains the size as well, and would
  // pass otherwise.
  await expect.element(option('e').getByText(size, { exact: true })).toBeVisible()
})

test('the newest log is shown at first, but only read for a person who asks for its text', async () => {
  const main = await open()
  const detail = page.getByRole('region', { name: 'db-1' })
  await expect.element(detail).toBeVisible()
  // Showing the details neither selects a row nor reads the log.
  expect([page.getByRole('option', { selected: true }).length, main.asked('logs.read')]).toEqual([0, []])
  await button('Show here').click()
  await expect.element(text()).toMatchTextContent('Error 1')
  await expect.element(detail).toHaveFocus()
  await expect.element(option('db-1')).toHaveAttribute('aria-selected', 'true')
})

test('a log that the cursor only passes is not read', async () => {
  const main = await open()
  await option('db-1').click()
  // The first log has to be open before the keys follow, so that its reading is not skipped as
  // well.
  await expect.element(text()).toBeVisible()
  // Without a task between the keys, no timer can run.
  for (const key of ['ArrowDown', 'ArrowDown']) {
    // The event has to bubble, because React listens at the root of the page and not at the list
    // itself.
    document.querySelector('[data-log-list]')?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
    await Promise.resolve()
  }
  // The cursor went from db-1 over gate to the local session; gate is the one that must be
  // missing.
  await expect.poll(() => main.asked('logs.read').map(({ logId }) => logId)).toEqual([newest.id, old.id])
})

test('a search in a log steps through its matches and starts again at the end', async () => {
  await open()
  await option('db-1').click()
  await page.getByRole('searchbox', { name: 'Search log', exact: true }).fill('ERROR')
  await expect.element(page.getByText('2 matches')).toBeVisible()
  expect(await seriousFindings()).toEqual([])
  const current = () => document.querySelector('mark[data-current]')?.textContent
  // The two matches differ in their first letter, so the marked text alone tells which is current:
  // "Error" is the first, "error" the last.
  expect(current()).toBe('Error')
  await button('Previous match').click()
  // Going back from the first match leads to the last, and the next step wraps forward to the
  // first.
  expect(current()).toBe('error')
  await button('Next match').click()
  expect(current()).toBe('Error')
  await expect.element(text()).toMatchTextContent('Error 1 error 2')
  await button('Open in a tab').click()
  expect(Object.values(useTabsStore.getState().panes)).toMatchObject([{ kind: 'log', title: 'db-1', logId: newest.id }])
})

test('a log in a tab keeps its search and its position while another tab is shown', async () => {
  const { main } = await openWorkspace({
    'logs.list': () => [newest],
    'logs.read': () => ({ events: printed('line\r\n'.repeat(9000), 'end'), truncated: false, charset: 'UTF-8' }),
  })
  // The log must not be read before its tab is opened.
  expect(main.asked('logs.read')).toEqual([])
  const paneId = tabs.openLogViewer(newest.id, 'db-1')
  const search = page.getByRole('searchbox', { name: 'Search log', exact: true })
  await search.fill('line')
  // With 9000 lines this position exists as long as a line is a little over ten pixels high.
  text().element().scrollTop = 90_000
  // This log is not in the list that `logs.list` gives here. A search field of the same name in
  // the second tab would make the next check fail.
  tabs.openLogViewer(old.id, 'other')
  await expect.element(search).not.toBeInTheDocument()
  tabs.focusPane(paneId)
  await expect.element(search).toHaveValue('line')
  // Polled, and with a margin, since the position may come back late and not to the pixel.
  await expect.poll(() => text().element().scrollTop).toBeGreaterThan(80_000)
})

test('a comment stays in its dialog when saving fails', async () => {
  const main = await open({ 'logs.bookmark': () => Promise.reject(internalError('INTERNAL', 'The disk is full')) })
  await option('db-1').click()
  await button('Comment').click()
  await field('Comment').fill('second attempt')
  await dialogButton('Save').click()
  await expect.element(page.getByText('The disk is full')).toBeVisible()
  // From here on saving succeeds, while the dialog stays open from the failed attempt.
  main.answers['logs.bookmark'] = () => {}
  await dialogButton('Save').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // The text was typed only once, so the last request proves that the dialog had kept it. The
  // request carries the bookmark too, not just the changed comment.
  expect(main.asked('logs.bookmark').at(-1)).toEqual({ logId: newest.id, bookmarked: false, comment: 'second attempt' })
})

test('several logs are deleted together, unless one is read-only', async () => {
  await open()
  await option('db-1').click()
  await userEvent.keyboard('{Control>}a{/Control}{Delete}')
  await expect.element(page.getByRole('toolbar', { name: 'Selection' })).toMatchTextContent('3 selected')
  // The selection includes gate from the vault with view rights, so the key must not even open the
  // dialog.
  expect(page.getByRole('dialog').elements()).toEqual([])
  // Takes gate out of the selection; the two logs left are both in the person's own vault.
  await option('gate').click({ modifiers: ['Control'] })
  await userEvent.keyboard('{Delete}')
  await dialogButton('Delete').click()
  await expect.poll(shown).toEqual(['gate'])
})

test('whoever deletes a log that a team shares is told that the others lose it', async () => {
  const team = { ...vaultWith('edit'), name: 'Operations' }
  // Only the first has reached the team. The second exists on this device alone, so nobody else
  // can lose it.
  const [synced, withheld] = [logIn(team, 'db-1'), { ...logIn(team, 'db-2'), localOnly: true }]
  await open({ 'vaults.list': () => [own, team] }, [synced, withheld])
  const loss = page.getByRole('dialog').getByText(/All other members of Operations lose it/)
  await option('db-2').click()
  await userEvent.keyboard('{Delete}')
  // The dialog has to be open before the warning's absence means anything.
  await expect.element(dialogButton('Delete')).toBeVisible()
  await expect.element(loss).not.toBeInTheDocument()
  await dialogButton('Cancel').click()
  await option('db-1').click()
  await userEvent.keyboard('{Delete}')
  await expect.element(loss).toBeVisible()
})

test('logging is turned off only after a warning, and deletes the existing logs', async () => {
  const main = await open({ 'logs.setVaultLogging': () => {} })
  await button('Log settings…').click()
  const home = page.getByRole('switch', { name: 'Log sessions in Home' })
  // The person may only view this vault, so they cannot change its logging.
  await expect.element(page.getByRole('switch', { name: 'Log sessions in Ops' })).toBeDisabled()
  await home.click()
  await dialogButton('Cancel').click()
  // Cancelling must leave the switch on and send nothing.
  await expect.element(home).toBeChecked()
  expect(main.asked('logs.setVaultLogging')).toEqual([])
  await home.click()
  // Set before confirming, so that a fetch after the change finds no logs.
  main.answers['logs.list'] = () => []
  await dialogButton('Turn off and delete logs').click()
  await expect.element(page.getByText('No session logs yet')).toBeInTheDocument()
  expect(main.asked('logs.setVaultLogging')).toEqual([{ vaultId: own.id, enabled: false }])
})
