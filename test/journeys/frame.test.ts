/*
 * Checks what two windows of one application share: settings, language and the lock. The first
 * test opens the second window and keeps it in a variable for the others, with one of its scripts
 * replaced by a failing one. The second test leaves the palette open there, and the lock test
 * starts from that state.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, TEST_PASSPHRASE, invokeIn, startApplication } from '../application/application.ts'
import { loaded } from '../application/window-steps.ts'

let application: Application
let second: Page

beforeAll(async () => {
  application = await startApplication()
})
afterAll(() => application.end())

test('the menu opens a second window, which follows the settings of the first', async () => {
  const { page } = application
  await page.getByRole('button', { name: 'Application menu' }).click()
  await page.getByRole('menuitem', { name: 'File' }).click()
  // Set on the context before the second window exists, so that window receives a script that
  // throws instead of the real one.
  await page
    .context()
    .route('**/links-*.js', (route) => route.fulfill({ contentType: 'text/javascript', body: 'throw "broken"' }))
  // Listening starts before the click, as the window might otherwise open unnoticed.
  const opened = page.context().waitForEvent('page')
  await page.getByRole('menuitem', { name: 'New Window' }).click()
  second = await opened
  await second.getByRole('navigation', { name: 'Main navigation' }).waitFor()

  await invokeIn(page, 'settings.set', { patch: { appTheme: 'dark', appAccent: '#ff8800', language: 'de' } })
  await page.evaluate(() => localStorage.setItem('velmarch.ui.scale', 'large'))
  // Reads the second window, although every change was made through the first. It is polled
  // because the changes arrive there later.
  const look = () =>
    second.evaluate(() => {
      const style = getComputedStyle(document.documentElement)
      return [
        style.colorScheme,
        style.getPropertyValue('--velmarch-accent'),
        document.documentElement.lang,
        style.fontSize,
      ]
    })
  await expect.poll(look).toEqual(['dark', '#ff8800', 'de', '18px'])
  await second.getByRole('button', { name: 'Anwendungsmenü' }).click()
  await second.getByRole('menuitem', { name: 'Datei' }).click()
  await second.getByRole('menuitem', { name: 'Neues Fenster' }).waitFor()
  await second.keyboard.press('Escape')
  // The later tests look for English names.
  await invokeIn(page, 'settings.set', { patch: { language: 'en' } })
})

test('a window works without a feature that fails to load, and the log names it', async () => {
  await loaded(second)
  // The broken script would have provided this overlay. The palette opening below shows that the
  // rest still works.
  expect(await second.evaluate('__velmarchTest.overlays()')).not.toContain('open-link')
  await second.keyboard.press('Control+K')
  await second.getByRole('option', { name: 'Go to Sessions' }).waitFor()
  const log = () => readFile(join(application.userData, 'logs/velmarch.log'), 'utf8')
  await expect.poll(log).toMatch(/renderer:routes.*feature failed to load.*"links"/)
})

test('the lock closes the palette and blocks keys in every window, and restores the focus afterwards', async () => {
  const { page } = application
  await invokeIn(page, 'lock.setPin', { pin: TEST_PASSPHRASE })
  // The palette is still open from the previous test, which gives the lock something to close.
  await second.getByRole('combobox').waitFor()
  await page.getByRole('button', { name: 'Lock Velmarch' }).click()
  await second.getByRole('combobox').waitFor({ state: 'detached' })
  await second.keyboard.press('Control+K')
  expect(await second.getByRole('combobox').count()).toBe(0)
  // Unlocked through the first window; the second has to follow and take keys again without a
  // click.
  await invokeIn(page, 'lock.unlock', { pin: TEST_PASSPHRASE })
  await second.getByRole('navigation', { name: 'Main navigation' }).waitFor()
  await second.keyboard.press('Control+K')
  await second.getByRole('combobox').waitFor()
})
