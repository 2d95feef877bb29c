/*
 * Drives one desktop application through its settings pages in a single long test whose steps
 * build on one another. An SSH server supplies the host, which is imported from a generated config
 * file, deleted, restored from a snapshot and finally carried to a second profile in an encrypted
 * backup. State set early matters later: the strict host key policy chosen first is what refuses
 * the first connection. Steps wait for visible text, or read stored state through invokeIn where
 * the window would not prove enough.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { DIALOG_PROGRAM } from '../../app/desktop/system/dialogs.ts'
import { invokeIn, startApplication } from '../application/application.ts'
import { showHosts, shows } from '../application/window-steps.ts'
import { startDesktop, startKeyring } from '../desktop/private-desktop.ts'
import { startSshServer } from '../servers/sshd.ts'

test('a setting is found and changed; an imported host is restored from a snapshot and exported to a second profile', async () => {
  const server = await startSshServer()
  onTestFinished(server.stop)
  const { page, chooseFile } = await startWithKeyring()
  // Playwright ignores exact for a RegExp, so patterns can match buttons whose names go on after
  // the known part.
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const field = (name: string) => page.getByLabel(name, { exact: true })
  const says = (text: string | RegExp) => page.getByText(text).first().waitFor()
  const host = page.getByRole('option', { name: /^web,/ })
  async function openPage(title: string) {
    await page.getByTestId('sidebar').getByRole('button', { name: 'Settings' }).click()
    await page.getByRole('navigation', { name: 'Settings categories' }).getByText(title, { exact: true }).click()
  }
  async function findHost() {
    await showHosts(page)
    await page.getByRole('searchbox').fill('web')
    await host.waitFor()
  }

  await openPage('SFTP')
  await field('Search settings').fill('unknown host')
  await page.keyboard.press('Enter')
  await page.getByRole('radio', { name: 'Strict' }).click()
  // The click can return before the choice is stored, so the value is polled instead of read once.
  await expect.poll(async () => (await invokeIn(page, 'settings.get'))['ssh.hostKeyPolicy']).toBe('strict')

  const config = join(server.folder, 'config')
  writeFileSync(
    config,
    `Host web\nHostName ${server.host}\nPort ${server.port}\nUser ${server.username}\nIdentityFile ${server.folder}/login_ed25519\n`,
  )
  await openPage('Import / Export')
  // The answer must be written before the button is pressed, because the dialog program prints
  // whatever the file holds when it runs.
  chooseFile(config)
  await button('Choose file…').click()
  await says(config)
  await button('Preview').click()
  await button('Import').click()
  await says('Imported 3, updated 0, skipped 0.')

  await openPage('Backups')
  await button('Back up now').click()
  await says('Snapshot taken')
  await findHost()
  await host.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await button('Delete').last().click()
  // The host must be gone before the restore, or the preview would have nothing to add.
  await host.waitFor({ state: 'detached' })
  await openPage('Backups')
  await button(/^Restore the snapshot “Backed up by you”/).click()
  // Three items were imported but only the host was deleted, so the snapshot adds back one.
  await says('1 item is added (1 host)')
  await button('Restore').click()
  await says('Snapshot restored')

  await findHost()
  await host.dblclick()
  await says(/The key of web is not known yet/)
  // The strict policy refuses an unknown key before any login, so the server's count is still
  // zero.
  expect(server.accepted()).toBe(0)
  await openPage('Connections & SSH')
  await page.getByRole('radio', { name: 'Ask' }).click()
  await findHost()
  await host.dblclick()
  await button('Trust & Continue').click()
  await shows(page, /\$/)

  await openPage('Import / Export')
  // This path answers the export dialog and, since it is not replaced, the restore dialog in the
  // second profile too.
  chooseFile(join(server.folder, 'all.velmarchbackup'))
  await field('Backup password').fill('a long password')
  await field('Confirm password').fill('a long password')
  await button('Export encrypted backup').click()
  await says('Export complete')
  await openPage('Profiles')
  await field('New profile name').fill('Work')
  await page.keyboard.press('Enter')
  await button('Switch').click()
  // Switching reloads the page. The wait for the load event starts before the click, since an
  // event that has already fired would be missed.
  await Promise.all([page.waitForEvent('load'), button('Switch').last().click()])
  await openPage('Import / Export')
  // An empty list here proves that the host found later came from the backup.
  expect(await invokeIn(page, 'entities.list', { type: 'host' })).toEqual([])
  await field('Password of the backup to restore').fill('a long password')
  await button('Restore from backup').click()
  await button('Restore').click()
  // The pattern needs a first digit from 1 to 9, so "Restored 0 items" does not pass.
  await says(/Restored [1-9]\d* items/)
  await findHost()
  await host.dblclick()
  await shows(page, /\$/)

  await openPage('Security')
  // The button is matched by its beginning because its name ends in On or Off. Pass the current
  // code only when the lock is already on, as the field for it is filled only then.
  async function setCode(code: string, current?: string) {
    await button(/^App lock/).click()
    if (current) await field('Current PIN or passphrase').fill(current)
    await field('New PIN or passphrase').fill(code)
    await field('Confirm').fill(code)
    await page.keyboard.press('Enter')
    await button('App lock On').waitFor()
  }
  await setCode('first code')
  await setCode('second code', 'first code')
  await button(/^App lock/).click()
  // The first code has been replaced, so it must be refused. The form stays open after that, and
  // the second code goes into the same field.
  await field('Current PIN or passphrase').fill('first code')
  await button('Turn off app lock').click()
  await says('Current PIN is incorrect')
  await field('Current PIN or passphrase').fill('second code')
  await button('Turn off app lock').click()
  await button('App lock Off').waitFor()
})

/** Only a profile with its key in a keyring can do without the app lock. File dialogs return the last chosen path. */
async function startWithKeyring() {
  const desktop = await startDesktop()
  onTestFinished(() => desktop.end())
  await startKeyring(desktop)
  const answer = join(desktop.home, 'answer')
  await desktop.install(DIALOG_PROGRAM, `cat "${answer}"`)
  const { DBUS_SESSION_BUS_ADDRESS } = process.env
  const application = await startApplication(undefined, { DBUS_SESSION_BUS_ADDRESS })
  // Vitest runs these hooks in reverse order, so the application ends before the desktop it runs
  // on.
  onTestFinished(() => application.end())
  return { page: application.page, chooseFile: (path: string) => writeFileSync(answer, path) }
}
