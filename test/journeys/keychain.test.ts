/*
 * Generates a key in the window, installs it on a host that still needs a password, and then opens
 * that host with the key's passphrase. The records are saved through requests, and everything
 * after that is done with buttons and fields. The second half depends on the first having switched
 * the host to the new key.
 */
import { expect, onTestFinished } from 'vitest'
import { invokeIn, startApplication } from '../application/application.ts'
import { shows, skipConnectScreen } from '../application/window-steps.ts'
import { hostRecords } from '../core/sessions.ts'
import { TEST_PASSWORD, startSshServer } from '../servers/sshd.ts'
import { asRoot as test } from '../system/as-root.ts'

test('a new key is installed on a host with the password, and then logs in with its passphrase', async () => {
  // A relative path is resolved in the home folder of the account that logs in.
  const [server, application] = await Promise.all([
    startSshServer({ config: ['AuthorizedKeysFile .ssh/authorized_keys'] }),
    startApplication(),
  ])
  // The application ends before its server does, and the server is stopped even if that fails.
  onTestFinished(() => application.end().finally(server.stop))
  const { page } = application
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const [vault] = await invokeIn(page, 'vaults.list')
  const { key, host } = hostRecords(server, vault!)
  for (const entity of [key, { ...host, label: 'web' }]) await invokeIn(page, 'entities.save', { entity })

  await button('Keychain').click()
  await button('Generate key').click()
  await page.getByRole('textbox', { name: 'Label' }).fill('Mine')
  await page.getByRole('textbox', { name: 'Passphrase' }).fill('open sesame')
  await button('Generate').click()
  await button('Install on host…').click()
  await page.getByRole('checkbox', { name: /^web/ }).click()
  await button('Install').click()
  await button('Trust & Continue').click()
  await page.getByLabel('Password', { exact: true }).fill(TEST_PASSWORD)
  await page.keyboard.press('Enter')
  await button('Use this key for web').click()
  await page.getByText('web now logs in with Mine').waitFor()
  await button('Close').first().click()

  await button('Hosts').click()
  await page.getByRole('option', { name: 'web' }).dblclick()
  await page.getByLabel('Passphrase', { exact: true }).fill('open sesame')
  await page.keyboard.press('Enter')
  await shows(page, /\$/)
  await skipConnectScreen(page)
  // The server's own log tells that a key was accepted, which a shell prompt alone would not show.
  expect(server.log()).toMatch(/Accepted publickey/)
})
