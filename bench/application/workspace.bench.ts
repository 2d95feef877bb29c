// What a switch among 30 tabs costs, and how soon a key is echoed in a tab whose other 15 panes print.
import { setTimeout as delay } from 'node:timers/promises'
import { startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { rowsOf } from '../../test/application/window-steps.ts'
import { busyTimer, report } from '../shared/window.ts'

const TABS = 30
const PANES = 16
const KEYS = 200
/** Twenty lines a second, as a busy log. */
const PRINTER = `perl -le 'print time, " GET /api/items 200 10.0.0.5" while select(undef, undef, undef, 0.05) >= 0'\n`

buildPage()
// Thirty login shells would spend minutes on their profiles.
const application = await startApplication(undefined, { SHELL: '/bin/sh' })
const { page } = application
try {
  await page.getByRole('button', { name: 'New tab' }).click()
  await page
    .getByRole('menuitem', { name: /^New local terminal/ })
    .first()
    .click()
  await prompt()
  // Starts at 1 because the menu has opened the first tab. The prompt is awaited before typing, so
  // that the shell is ready for the command.
  for (let count = 1; count < TABS; count++) {
    await page.keyboard.press('Control+Shift+D')
    await prompt()
    await page.keyboard.type('ls -l /etc\n')
  }
  await delay(2000)
  report('a switch among 30 tabs', await switchTabs(), 16)

  // Relies on the last tab still being the active one, which the even number of rounds in
  // `switchTabs` ensures.
  await groupLastTabs()
  // The shortcut is pressed on both sides of the typing: the printer's command goes to the whole
  // group, and what follows goes to the clicked pane alone.
  await page.keyboard.press('Control+Alt+B')
  await page.keyboard.type(PRINTER)
  await page.keyboard.press('Control+Alt+B')
  await rowsOf(page).last().click()
  // Stops the printer in this pane. `cat` then leaves the terminal to echo the keys, and after
  // `clear` the last letter typed is the end of the pane's text, which `typeKeys` looks for.
  await page.keyboard.press('Control+C')
  await page.keyboard.type('clear; cat\n')
  await delay(2000)
  const echoes = await typeKeys()
  report('an echo beside 15 printers', echoes, 50)
  // Of 200 sorted times, index 197 is the 198th, so 198 keys were at least as quick.
  console.log(`99 of 100 within ${echoes.toSorted((a, b) => a - b)[Math.floor(KEYS * 0.99) - 1]!.toFixed(1)} ms`)
} finally {
  await application.end()
}

async function prompt(): Promise<void> {
  // Several rows may match, and a locator that finds more than one element would make the wait
  // throw without `first`.
  await rowsOf(page).getByText(/[$#]/).first().waitFor()
}

async function switchTabs(): Promise<number[]> {
  const timed = await busyTimer(page)
  const times: number[] = []
  // Two full rounds, 60 switches, end on the tab where they began.
  for (let count = 0; count < 2 * TABS; count++) times.push(await timed(() => page.keyboard.press('Control+Tab')))
  return times
}

async function groupLastTabs(): Promise<void> {
  // The index counts from zero: 30 - 16 = 14 is the 15th tab, and from there to the active 30th
  // are 16. The button's name contains that number, so another selection would not be grouped.
  await page
    .getByRole('tab')
    .nth(TABS - PANES)
    .click({ modifiers: ['Shift'] })
  await page.getByRole('button', { name: `Group ${PANES} tabs into workspace` }).click()
}

/** From the key's own time stamp, so that waiting for a busy page counts, to its letter standing in the rows. */
async function typeKeys(): Promise<number[]> {
  // The array stays in the page and a handle to it comes back, so the loop below can watch its
  // length while the observer fills it.
  const echoes = await rowsOf(page)
    .last()
    .evaluateHandle((rows) => {
      const times: number[] = []
      let pressed: KeyboardEvent | undefined
      addEventListener('keydown', (event) => (pressed = event), true)
      new MutationObserver(() => {
        // The letters alternate, so the previous one, still at the end of the rows, cannot pass
        // for the new echo. Clearing `pressed` afterwards keeps later changes from counting the
        // same key twice.
        if (!pressed || !rows.textContent.trimEnd().endsWith(pressed.key)) return
        times.push(performance.now() - pressed.timeStamp)
        pressed = undefined
      }).observe(rows, { childList: true, subtree: true })
      return times
    })
  for (let count = 0; count < KEYS; count++) {
    await page.keyboard.press(count % 2 ? 'a' : 'b')
    // Key 0 needs one time in the array, key 1 needs two: no key is pressed before the last one is
    // echoed.
    await page.waitForFunction(([times, wanted]) => times.length > wanted, [echoes, count] as const)
    // The printers write every 50 ms; a random pause of up to that long spreads the keys over
    // their cycle.
    await delay(Math.random() * 50)
  }
  return echoes.jsonValue()
}
