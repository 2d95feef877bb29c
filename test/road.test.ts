import { execFileSync } from 'node:child_process'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type Application, startApplication } from './application.ts'

let application: Application

beforeAll(async () => {
  execFileSync('vite', ['build', '--logLevel', 'error'])
  application = await startApplication()
}, 60_000)
afterAll(() => application.end())

const screen = () => application.page.locator('.xterm-rows').innerText()

test('a local shell answers, in colour, at the size of the window', async () => {
  const { page } = application
  await page.getByRole('button', { name: 'Connect' }).click()
  await vi.waitFor(async () => expect(await screen()).toMatch(/[$#]/), 10_000)
  await page.keyboard.type("stty size; printf '\\033[31m%s\\033[0m\\n' grün\n")
  await vi.waitFor(async () => expect(await screen()).toMatch(/^\d+ \d+$/m), 5000)
  const [rows] = /^\d+(?= \d+$)/m.exec(await screen())!
  expect(await page.locator('.xterm-rows > div').count()).toBe(Number(rows))
  expect(await page.locator('.xterm-fg-1', { hasText: 'grün' }).count()).toBe(1)
})
