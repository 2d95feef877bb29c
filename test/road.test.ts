/*
 * Drives a started application through its page, as a person would, with one application and one
 * SSH server shared by all tests. Addresses and commands go in through connect and the keyboard,
 * and answers are polled from the text of the terminal rows, since output arrives at its own pace.
 * The order of the tests counts: the last one kills the main process, so a test placed after it
 * would have no application to use.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type Application, startApplication } from './application.ts'
import { descendants, isAlive } from './processes.ts'
import { type SshServer, TEST_PASSWORD, startSshServer } from './sshd.ts'

let application: Application
let server: SshServer

beforeAll(async () => {
  ;[application, server] = await Promise.all([startApplication(), startSshServer()])
})
afterAll(async () => {
  await application.end()
  await server.stop()
})

const screen = () => application.page.locator('.xterm-rows').innerText()
const shows = (text: string | RegExp) => vi.waitFor(async () => expect(await screen()).toMatch(text), 10_000)

async function connect(address: string): Promise<void> {
  await application.page.getByLabel('Address').fill(address)
  await application.page.keyboard.press('Enter')
}

test('a local shell answers, in colour, at the size of the window', async () => {
  const { page } = application
  await connect('')
  await shows(/[$#]/)
  await page.keyboard.type("stty size; printf '\\033[31m%s\\033[0m\\n' grün\n")
  await shows(/^\d+ \d+$/m)
  const [rows] = /^\d+(?= \d+$)/m.exec(await screen())!
  expect(await page.locator('.xterm-rows > div').count()).toBe(Number(rows))
  expect(await page.locator('.xterm-fg-1', { hasText: 'grün' }).count()).toBe(1)
})

test('an SSH server is reached once its key and the password are right, and comes back when the link is cut', async () => {
  const { page } = application
  await connect(`${server.username}@${server.host}:${server.port}`)
  const question = page.getByRole('dialog')
  await question.getByText('SHA256:').waitFor()
  await question.getByRole('button', { name: 'Trust and connect' }).click()
  await question.getByLabel('Password').fill(TEST_PASSWORD)
  await page.keyboard.press('Enter')
  await shows(/\$/)
  await page.keyboard.type('kill -9 $PPID\n')
  await vi.waitFor(() => expect(server.accepted()).toBe(2), 10_000)
  // The first prompt may still be on the screen, so a $ counts only after the echoed command. [^]
  // also matches line breaks.
  await shows(/\$PPID[^]*\$/)
  expect(await question.count()).toBe(0)
})

test('the core may die: the window says so, and the next terminal has a new one', async () => {
  const core = descendants(application.pid).find(({ line }) => line.includes('core/main.ts'))!
  await connect('')
  await shows(/[$#]/)
  process.kill(core.pid, 'SIGKILL')
  await application.page.getByRole('button', { name: 'Connect again' }).click()
  await shows(/[$#]/)
})

test('nothing stays behind when the main process is killed', async () => {
  // Listed before the kill, because orphans lose their link to the parent. The minimum keeps an
  // empty list from passing the test.
  const processes = descendants(application.pid)
  expect(processes.length).toBeGreaterThan(3)
  process.kill(application.pid, 'SIGKILL')
  await vi.waitFor(() => expect(processes.filter(({ pid }) => isAlive(pid))).toEqual([]), 10_000)
})
