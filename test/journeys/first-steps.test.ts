/*
 * Takes a new profile from its first passphrase through local and SSH terminals, a split and a
 * lock, and then through killed processes and a damaged database. Every start uses the same
 * profile folder and replaces the shared application and page, so helpers read these variables
 * when called. Terminal tests type into the session that an earlier test left open, and the last
 * tests restart the application after its main process was killed. Most checks read the rendered
 * rows, so commands are written in such a way that their echo is not mistaken for their output.
 */
import { mkdtemp, readFile, readdir, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, vi } from 'vitest'
import { type Application, TEST_PASSPHRASE, startApplication } from '../application/application.ts'
import { descendants, isAlive } from '../system/processes.ts'
import { type SshServer, startSshServer } from '../servers/sshd.ts'
import { asRoot as test } from '../system/as-root.ts'
import { enterAddress, logIn, openLocalShell, rowsOf, shows, typeInTerminal } from '../application/window-steps.ts'

// One person's first steps in the real application. Each test continues where the previous one ended.

let folder: string
let application: Application
let page: Page
let server: SshServer

async function start(): Promise<void> {
  // Without the variable, the window asks for the passphrase.
  application = await startApplication(join(folder, 'profile'), { VELMARCH_TEST_SECRET_PASSPHRASE: undefined })
  page = application.page
}

beforeAll(async () => {
  // Must exist before start(), which puts the profile inside it.
  folder = await mkdtemp(join(tmpdir(), 'velmarch-road-'))
  ;[server] = await Promise.all([startSshServer(), start()])
})
afterAll(async () => {
  await application.end()
  await server.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
})

const type = (text: string) => typeInTerminal(page, text)
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Blank rows stay in the result as empty strings, so its length is the number of rows the terminal
 * shows.
 */
const lines = async () => (await rowsOf(page).locator('> div').allInnerTexts()).map((line) => line.trim())
/**
 * Repeats until the check stops throwing or rejecting. A check that just returns false would count
 * as passed, so use expect or a promise that rejects.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, 30_000)

async function createPassphrase(): Promise<void> {
  // From anything but an application, a screen reader takes the letters for itself.
  await page.getByRole('application').getByLabel('New passphrase', { exact: true }).waitFor()
  // Typed without a click, so this relies on the first field having the focus. Tab leads to the
  // repetition, and the line feed submits both.
  await page.keyboard.type(TEST_PASSPHRASE)
  await page.keyboard.press('Tab')
  await page.keyboard.type(`${TEST_PASSPHRASE}\n`)
}

async function unlock(passphrase: string): Promise<void> {
  // Replaces the content, so a second attempt is not appended to a rejected passphrase.
  await page.getByLabel('Passphrase', { exact: true }).fill(passphrase)
  await page.keyboard.press('Enter')
}

/** Restarts with a damaged database, until the error screen shows. Returns the function that restores the real one. */
async function startDamaged(): Promise<() => Promise<void>> {
  await application.end()
  const [profile, aside] = [join(folder, 'profile'), await mkdtemp(join(folder, 'aside-'))]
  // The prefix also catches files that the database keeps beside itself under a longer name. They
  // belong to the same state and have to move with it.
  const files = (await readdir(profile)).filter((name) => name.startsWith('velmarch.db'))
  // Both folders are within one parent, so a rename suffices. On the way back it replaces the
  // damaged velmarch.db.
  const move = async (from: string, to: string) => {
    for (const name of files) await rename(join(from, name), join(to, name))
  }
  await move(profile, aside)
  // 16 characters repeated 512 times make 8192 bytes of plain text.
  await writeFile(join(profile, 'velmarch.db'), 'not a database, '.repeat(512))
  await start()
  await unlock(TEST_PASSPHRASE)
  await page.getByText('velmarch.db, is damaged').waitFor()
  return () => move(aside, profile)
}

