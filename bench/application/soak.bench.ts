// Connects, prints, copies and closes again and again: the resident size of every process, file descriptors and the
// number of processes must return to their initial level. VELMARCH_MINUTES sets the duration.
//
// Each report gives the sizes at work and at rest. What grows only at work is garbage that was not yet collected. What
// grows at rest as well is kept, and the page's own figures tell where.
import { existsSync, mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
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
/** Idle processes look for garbage every ten seconds. */
const REST_MS = 25_000

/** The scripts' heaps, the document, buffers, and what the browser allocates for them. */
const PAGE_PARTS = ['v8/main', 'v8/workers', 'blink_gc', 'partition_alloc', 'malloc', 'cc', 'skia', 'shared_memory']

interface Dump {
  args: { dumps?: { allocators?: Record<string, { attrs: { size?: { value: string } } }> } }
}

buildPage()
const here = mkdtempSync(join(tmpdir(), 'velmarch-hour-'))
writeFileSync(join(here, 'big'), Buffer.alloc(COPIED_BYTES, 'x'))
const [application, server] = await Promise.all([startApplication(), startSshServer()])
const { page, pid } = application
// A busy machine must not end an hour's run.
page.setDefaultTimeout(120_000)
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
  const success = page.locator('[data-toast]', { hasText: 'Uploaded big' }).first()
  await success.waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Upload', exact: true }).click()
  await success.waitFor()
  rmSync(join(homeOf(server), 'big'))
  await press('Control+Shift+W')
}

async function report(name: string): Promise<void> {
  console.log(`${name}\n  at work  ${sizes()}`)
  await delay(REST_MS)
  await devtools.send('HeapProfiler.collectGarbage')
  const { nodes, jsEventListeners } = await devtools.send('Memory.getDOMCounters')
  const core = descendants(pid).find(({ line }) => line.includes('core/main.ts'))!.pid
  console.log(`  at rest  ${sizes()}`)
  console.log(`  the page ${await pageMemory()}; ${nodes} nodes, ${jsEventListeners} listeners`)
  console.log(`  open     ${descriptors(pid)} files of main, ${descriptors(core)} of core`)
}

function sizes(): string {
  const all = [{ pid, line: 'main' }, ...descendants(pid)]
  return `${all.map((each) => `${nameOf(each.line)} ${megabytes(each.pid)}`).join(', ')} MB`
}

/** Where the page's process has its memory, by the browser's own account. */
async function pageMemory(): Promise<string> {
  const browser = await page.context().browser()!.newBrowserCDPSession()
  const dumps: Dump[] = []
  browser.on('Tracing.dataCollected', ({ value }) => dumps.push(...(value as unknown as Dump[])))
  const complete = new Promise((resolve) => browser.once('Tracing.tracingComplete', resolve))
  const traceConfig = {
    includedCategories: ['disabled-by-default-memory-infra'],
    excludedCategories: ['*'],
    memoryDumpConfig: {},
  }
  await browser.send('Tracing.start', { traceConfig })
  await browser.send('Tracing.requestMemoryDump', { levelOfDetail: 'detailed' })
  await browser.send('Tracing.end')
  await complete
  await browser.detach()
  const sizeIn = ({ args }: Dump, part: string) =>
    parseInt(args.dumps?.allocators?.[part]?.attrs.size?.value ?? '0', 16)
  // The browser keeps a second, nearly empty one in reserve.
  const [dump] = dumps.toSorted((a, b) => sizeIn(b, 'v8/main') - sizeIn(a, 'v8/main'))
  return PAGE_PARTS.map((part) => `${part} ${(sizeIn(dump!, part) / 1e6).toFixed(1)}`).join(', ')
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
