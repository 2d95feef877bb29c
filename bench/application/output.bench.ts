// Output printed by a remote and by a local shell and shown in the window, compared with the bare terminal widget fed
// from memory, in the same window, size and font. Every session is logged, and one is also recorded.
import { readFileSync, writeFileSync } from 'node:fs'
import { loadavg } from 'node:os'
import { join } from 'node:path'
import { invokeIn, startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { startSshServer } from '../../test/servers/sshd.ts'
import { logIn, rowsOf, shows } from '../../test/application/window-steps.ts'

const MEGABYTES = Number(process.argv[2] ?? 200)
const ROUNDS = 2
/**
 * Each line brings its own carriage return, so the bytes can go to a terminal unchanged. With 66
 * to 68 characters a line, 20,000 of them exceed the million at which the block is cut.
 */
const line = (at: number) =>
  `${String(at).padStart(9, '0')} \x1b[32mok\x1b[0m the service answered in ${at % 997} ms, as it should\r\n`
const block = Array.from({ length: 20_000 }, (_, at) => line(at))
  .join('')
  .slice(0, 1e6)

buildPage()
const [application, server] = await Promise.all([startApplication(), startSshServer()])
const { page } = application
const file = join(server.folder, 'printed')
// The buffer is filled by repeating the block, so the shell prints the same bytes that the bare
// widget gets from memory.
writeFileSync(file, Buffer.alloc(MEGABYTES * 1e6, block), { mode: 0o644 })
await logIn(page, server)
// Defines the global `Terminal` that `feedBareWidget` uses.
await page.evaluate(readFileSync('node_modules/@xterm/xterm/lib/xterm.js', 'utf8'))

let runs = 0
/**
 * Returns a function that waits, not the promise itself, which `await run(…)` would wait for as
 * well. The quotes keep the typed line from matching: it shows `DONE''1`, and only the shell's
 * output reads `DONE1`. The waiting function reads `runs` when called, so call it before the next
 * `run`.
 */
async function run(command: string): Promise<() => Promise<unknown>> {
  await page.keyboard.type(`${command}; echo DONE''${++runs}`)
  await page.keyboard.press('Enter')
  const isDone = (mark: string) => document.querySelector('main .xterm-rows')?.textContent.includes(mark)
  // Checking at every frame would cost the page half its time.
  return () => page.waitForFunction(isDone, `DONE${runs}`, { polling: 25, timeout: 300_000 })
}

/** Megabytes a second. */
async function rateOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  // 200 MB in 4000 ms give 50. The work must therefore move exactly MEGABYTES.
  return (MEGABYTES * 1000) / (performance.now() - start)
}

/**
 * With `-opost` the terminal device passes the bytes on as they are. The clock starts once the
 * command has been entered.
 */
const throughShell = async () => rateOf(await run(`stty -opost; cat ${file}; stty opost`))
const fromMemory = () => rateOf(() => page.evaluate(feedBareWidget, { block, megabytes: MEGABYTES }))

for (let round = 0; round < ROUNDS; round++) report('remote shell', await throughShell(), await fromMemory())

/**
 * The inner shell catches the interrupt and survives it, while `cat` is killed, which ends the
 * loop. The outer shell then sees a normal exit and goes on to print the mark.
 */
const ended = await run(`sh -c 'trap : INT; while cat ${file}; do :; done'`)
await page.waitForTimeout(1000)
const pressed = performance.now()
await page.keyboard.press('Control+C')
// The mark appears only after the output that was still on its way, so the time includes clearing
// that.
await ended()
console.log(`Ctrl-C ends a remote flood after ${(performance.now() - pressed).toFixed(0)} ms`)

await page.keyboard.press('Control+Shift+W')
// `run` looks at the first terminal in `main`, so the remote one must be gone before the local one
// is used.
await rowsOf(page).waitFor({ state: 'detached' })
await page.keyboard.press('Control+L')
await shows(page, /[$#]/)
report('local shell ', await throughShell(), await fromMemory())

/**
 * Starts listening before Enter makes the shell print a new prompt, whose event carries the id.
 */
const sessionId = page.evaluate<string>(
  `new Promise((resolve) => velmarch.on('session.data', ({ sessionId }) => resolve(sessionId)))`,
)
await page.keyboard.press('Enter')
await invokeIn(page, 'session.recording.start', { sessionId: await sessionId, input: false })
report('the same, recorded', await throughShell(), await fromMemory())

await application.end()
await server.stop()

function report(name: string, ours: number, bare: number): void {
  const rates = `${ours.toFixed(1)} MB/s, bare widget ${bare.toFixed(1)} MB/s`
  console.log(`${name}  ${rates}, ratio ${(ours / bare).toFixed(2)} (bar: 0.9), load ${loadavg()[0]!.toFixed(1)}`)
}

/** Runs in the page. */
async function feedBareWidget({ block, megabytes }: { block: string; megabytes: number }): Promise<void> {
  const { Terminal } = globalThis as unknown as { Terminal: typeof import('@xterm/xterm').Terminal }
  const rows = document.querySelector('main .xterm-rows')!
  const { fontFamily, fontSize } = getComputedStyle(rows)
  // Takes a character to be 0.6 of the font size wide: at 14 px, a width of 1680 px gives 1680 /
  // 8.4 = 200 columns.
  const terminal = new Terminal({
    cols: Math.round(rows.clientWidth / (0.6 * parseFloat(fontSize))),
    rows: rows.children.length,
    fontFamily,
    fontSize: parseFloat(fontSize),
    lineHeight: 1.2,
    scrollback: 10_000,
  })
  const element = document.body.appendChild(document.createElement('div'))
  element.style.cssText = 'position: fixed; inset: 0; z-index: 1000; background: black'
  terminal.open(element)

  // Pieces of the core's size, with a megabyte queued, so that the widget never waits for data.
  const PIECES = 16
  const bytes = new TextEncoder().encode(block)
  // 1,000,000 / 16 = 62,500 bytes, a whole number, so no byte of the block is left out.
  const size = bytes.length / PIECES
  // Each of the 16 chains writes its own piece again as soon as the widget has parsed it, once for
  // every megabyte. They start in order and the widget calls back in order, so the pieces keep
  // forming the whole block.
  const feed = async (_: unknown, at: number) => {
    const piece = bytes.subarray(at * size, (at + 1) * size)
    await new Promise<void>((done) => {
      const next = (left: number): void => (left > 0 ? terminal.write(piece, () => next(left - 1)) : done())
      next(megabytes)
    })
  }
  await Promise.all(Array.from({ length: PIECES }, feed))
  // Uncovers the application's own terminal again, and each call starts with a fresh widget.
  terminal.dispose()
  element.remove()
}
