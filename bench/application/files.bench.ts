// A file pane for a host with a folder of 40,000 entries: listing it, the load on the main process, sorting, a step of
// the cursor and of the mouse wheel. Then a text of 1 MiB in the editor.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { invokeIn, startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { loaded } from '../../test/application/window-steps.ts'
import { hostRecords } from '../../test/core/sessions.ts'
import { makeFolder, startSshServer } from '../../test/servers/sshd.ts'
import { busyTimer, repeated, report } from '../shared/window.ts'

const ENTRIES = 40_000
const REPEATS = 20
/**
 * 3 × 20 + 4 = 64 bytes, so 1 MiB is exactly 16,384 lines. The file gets 4 fewer, which leaves 256
 * bytes for the keys typed by `measureEditor`.
 */
const LINE = `${'the quick brown fox '.repeat(3)}end\n`

buildPage()
const server = await startSshServer()
const [large, small] = [makeFolder(server), makeFolder(server)]
// Names begin with one of three words in turn and sizes run from 0 to 49 bytes, so sorting by name
// or by size has to reorder the entries.
for (let index = 0; index < ENTRIES; index++)
  writeFileSync(join(large, `${['photo', 'Report', 'log'][index % 3]}-${index}.txt`), 'x'.repeat(index % 50))
// A few lines below the limit, to leave room for typing.
writeFileSync(join(small, 'long.txt'), LINE.repeat(2 ** 20 / LINE.length - 4))

const application = await startApplication()
const { page } = application
const pane = page.locator('[id^=sftp-][id$=-right]')
const press = (key: string) => page.keyboard.press(key)
const timed = await busyTimer(page)
try {
  await page.setViewportSize({ width: 1600, height: 1000 })
  await openHost()
  await measureListing()
  await measureList()
  await measureEditor()
} finally {
  await application.end()
  await server.stop()
}

/**
 * Ends with the focus in the host's file pane, which the measurements after it rely on.
 */
async function openHost(): Promise<void> {
  const [vault] = await invokeIn(page, 'vaults.list')
  const { key, host } = hostRecords(server, vault!)
  for (const entity of [key, { ...host, label: 'web' }]) await invokeIn(page, 'entities.save', { entity })
  await loaded(page)
  await press('Control+Shift+F')
  await page.getByRole('button', { name: /^web/ }).click()
  await page.getByRole('button', { name: 'Trust & Continue' }).click()
  await page.locator('[aria-label="Files on web"]:focus').waitFor()
}

/**
 * Each row carries the size of the whole list, so one row with the right number proves that the
 * new folder is shown. This works because the two folders differ in their count, 1 and 40,000;
 * going from one to another of the same size would return at once.
 */
async function show(folder: string, entries: number): Promise<void> {
  await pane.getByLabel('Path', { exact: true }).fill(folder)
  await press('Enter')
  await page.waitForFunction((row) => document.querySelector(row), `[id$=-right] [aria-setsize="${entries}"]`)
}

async function measureListing(): Promise<void> {
  const [waits, busy, turns]: [number[], number[], number[]] = [[], [], []]
  while (waits.length < 5) {
    await show(small, 1)
    // The value is dropped. The call resets the maximum, so that the next one covers only the
    // listing of the large folder.
    await longestTurn()
    busy.push(
      await timed(async () => {
        const start = performance.now()
        await show(large, ENTRIES)
        waits.push(performance.now() - start)
      }),
    )
    turns.push(await longestTurn())
  }
  report('from asking to seeing', waits)
  report('of that in the page', busy, 1000)
  report('longest turn of main', turns, 50)
}

/** The longest turn of the event loop since the last call, from the main process's inspector. */
async function longestTurn(): Promise<number> {
  // SIGUSR1 makes Node.js open its inspector and print the address. It is needed once; later calls
  // find the address in the output.
  if (!application.output().includes('ws://')) process.kill(application.pid, 'SIGUSR1')
  while (!application.output().includes('ws://')) await delay(50)
  const socket = new WebSocket(/ws:\S+/.exec(application.output())![0])
  await new Promise((resolve) => socket.addEventListener('open', resolve))
  // The histogram stays in a global between calls, and its maximum is read before the reset. The
  // braces keep `max` local to one evaluation: as a top-level constant, it could not be declared a
  // second time. The maximum is in nanoseconds, so 52,000,000 is returned as 52 ms.
  const expression = `{
    globalThis.turns ??= process.getBuiltinModule('perf_hooks').monitorEventLoopDelay({ resolution: 1 })
    const { max } = turns
    turns.reset()
    turns.enable()
    max / 1e6
  }`
  socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression } }))
  const { data } = await new Promise<MessageEvent>((resolve) => socket.addEventListener('message', resolve))
  socket.close()
  // The outer `result` is the protocol's reply, the inner one describes the value of the
  // expression.
  return JSON.parse(data).result.result.value
}

async function measureList(): Promise<void> {
  for (const column of ['Size', 'Modified', 'Name']) {
    const header = pane.locator(`button[aria-pressed]:has-text("${column}")`)
    // A click would be measured with the steps by which it finds its place.
    await header.focus()
    report(`sort: ${column}`, await repeated(timed, 6, () => press('Enter')), 16)
  }
  // Puts the cursor on a row, from which the arrow keys then move it.
  await pane.getByRole('option').first().click()
  report('a cursor step', await repeated(timed, REPEATS, () => press('ArrowDown')), 16)
  // Not timed. From the last row only a step upwards moves the cursor, and for the same reason the
  // wheel is turned upwards below.
  await press('End')
  report('a cursor step at the end', await repeated(timed, REPEATS, () => press('ArrowUp')), 16)
  await pane.getByRole('listbox').hover()
  report('a turn of the wheel', await repeated(timed, REPEATS, () => page.mouse.wheel(0, -120)), 16)
}

async function measureEditor(): Promise<void> {
  await show(small, 1)
  async function open(): Promise<void> {
    await press('Enter')
    await page.locator('[role=dialog] [role=textbox]:focus').waitFor()
  }
  // Leaves the editor and selects the folder's only file again, so that Enter can open it once
  // more.
  async function select(): Promise<void> {
    await press('Escape')
    await pane.getByRole('option').click()
  }
  report('1 MiB of text: open', await repeated(timed, 5, open, select), 300)
  // The editor of the last `open` still has the focus and takes these keys.
  report('1 MiB of text: a key', await repeated(timed, REPEATS, () => press('a')), 16)
}
