/*
 * Signs up an owner, creates a team and locks one of its policies, then checks that the lock shows
 * in the owner's own settings. Account and team are made through invokeIn, and the rest is done in
 * the window. The settings page stays open throughout, so the last step only changes its category.
 */
import type { Page } from 'playwright'
import { onTestFinished, test } from 'vitest'
import { invokeIn, startApplication } from '../application/application.ts'
import { startAccountServer } from '../servers/account-server.ts'

test('an owner turns on team policies, and a locked policy applies to their own settings', async () => {
  const [server, application] = await Promise.all([startAccountServer(), startApplication()])
  onTestFinished(() => application.end())
  const { page } = application
  await invokeIn(page, 'account.signup', {
    serverUrl: server.url,
    email: 'ada@example.com',
    name: 'Ada',
    password: 'correct horse battery',
  })
  await invokeIn(page, 'teams.create', { name: 'Operations' })
  const categories = page.getByRole('navigation', { name: 'Settings categories' })
  await page.getByTestId('sidebar').getByRole('button', { name: 'Settings' }).click()
  await categories.getByText('Account & Sync').click()
  await page.getByRole('button', { name: /^Teams ./ }).click()

  await press(page, 'Turn on team policies…')
  // The first button opens a dialog and this one confirms it. Their names differ only by the
  // ellipsis, which is why press matches names exactly.
  await press(page, 'Turn on team policies')
  await page.getByRole('tab', { name: 'Policies' }).click()
  const lock = page.getByRole('group', { name: 'Longest time before the app locks' })
  await lock.getByRole('combobox', { name: 'Mode' }).click()
  await page.getByRole('option', { name: 'Locked' }).click()
  await press(page, 'Save policies')
  // The button is disabled once no change is left to discard, which marks the end of saving.
  await page.getByRole('button', { name: 'Discard changes', disabled: true }).waitFor()

  await page.getByRole('tab', { name: 'Reports' }).click()
  await page.getByRole('combobox', { name: 'Report' }).click()
  await page.getByRole('option', { name: 'Signed change history' }).click()
  // Positions count from zero, so this waits for a third row.
  await page.getByRole('row').nth(2).waitFor()

  await categories.getByText('Security').click()
  await page.getByText('Managed by Operations').first().waitFor()
})

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last().click()
