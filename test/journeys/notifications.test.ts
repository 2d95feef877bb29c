/*
 * Runs the application with a real notification service on a private desktop and follows one
 * notification from a finished command to the tab it belongs to. The command waits for a file, so
 * the test decides when it ends: only after a second tab has hidden the first.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { invokeIn, startApplication } from '../application/application.ts'
import { openLocalShell, shows, typeInTerminal } from '../application/window-steps.ts'
import { run, soon, startDesktop } from '../desktop/private-desktop.ts'

test('a long command that ends in a hidden tab shows a system notification, and clicking it opens the tab', async () => {
  const desktop = await startDesktop()
  onTestFinished(() => desktop.end())
  const bus = `DBUS_SESSION_BUS_ADDRESS=${process.env['DBUS_SESSION_BUS_ADDRESS']}`
  // Controls the notification list like a person with the pointer.
  const list = (...command: string[]) => run('env', bus, 'dunstctl', ...command)
  desktop.start('dunst')
  // `dunstctl` fails until the service answers, which counts as no output yet.
  await soon(() => list('count').catch(() => '')).toContain('displayed')
  // Splits at the first `=` only, because the address contains more of them: `A=unix:path=/x`
  // gives `A` and `unix:path=/x`.
  const application = await startApplication(undefined, Object.fromEntries([bus.split(/=(.*)/)]))
  onTestFinished(() => application.end())
  const { page } = application

  await invokeIn(page, 'settings.set', { patch: { 'notifications.longCommandSec': 1 } })
  await openLocalShell(page)
  const tab = page.getByRole('tab')
  await tab.first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Notify me…' }).click()
  await page.getByRole('menuitemcheckbox', { name: 'When this command finishes' }).click()
  await page.locator('[data-tab-layer=shown] .xterm').click()
  const end = join(desktop.home, 'end')
  // The pause makes the command last at least the one second set as the limit above.
  await typeInTerminal(page, `echo begun; sleep 1; until [ -e ${end} ]; do sleep 0.1; done`)
  await page.keyboard.press('Enter')
  await shows(page, /^begun/)
  await openLocalShell(page)
  expect(await tab.last().getAttribute('aria-selected')).toBe('true')
  await writeFile(end, '')

  const bell = page.getByRole('button', { name: 'Notifications, 1 unread' })
  await bell.waitFor()
  await soon(() => list('count', 'displayed')).toBe('1')
  // Invokes the action of the notification, as a click on it would.
  await list('action')
  await soon(() => tab.first().getAttribute('aria-selected')).toBe('true')
  // Opening the tab also marks the notification as read.
  await bell.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Notifications', exact: true }).click()
  await page.getByRole('dialog').getByText('Command finished on Local terminal').waitFor()
})
