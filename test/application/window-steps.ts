import type { Page } from 'playwright'
import { type SshServer, TEST_PASSWORD } from '../servers/sshd.ts'

// Steps that a person takes in a window, for tests and benchmarks with the real application.

/** The rows of the visible terminals. */
export const rowsOf = (page: Page) => page.locator('[data-tab-layer=shown] .xterm-rows')

export async function shows(page: Page, text: string | RegExp): Promise<void> {
  await rowsOf(page).locator('> div').filter({ hasText: text }).first().waitFor()
}

/**
 * Waits until every feature is loaded. A function and not a string, because the page's policy forbids evaluating
 * strings.
 */
export async function loaded(page: Page): Promise<void> {
  await page.waitForFunction(() => Reflect.get(globalThis, '__velmarchTest')?.ready())
}

/** Waits for the terminal's focus, which a dialog or menu gives back a moment after it has closed. */
export async function typeInTerminal(page: Page, text: string): Promise<void> {
  await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' })
  await page.keyboard.type(text)
}

export async function showHosts(page: Page): Promise<void> {
  await page.getByTestId('sidebar').getByRole('button', { name: 'Hosts', exact: true }).click()
}

/** Uses the quick connect bar of the hosts screen. */
export async function enterAddress(page: Page, address: string): Promise<void> {
  await showHosts(page)
  await page.getByRole('textbox', { name: 'Quick connect' }).fill(address)
  await page.keyboard.press('Enter')
}

export async function openLocalShell(page: Page): Promise<void> {
  await showHosts(page)
  // The shortcut belongs to the terminal feature, which loads after the first screen.
  await loaded(page)
  await page.keyboard.press('Control+L')
  await shows(page, /[$#]/)
}

/** Logs in to a server whose key is not known yet. */
export async function logIn(page: Page, { username, host, port }: SshServer): Promise<void> {
  await enterAddress(page, `${username}@${host}:${port}`)
  await page.getByRole('button', { name: 'Trust & Continue' }).click()
  await page.getByLabel('Password', { exact: true }).fill(TEST_PASSWORD)
  await page.keyboard.press('Enter')
  await shows(page, /\$/)
  await skipConnectScreen(page)
}

/**
 * Skips the connect screen of a connected session. Uses no key press, which could reach the shell if the screen has
 * just closed.
 */
export async function skipConnectScreen(page: Page): Promise<void> {
  await page.evaluate(`document.querySelector('.connect-view')?.click()`)
  await page.locator('.connect-view').waitFor({ state: 'detached' })
}
