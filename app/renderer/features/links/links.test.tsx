/*
 * Tests the way from a waiting link or command-line request to an open tab or an error message.
 * Links are parsed from text as a person would write them, and the window's answers are replaced
 * where a test needs a certain target or failure.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { type ConnectLink, parseConnectInput } from '#core-model/connect/connect-input'
import { internalError } from '#core-model/errors'
import { forThisTest, openWindow } from '../../../../test/window/frame.tsx'
import { registerPane, registerTabRenderer } from '../../frame/registry.ts'
import { applyEvent } from '../../workspace/status.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { tabs } from '../../workspace/tabs.ts'
import './index.ts'

const dialog = page.getByRole('dialog')
const titles = () => tabs.listTabs().map(({ title }) => title)

/**
 * Opens the window before anything can show terminals and checks that no link is taken yet.
 * Registering the renderer then lets it ask. `splice(0)` empties the list, so a second request
 * gets nothing.
 */
async function openWithLinks(...texts: string[]) {
  const waiting = texts.map((text) => (parseConnectInput(text) as { link: ConnectLink }).link)
  const main = await openWindow({ 'links.take': () => waiting.splice(0) })
  expect(main.asked('links.take')).toEqual([])
  forThisTest(
    registerTabRenderer(() => null),
    registerPane('sftp', () => null),
  )
  return main
}

test('each link is shown with its target, and a double click approves only one', async () => {
  await openWithLinks('ssh -J ops@[::1],gate:2200 -L 80:x:80 db', 'ssh://me@one:2222', 'ssh://me@two')
  // Labels and values run together in the text. No user or port follows the host, because the link
  // names neither, while the first hop gets the default port 22.
  await expect.element(dialog).toMatchTextContent('HostdbJump hostsops@[::1]:22 → gate:2200')
  await expect.element(dialog).toMatchTextContent(/1 part of this link is not used.*-L 80:x:80.*2 more links/)
  // None of these keys may answer the dialog. If one did, the Cancel below would drop the second
  // link instead of the first.
  await userEvent.keyboard('{Escape} {Enter}')
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(dialog).toMatchTextContent('HostoneUsermePort2222')
  // The second click lands when the dialog for the next link is already there, and must leave it
  // open.
  await dialog.getByRole('button', { name: 'Connect' }).dblClick()
  await expect.element(dialog).toMatchTextContent('Hosttwo')
  expect(titles()).toEqual(['me@one'])
})

test('an sftp link opens the files without a terminal, which the account may not have', async () => {
  await openWithLinks('sftp://me@files')
  await dialog.getByRole('button', { name: 'Connect' }).click()
  await expect.poll(titles).toEqual(['SFTP · me@files:22'])
  // The link has no port, so 22 is filled in.
  const quick = { username: 'me', address: 'files', port: 22 }
  expect(tabOps.focusedPane()).toMatchObject({ kind: 'sftp', origin: { target: { quick } } })
})

test('a link that cannot connect is reported', async () => {
  await openWithLinks('ssh://me@files')
  await dialog.getByRole('button', { name: 'Connect' }).click()
  const { paneId } = tabOps.focusedPane()!
  // The test plays the part of the session: it attaches an id to the pane and then sends the
  // states that lead to the failure.
  tabs.attachSession(paneId, 's')
  applyEvent(paneId, { sessionId: 's', state: 'authenticating' })
  await expect.element(dialog).not.toBeInTheDocument()
  applyEvent(paneId, { sessionId: 's', state: 'error', error: { code: 1, kind: 'AUTH', message: 'Refused' } })
  await expect.element(page.getByText('Could not connect to me@files:22')).toBeVisible()
})

test('a name whose way is not known leads nowhere, and not to the address of that name', async () => {
  const main = await openWithLinks('ssh://web')
  main.answers['session.target'] = () => Promise.reject(internalError('CHAIN_MISSING', 'A jump host is missing'))
  await dialog.getByRole('button', { name: 'Connect' }).click()
  await expect.element(page.getByText('Could not connect to web:22')).toBeVisible()
  // The failure comes before a tab is opened, so none is left behind.
  expect(titles()).toEqual([])
})

test('a terminal is called by the name that the ssh config has for its address', async () => {
  const main = await openWithLinks('ssh://web')
  main.answers['session.target'] = () => ({ target: { quick: { username: 'me', address: '10.0.0.7', port: 22 } } })
  await dialog.getByRole('button', { name: 'Connect' }).click()
  // The title keeps the name from the link, although the pane connects to the address that the
  // answer gave.
  await expect.poll(titles).toEqual(['web'])
  expect(tabOps.focusedPane()).toMatchObject({ spec: { target: { quick: { address: '10.0.0.7' } } } })
})

test('a deleted host that the command line wants to open shows a toast', async () => {
  const main = await openWithLinks()
  // Waits until the first, empty request is over, so that the host below can only be taken because
  // of the event.
  await expect.poll(() => main.asked('cli.take')).toHaveLength(1)
  main.answers['cli.take'] = () => [{ id: '01900000-0000-7000-8002-000000000001', label: 'web' }]
  main.answers['hosts.resolve'] = () => Promise.reject(internalError('NOT_FOUND', 'No such host'))
  main.emit('cli.pending', {})
  await expect.element(page.getByText('Could not connect to web')).toBeVisible()
})

test('a link to a host that only looks like another shows where it leads', async () => {
  // The escapes are Cyrillic letters that resemble Latin ones. The dialog has to show the ASCII
  // form, which starts with xn--.
  await openWithLinks('ssh://\u0430\u0440\u0440\u04cf\u0435.com')
  await expect.element(dialog).toMatchTextContent('Hostxn--80ak6aa92e.com')
})
