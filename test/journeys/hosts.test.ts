/*
 * Follows one host from its first saving to a login by key, using the window for every step. The
 * server's own log decides which method was used: installing the key needs one password login, and
 * opening the host afterwards must add one by public key.
 */
import { expect, onTestFinished } from 'vitest'
import { startApplication } from '../application/application.ts'
import { showHosts, shows } from '../application/window-steps.ts'
import { TEST_PASSWORD, startSshServer } from '../servers/sshd.ts'
import { asRoot } from '../system/as-root.ts'

asRoot('a newcomer saves a host, makes a key, installs it, and needs no password again', async () => {
  // The relative path of the key file is resolved in the user's home folder, where the server will
  // look for the installed key.
  const [server, application] = await Promise.all([
    startSshServer({ shell: '/bin/sh', config: ['AuthorizedKeysFile .ssh/authorized_keys'] }),
    startApplication(),
  ])
  onTestFinished(() => application.end().finally(server.stop))
  const { page } = application
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const field = (name: string) => page.getByRole('dialog').getByLabel(name, { exact: true })
  const card = page.getByRole('option', { name: 'my server' })
  // Lists the accepted logins in order as whole matches, for example "Accepted password". Without
  // any login the result is null, not an empty list.
  const logins = () => server.log().match(/^Accepted (password|publickey)/gm)

  await button('New host').click()
  await field('Label').fill('my server')
  await field('Address').fill(server.host)
  await field('SSH port').fill(String(server.port))
  await field('Username').fill(server.username)
  await button('Save').click()
  await card.waitFor()

  await button('Keychain').click()
  await button('Generate key').first().click()
  await field('Label').fill('my key')
  await button('Generate').click()
  await page.getByRole('option', { name: /^my key/ }).waitFor()

  await showHosts(page)
  await card.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Install a key…' }).click()
  await button('Install').click()
  await button('Trust & Continue').click()
  await field('Password').fill(TEST_PASSWORD)
  await page.keyboard.press('Enter')
  await button('Use this key for my server').click()
  await page.getByText('my server now logs in with my key').first().waitFor()
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).last().click()
  // One login was enough to install the key. Checking now separates it from the one that follows.
  expect(logins()).toEqual(['Accepted password'])

  await card.dblclick()
  await shows(page, /\$/)
  // No password was typed for this session, and the new entry confirms that the key was used.
  expect(logins()).toEqual(['Accepted password', 'Accepted publickey'])
  await showHosts(page)
  await card.getByText('Connected').click()
  await page.getByRole('meter', { name: 'Memory in use' }).waitFor()
})
