// From the start of the program to a window that shows its frame and holds its hosts, against the bare browser.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { type Page, chromium } from 'playwright'
import { findBrowser } from '../app/desktop/browser.ts'
import { createShell } from '../app/desktop/chromium-shell.ts'
import { profilePaths } from '../app/main/profile/paths.ts'
import { openSafeStorageSecrets, readSecretsFile } from '../app/main/profile/secrets-file.ts'
import { startApplication } from '../test/application.ts'
import buildPage from '../test/build-page.ts'
import { startDesktop } from '../test/desktop/private-desktop.ts'
import { openApp } from '../test/profile.ts'
import { hostIn } from '../test/records.ts'

const RUNS = 5

buildPage()
// With a keyring, as most people have one: nobody types a passphrase.
const desktop = await startDesktop()
const { DBUS_SESSION_BUS_ADDRESS } = process.env
// The daemon reads the password from its input up to the end, so the input has to be closed for
// the keyring to unlock.
desktop.start('gnome-keyring-daemon', '--foreground', '--components=secrets', '--unlock').stdin!.end('password')
const listNames = ['--print-reply', '--dest=org.freedesktop.DBus', '/', 'org.freedesktop.DBus.ListNames']
// The daemon takes a moment to register on the bus. A start before that would find no keyring and
// measure another path.
while (!spawnSync('dbus-send', listNames).stdout.includes('org.freedesktop.secrets')) await delay(50)
const paths = profilePaths(join(desktop.home, 'profile'))

/**
 * Closing the browser lies outside the measured span. The value has to exist before the first
 * report, which divides by it.
 */
const bare = await median(async () => {
  const begin = performance.now()
  const browser = await chromium.launch({ executablePath: findBrowser(), headless: false })
  await (await browser.newPage()).setContent('drawn')
  const taken = performance.now() - begin
  await browser.close()
  return taken
})
console.log(`bare browser        ${(bare / 1000).toFixed(2)} s`)
// The order matters, as both measurements use the same profile: first without added hosts, then
// with the 20,000 that addHosts puts in.
try {
  report('no hosts', await median(timeStart), 1.5)
  await addHosts(20_000)
  report('20,000 hosts', await median(timeStart), 2.5)
} finally {
  await desktop.end()
}

/**
 * Ends the application even if measuring fails, so that the next run, or addHosts, does not meet
 * one that still has the profile open.
 */
async function timeStart(): Promise<number> {
  const application = await startApplication(paths.dir, { DBUS_SESSION_BUS_ADDRESS, VELMARCH_E2E: '' })
  try {
    // Both are milliseconds since 1970, one taken in the page and one outside, so they can be
    // subtracted.
    return (await usableAt(application.page)) - application.startedAt
  } finally {
    await application.end()
  }
}

/** By the page's own clock, since a test attaches late: its first paint, and a listing of the hosts on top. */
async function usableAt(page: Page): Promise<number> {
  await page.getByTestId('sidebar').waitFor()
  // Adds the time of the first paint and the duration of one listing, and leaves out the wait
  // between them. With a time origin of 10,000, a paint at 400 and a listing of 50 ms, the result
  // is 10,450; a start at 9,700 then took 750 ms. The paint has usually happened by now, and
  // `buffered` still delivers it; without that the promise could wait for ever.
  return page.evaluate(`(async () => {
    const [paint] = await new Promise((resolve) => new PerformanceObserver((list) => {
      const found = list.getEntriesByName('first-contentful-paint')
      if (found.length > 0) resolve(found)
    }).observe({ type: 'paint', buffered: true }))
    const begin = performance.now()
    const { error } = await velmarch.invoke('entities.list', { type: 'host' })
    if (error) throw new Error(error.message)
    return performance.timeOrigin + paint.startTime + performance.now() - begin
  })()`)
}

/**
 * Writes into the profile directly, without a window, using the secrets file and keyring of the
 * desktop. It must run between two measurements, while no application is open.
 */
async function addHosts(count: number): Promise<void> {
  const { secrets: keyring } = createShell({ name: 'velmarch', resources: '' })
  const secrets = await openSafeStorageSecrets(paths.secrets, await readSecretsFile(paths.secrets), keyring)
  const app = await openApp(paths.db, { secrets })
  const vault = await app.vaults.personal()
  await app.entities.transaction(async (entities) => {
    for (let n = 0; n < count; n++)
      await entities.save(hostIn(vault, { label: `web ${n}`, address: `web${n}.example.com` }))
  })
  // The next start opens the same database, so this one has to be closed first.
  await app.close()
}

/** The first run fills caches and does not count. */
async function median(measure: () => Promise<number>): Promise<number> {
  // Six runs are made and five count. Times of 900, 300, 280, 310, 290 and 500 lose the 900 and
  // sort to 280, 290, 300, 310, 500; index 5 >> 1 = 2 gives 300.
  const times: number[] = []
  for (let run = 0; run <= RUNS; run++) times.push(await measure())
  return times.slice(1).toSorted((a, b) => a - b)[RUNS >> 1]!
}

/**
 * Takes the time in milliseconds but the bar in seconds. The bar is printed for comparison and
 * does not make the run fail. With 1200 ms against a bare browser of 800 ms it prints 1.20 s and
 * 1.50.
 */
function report(name: string, ms: number, bar: number): void {
  console.log(
    `${name.padEnd(20)}${(ms / 1000).toFixed(2)} s (bar: ${bar} s), ${(ms / bare).toFixed(2)} of the bare browser`,
  )
}
