/*
 * Builds up a workspace from an SSH host and a local shell, restarts the application on the same
 * profile and checks what comes back; a serial line is tried last. The tests share one
 * application, page, server and temporary folder, so they must run in order, and one that fails
 * can break those after it. The helpers read the shared page when they are called, which keeps
 * them working after a restart has replaced it.
 */
import { execFileSync, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright'
import { afterAll, beforeAll, expect, onTestFinished } from 'vitest'
import { type Application, invokeIn, startApplication } from '../application/application.ts'
import { rowsOf, shows, skipConnectScreen, typeInTerminal } from '../application/window-steps.ts'
import { hostIn } from '../profile/records.ts'
import { type SshServer, TEST_PASSWORD, startSshServer } from '../servers/sshd.ts'
import { asRoot as test } from '../system/as-root.ts'

// One person arranges a workspace, saves it and opens it again. Each test continues where the previous one ended.

let folder: string
let application: Application
let page: Page
let server: SshServer

/**
 * Starts on the same profile folder each time, so a second call finds what the first one saved. It
 * replaces both shared variables and returns once the window can be used.
 */
async function start(): Promise<void> {
  application = await startApplication(join(folder, 'profile'))
  page = application.page
  await button('New tab').waitFor()
}

beforeAll(async () => {
  // The folder must exist before start runs, because the profile is placed inside it.
  folder = await mkdtemp(join(tmpdir(), 'velmarch-workspace-'))
  ;[server] = await Promise.all([startSshServer(), start()])
})
afterAll(async () => {
  // The application ends before its profile is deleted. The removal is retried, since files may
  // still be in use for a moment.
  await application.end()
  await server.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
})

const type = (text: string) => typeInTerminal(page, text)
const press = (key: string) => page.keyboard.press(key)
const button = (name: string) => page.getByRole('button', { name, exact: true })
const tab = (name: string) => page.getByRole('tab', { name, exact: true })
/**
 * Returns the labels in the order of the page, so a comparison checks the order of the tabs as
 * well as their names. Tabs outside the banner are left out.
 */
const titles = () =>
  page
    .getByRole('banner')
    .getByRole('tab')
    .evaluateAll((all) => all.map(({ ariaLabel }) => ariaLabel))

async function fromPalette(query: string, row: string | RegExp): Promise<void> {
  await press('Control+K')
  await page.getByRole('combobox').fill(query)
  await page.getByRole('option', { name: row }).first().click()
}

async function enterPassword(): Promise<void> {
  await page.getByLabel('Password', { exact: true }).fill(TEST_PASSWORD)
  await press('Enter')
}

/**
 * Drops the tab at a fraction of the target's width, halfway down. On a target 200 pixels wide,
 * 0.1 means 20 pixels from the left, which places the tab before it, and 0.5 means the middle,
 * which merges the two.
 */
async function dragTab(dragged: Locator, target: Locator, across: number): Promise<void> {
  const { width, height } = (await target.boundingBox())!
  await dragged.dragTo(target, { targetPosition: { x: width * across, y: height / 2 } })
}

test('a host is found by some of its letters, and shows its load', async () => {
  const [vault] = await invokeIn(page, 'vaults.list')
  // The strip supplies the memory meter, and the shell integration reports the folder shown in the
  // tab.
  const config = { sshPort: server.port, username: server.username, metricsStrip: true, shellIntegration: true }
  await invokeIn(page, 'entities.save', { entity: hostIn(vault!, { label: 'prod-web', address: server.host, config }) })
  // The letters p, r and d occur in this order in "prod-web", though not side by side.
  await fromPalette('prd', /^prod-web/)
  await button('Trust & Continue').click()
  await enterPassword()
  await shows(page, /\$/)
  await skipConnectScreen(page)
  await page.getByRole('meter', { name: 'Memory' }).waitFor()
  // Only a shell whose integration is set up reports its folder.
  await expect.poll(() => tab('prod-web').textContent()).toMatch(/^prod-web./)
  // The tests after the restart rely on this folder: their prompt has to show it again.
  await type('cd /usr/share\n')
  await tab('prod-web').getByText('share').waitFor()
})

test('tabs are reordered and merged by dragging, and their terminals keep their content', async () => {
  await button('New tab').click()
  await page
    .getByRole('menuitem', { name: /^New local terminal/ })
    .first()
    .click()
  await tab('Local').getByRole('img', { name: 'Connected' }).waitFor()
  // The shell prints "kept" without the quotes, so a row starting with that word is output and not
  // the typed command.
  await type("echo ke''pt\n")
  await shows(page, /^kept/)

  await dragTab(tab('Local'), tab('prod-web'), 0.1)
  await expect.poll(titles).toEqual(['Local', 'prod-web'])
  await dragTab(tab('Local'), tab('prod-web'), 0.5)
  // The merged tab keeps the target's name and counts the other terminal as "+1".
  await expect.poll(titles).toEqual(['prod-web +1'])
  await shows(page, /^kept/)
})

test('a broadcast reaches both the host and the local shell', async () => {
  await press('Control+Alt+B')
  await type("echo bo''th\n")
  // Both terminals now share one tab, so the first two matches are the host and the local shell.
  for (const at of [0, 1]) await rowsOf(page).nth(at).getByText(/^both/).waitFor()
  await button('Stop broadcast').click()
})

test('the tab is renamed, coloured and saved as a workspace', async () => {
  await press('F2')
  await page.keyboard.type('deploy\n')
  await tab('deploy').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Tab colour' }).click()
  await page.getByRole('menuitemcheckbox', { name: 'Teal' }).click()
  await button('Save workspace').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click()
  await page.getByText('Workspace “deploy” saved').first().waitFor()
})

test('after a restart the layout is restored without connecting; on request, the host returns to its folder', async () => {
  // The session is saved some time after the change. Ending the application before the colour is
  // stored would lose it.
  await expect.poll(() => invokeIn(page, 'workspace.loadLastSession')).toMatchObject({ tabs: [{ color: 'teal' }] })
  await application.end()
  // The count is taken between the two runs, so any login made by the restart itself would show as
  // a difference.
  const logins = server.accepted()
  await start()
  await tab('deploy').getByRole('img', { name: 'Tab colour: Teal' }).waitFor()
  await tab('deploy').getByRole('img', { name: 'Ended' }).waitFor()
  // No terminal rows exist either: the layout is back, but nothing in it runs yet.
  expect([server.accepted(), await rowsOf(page).count()]).toEqual([logins, 0])

  await button('Reconnect all (2)').click()
  // The host was saved without a password, so a new connection asks for it again.
  await enterPassword()
  await shows(page, /\/usr\/share\$/)
})

test('the saved workspace opens from the palette', async () => {
  await fromPalette('deploy', 'Open workspace: deploy')
  // The first tab is still open, so the workspace opens beside it under the same name.
  await expect.poll(titles).toEqual(['deploy', 'deploy'])
  // Uses the existing connection.
  await shows(page, /\/usr\/share\$/)
  expect(await rowsOf(page).count()).toBe(2)
})

test('a serial line transmits text in both directions', async () => {
  const [near, far] = [join(folder, 'near'), join(folder, 'far')]
  // Creates two linked pseudo-terminals: what is written to one can be read from the other. Echo
  // is off, so text does not come back by itself.
  const cable = spawn('socat', [`pty,raw,echo=0,link=${near}`, `pty,raw,echo=0,link=${far}`])
  onTestFinished(() => void cable.kill())
  // The link appears only once socat has set up its end.
  await expect.poll(() => existsSync(far)).toBe(true)

  await fromPalette('serial', 'Serial connection…')
  await page.getByRole('combobox', { name: 'Port' }).click()
  await page.getByRole('option', { name: 'Other device…' }).click()
  await page.getByRole('textbox', { name: 'Device path' }).fill(near)
  await page.getByRole('dialog').getByRole('button', { name: 'Connect' }).click()
  await tab(near).getByRole('img', { name: 'Connected', exact: true }).waitFor()
  await type('ping')
  // Plays the device at the far end: it reads exactly four bytes, turns "ping" into "pong" and
  // writes that back. The path reaches the script as $0. The call blocks, so the timeout ends it
  // if nothing arrives.
  execFileSync('sh', ['-c', 'head -c 4 "$0" | tr i o > "$0"', far], { timeout: 30_000 })
  await shows(page, /^pong/)
})
