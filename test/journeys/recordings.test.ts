/*
 * Follows one shell session through its recording and its log. The tests share one application and
 * page and must run in this order: the first produces the output, and the other two look for it in
 * the recording and in the log. Three texts mark the phases: one cleared from the screen, one left
 * on it, and one printed after the recording stopped.
 */
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, invokeIn, startApplication } from '../application/application.ts'
import { openLocalShell, shows, typeInTerminal } from '../application/window-steps.ts'

// One person records a shell, plays the recording, and reads the session's log.

let application: Application
let page: Page

beforeAll(async () => {
  application = await startApplication()
  page = application.page
  const [vault] = await invokeIn(page, 'vaults.list')
  // Logging is switched on before the shell opens, so that the log covers the session from its
  // start.
  await invokeIn(page, 'logs.setVaultLogging', { vaultId: vault!.id, enabled: true })
  await openLocalShell(page)
})
afterAll(() => application.end())

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const go = (name: string) => page.getByTestId('sidebar').getByRole('button', { name }).click()
const chooseInMenu = async (name: string) => {
  await button(/^Session menu/).click()
  await page.getByRole('menuitem', { name }).click()
}
const played = () => page.getByRole('group', { name: 'Recorded terminal' }).locator('.xterm-rows').innerText()

test('a shell is recorded until the recording is stopped', async () => {
  await chooseInMenu('Record this session…')
  await button('Start recording').click()
  await page.getByTitle('You are recording this session.').waitFor()
  // The sums make the output differ from the typed command: `first-42` appears only once the shell
  // has printed it.
  await typeInTerminal(page, 'echo first-$((6*7)); sleep 1; clear; echo second-$((6*7))\n')
  await shows(page, 'second-42')
  await chooseInMenu('Stop recording')
  await page.getByTitle('You are recording this session.').waitFor({ state: 'detached' })
  // This belongs in the log but not in the recording.
  await typeInTerminal(page, 'echo third-$((6*7)); exit\n')
})

test('the recording shows the screen at the time when a text was printed', async () => {
  await go('Recordings')
  await page.getByRole('option', { name: 'Local terminal' }).click()
  // Capitals, to show that the search ignores case.
  await page.getByRole('searchbox', { name: 'Search the recording' }).fill('FIRST-42')
  await page.getByRole('list', { name: 'Matches' }).getByRole('button').click()
  await expect.poll(played).toContain('first-42')
  await button('Play').click()
  await expect.poll(played).toContain('second-42')
  // `clear` has removed the first text by now, so the player shows a screen and not a list of all
  // output.
  expect(await played()).not.toContain('first-42')
  // The button is called `Play` again once the playback has ended.
  await button('Play').waitFor()
  expect(await played()).not.toContain('third')
})

test('the log contains all output of the shell', async () => {
  await go('Logs')
  await page.getByRole('option', { name: 'Local' }).click()
  // `[^]` also matches line breaks, so the two texts may be lines apart.
  await expect.poll(() => page.getByRole('document', { name: 'Log text' }).innerText()).toMatch(/first-42[^]+third-42/)
  await page.getByRole('option', { name: 'Local' }).dblclick()
  await page.getByRole('tab', { name: 'Local' }).last().waitFor()
})
