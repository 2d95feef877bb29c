/*
 * Checks that a host travels between two profiles of one application through an account. The first
 * profile saves the host and signs up; the second, newly created, logs in to the same server and
 * must show the host without having been given it. The locators are built once and serve both
 * profiles, since Playwright looks them up anew at each use.
 */
import type { Page } from 'playwright'
import { onTestFinished, test } from 'vitest'
import { invokeIn, startApplication } from '../application/application.ts'
import { showHosts } from '../application/window-steps.ts'
import { eventually } from '../core/sessions.ts'
import { startAccountServer } from '../servers/account-server.ts'

const EMAIL = 'ada@example.com'
const PASSWORD = 'correct horse battery'

test('a new person signs up, and a second profile that signs in shows the same host', async () => {
  const [server, application] = await Promise.all([startAccountServer(), startApplication()])
  onTestFinished(() => application.end())
  const { page } = application
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const field = (name: string) => page.getByRole('dialog').getByLabel(name, { exact: true })
  const host = page.getByRole('option', { name: /^my server,/ })
  const signedIn = page.getByText(`Signed in as ${EMAIL}`)

  await button('New host').click()
  await field('Label').fill('my server')
  await field('Address').fill('192.0.2.1')
  await button('Save').click()
  await host.waitFor()

  await openAccount(page)
  await button(/^Create account/).click()
  await field('Server URL').fill(server.url)
  await field('Email').fill(EMAIL)
  await field('Name').fill('Ada')
  await field('Password').fill(PASSWORD)
  await field('Confirm password').fill(PASSWORD)
  await page.keyboard.press('Enter')
  await signedIn.waitFor()
  // The sync that follows the sign-up disables the button, perhaps in the middle of a click.
  const result = page.getByText(/^(Synced: |Up to date\. Nothing)/).first()
  // The click waits for an enabled button, while `isVisible` answers at once, so a result that
  // comes later is seen on a further attempt. Either text will do, as an earlier sync may have
  // left nothing to send.
  await eventually(async () => {
    await button('Sync now').click()
    return result.isVisible()
  })

  const { id } = await invokeIn(page, 'profiles.create', { name: 'Second' })
  // Switching reloads the page. The wait for `load` is set up before the call, or a quick reload
  // could be missed.
  await Promise.all([page.waitForEvent('load'), invokeIn(page, 'profiles.switch', { id })])
  await openAccount(page)
  await button(/^Log in/).click()
  await field('Server URL').fill(server.url)
  await field('Email').fill(EMAIL)
  await field('Password').fill('wrong password')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').waitFor()
  // The failed login leaves the dialog and its other fields in place, so only the password is
  // filled again.
  await field('Password').fill(PASSWORD)
  await page.keyboard.press('Enter')
  await signedIn.waitFor()
  await page.getByText('2 devices').waitFor()
  await showHosts(page)
  await host.waitFor()
})

async function openAccount(page: Page): Promise<void> {
  await page.getByTestId('sidebar').getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('navigation', { name: 'Settings categories' }).getByText('Account & Sync').click()
}
