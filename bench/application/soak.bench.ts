// Connects, prints, copies and closes again and again: memory, file descriptors and processes must return to their
// initial level. VELMARCH_MINUTES sets the duration.
import { mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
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
const PRINTED_LINES = 300_000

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
  let [rounds, reportAt] = [0, Date.now() + 600_000]
  for (; Date.now() < end; rounds++) {
    await round()
    if (Date.now() < reportAt) continue
    await report(`after ${rounds + 1} more`)
    reportAt += 600_000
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
  await devtools.send('HeapProfiler.collectGarbage')
  const { usedSize } = await devtools.send('Runtime.getHeapUsage')
  const { nodes, jsEventListeners } = await devtools.send('Memory.getDOMCounters')
  const below = descendants(pid)
  const core = below.find(({ line }) => line.includes('core/main.ts'))!.pid
  console.log(
    [
      name.padEnd(24),
      `main ${megabytes(pid)} MB, ${descriptors(pid)} descriptors`,
      `core ${megabytes(core)} MB, ${descriptors(core)} descriptors`,
      `page ${(usedSize / 1e6).toFixed(1)} MB, ${nodes} nodes, ${jsEventListeners} listeners`,
      `${below.length} processes`,
    ].join('; '),
  )
}

function megabytes(process: number): string {
  return (Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${process}/status`, 'utf8'))![1]) / 1000).toFixed(0)
}

function descriptors(process: number): number {
  return readdirSync(`/proc/${process}/fd`).length
}
