// Weeks of use in an hour: beside 16 terminals that stay open, one connects, prints, copies and closes again and again.
// All are logged, one is recorded, a forward carries data, and another device of the account takes part in each round. The
// resident size of every process, file descriptors and the number of processes must return to their initial level, also
// after 100 tabs were opened and closed. VELMARCH_MINUTES sets the duration.
//
// Each report gives the sizes at work and at rest. What grows only at work is garbage that was not yet collected. What
// grows at rest as well is kept, and the page's own figures tell where.
import { existsSync, mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { Page } from 'playwright'
import { newId } from '#core-model/ids'
import { defaultSettings } from '#core-model/settings/settings'
import { invokeIn, startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { loaded, showHosts, shows, typeInTerminal } from '../../test/application/window-steps.ts'
import { eventually, hostRecords } from '../../test/core/sessions.ts'
import { startAccountServerProcess } from '../../test/servers/account-server-process.ts'
import { startEcho } from '../../test/servers/echo.ts'
import { hostIn } from '../../test/profile/records.ts'
import { homeOf, startSshServer } from '../../test/servers/sshd.ts'
import { descendants } from '../../test/system/processes.ts'

const MINUTES = Number(process.env['VELMARCH_MINUTES'] ?? 5)
/** The first rounds load screens, compile code and fill caches. */
const WARM_UP = 8
const COPIED_BYTES = 50_000_000
/** 23 MB. */
const PRINTED_LINES = 3_000_000
const FORWARDED_BYTES = 10_000_000
const KEPT_TERMINALS = 16
const USED_TERMINALS = 4
const OPENED_TABS = 100
const REPORTS = 12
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
const [application, other, server, echo, accounts] = await Promise.all([
  startApplication(undefined, { SHELL: '/bin/sh' }),
  startApplication(),
  startSshServer(),
  startEcho(),
  startAccountServerProcess(join(here, 'accounts')),
])
const { page, pid } = application
// A busy machine must not end an hour's run.
page.setDefaultTimeout(120_000)
const devtools = await page.context().newCDPSession(page)
const press = (keys: string) => page.keyboard.press(keys)
const tabs = () => page.getByRole('banner').getByRole('tab')
let rounds = 0

try {
  const person = { serverUrl: accounts.url, email: 'ada@example.com', password: 'correct horse battery' }
  await invokeIn(page, 'account.signup', { ...person, name: 'Ada' })
  await invokeIn(other.page, 'account.login', person)
  const [vault] = await invokeIn(page, 'vaults.list')
  const { key, host } = hostRecords(server, vault!, { metricsStrip: true, shellIntegration: true })
  const kept = { ...host, id: newId(), label: 'kept' }
  const rule = await echo.ruleVia(kept, 'local')
  const renamed = hostIn(vault!)
  for (const entity of [key, { ...host, label: 'web' }, kept, rule]) await invokeIn(page, 'entities.save', { entity })
  await invokeIn(page, 'settings.set', { patch: { 'sftp.downloadDir': here, 'terminal.connectPace': 'off' } })
  await invokeIn(page, 'logs.setVaultLogging', { vaultId: vault!.id, enabled: true })
  await loaded(page)

  await connect('kept')
  await page.getByRole('button', { name: 'Trust & Continue' }).click()
  await shows(page, /\$/)
  await record()
  await fillScrollback()
  for (let count = 1; count < KEPT_TERMINALS; count++) {
    await press('Control+Shift+D')
    await tabs().nth(count).waitFor()
    await shows(page, /\$/)
    await fillScrollback()
  }
  await invokeIn(page, 'fwd.start', { ruleId: rule.id })

  for (let count = 0; count < WARM_UP; count++) await round()
  await openTabs()
  await report(`after the first rounds and ${OPENED_TABS} tabs`)
  const end = Date.now() + MINUTES * 60_000
  const pause = (MINUTES * 60_000) / REPORTS
  let reportAt = Date.now() + pause
  while (Date.now() < end) {
    await round()
    if (Date.now() < reportAt) continue
    await report(`after ${rounds - WARM_UP} more`)
    reportAt += pause
  }
  await openTabs()
  await report(`after another ${OPENED_TABS} tabs`)

  /** Types in some of the terminals, changes a record on both devices, and connects to another host. */
  async function round(): Promise<void> {
    rounds++
    for (let count = 0; count < USED_TERMINALS; count++) {
      await tabs()
        .nth((rounds * USED_TERMINALS + count) % KEPT_TERMINALS)
        .click()
      await typeInTerminal(page, `ls -l /etc; echo round ''${rounds}\n`)
      await shows(page, `round ${rounds}`)
    }
    await echo.through(rule, Buffer.alloc(FORWARDED_BYTES))
    await rename(page, other.page)
    await rename(other.page, page)

    await connect('web')
    await shows(page, /\$/)
    await page.keyboard.type(`seq ${PRINTED_LINES}; echo do''ne\n`)
    await shows(page, /^done/)
    await copy()
    await page.getByRole('tab', { name: /^web/ }).click()
    await closeShell()
  }

  async function rename(from: Page, to: Page): Promise<void> {
    const label = `renamed ${newId()}`
    await invokeIn(from, 'entities.save', { entity: { ...renamed, label } })
    await eventually(async () => {
      const seen = await invokeIn(to, 'entities.get', { id: renamed.id })
      return seen?.type === 'host' && seen.label === label
    })
  }
} finally {
  await Promise.all([application.end(), other.end(), server.stop(), accounts.stop()])
  echo.stop()
  rmSync(here, { recursive: true })
}

async function record(): Promise<void> {
  const sessionId = page.evaluate<string>(
    `new Promise((resolve) => velmarch.on('session.data', ({ sessionId }) => resolve(sessionId)))`,
  )
  await press('Enter')
  await invokeIn(page, 'session.recording.start', { sessionId: await sessionId, input: false })
}

/** Otherwise the window would grow until each terminal has printed as much. */
async function fillScrollback(): Promise<void> {
  await typeInTerminal(page, `seq ${2 * defaultSettings().scrollback}; echo fi''lled\n`)
  await shows(page, 'filled')
}

/** Each with a shell of this computer. */
async function openTabs(): Promise<void> {
  // New tabs open beside the current one, and are closed from the right.
  await tabs().last().click()
  await showHosts(page)
  for (let count = 0; count < OPENED_TABS; count++) {
    await press(count === 0 ? 'Control+L' : 'Control+Shift+D')
    await tabs()
      .nth(KEPT_TERMINALS + count)
      .waitFor()
    await shows(page, /[$#]/)
  }
  for (let count = OPENED_TABS; count > 0; count--) {
    await press('Control+Shift+W')
    await tabs()
      .nth(KEPT_TERMINALS + count - 1)
      .waitFor({ state: 'detached' })
  }
}

async function connect(label: string): Promise<void> {
  await showHosts(page)
  await press('Control+K')
  await page.getByRole('combobox').fill(label)
  await page
    .getByRole('option', { name: new RegExp(`^${label}`) })
    .first()
    .click()
}

async function closeShell(): Promise<void> {
  await shows(page, /\$/)
  await page.keyboard.type('exit\n')
  await page.getByText('Session ended').first().waitFor()
  await press('Control+Shift+W')
  await tabs().nth(KEPT_TERMINALS).waitFor({ state: 'detached' })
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
