// The cost of switching between 30 tabs: each with a prompt, and each with a screen full of highlighted output.
import { setTimeout as delay } from 'node:timers/promises'
import { startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { openLocalShell, shows } from '../../test/application/window-steps.ts'
import { busyTimer, report } from '../shared/window.ts'

const TABS = 30

buildPage()
// Thirty login shells could take minutes to read their profiles.
const application = await startApplication(undefined, { SHELL: '/bin/sh' })
const { page } = application
try {
  await openLocalShell(page)
  for (let count = 1; count < TABS; count++) {
    await page.keyboard.press('Control+Shift+D')
    await shows(page, /[$#]/)
  }
  report('a switch, prompts', await switchTabs(), 16)
  for (let count = 0; count < TABS; count++) {
    await page.keyboard.type('ls -l /etc\n')
    await shows(page, /rw/)
    // If the tab were left before the highlighter's pass, it would be coloured during the measured switch.
    await delay(300)
    await page.keyboard.press('Control+Tab')
  }
  report('a switch, full screens', await switchTabs(), 16)
} finally {
  await application.end()
}

async function switchTabs(): Promise<number[]> {
  await delay(2000)
  const timed = await busyTimer(page)
  const times: number[] = []
  while (times.length < TABS) times.push(await timed(() => page.keyboard.press('Control+Tab')))
  return times
}
