/*
 * Runs the tmux session picker in a browser against canned answers for the `tmux.*` calls. Both
 * tests go through `openPicker`, which opens the hosts screen with one host and picks the tmux
 * entry in its menu. They then act on the page as a user would and check the visible text, the
 * workspace store and the recorded `tmux.change` calls. The object from `openPicker` holds the
 * answers and can be altered while a test runs.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import { hostIn } from '../../../../../test/profile/records.ts'
import { PERSONAL, chooseInMenu, openHostsScreen } from '../../../../../test/window/hosts.ts'
import { button } from '../../../../../test/window/kit.tsx'
import { useTabsStore } from '../../../workspace/tabs-store.ts'

const host = hostIn(PERSONAL, { label: 'web' })
const session = (number: number, name: string) => ({
  id: `$${number}`,
  name,
  windows: 1,
  attached: 0,
  activity: 1,
  created: 1,
  preview: [],
  windowList: [
    {
      id: `@${number}`,
      index: 0,
      name: 'sh',
      active: true,
      panes: [{ id: `%${number}`, index: 0, title: '', command: 'sh', active: true }],
    },
  ],
})
const inSession = (name: string, label: string) =>
  page.getByRole('listitem', { name }).getByRole('button', { name: label }).first()

async function openPicker() {
  // The search also returns `%9`, which is in neither listed session, so the results must cope
  // with a pane that cannot be placed.
  const main = await openHostsScreen([host], {
    'tmux.list': () => ({ installed: true, sessions: [session(1, 'work'), session(2, 'two words')] }),
    'tmux.change': () => {},
    'tmux.search': () => ['%1', '%2', '%9'].map((paneId) => ({ paneId, line: 'error' })),
  })
  await chooseInMenu('web', 'tmux sessions…')
  return main
}

test('only a session with a safe name can be attached to, and a new one is created by its terminal', async () => {
  const main = await openPicker()
  await expect.element(inSession('two words', 'Attach')).toBeDisabled()
  await page.getByRole('textbox').fill('err')
  await userEvent.keyboard('{Enter}')
  // The joined text shows all three cases: `work` has its location and an Attach button, `two
  // words` has a location but no button, and `%9` has only its id.
  await expect
    .element(page.getByLabelText('Search results'))
    .toMatchTextContent('work › 0: sh › pane 0errorAttachtwo words › 0: sh › pane 0error%9error')
  await button('New').click()
  for (const [name, note] of [
    ['work', 'There is a tmux session'],
    ['a.b', 'cannot hold : or .'],
    ['a;b', 'types the name'],
  ] as const) {
    await page.getByRole('textbox', { name: 'Name' }).fill(name)
    await expect.element(page.getByRole('dialog').last()).toMatchTextContent(note)
    await expect.element(button('Start and attach')).toBeDisabled()
  }
  // The surrounding spaces must be trimmed: both the tab title and `tmuxSession` below hold plain
  // `logs`.
  await page.getByRole('textbox', { name: 'Name' }).fill(' logs ')
  await button('Start and attach').click()
  expect(Object.values(useTabsStore.getState().panes)).toMatchObject([
    { title: 'web · logs', spec: { tmuxSession: 'logs' } },
  ])
  expect(main.asked('tmux.change')).toEqual([])
})

test('ending a session asks first; the list is then refreshed, and stays if that fails', async () => {
  const main = await openPicker()
  await inSession('work', 'Close').click()
  await button('Cancel').click()
  await inSession('work', 'End').click()
  // Replaced only after the picker has loaded its list, so the refresh after the kill is the call
  // that fails.
  main.answers['tmux.list'] = () => Promise.reject(internalError('INTERNAL', 'timed out'))
  await page.getByRole('dialog', { name: 'End work?' }).getByRole('button', { name: 'End' }).click()
  await expect.element(page.getByRole('alert')).toMatchTextContent('Could not list the tmux sessions: timed out')
  await expect.element(inSession('work', 'Attach')).toBeVisible()
  // One entry proves that the cancelled Close sent nothing. The change carries `created` as well
  // as the id.
  expect(main.asked('tmux.change').map(({ change }) => change)).toEqual([
    { op: 'kill-session', id: '$1', session: { id: '$1', created: 1 } },
  ])
})
