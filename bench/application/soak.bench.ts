// Connects, prints, copies and closes again and again: the resident size of every process, file descriptors and the
// number of processes must return to their initial level. VELMARCH_MINUTES sets the duration.
import { existsSync, mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { invokeIn, startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { showHosts, shows } from '../../test/application/window-steps.ts'
import { hostRecords } from '../../test/core/sessions.ts'
import { homeOf, startSshServer } from '../../test/servers/sshd.ts'
import { descendants } from '../../test/system/processes.ts'

const MINUTES = Number(process.env['VELMARCH_MINUTES'] ?? 5)
/** The first rounds load screens, compile code and fill caches. */
const WARM_UP = 10
const COPIED_BYTES = 50_000_000
/** 23 MB. */
const PRINTED_LINES = 3_000_000
const REPORTS = 6

buildPage()
const here = mkdtempSync(join(tmpdir(), 'velmarch-hour-'))
writeFileSync(join(here, 'big'), Buffer.alloc(COPIED_BYTES, 'x'))
const [application, server] = await Promise.all([startApplication(), startSshServer()])
const { page, pid } = application
const devtools = await page.context().newCDPSession(page)
const press = (keys: string) => page.keyboard.press(keys)
const tabs = () => page.getByRole('banner').getByRole('tab')

try {
  const [vault] = await invokeIn(page, 'vaults.list')
  const { key, host } = hostRecords(server, vault!)
  for (const entity of [key, { ...host, label: 'web' }]) await invokeIn(page, 'entities.save', { entity })
  await invokeIn(page, 'settings.set', { patch: { 'sftp.downloadDir': here, 'terminal.connectPace': 'off' } })
  await page.waitForFunction('window.__velmarchTest?.ready()')
  await connect()
  await page.getByRole('button', { name: 'Trust & Continue' }).click()
  await closeShell()

  for (let count = 0; count < WARM_UP; count++) await round()
  await report('after the first rounds')
  const end = Date.now() + MINUTES * 60_000
  const pause = (MINUTES * 60_000) / REPORTS
  let [rounds, reportAt] = [0, Date.now() + pause]
  for (; Date.now() < end; rounds++) {
    await round()
    if (Date.now() < reportAt) continue
    await report(`after ${rounds + 1} more`)
    reportAt += pause
  }
  await report(`after ${rounds} more`)
} finally {
  await application.end()
  await server.stop()
  rmSync(here, { recursive: true })
}

async function round(): Promise<void> {
  await connect()
  await shows(page, /\$/)
  await page.keyboard.type(`seq ${PRINTED_LINES}; echo do''ne\n`)
  await shows(page, /^done/)
  await copy()
  await closeShell()
}

async function connect(): Promise<void> {
  await showHosts(page)
  await press('Control+K')
  await page.getByRole('combobox').fill('web')
  await page.getByRole('option', { name: /^web/ }).first().click()
}

async function closeShell(): Promise<void> {
  await shows(page, /\$/)
  await page.keyboard.type('exit\n')
  await page.getByText('Session ended').first().waitFor()
  await press('Control+Shift+W')
  await tabs().first().waitFor({ state: 'detached' })
}

async function copy(): Promise<void> {
  await press('Control+Shift+F')
  await page.getByPlaceholder('Search hosts').fill('web')
  await press('Enter')
  await page.getByRole('option', { name: 'big', exact: true }).first().click()
  await page.getByRole('button', { name: 'Upload', exact: true }).click()
  await page.locator('[data-toast]', { hasText: 'Uploaded big' }).first().waitFor()
  rmSync(join(homeOf(server), 'big'))
  await press('Control+Shift+W')
}

async function report(name: string): Promise<void> {
  const { nodes, jsEventListeners } = await devtools.send('Memory.getDOMCounters')
  const below = descendants(pid)
  const core = below.find(({ line }) => line.includes('core/main.ts'))!.pid
  const sizes = [{ pid, line: 'main' }, ...below].map((each) => `${nameOf(each.line)} ${megabytes(each.pid)}`)
  console.log(
    [
      name.padEnd(24),
      `${sizes.join(', ')} MB`,
      `descriptors ${descriptors(pid)} and ${descriptors(core)}`,
      `${nodes} nodes, ${jsEventListeners} listeners`,
    ].join('; '),
  )
}

function nameOf(line: string): string {
  if (line.includes('core/main.ts')) return 'core'
  return /--type=(\S+)/.exec(line)?.[1] ?? basename(line.split(' ')[0]!)
}

/** Resident: heaps of workers and garbage that nobody collects count as well. */
function megabytes(process: number): string {
  // A helper may have ended since it was listed.
  const status = existsSync(`/proc/${process}`) ? readFileSync(`/proc/${process}/status`, 'utf8') : ''
  return (Number(/VmRSS:\s*(\d+)/.exec(status)?.[1] ?? 0) / 1000).toFixed(0)
}

function descriptors(process: number): number {
  return readdirSync(`/proc/${process}/fd`).length
}
