import type { Page } from 'playwright'
import { type SshServer, TEST_PASSWORD } from '../servers/sshd.ts'

// What a person does in a window, for the tests and the benchmarks that drive the real one.

/** The rows of the terminals on screen. */
export const rowsOf = (page: Page) => page.locator('[data-tab-layer=shown] .xterm-rows')

export async function shows(page: Page, text: string | RegExp): Promise<void> {
  await rowsOf(page).locator('> div').filter({ hasText: text }).first().waitFor()
}

/** Every feature has loaded. A function, not a text: the page's policy lets no text be run again, should this wait. */
export async function loaded(page: Page): Promise<void> {
  await page.waitForFunction(() => Reflect.get(globalThis, '__velmarchTest')?.ready())
}

export async function showHosts(page: Page): Promise<void> {
  await page.getByTestId('sidebar').getByRole('button', { name: 'Hosts', exact: true }).click()
}

/** By the quick connect bar of the hosts screen. */
export async function enterAddress(page: Page, address: string): Promise<void> {
  await showHosts(page)
  await page.getByRole('textbox', { name: 'Quick connect' }).fill(address)
  await page.keyboard.press('Enter')
}

export async function openLocalShell(page: Page): Promise<void> {
  await showHosts(page)
  // Its key is the terminal feature's, which loads after the first screen.
  await loaded(page)
  await page.keyboard.press('Control+L')
  await shows(page, /[$#]/)
}

/** To a server whose key is not known yet. */
export async function logIn(page: Page, { username, host, port }: SshServer): Promise<void> {
  await enterAddress(page, `${username}@${host}:${port}`)
  await page.getByRole('button', { name: 'Trust & Continue' }).click()
  await page.getByLabel('Password', { exact: true }).fill(TEST_PASSWORD)
  await page.keyboard.press('Enter')
  await shows(page, /\$/)
  await skipConnectScreen(page)
}

/** Of a session that is up. No key is pressed for it: that would reach the shell if the screen had just gone. */
export async function skipConnectScreen(page: Page): Promise<void> {
  await page.evaluate(`document.querySelector('.connect-view')?.click()`)
  await page.locator('.connect-view').waitFor({ state: 'detached' })
}
