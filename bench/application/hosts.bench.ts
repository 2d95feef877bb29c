// The hosts screen with 20,000 hosts in 500 groups, as cards and as rows: opening it, a letter of its search, a step of
// its cursor and of the mouse wheel.
import { rm } from 'node:fs/promises'
import { invokeIn, startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { showHosts } from '../../test/application/window-steps.ts'
import { makeLargeProfile } from '../shared/application.ts'
import { busyTimer, repeated, report, type Timer, untilIdle } from '../shared/window.ts'

/**
 * 30 letters in all, each of them timed in every view and window size.
 */
const QUERIES = ['web-001', 'db gru', 'example', 'w123', '10.0.4']
const REPEATS = 20

buildPage()
const paths = await makeLargeProfile()
const application = await startApplication(paths.dir)
const { page } = application
/**
 * Leaves the hosts screen, so that showing it again is a real opening.
 */
const showOther = () => page.getByTestId('sidebar').getByRole('button', { name: 'Known hosts' }).click()
try {
  // The function returns null until a row exists, then the page's own clock, which starts with its
  // navigation. The handle therefore holds the moment at which the row was found, without the
  // delay of the answer.
  const shownAt = await page.waitForFunction(() => document.querySelector('[role=option]') && performance.now())
  console.log(`the first page lists them after ${Math.round(Number(await shownAt.jsonValue()))} ms`)
  const timed = await busyTimer(page)
  // The work of starting up would otherwise be counted in the first measurements.
  await untilIdle(timed)
  // The size of a first window, and one that shows more.
  for (const size of [
    { width: 1280, height: 800 },
    { width: 1600, height: 1000 },
  ]) {
    console.log(`in a window of ${size.width} by ${size.height}:`)
    await page.setViewportSize(size)
    for (const hostsView of ['grid', 'list'] as const) {
      await invokeIn(page, 'settings.set', { patch: { hostsView } })
      await measure(hostsView, timed)
    }
  }
} finally {
  await application.end()
  await rm(paths.dir, { recursive: true, force: true })
}

/**
 * The steps build on each other: the cursor and the wheel are measured on the list as the last
 * search, for `e`, has left it.
 */
async function measure(view: string, timed: Timer): Promise<void> {
  report(`${view}: open`, await repeated(timed, 5, () => showHosts(page), showOther), 300)

  // Typing into a field outside the search gives the cost of a key press alone, to compare the
  // search's letters with.
  await page.getByRole('textbox', { name: 'Quick connect' }).focus()
  report('a letter in a bare field', await repeated(timed, REPEATS, () => page.keyboard.press('a')))

  const letters: number[] = []
  const search = page.getByRole('searchbox')
  for (const query of QUERIES) {
    // Emptying the field is not timed. Each query starts again from the whole list and narrows it
    // letter by letter.
    await search.fill('')
    for (const letter of query) letters.push(await timed(() => page.keyboard.press(letter)))
  }
  report(`${view}: a letter`, letters, 16)

  await search.fill('e')
  report(`${view}: a cursor step`, await repeated(timed, REPEATS, () => page.keyboard.press('ArrowDown')), 16)
  // Wheel events go to whatever is under the pointer, so it has to be over the list first.
  await page.getByRole('listbox').hover()
  report(`${view}: a turn of the wheel`, await repeated(timed, REPEATS, () => page.mouse.wheel(0, 120)), 16)
}
