/*
 * Runs the offer in a real browser page against a simulated main process, and checks both what is
 * requested from it and what is written to the session.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { newId } from '#core-model/ids'
import { hostIn } from '../../../../test/profile/records.ts'
import { openWorkspace, resolvedAlone } from '../../../../test/window/workspace.ts'
import { tabs } from '../../workspace/tabs.ts'
import './index.ts'

const offer = page.getByRole('option', { name: /Saved password/ })

async function openHost(isWanted = true) {
  const host = hostIn({ id: newId() })
  const workspace = await openWorkspace({
    'hosts.resolve': () => resolvedAlone(host),
    'session.savedPassword': () => ({ isWanted }),
  })
  const paneId = await workspace.open({ protocol: 'ssh', target: { hostId: host.id } })
  // The printed prompt is what makes the pane count as awaiting input.
  return { ...workspace, paneId, ask: () => workspace.print('s1', '[sudo] password for ada: ') }
}

// Each row gives the keys, how often the password is requested, and what reaches the shell. Plain
// Enter passes through as "\r", and "x" withdraws the offer, so the Tab after it is written too.
test.each([
  ['{Tab}', 1, ''],
  ['{ArrowDown}{Enter}', 1, ''],
  ['{Enter}', 0, '\r'],
  ['{Escape}', 0, ''],
  ['x{Tab}', 0, 'x\t'],
])('after %s the saved password is typed %i times', async (keys, times, written) => {
  const { main, ask } = await openHost()
  await ask()
  await expect.element(offer).toBeVisible()
  await userEvent.keyboard(keys)
  await expect.element(offer).not.toBeInTheDocument()
  const sent = main.sent('session.write').map(({ data }) => data)
  expect([main.sent('session.typeSavedPassword').length, sent.join('')]).toEqual([times, written])
})

test.each(['it is not wanted', 'the pane was hidden'])('nothing is offered when %s', async (reason) => {
  const isHidden = reason === 'the pane was hidden'
  // For the hidden pane the answer would be yes, so only its visibility can prevent the offer.
  const { main, open, ask, paneId } = await openHost(isHidden)
  if (isHidden) await open()
  await ask()
  // Showing the pane again must not bring up an offer for a prompt printed while it was hidden.
  tabs.focusPane(paneId)
  await expect.element(page.getByRole('main').getByText(/password for ada/)).toBeVisible()
  await userEvent.keyboard('{Tab}')
  expect(main.sent('session.write')).toEqual([{ sessionIds: ['s1'], data: '\t' }])
})