/** Waits until the shell has as many rows as the window shows, and returns their number. */
async function agreedRows(): Promise<number> {
  // A new size reaches the shell with a delay, so each attempt asks again. With 24 rows shown, the
  // output must start with "24 ", and the space keeps 24 from matching a longer number such as
  // 240.
  await eventually(async () => {
    await type('clear; stty size\n')
    await shows(page, /^\d+ \d+\s*$/)
    const shown = await lines()
    expect(shown[0]).toMatch(new RegExp(`^${shown.length} `))
  })
  return (await lines()).length
}

test('a first start asks for a passphrase, and then shows the hosts', async () => {
  await createPassphrase()
  await page.getByRole('heading', { name: 'No hosts yet' }).waitFor()
  // Ports end at 65535, so this address is refused with a hint at the expected form.
  await enterAddress(page, 'web:99999')
  await page.getByText('Enter [user@]host[:port]').waitFor()
})

test('a local shell works with colours and UTF-8', async () => {
  await openLocalShell(page)
  await type("printf '\\033[31m%s\\033[0m\\n' 'grün ✓'\n")
  // Code 31 selects colour 1. The echoed command contains the same word, but without this class.
  await page.locator('.xterm-fg-1', { hasText: 'grün' }).waitFor()
  await shows(page, /^grün.✓\s*$/)
  await type('exit 3\n')
  await page.getByText('closed it with exit status 3').waitFor()
  await page.locator('main').getByRole('button', { name: 'Close', exact: true }).click()
})

test('an SSH server is connected after accepting its key and entering the password, in the size of the pane', async () => {
  await logIn(page, server)
  const before = await agreedRows()
  await page.setViewportSize({ width: 1200, height: 600 })
  // Wait for the window to change first: until then the old size would still agree with the shell,
  // and agreedRows would return too early.
  await eventually(async () => expect((await lines()).length).toBeLessThan(before))
  const inSmallWindow = await agreedRows()
  await page.keyboard.press('Control+-')
  await eventually(async () => expect((await lines()).length).toBeGreaterThan(inSmallWindow))
  await agreedRows()
})

test('vim and top use the whole screen and restore it', async () => {
  // The shell joins be''fore to "before", so a row starting with that word is output and not the
  // typed command. The other split words below work alike. The file is empty, so vim fills the
  // rows below the first with tildes.
  await type("clear; file=$(mktemp); echo be''fore; vim -u NONE -n $file\n")
  await shows(page, /^~/)
  await type('ihello from vim')
  await page.keyboard.press('Escape')
  await type(':wq\n')
  // This was printed before vim started, so seeing it again means that the earlier screen is back.
  await shows(page, /^before/)
  // Upper case tells the saved file's content from the text typed in vim.
  await type('tr a-z A-Z < $file; rm $file\n')
  await shows(page, 'HELLO FROM VIM')
  await type("top; echo af''ter\n")
  await shows(page, 'load average')
  await type('q')
  await shows(page, /^after/)
})

test('a dropped connection is reported, and restored with its text', async () => {
  await type("clear; echo ke''pt\n")
  await shows(page, /^kept/)
  // Later than the pause after which keys are no longer taken for the end of a lost line.
  await type('sleep 3; kill -9 $PPID\n')
  // The shell's parent served this connection, so killing it cuts the session from the server's
  // side. No key is pressed until the pane has reconnected by itself.
  await page.getByRole('region', { name: /^Connecting to/ }).waitFor()
  await page.getByText(/^Reconnected in/).waitFor()
  await type("echo ag''ain\n")
  await shows(page, /^again/)
  await shows(page, /^kept/)
})

test('a split opens a second session, and the focus moves between both', async () => {
  await page.keyboard.press('Control+Shift+E')
  // Index 1 is the new pane. Its prompt has to be there before the keys are typed.
  await rowsOf(page).nth(1).getByText('$').waitFor()
  await type("echo ri''ght\n")
  await rowsOf(page).nth(1).getByText('right').waitFor()
  await page.keyboard.press('Control+Alt+ArrowLeft')
  await type("echo le''ft\n")
  await rowsOf(page).nth(0).getByText('left').waitFor()
  await page.keyboard.press('Control+Shift+W')
})

