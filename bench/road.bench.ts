// Output printed by a remote and by a local shell and shown in the window, against the bare terminal widget fed from memory.
import { createWriteStream } from 'node:fs'
import { chmod, mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { finished } from 'node:stream/promises'
import { chromium } from 'playwright'
import { findBrowser } from '../app/desktop/browser.ts'
import { startApplication } from '../test/application.ts'
import buildPage from '../test/build-page.ts'
import { startSshServer } from '../test/sshd.ts'
import { logIn, shows } from '../test/window-steps.ts'

const MEGABYTES = 200
const folder = await mkdtemp(join(tmpdir(), 'bench-'))
// The remote shell is another user's.
await chmod(folder, 0o755)
const file = join(folder, 'output')
const line = (at: number) =>
  `${String(at).padStart(9, '0')} \x1b[32mok\x1b[0m the service answered in ${at % 997} ms, as it should\r\n`
const block = Buffer.from(Array.from({ length: 20_000 }, (_, at) => line(at)).join('')).subarray(0, 1_000_000)
const writer = createWriteStream(file)
for (let at = 0; at < MEGABYTES; at++) writer.write(block)
writer.end()
await finished(writer)

buildPage()
const [application, server] = await Promise.all([startApplication(), startSshServer()])
const { page } = application
await logIn(page, server)
const size = await page.evaluate(() => ({
  cols: Math.floor(document.querySelector('.xterm-screen')!.clientWidth / 8.4),
  rows: document.querySelectorAll('.xterm-rows > div').length,
}))
async function flood(): Promise<number> {
  await page.keyboard.type(`stty -opost; cat ${file}; stty opost; echo DO''NE`)
  const start = performance.now()
  await page.keyboard.press('Enter')
  const isDone = () => document.querySelector('main .xterm-rows')?.textContent.includes('DONE')
  // Looking at every frame would cost the page half its time.
  await page.waitForFunction(isDone, undefined, { polling: 100, timeout: 300_000 })
  return MEGABYTES / ((performance.now() - start) / 1000)
}
const remote = await flood()
await page.keyboard.press('Control+Shift+W')
await page.keyboard.press('Control+L')
await shows(page, /[$#]/)
const local = await flood()
await application.end()
await server.stop()

const browser = await chromium.launch({ executablePath: findBrowser() })
const bare = await browser.newPage({ viewport: { width: 1280, height: 760 } })
await bare.setContent('<div id="terminal" style="height:740px"></div>')
await bare.addScriptTag({ content: await readFile('node_modules/@xterm/xterm/lib/xterm.js', 'utf8') })
await bare.addStyleTag({ content: await readFile('node_modules/@xterm/xterm/css/xterm.css', 'utf8') })
const seconds = await bare.evaluate(
  async ({ text, megabytes, size }) => {
    const { Terminal } = globalThis as unknown as { Terminal: typeof import('@xterm/xterm').Terminal }
    const terminal = new Terminal({ ...size, scrollback: 10_000, fontSize: 14, lineHeight: 1.2 })
    terminal.open(document.getElementById('terminal')!)
    const bytes = new TextEncoder().encode(text)
    const begin = performance.now()
    // A megabyte at a time, so that the widget never waits for its food.
    for (let at = 0; at < megabytes; at++) await new Promise<void>((done) => terminal.write(bytes, done))
    return (performance.now() - begin) / 1000
  },
  { text: block.toString(), megabytes: MEGABYTES, size },
)
await browser.close()
await rm(folder, { recursive: true })

const widget = MEGABYTES / seconds
console.log(`bare widget   ${widget.toFixed(1)} MB/s`)
console.log(`remote shell  ${remote.toFixed(1)} MB/s, ratio ${(remote / widget).toFixed(2)} (bar: 0.8)`)
console.log(`local shell   ${local.toFixed(1)} MB/s, ratio ${(local / widget).toFixed(2)}`)
