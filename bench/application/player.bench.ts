// A recording of almost 50 MB, the default limit: opening it, jumping through all of it, and its search.
import { loadavg } from 'node:os'
import { startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { openLocalShell, shows, typeInTerminal } from '../../test/application/window-steps.ts'
import { busyTimer, report } from '../shared/window.ts'

const LINES = 650_000
/**
 * The shell's printf consumes one level of escapes: %% becomes the % of seq's own format, and \033
 * becomes a real escape character, so each numbered line carries a colour change.
 */
const LINE = String.raw`%%.0f \033[32mok\033[0m the service answered in time, as it should`
const ROUNDS = 5

buildPage()
const application = await startApplication()
const { page } = application
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const slider = () => page.getByRole('slider', { name: 'Position' })
try {
  await openLocalShell(page)
  await button(/^Session menu/).click()
  await page.getByRole('menuitem', { name: 'Record this session…' }).click()
  await button('Start recording').click()
  await page.getByTitle('You are recording this session.').waitFor()
  // The shell joins THE''END into THEEND. The echoed command still has the quotes, so the wait
  // below matches only the output, after the last line was printed.
  await typeInTerminal(page, `seq -f "$(printf '${LINE}')" ${LINES}; echo THE''END\n`)
  await shows(page, 'THEEND')
  await button(/^Session menu/).click()
  await page.getByRole('menuitem', { name: 'Stop recording' }).click()
  await page.getByTestId('sidebar').getByRole('button', { name: 'Recordings' }).click()
  const recording = page.getByRole('option').first()
  await recording.waitFor()
  await recording.getByText('Recording', { exact: true }).waitFor({ state: 'detached' })
  console.log(`recorded: ${await recording.innerText()} (load ${loadavg()[0]!.toFixed(1)})`.replaceAll('\n', ' '))

  report(
    'open',
    [
      await timed(
        () => recording.click(),
        // Playwright's own `waitFor` looks only every half a second.
        () => page.waitForFunction(() => document.querySelector('[aria-label=Position]'), undefined, { polling: 10 }),
      ),
    ],
    1000,
  )
  const jumps: number[] = []
  // Half of the slider's maximum, rounded down: 7001 would give 3500. It is a string because fill
  // takes one.
  const middle = String(Math.floor(Number(await slider().getAttribute('max')) / 2))
  for (let round = 0; round < ROUNDS; round++) {
    // Each round goes to the end and back to the middle, so five rounds give ten figures. The
    // second pattern rejects a screen that still shows THEEND; otherwise the old picture could
    // pass for the new one.
    jumps.push(
      await timed(
        () => slider().press('End'),
        () => isPlayed(/THEEND/),
      ),
      await timed(
        () => slider().fill(middle),
        () => isPlayed(/^(?!.*THEEND).*answered/),
      ),
    )
  }
  report('a jump over half of it', jumps, 500)

  const search = page.getByRole('searchbox', { name: 'Search the recording' })
  const matches = page.getByRole('list', { name: 'Matches' })
  report('the first matches', [
    await timed(
      () => search.fill('theend'),
      () => matches.getByText('THEEND').waitFor(),
    ),
  ])
  const busy = await busyTimer(page)
  const letters: number[] = []
  // Emptied outside the timer, so that the first letter starts from an empty field.
  await search.fill('')
  for (const letter of 'service answered') letters.push(await busy(() => search.press(letter)))
  report('a letter of the search', letters, 16)
} finally {
  await application.end()
}

/**
 * The clock also covers the action itself, and isDone is called only after the action has
 * resolved. A result that appears earlier is therefore counted up to that moment.
 */
async function timed(act: () => Promise<unknown>, isDone: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await act()
  await isDone()
  return performance.now() - start
}

function isPlayed(wanted: RegExp): Promise<unknown> {
  // The function runs in the page and cannot see this scope, so the pattern is passed as an
  // argument. While the terminal is missing, the text is empty and neither pattern matches.
  // Looking every 10 ms limits how fine the figures are.
  return page.waitForFunction(
    (pattern) =>
      pattern.test(document.querySelector('[aria-label="Recorded terminal"] .xterm-rows')?.textContent ?? ''),
    wanted,
    { polling: 10 },
  )
}
