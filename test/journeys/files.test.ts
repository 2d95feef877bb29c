/*
 * Runs file operations in the real window against two SSH servers: dragging, pausing, editing,
 * renaming, trashing and copying between hosts. The tests share one page and the same folders, and
 * later ones need what earlier ones leave: the drop test aims at the uploaded big, and its notes
 * (1).txt is then edited and renamed to kept.txt. The host named web is reached through a slow
 * line, so a transfer lasts long enough to be interrupted. Results are checked in the window and
 * also directly on disk, where the servers' folders can be read.
 */
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright'
import { afterAll, beforeAll, expect } from 'vitest'
import { type Application, invokeIn, startApplication } from '../application/application.ts'
import { loaded } from '../application/window-steps.ts'
import { hostRecords } from '../core/sessions.ts'
import { startSlowLine } from '../servers/servers.ts'
import { type SshServer, WITHOUT_SFTP, homeOf, makeFolder, runOn, startSshServer } from '../servers/sshd.ts'
import { asRoot as test } from '../system/as-root.ts'

// One person's work with files in the real application. Each test continues where the previous one ended.

const BIG = randomBytes(24_000_000)
/** As displayed, in order. The second name has an invalid UTF-8 byte, the third a line feed. */
const ODD_NAMES = ['-rf', 'caf\\xe9', 'line\\x0afeed', `my "own" file's`]

let application: Application
let page: Page
let web: SshServer
let router: SshServer
let line: Awaited<ReturnType<typeof startSlowLine>>
let here: string
let home: string

beforeAll(async () => {
  ;[web, router, application] = await Promise.all([
    startSshServer({ sudo: 'NOPASSWD: ALL' }),
    startSshServer(WITHOUT_SFTP),
    startApplication(),
  ])
  page = application.page
  // Needs the port of the running server, so it cannot join the Promise.all above. The saved
  // record for web gets line.port as its SSH port, which sends the application's traffic through
  // this line.
  line = await startSlowLine(web.port, 500_000)
  home = homeOf(web)
  here = mkdtempSync(join(tmpdir(), 'velmarch-files-'))
  mkdirSync(join(here, 'site'))
  // The same names as in ODD_NAMES, here with their real characters. Encoding the whole path as
  // latin1 writes one byte per character, so \xe9 becomes the single byte e9. A plain string path
  // would be encoded as UTF-8 and give two valid bytes instead.
  for (const name of ['-rf', 'caf\xe9', 'line\nfeed', `my "own" file's`])
    writeFileSync(Buffer.from(join(here, 'site', name), 'latin1'), 'odd')
  writeFileSync(join(here, 'big'), BIG)
  writeFileSync(join(here, 'notes.txt'), 'first\n')
  runOn(web, 'mkdir www')

  const [vault] = await invokeIn(page, 'vaults.list')
  const records = { web: hostRecords(web, vault!, { sshPort: line.port }), router: hostRecords(router, vault!) }
  // The property names web and router replace the label of each host, and the tests look for
  // exactly these labels. Each key is saved before its host.
  for (const [label, { key, host }] of Object.entries(records))
    for (const entity of [key, { ...host, label }]) await invokeIn(page, 'entities.save', { entity })
  await invokeIn(page, 'settings.set', { patch: { 'sftp.downloadDir': here, 'terminal.connectPace': 'off' } })
})
afterAll(async () => {
  await application.end()
  line.stop()
  await Promise.all([web.stop(), router.stop()])
  rmSync(here, { recursive: true })
})

const side = (name: 'left' | 'right') => page.locator(`[id^=sftp-][id$=-${name}]`)
/**
 * Searches both panes, and Playwright refuses to act on more than one match. A name that is listed
 * on both sides therefore has to be looked up through side().
 */
const row = (name: string) => page.getByRole('option', { name, exact: true })
const button = (name: string, within: Page | Locator = page) => within.getByRole('button', { name, exact: true })
/**
 * Takes the rows present at this moment without waiting, so callers have to poll.
 */
const namesIn = (pane: Locator) =>
  pane.getByRole('option').evaluateAll((rows) => rows.map(({ ariaLabel }) => ariaLabel))
const told = (text: string) => page.locator('[data-toast]', { hasText: text }).first().waitFor()
const press = (key: string) => page.keyboard.press(key)

async function choose(menu: Locator, entry: string): Promise<void> {
  await menu.click()
  await page.getByRole('menuitem', { name: entry }).click()
}

async function goTo(pane: Locator, path: string): Promise<void> {
  await pane.getByLabel('Path', { exact: true }).fill(path)
  await press('Enter')
}

/**
 * Keys go to whatever has the focus, so typing before the dialog's input has it would reach the
 * file list. A line feed in the text presses Enter.
 */
async function typeInDialog(text: string): Promise<void> {
  await page.locator('[role=dialog] :is(input, [role=textbox]):focus').waitFor()
  await page.keyboard.type(text)
}

test('a host is opened with the keyboard, and a folder with unusual names is dragged into another one', async () => {
  await loaded(page)
  await press('Control+Shift+F')
  await page.getByRole('button', { name: /^web/ }).waitFor()
  await page.keyboard.type('web\n')
  await button('Trust & Continue').click()
  await page.locator('[aria-label="Files on web"]:focus').waitFor()

  await row('site').dragTo(row('www'))
  await told('Uploaded site')
  await button('Show in folder').click()
  // The right pane now shows www, so this opens the uploaded copy and not the local folder.
  await side('right').getByRole('option', { name: 'site' }).dblclick()
  await expect.poll(() => namesIn(side('right'))).toEqual(ODD_NAMES)
})

