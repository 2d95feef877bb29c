/*
 * Covers the notifications page: the switches by kind, quiet hours, the rules for terminal lines
 * and the test notification. Settings are seeded through the third argument of openSettings and
 * checked in stored, mostly by polling because saving is asynchronous. Several tests seed
 * neighbouring values on purpose, to show that an edit leaves them as they were.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { seriousFindings } from '../../../../../test/window/axe.ts'
import { openSettings } from '../../../../../test/window/settings.ts'

const errors = { id: 'r1', name: 'Errors', regex: 'error' }

test('a switch changes only its own kind, and all are disabled while notifications are off', async () => {
  // One kind here has no switch on the page. It must still be in the stored object after another
  // switch is clicked, so saving has to merge and not rebuild the object from the visible
  // switches.
  const kinds = { 'newer.kind': true, 'transfer.failed': false }
  const { stored } = await openSettings('notifications', {}, { 'notifications.kinds': kinds })
  expect(await seriousFindings()).toEqual([])
  await page.getByRole('switch', { name: 'A session reconnected' }).click()
  await expect.poll(() => stored['notifications.kinds']).toEqual({ ...kinds, 'session.reconnected': true })
  await page.getByRole('switch', { name: 'Notifications', exact: true }).click()
  await expect.element(page.getByRole('switch', { name: 'A transfer failed' })).toBeDisabled()
  await expect.element(page.getByRole('switch', { name: 'Quiet hours' })).toBeDisabled()
  // The settings for terminal output do not follow the main switch.
  await expect.element(page.getByRole('combobox', { name: 'Quiet for' })).toBeEnabled()
})

test('a time that is not among the options is shown, and choosing another changes only that', async () => {
  // 1335 is 22 * 60 + 15, or 22:15, which falls between the half-hour options. The option 23:30
  // chosen below is 23 * 60 + 30 = 1410.
  const quietHours = { enabled: true, from: 1335, to: 420 }
  const { stored } = await openSettings('notifications', {}, { 'notifications.quietHours': quietHours })
  const from = page.getByRole('combobox', { name: 'Quiet from' })
  await expect.element(from).toHaveTextContent('22:15')
  await from.click()
  await page.getByRole('option', { name: '23:30' }).click()
  await expect.poll(() => stored['notifications.quietHours']).toEqual({ ...quietHours, from: 1410 })
})

test('an invalid rule stays in its fields with the reason', async () => {
  const { stored } = await openSettings('notifications', {}, { 'notifications.rules': [errors] })
  const [name, pattern] = ['Rule name', 'Line matches'].map((label) => page.getByRole('textbox', { name: label }))
  // The rows follow the order of the checks. The pattern is judged before the name, so the first
  // five report the pattern although the name is empty as well. The last row has a valid name and
  // pattern and fails only because the seeded rule has the same pattern.
  for (const [named, matches, reason] of [
    ['', ' ', 'Enter a pattern.'],
    ['', 'x'.repeat(201), /too long/],
    ['', '(', 'This is not a valid regular expression.'],
    ['', '(a+)+', /^A repeat inside a repeat/],
    ['', '(a|ab)+', /^A repeated group/],
    [' ', 'error', 'Enter a name.'],
    ['Again', 'error', 'This pattern is already a rule.'],
  ] as const) {
    await name!.fill(named)
    await pattern!.fill(matches)
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByText(reason)).toBeVisible()
    await expect.element(pattern!).toHaveValue(matches)
  }
  // Case sensitivity is part of what makes a rule distinct, so the text just refused as a
  // duplicate can now be added.
  await page.getByRole('checkbox', { name: 'Match case' }).click()
  await page.getByRole('button', { name: 'Add', exact: true }).click()
  // The id is generated on adding, so any string is accepted.
  const added = { id: expect.any(String), name: 'Again', regex: 'error', caseSensitive: true }
  await expect.poll(() => stored['notifications.rules']).toEqual([errors, added])
  await page.getByRole('button', { name: 'Delete rule Errors' }).click()
  await expect.poll(() => stored['notifications.rules']).toEqual([added])
})

test('a test notification reports its result', async () => {
  const { answers } = await openSettings('notifications', { 'notifications.test': () => ({ outcome: 'unsupported' }) })
  const send = page.getByRole('button', { name: 'Send a test notification' })
  await send.click()
  await expect.element(page.getByText(/still listed under the bell/)).toBeVisible()
  // Swapped between two clicks, so the second result must replace the first one on screen.
  answers['notifications.test'] = () => ({ outcome: 'failed', detail: 'No bus' })
  await send.click()
  await expect.element(page.getByText('Your system refused it: No bus')).toBeVisible()
})
