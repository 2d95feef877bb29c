// The time from the start of the installed program to a window that shows its frame and has its hosts, compared with
// the bare browser; and the memory of the main process with idle sessions.
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Page, chromium } from 'playwright'
import { findBrowser } from '../../app/desktop/browser.ts'
import { createShell } from '../../app/desktop/chromium-shell.ts'
import { profilePaths } from '../../app/main/profile/paths.ts'
import { openSafeStorageSecrets, readSecretsFile } from '../../app/main/profile/secrets-file.ts'
import { invokeIn, startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { startDesktop, startKeyring } from '../../test/desktop/private-desktop.ts'
import { openApp } from '../../test/profile/profile.ts'
import { hostIn } from '../../test/profile/records.ts'
import { eventually, hostRecords, openRequest } from '../../test/core/sessions.ts'
import { startSshServer } from '../../test/servers/sshd.ts'

const RUNS = 3
/** On a busy machine, the first paint alone can take four seconds. */
const UNDISTURBED_MS = 6000
const SESSIONS = 16

const PROGRAM = 'dist/package/usr/lib/velmarch/app/main/main.js'

buildPage()
execFileSync(process.execPath, ['scripts/package.ts'], { stdio: 'inherit' })
// With a keyring, as on most computers, so that no passphrase is needed.
const desktop = await startDesktop()
const { DBUS_SESSION_BUS_ADDRESS } = process.env
await startKeyring(desktop)
const paths = profilePaths(join(desktop.home, 'velmarch'))
mkdirSync(paths.dir)

const [bare = 0] = await medians(async () => {
  const begin = performance.now()
  const browser = await chromium.launch({ executablePath: findBrowser(), headless: false })
  await (await browser.newPage()).setContent('drawn')
  const taken = performance.now() - begin
  await browser.close()
  return [taken]
})
console.log(`bare browser        ${seconds(bare)}`)
try {
  report('no hosts', await medians(timeStart))
  console.log(`${SESSIONS} idle sessions    ${await megabytesWithSessions()} MB (bar: 200 MB)`)
  await addHosts(20_000)
  report('20,000 hosts', await medians(timeStart))
} finally {
  await desktop.end()
}

function start() {
  // An installed program takes no other setting for where its profile lies.
  const settings = { DBUS_SESSION_BUS_ADDRESS, XDG_CONFIG_HOME: desktop.home }
  return startApplication(paths.dir, settings, UNDISTURBED_MS, PROGRAM)
}

async function timeStart(): Promise<number[]> {
  const application = await start()
  try {
    return (await timesOf(application.page)).map((time) => time - application.startedAt)
  } finally {
    await application.end()
  }
}

/**
 * Measured by the page's own clock, because the page must not be disturbed: its first paint, and the end of its last
 * long frame. With many hosts, that is the frame in which their list arrives.
 */
async function timesOf(page: Page): Promise<number[]> {
  await page.getByTestId('sidebar').waitFor()
  return page.evaluate(`(() => {
    const [paint] = performance.getEntriesByName('first-contentful-paint')
    const ends = performance.getEntriesByType('long-animation-frame').map((frame) => frame.startTime + frame.duration)
    return [paint.startTime, Math.max(paint.startTime, ...ends)].map((time) => performance.timeOrigin + time)
  })()`)
}

async function megabytesWithSessions(): Promise<number> {
  const [application, server] = await Promise.all([start(), startSshServer()])
  const { page, pid } = application
  try {
    const [vault] = await invokeIn(page, 'vaults.list')
    const { key, host } = hostRecords(server, vault!)
    for (const entity of [key, host]) await invokeIn(page, 'entities.save', { entity })
    await page.evaluate(`
      globalThis.ready = new Set()
      velmarch.on('session.state', ({ sessionId, state }) => state === 'ready' && ready.add(sessionId))`)
    for (let count = 1; count <= SESSIONS; count++) {
      await invokeIn(page, 'session.open', { ...openRequest({ hostId: host.id }), paneId: `pane ${count}` })
      if (count === 1) {
        // The question comes as a notice while a field has the focus.
        await page.getByRole('button', { name: /^Answer/ }).click()
        await page.getByRole('button', { name: 'Trust & Continue' }).click()
      }
      await eventually(() => page.evaluate(`ready.size === ${count}`))
    }
    return Math.round((Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1]) * 1024) / 1e6)
  } finally {
    await application.end()
    await server.stop()
  }
}

async function addHosts(count: number): Promise<void> {
  const { secrets: keyring } = createShell({ name: 'velmarch', resources: '' })
  const secrets = await openSafeStorageSecrets(paths.secrets, await readSecretsFile(paths.secrets), keyring)
  const app = await openApp(paths.db, { secrets })
  const vault = await app.vaults.personal()
  await app.entities.transaction(async (entities) => {
    for (let n = 0; n < count; n++)
      await entities.save(hostIn(vault, { label: `web ${n}`, address: `web${n}.example.com` }))
  })
  await app.close()
}

/** The median of each value. The first run fills caches and is not counted. */
async function medians(measure: () => Promise<number[]>): Promise<number[]> {
  const first = await measure()
  const runs: number[][] = []
  for (let run = 0; run < RUNS; run++) runs.push(await measure())
  return first.map((_, at) => runs.map((figures) => figures[at]!).toSorted((a, b) => a - b)[RUNS >> 1]!)
}

function report(name: string, [painted = 0, settled = 0]: number[]): void {
  const ratio = `${(painted / bare).toFixed(2)} of the bare browser (bar: 1.5)`
  console.log(`${name.padEnd(20)}${seconds(painted)}, ${ratio}; all loaded ${seconds(settled)}`)
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(2)} s`
}
