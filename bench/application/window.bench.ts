// How soon a window is drawn, what it loads for that, and how fast its palette reacts to a letter among 20,000 hosts.
import { readFile } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import type { Page } from 'playwright'
import { invokeIn, startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { makeLibrary } from '../../test/profile/library.ts'
import { busyTimer, report, saveAll } from '../shared/window.ts'

const WINDOWS = 5
const QUERIES = ['web-001', 'db gru', 'example', 'w123', '10.0.4', 'split']

buildPage()
const application = await startApplication()
const { page } = application
try {
  await reportFirstScripts()
  const paints = [await paintsOf(page)]
  // The first window has been measured already, so four more are opened, one at a time.
  while (paints.length < WINDOWS) {
    const other = await openWindow()
    paints.push(await paintsOf(other))
    // The wait for the event is set up before the click, so a window that closes at once is not
    // missed.
    await Promise.all([other.waitForEvent('close'), other.getByRole('button', { name: 'Close', exact: true }).click()])
  }
  report(
    'delivered to first paint',
    paints.map(({ frame }) => frame),
    300,
  )
  report(
    'to the first screen',
    paints.map(({ screen }) => screen),
    300,
  )
  console.log(`the first window, beside the rest of the start: ${Math.round(paints[0]!.frame)} ms`)

  // Has to run before `addHosts`, whose hosts stay for the rest of the run.
  report('a letter, no hosts', await typeInPalette(page), 16)
  await addHosts()
  // This page still has garbage from saving, which is collected while some letter is typed.
  report('20,000 hosts just saved', await typeInPalette(page), 16)
  const fresh = await openWindow()
  await delay(3000)
  const letters = await typeInPalette(fresh)
  report('20,000 hosts, new window', letters, 16)
  console.log(`the very first of them: ${letters[0]!.toFixed(1)} ms`)
} finally {
  await application.end()
}

async function openWindow(): Promise<Page> {
  // The listener is registered before the command goes out; in the other order, a quick window
  // could open unheard and the wait would time out.
  const [window] = await Promise.all([page.context().waitForEvent('page'), invokeIn(page, 'window.new')])
  return window
}

async function reportFirstScripts(): Promise<void> {
  // The path is relative, so the benchmark has to be started from the folder that holds `dist`.
  // The scripts counted are those the HTML names itself, not what they import later.
  const html = await readFile('dist/renderer/index.html', 'utf8')
  const scripts = await Promise.all(
    html.match(/assets\/[^"]+\.js/g)!.map((path) => readFile(`dist/renderer/${path}`, 'utf8')),
  )
  const bytes = scripts.reduce((sum, { length }) => sum + length, 0)
  console.log(`code before the first paint: ${Math.round(bytes / 1000)} KB`)
}

/** The largest text belongs to the screen, which should be there at the frame's first paint. */
async function paintsOf(window: Page): Promise<{ frame: number; screen: number }> {
  // Waiting inside the page would affect the measured time.
  await delay(2000)
  await window.getByRole('heading', { level: 1 }).waitFor()
  // Both times count from the end of the page's own response, so starting the window and fetching
  // the HTML are left out: a response that ends at 40 ms and a paint at 160 ms give 120.
  return window.evaluate(async () => {
    const screen = await new Promise<PerformanceEntry>((resolve) => {
      // With `buffered`, paints from before the observer are delivered too. Entries come in order
      // of growing size, so the last is the largest so far. The browser stops adding them at the
      // first input, so this must be read before a key is pressed in the window.
      const observer = new PerformanceObserver((list) => resolve(list.getEntries().at(-1)!))
      observer.observe({ type: 'largest-contentful-paint', buffered: true })
    })
    const [frame] = performance.getEntriesByName('first-contentful-paint')
    const { responseEnd } = performance.getEntriesByType('navigation')[0] as PerformanceNavigationTiming
    return { frame: frame!.startTime - responseEnd, screen: screen.startTime - responseEnd }
  })
}

/**
 * Groups and tags of the library are not saved here, so the copies drop their references to them
 * and move to the first vault.
 */
async function addHosts(): Promise<void> {
  const [vault] = await invokeIn(page, 'vaults.list')
  const hosts = makeLibrary().hosts.map((host) => ({
    ...host,
    vaultId: vault!.id,
    parentGroupId: null,
    tagIds: [],
    config: {},
  }))
  await saveAll(page, hosts)
  // The clock starts after saving. The wait below needs more options than there are hosts, so the
  // list must hold other entries too; without an option the comparison is false and the wait goes
  // on.
  const start = performance.now()
  await page.keyboard.press('Control+K')
  // Checked at every frame, because a locator checks only twice a second after a while.
  await page.waitForFunction(
    (count) => Number(document.querySelector('[role=dialog] [role=option]')?.ariaSetSize) > count,
    hosts.length,
  )
  console.log(`the hosts are read and listed after ${Math.round(performance.now() - start)} ms`)
  await page.keyboard.press('Escape')
}

async function typeInPalette(page: Page): Promise<number[]> {
  const timed = await busyTimer(page)
  const times: number[] = []
  for (const query of QUERIES) {
    // Opening is not timed: the field must be there before the first letter. The six queries give
    // 35 times, one for each character, with the list narrowing as a query grows.
    await page.keyboard.press('Control+K')
    await page.getByRole('combobox').waitFor()
    for (const letter of query) times.push(await timed(() => page.keyboard.press(letter)))
    await page.keyboard.press('Escape')
  }
  return times
}