test('an upload is paused, loses its connection, and continues where it stopped', async () => {
  // The pane is still inside www/site. Waiting for www proves that the home folder is listed
  // before the upload picks its destination.
  await goTo(side('right'), '~')
  await row('www').waitFor()
  await row('big').click()
  await button('Upload').click()
  // While incomplete, the upload has a name that starts with "big." and so differs from the final
  // big. A size above zero means that there is something to continue from.
  await expect
    .poll(() => readdirSync(home).some((name) => name.startsWith('big.') && statSync(join(home, name)).size > 0))
    .toBe(true)
  await button('Pause').click()
  await button('Resume').click()
  // The Pause button is back once the transfer runs again, so the connection is lost during a
  // running upload and not during a paused one.
  await button('Pause').waitFor()
  web.dropConnections()
  line.open()
  await page.getByText('Continued from where it stopped').waitFor()
  await told('Uploaded big')
  await side('right').getByRole('option', { name: 'big', exact: true }).waitFor()
  // Compares all 24,000,000 bytes, since continuing at a wrong offset would leave a gap or repeat
  // a part.
  expect(readFileSync(join(home, 'big')).equals(BIG)).toBe(true)
})

test('dropping a file from a file manager uploads it, and asks if it already exists', async () => {
  const session = await page.context().newCDPSession(page)
  const data = { items: [], files: [join(here, 'notes.txt')], dragOperationsMask: 1 }
  async function drop(): Promise<void> {
    // The position is read for each drop, because the list may have changed since the last one.
    // The offset of 9 puts the pointer inside the row instead of on its corner.
    const { x, y } = (await side('right').getByRole('option', { name: 'big', exact: true }).boundingBox())!
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await session.send('Input.dispatchDragEvent', { type, data, x: x + 9, y: y + 9 })
  }
  await drop()
  await told('Uploaded notes.txt')
  await drop()
  await button('Keep both').click()
  await row('notes (1).txt').waitFor()
})

test('an edited text survives the loss of its connection', async () => {
  await row('notes (1).txt').click()
  await press('Enter')
  await typeInDialog('typed ')
  web.dropConnections()
  await press('Control+S')
  await button('Reconnect', page.getByRole('dialog')).click()
  // The dialog is still open, and role queries skip what is hidden from assistive technology, so
  // the row behind it is found by its attributes and need only be attached. Its presence shows
  // that the folder is listed again before saving.
  await page.locator('[role=option][aria-label=www]').waitFor({ state: 'attached' })
  await button('Save').click()
  await told('Saved notes (1).txt')
  // The caret was at the start: "typed " followed by the uploaded "first\n".
  expect(readFileSync(join(home, 'notes (1).txt'), 'utf8')).toBe('typed first\n')
  await button('Close', page.getByRole('dialog')).click()
})

test('a file is renamed, gets new permissions, and is moved to the trash and restored', async () => {
  const file = join(home, 'kept.txt')
  await row('notes (1).txt').click()
  await press('F2')
  await typeInDialog('kept.txt\n')
  await row('kept.txt').hover()
  await choose(page.getByTitle('Actions for kept.txt'), 'Permissions')
  await page.getByLabel('Octal').fill('640')
  await press('Enter')
  // The mask removes the file type, so a regular file's 0o100640 becomes 0o640. It is polled
  // because pressing Enter does not wait for the server.
  await expect.poll(() => statSync(file).mode & 0o777).toBe(0o640)

  await row('kept.txt').click()
  await press('Delete')
  await button('Move to trash').click()
  await row('kept.txt').waitFor({ state: 'detached' })
  expect(existsSync(file)).toBe(false)
  await choose(button('View options', side('right')), 'Trash')
  await button('Restore').click()
  await page.getByText('The trash is empty.').waitFor()
  await button('Close', page.getByRole('dialog')).click()
  await row('kept.txt').waitFor()
})

test('as administrator, a file that only root can read is copied to a host without an SFTP server', async () => {
  // From here on the login user can no longer list site, which the next steps show first as a
  // refusal and then as administrator.
  runOn(web, 'sudo chown -R root www/site && sudo chmod 700 www/site')
  await goTo(side('right'), join(home, 'www/site'))
  await side('right').getByText('Permission denied').waitFor()
  await choose(button('View options', side('right')), 'Open as administrator')
  await row('www').dblclick()
  await side('right').getByRole('option', { name: 'site' }).waitFor()

  const there = makeFolder(router)
  // Marks the destination: once this row is visible, the left pane has really arrived in the new
  // folder, and the copy cannot go elsewhere.
  writeFileSync(join(there, 'only here'), '')
  await side('left').getByRole('combobox').click()
  await page.getByRole('option', { name: 'router' }).click()
  await button('Trust & Continue').click()
  await page.locator('[aria-label="Files on router"]:focus').waitFor()
  await side('left').getByText('SCP', { exact: true }).waitFor()
  await goTo(side('left'), there)
  await side('left').getByRole('option', { name: 'only here' }).waitFor()
  await row('site').click()
  await button('Copy to other pane').click()
  await told('Copied site')
  // Decoding as latin1 keeps one character per byte, so the invalid byte e9 is compared exactly;
  // UTF-8 would turn it into a replacement character. Sorting removes the differences in directory
  // order between the two folders.
  const bytesOfNames = (folder: string) => readdirSync(join(folder, 'site'), 'latin1').toSorted()
  expect(bytesOfNames(there)).toEqual(bytesOfNames(here))
})
