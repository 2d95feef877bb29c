// The snippets screen with 5,000 snippets in 50 packages: opening it, and a letter of its search.
import { setTimeout as delay } from 'node:timers/promises'
import { invokeIn, startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { packageIn, snippetIn } from '../../test/profile/records.ts'
import { busyTimer, report, saveAll } from '../shared/window.ts'

const COUNT = 5000
const QUERIES = ['restart', 'docker 12', 'journalctl', 'e', 'app-49']

buildPage()
const application = await startApplication()
const { page } = application
const go = (name: string) => page.getByTestId('sidebar').getByRole('button', { name, exact: true }).click()
try {
  const [vault] = await invokeIn(page, 'vaults.list')
  const packages = Array.from({ length: 50 }, (_, at) => ({ ...packageIn(vault!), name: `package ${at}` }))
  // The remainder deals the snippets out in turn: numbers 7, 57 and 107 share a package, and each
  // package gets 100.
  const snippets = Array.from({ length: COUNT }, (_, at) =>
    snippetIn(vault!, {
      name: `Restart service ${at}`,
      script: `docker restart app-${at}\nsleep 2\njournalctl -u app-${at} -n 50 --no-pager\ncurl -fsS http://localhost:${at}/health`,
      packageId: packages[at % packages.length]!.id,
    }),
  )
  await saveAll(page, [...packages, ...snippets])
  const timed = await busyTimer(page)
  // The first opening is not timed, and the pause lets the work that follows it settle.
  await go('Snippets')
  await page.getByRole('option').first().waitFor()
  await delay(2000)

  const opened: number[] = []
  while (opened.length < 5) {
    // Leaving the screen is not timed, but without it the next click would open nothing new.
    await go('Hosts')
    opened.push(await timed(() => go('Snippets')))
  }
  report('open', opened, 200)

  const search = page.getByRole('searchbox')
  // With this text no snippet is left, so each further x measures a search without results to
  // draw. The keys go to the field because fill has focused it.
  await search.fill('no such snippet')
  const bare: number[] = []
  while (bare.length < 20) bare.push(await timed(() => page.keyboard.press('x')))
  report('a letter that finds nothing', bare)

  const letters: number[] = []
  // Each query is typed from an empty field, and emptying it is not timed. The five queries give
  // 33 figures, from letters that match every snippet, such as e, to narrow ones.
  for (const query of QUERIES) {
    await search.fill('')
    for (const letter of query) letters.push(await timed(() => page.keyboard.press(letter)))
  }
  report('a letter', letters, 16)
} finally {
  await application.end()
}