test('after a crash of the core, the pane reports it and gets a new session', async () => {
  await openLocalShell(page)
  await page.keyboard.type('unfinished')
  await shows(page, /[$#] unfinished/)
  await page.keyboard.press('Control+Shift+K')
  // All rows joined must be just the prompt and the unsent word, so everything above is gone.
  await eventually(async () => expect((await lines()).join('')).toMatch(/^\S+[$#] unfinished$/))
  // SIGKILL leaves the core no chance to say goodbye. It is recognised by its command line among
  // the application's descendants.
  process.kill(descendants(application.pid).find(({ line }) => line.includes('core/main.ts'))!.pid, 'SIGKILL')
  await page.getByText('The connection to Local terminal was lost').waitFor()
  await button('Try again').click()
  await shows(page, /[$#]\s*$/)
})

test('nothing is shown and no key works while locked; output of that time appears afterwards, in order', async () => {
  const [go, done] = [join(folder, 'go'), join(folder, 'done')]
  // The loop holds the output back until the file go exists, which is created after locking. The
  // file done appears after the last number, so all 20 lines are printed while the window is
  // locked.
  await type(`clear; echo wai''ting; until [ -e ${go} ]; do sleep 0.1; done; seq 20; echo > ${done}\n`)
  await shows(page, /^waiting/)
  await page.keyboard.press('Control+Alt+L')
  await page.getByRole('dialog', { name: 'Velmarch is locked' }).waitFor()
  await writeFile(go, '')
  await eventually(() => readFile(done))

  for (const key of ['Control+K', 'Control+L', 'Control+Shift+E', 'Control+Shift+W']) await page.keyboard.press(key)
  expect(await rowsOf(page).isVisible()).toBe(false)
  await unlock('not the passphrase')
  await page.getByText('Incorrect passphrase').waitFor()
  await unlock(TEST_PASSPHRASE)

  await shows(page, /^20\s*$/)
  // Row 0 holds "waiting", so rows 1 to 20 must be the numbers "1" to "20", without gaps or
  // repeats.
  expect((await lines()).slice(1, 21)).toEqual(Array.from({ length: 20 }, (_, at) => String(at + 1)))
  expect([await page.getByRole('tab').count(), await rowsOf(page).count()]).toEqual([1, 1])
  await type("echo fo''cused\n")
  await shows(page, /^focused/)
})

test('no process is left after the main process was killed', async () => {
  // Collected before the kill, because orphans get another parent and could no longer be found as
  // descendants. The minimum below keeps an empty list from passing.
  const processes = descendants(application.pid)
  expect(processes.length).toBeGreaterThan(3)
  process.kill(application.pid, 'SIGKILL')
  await eventually(() => expect(processes.filter(({ pid }) => isAlive(pid))).toEqual([]))
})

test('a damaged profile shows the reason, and opens again after its files are restored', async () => {
  // The application stays on its error screen while the files return, so "Try again" has to open
  // them without a restart.
  const mend = await startDamaged()
  await mend()
  await button('Try again').click()
  await unlock(TEST_PASSPHRASE)
  // The host's key is still known.
  await enterAddress(page, `${server.username}@${server.host}:${server.port}`)
  await page.getByRole('group', { name: 'Password for' }).waitFor()
})

test('a profile that cannot be repaired is moved aside for a new one', async () => {
  // The restoring function is not used: the real files stay aside, and the application has to deal
  // with the damaged one.
  await startDamaged()
  await button('Start with a new empty profile').click()
  await button('Move them and start empty').click()
  await page.getByText(/unopened-profile-/).waitFor()
  await button('Continue').click()
  await createPassphrase()
  await openLocalShell(page)
})
