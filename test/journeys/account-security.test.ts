/*
 * Drives the application's window through the life of one account, against a server started for
 * this test: sign-up, two-factor codes, a passkey and a recovery kit, then logout, recovery, reset
 * and deletion. The steps form one chain, in which later ones use the recovery codes, the kit file
 * and the new password of earlier ones. A private desktop replaces the file dialog and the opener
 * of links with scripts, whose files the test reads.
 */
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { URI } from 'otpauth'
import { chromium } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { findBrowser } from '../../app/desktop/browser.ts'
import { DIALOG_PROGRAM } from '../../app/desktop/system/dialogs.ts'
import { startApplication } from '../application/application.ts'
import { showHosts } from '../application/window-steps.ts'
import { startDesktop } from '../desktop/private-desktop.ts'
import { startAccountServer } from '../servers/account-server.ts'

const EMAIL = 'ada@example.com'
const PASSWORD = 'correct horse battery'
const NEW_PASSWORD = 'battery staple'

test('an account is secured, recovered with its kit after losing the password, reset and deleted', async () => {
  // The desktop changes this process's environment, so it must be ready before the application
  // starts. Vitest runs these hooks in reverse order, so the application ends before its desktop.
  const desktop = await startDesktop()
  onTestFinished(() => desktop.end())
  const kitFile = join(desktop.home, 'kit.txt')
  const openedFile = join(desktop.home, 'opened')
  await desktop.install(DIALOG_PROGRAM, `echo "${kitFile}"`)
  await desktop.install('xdg-open', `printf %s "$1" > "${openedFile}"`)
  const [server, application] = await Promise.all([startAccountServer(), startApplication()])
  onTestFinished(() => application.end())
  const { page } = application
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  // "Log out" and "Delete account" each name a button on the page and another in the dialog, so
  // the confirming one is looked up within the dialog.
  const dialogButton = (name: string) => page.getByRole('dialog').getByRole('button', { name, exact: true })
  // Without `exact`, "Password" would also match "Confirm password", and Playwright refuses to
  // fill when two fields match.
  const field = (name: string) => page.getByLabel(name, { exact: true })
  const says = (text: string | RegExp) => page.getByText(text).first().waitFor()
  const host = page.getByRole('option', { name: /^my server,/ })
  async function openAccount() {
    await page.getByTestId('sidebar').getByRole('button', { name: 'Settings' }).click()
    await page.getByRole('navigation', { name: 'Settings categories' }).getByText('Account & Sync').click()
  }

  await button('New host').click()
  await field('Label').fill('my server')
  await field('Address').fill('192.0.2.1')
  await button('Save').click()
  await host.waitFor()
  await openAccount()
  await button(/^Create account/).click()
  await field('Server URL').fill(server.url)
  await field('Email').fill(EMAIL)
  await field('Name').fill('Ada')
  await field('Password').fill(PASSWORD)
  await field('Confirm password').fill(PASSWORD)
  await page.keyboard.press('Enter')

  await button(/^Security and account/).click()
  await button('Turn on').click()
  const link = await page.getByText(/^otpauth:/).textContent()
  await field('Password').fill(PASSWORD)
  // Computes the current code from the secret in the link, as an authenticator app would.
  await field('Authenticator code').fill(URI.parse(link!).generate())
  await page.keyboard.press('Enter')
  await says('Your recovery codes')
  const codes = await page.getByRole('dialog').getByRole('listitem').allTextContents()
  expect(codes).toHaveLength(10)
  await dialogButton('Done').click()
  await says('Two-factor authentication is on')

  await button('Add a passkey').click()
  await field('Passkey name').fill('Laptop')
  await field('Password').fill(PASSWORD)
  // A recovery code is accepted in place of an authenticator code. The recovery below takes the
  // next one, so none is used twice.
  await field('Authenticator code').fill(codes[0]!)
  await page.keyboard.press('Enter')
  await says('Continue in your browser')
  // The shell creates the file before printf fills it, so its existence alone is not enough. The
  // poll also outlasts the time in which reading fails because there is no file yet.
  await expect.poll(() => readFileSync(openedFile, 'utf8')).toMatch(/^http/)
  await createPasskey(readFileSync(openedFile, 'utf8'))
  await says('Passkey Laptop added')

  await button(/^Recovery kit/).click()
  await button('Create recovery kit').click()
  await field('Password').fill(PASSWORD)
  await page.keyboard.press('Enter')
  await dialogButton('Save as file…').click()
  await dialogButton('Done').click()
  await says(/^Active since/)
  // The mask drops the file type: 0o100600 becomes 0o600, which lets only the owner read and
  // write.
  expect(statSync(kitFile).mode & 0o777).toBe(0o600)

  await button('Account & Sync').click()
  await button('Log out').click()
  await dialogButton('Log out').click()
  await button(/^Recover with a recovery kit/).click()
  await field('Server URL').fill(server.url)
  await field('Email').fill(EMAIL)
  // Matches twelve groups of four characters, each with a hyphen, and a last group: 64 characters
  // in all. Without a match, the index on null fails the test here.
  await field('Recovery key').fill(/(?:\w{4}-){12}\w{4}/.exec(readFileSync(kitFile, 'utf8'))![0])
  await field('New password').fill(NEW_PASSWORD)
  await field('Confirm password').fill(NEW_PASSWORD)
  await page.keyboard.press('Enter')
  await field('Authenticator code').fill(codes[1]!)
  await page.keyboard.press('Enter')
  await says(`Signed in as ${EMAIL}`)
  await showHosts(page)
  await host.waitFor()

  await openAccount()
  await button(/^Security and account/).click()
  await button('Reset account').click()
  await field('Type DELETE to confirm').fill('DELETE')
  await dialogButton('Delete all data').click()
  await says('Account reset')
  await button('Delete account').click()
  await field('Type DELETE to confirm').fill('DELETE')
  await field('Current password').fill(NEW_PASSWORD)
  await dialogButton('Delete account').click()
  await says(/^You can restore the account until/)
  await says('Not signed in')
})

/** Creates a passkey in a separate browser, with an authenticator that always agrees. */
async function createPasskey(address: string): Promise<void> {
  // Chromium does not start as root with its sandbox.
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('WebAuthn.enable')
  // Must exist before the page asks for a passkey. The simulated presence and verification answer
  // that request, which would otherwise wait for a person.
  await devtools.send('WebAuthn.addVirtualAuthenticator', {
    options: {
      protocol: 'ctap2',
      transport: 'internal',
      automaticPresenceSimulation: true,
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
    },
  })
  await page.goto(address)
  await page.getByRole('button', { name: 'Create the passkey' }).click()
  await page.getByText('Your passkey is ready').waitFor()
}
