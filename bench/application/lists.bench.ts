// Every long list with 20,000 rows: the first opening until rows are painted, and the page's work for opening it again,
// a letter of its search, a step of the cursor, a jump to the end, and a record that changes elsewhere. Then the two with
// a search field of their own: the command palette, and the history of sessions, which has no cursor.
import { rm } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import type { Locator } from 'playwright'
import type { EntityType } from '#core-model/base'
import { startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { loaded } from '../../test/application/window-steps.ts'
import { makeLargeProfile } from '../shared/application.ts'
import { fillLists } from '../shared/lists.ts'
import { busyTimer, repeated, type Timer, untilIdle } from '../shared/window.ts'

interface List {
  destination: string
  query: string
  /** What is saved again for the change from elsewhere. */
  type?: EntityType
}
const LISTS: List[] = [
  { destination: 'hosts', query: 'web-001', type: 'host' },
  { destination: 'keychain', query: 'web-001', type: 'key' },
  { destination: 'snippets', query: 'docker 12', type: 'snippet' },
  { destination: 'forwarding', query: 'web-001', type: 'port_forward_rule' },
  { destination: 'knownhosts', query: 'web-001', type: 'known_host' },
  { destination: 'logs', query: 'web-001' },
  { destination: 'recordings', query: 'web-001' },
]
const COLUMNS = ['first open', 'open', 'letter', 'step', 'end', 'change']
const [STEPS, OTHERS] = [20, 5]

buildPage()
const paths = await makeLargeProfile(fillLists)
const application = await startApplication(paths.dir)
const { page } = application
const press = (key: string) => page.keyboard.press(key)
const go = (destination: string) => page.locator(`[data-destination=${destination}]`).click()
try {
  await page.setViewportSize({ width: 1600, height: 1000 })
  await page.locator('[role=option]').first().waitFor()
  await loaded(page)
  const timed = await busyTimer(page)
  await untilIdle(timed)
  console.log('median and worst, in ms'.padEnd(24) + COLUMNS.map((name) => name.padStart(14)).join(''))
  for (const list of LISTS) await measure(list, timed)

  await press('Control+K')
  const inPalette = await typed('web-001', page.getByRole('combobox'), timed)
  print('palette', [[], [], inPalette, await repeated(timed, STEPS, () => press('ArrowDown'))])
  await press('Escape')
  await go('sessions')
  await page.getByRole('radio', { name: 'History' }).click()
  await page.getByRole('listitem').first().waitFor()
  print('sessions', [[], [], await typed('web-001', page.getByRole('searchbox'), timed)])
} finally {
  await application.end()
  await rm(paths.dir, { recursive: true, force: true })
}

async function measure({ destination, query, type }: List, timed: Timer) {
  await go('settings')
  const first = await untilRows(destination)
  await delay(1000)
  const open = await repeated(
    timed,
    OTHERS,
    () => go(destination),
    () => go('settings'),
  )
  const letters = await typed(query, page.getByRole('searchbox').first(), timed)
  await page.getByRole('listbox').focus()
  await press('Home')
  const steps = await repeated(timed, STEPS, () => press('ArrowDown'))
  const ends = await repeated(
    timed,
    OTHERS,
    () => press('End'),
    () => press('Home'),
  )
  // The first time, it reads the whole list to find a record.
  if (type) await saveAgain(type)
  const changes = type ? await repeated(timed, OTHERS, () => saveAgain(type)) : []
  print(destination, [[first], open, letters, steps, ends, changes])
}

/** The times for the letters of the query, and of one that most rows have. */
async function typed(query: string, search: Locator, timed: Timer): Promise<number[]> {
  const times: number[] = []
  for (const text of [query, 'e']) {
    await search.fill('')
    for (const letter of text) times.push(await timed(() => press(letter)))
  }
  return times
}

function print(name: string, columns: number[][]): void {
  const cells = columns.map((times) => {
    const sorted = times.toSorted((a, b) => a - b)
    return [sorted[sorted.length >> 1], sorted.at(-1)].map((ms) => ms?.toFixed(0) ?? '').join(' ')
  })
  console.log(name.padEnd(24) + cells.map((cell) => cell.padStart(14)).join(''))
}

/** From the click to the first painted rows, measured in the page. */
async function untilRows(destination: string): Promise<number> {
  return page.evaluate(
    (name) =>
      new Promise<number>((resolve) => {
        const start = performance.now()
        function look(): void {
          if (!document.querySelector('main [role=option]')) requestAnimationFrame(look)
          else requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - start)))
        }
        document.querySelector<HTMLElement>(`[data-destination=${name}]`)?.click()
        requestAnimationFrame(look)
      }),
    destination,
  )
}

async function saveAgain(type: EntityType): Promise<void> {
  await page.evaluate(`(async () => {
    const listed = globalThis.listed ??= {}
    const entity = listed['${type}'] ??= (await velmarch.invoke('entities.list', { type: '${type}' })).value[7000]
    await velmarch.invoke('entities.save', { entity: { ...entity, updatedAt: Date.now() } })
  })()`)
  await delay(400)
}
