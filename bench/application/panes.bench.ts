// The cost of terminals without much output: an idle one with a screen full of highlights, and sixteen that print.
import { readFileSync } from 'node:fs'
import { loadavg } from 'node:os'
import { setTimeout as delay } from 'node:timers/promises'
import { invokeIn, startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { openLocalShell, rowsOf, shows } from '../../test/application/window-steps.ts'
import { descendants } from '../../test/system/processes.ts'

const REST_SECONDS = 15
const PANES = 16
const KEYS = 100
/**
 * The variable $x is never set, so select has nothing to watch: it waits 0.1 s and returns 0,
 * which keeps the until loop going at about ten lines a second. Setting $| flushes each line at
 * once.
 */
const LOG = `perl -e '$| = 1; print localtime . " INFO 10.0.0.5 GET /var/www/a took ", ++$n, "ms\\n" until select $x, $x, $x, 0.1'`

buildPage()
const application = await startApplication()
const { page } = application
await openLocalShell(page)
await page.keyboard.type('\\ls -l /usr/bin\n')
await shows(page, /zcat/)

// The browser is still busy after its start, and the cursor blinks for ten seconds.
await delay(30_000)
const before = processorSeconds()
await delay(REST_SECONDS * 1000)
console.log(`at rest  ${((100 * (processorSeconds() - before)) / REST_SECONDS).toFixed(1)} % of a core (bar: 1 %)`)
await reportTyping('one pane')

for (let count = 2; count <= PANES; count++) {
  // The log goes to the pane that has the focus, before the next one is opened. The pane opened
  // last gets no log and keeps its prompt, which reportTyping needs for its keys.
  await page.keyboard.type(`${LOG}\n`)
  // Splitting the largest pane keeps the sizes even. The index counts the elements of rowsOf but
  // is applied to the terminals, so both must come in the same order.
  await page
    .locator('main .xterm')
    .nth(await largestPane())
    .click()
  await page.keyboard.press(count <= 4 ? 'Control+Shift+E' : 'Control+Shift+O')
  await rowsOf(page)
    .nth(count - 1)
    .waitFor()
  await page.locator('main .xterm.focus .xterm-rows', { hasText: /[$#]/ }).waitFor()
}
for (const enabled of [true, false]) {
  await invokeIn(page, 'settings.set', { patch: { smartHighlight: { enabled, off: [] } } })
  await reportTyping(`${PANES} panes, highlighter ${enabled ? 'on' : 'off'} (bar: 50 ms)`)
}
await application.end()

function largestPane(): Promise<number> {
  return rowsOf(page).evaluateAll((all) => {
    const areas = all.map(({ clientWidth, clientHeight }) => clientWidth * clientHeight)
    return areas.indexOf(Math.max(...areas))
  })
}

/** Used by the application and all its child processes. */
function processorSeconds(): number {
  const ticksOf = (pid: number) => {
    // The program name in parentheses may contain spaces, so counting starts after it. What
    // follows begins with field 3, so index 11 is field 14, user time, and the next is system
    // time, both in ticks.
    const [user, system] = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ').slice(11)
    return Number(user) + Number(system)
  }
  const pids = [application.pid, ...descendants(application.pid).map(({ pid }) => pid)]
  // Taken as 100 ticks a second, so the result moves in steps of 0.01 s.
  return pids.reduce((sum, pid) => sum + ticksOf(pid), 0) / 100
}

async function reportTyping(name: string): Promise<void> {
  const times: number[] = []
  const [started, used] = [performance.now(), processorSeconds()]
  while (times.length < KEYS) {
    // The watcher must be in place before the key is pressed, or its listener would miss the
    // event.
    const watch = await page.evaluateHandle(watchKey)
    await delay(Math.random() * 30)
    // Q and Backspace alternate, so the line holds at most one character and each key changes the
    // text. A key that changed nothing would leave the watcher waiting.
    await page.keyboard.press(times.length % 2 ? 'Backspace' : 'Q')
    times.push(await watch.evaluate(({ drawn }) => drawn))
  }
  // Seconds of processor time over elapsed milliseconds, in percent: 3 s used within 6000 ms gives
  // 50. Several busy processes can exceed 100.
  const share = (100_000 * (processorSeconds() - used)) / (performance.now() - started)
  const at = (part: number) => times.toSorted((a, b) => a - b)[Math.floor(KEYS * part)]!.toFixed(0)
  const load = `${share.toFixed(0)} % of a core, load ${loadavg()[0]!.toFixed(1)}`
  console.log(`${name}  key drawn: median ${at(0.5)} ms, 95th percentile ${at(0.95)} ms; ${load}`)
}

/** Runs in the page: the time from the next key until the focused terminal shows it. */
function watchKey(): { drawn: Promise<number> } {
  const rows = document.querySelector('main .xterm.focus .xterm-rows')!
  const text = rows.textContent
  const { promise, resolve } = Promise.withResolvers<number>()
  let pressed = 0
  addEventListener('keydown', ({ timeStamp }) => (pressed = timeStamp), { capture: true, once: true })
  const observer = new MutationObserver(() => {
    // Changes before the key, and redraws that leave the text as it was, do not count.
    if (!pressed || rows.textContent === text) return
    observer.disconnect()
    resolve(performance.now() - pressed)
  })
  observer.observe(rows, { childList: true, subtree: true })
  // The promise is wrapped in an object because evaluateHandle would await a bare one, and so
  // block before the key is pressed.
  return { drawn: promise }
}
