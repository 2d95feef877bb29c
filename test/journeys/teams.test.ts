import type { Page } from 'playwright'
import { onTestFinished, test } from 'vitest'
import { invokeIn, startApplication } from '../application/application.ts'
import { startAccountServer } from '../servers/account-server.ts'

test('a team changes hands between two people who compared their numbers', async () => {
  const [server, first, second] = await Promise.all([startAccountServer(), startApplication(), startApplication()])
  onTestFinished(() => first.end())
  onTestFinished(() => second.end())
  const [ada, ben] = [first.page, second.page]
  const signUp = (page: Page, name: string) =>
    invokeIn(page, 'account.signup', {
      ...{ serverUrl: server.url, email: `${name}@example.com`, name, password: 'correct horse battery' },
    })
  await Promise.all([signUp(ada, 'Ada'), signUp(ben, 'Ben')])
  const { id: teamId } = await invokeIn(ada, 'teams.create', { name: 'Operations' })
  const { token } = await invokeIn(ada, 'teams.invite', { teamId, email: 'ben@example.com' })
  await invokeIn(ben, 'teams.accept', { token })
  await Promise.all([openTeams(ada), openTeams(ben)])

  await press(ben, 'Accept team')
  await ben.getByText('Accepted Operations on this device').waitFor()
  await press(ada, 'Confirm')
  await press(ada, 'Verify…')
  const { safetyNumber } = await invokeIn(ben, 'account.safetyNumber')
  await ada.getByRole('dialog').getByText(safetyNumber!).waitFor()
  await press(ada, 'Mark as verified')
  await ada.getByText('Verified', { exact: true }).waitFor()

  await press(ada, 'Leave team')
  await ada.getByRole('dialog').getByLabel('New owner', { exact: true }).click()
  await ada.getByRole('option', { name: 'Ben' }).click()
  await press(ada, 'Ask to take over')
  await press(ben, 'Accept ownership')
  await ben.getByText('You now own Operations').waitFor()
  await ben.getByText('1 member · 1 vault').waitFor()
  await ada.getByText('No teams yet').waitFor()
})

/** The last of that name: a dialog's button is often named like the one that opened it. */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last().click()

async function openTeams(page: Page): Promise<void> {
  await page.getByTestId('sidebar').getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('navigation', { name: 'Settings categories' }).getByText('Account & Sync').click()
  await page.getByRole('button', { name: /^Teams ./ }).click()
}
