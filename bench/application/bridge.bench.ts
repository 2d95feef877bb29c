// Messages between the main process and a window: throughput to the window, and the time for a request.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createShell } from '../../app/desktop/chromium-shell.ts'
import { startDisplay } from '../../test/desktop/private-display.ts'

const MB = 1e6
/**
 * Holds the page, its script and the shell's user data, and is deleted when the process exits.
 */
const folder = mkdtempSync(join(tmpdir(), 'bridge-bench-'))
writeFileSync(join(folder, 'index.html'), '<!doctype html><title>Bench</title><script src="page.js"></script>')
// The script assigns `taken` and `measure` without declaring them, which makes them globals that
// `page.run` can read and reset from here. `measure(3000)` sorts its laps and returns those at
// index 1500 and 2970, the median and the 99th percentile.
writeFileSync(
  join(folder, 'page.js'),
  `taken = 0
port.on('data', (event) => { taken += event.data.length })
port.on('text', (text) => { taken += text.length })
measure = async (times) => {
  const laps = []
  for (let i = 0; i < times; i++) {
    const start = performance.now()
    await port.invoke('echo', { i, text: 'x'.repeat(200) })
    laps.push(performance.now() - start)
  }
  laps.sort((a, b) => a - b)
  return [laps[times >> 1], laps[Math.floor(times * 0.99)]]
}
port.send('loaded')`,
)

const display = await startDisplay()
const shell = createShell({ name: 'bench', userData: join(folder, 'data'), resources: folder })
await shell.start({
  pageRoot: folder,
  entry: 'index.html',
  bridgeScript: '(port) => { globalThis.port = port }',
  policy: "default-src 'self'",
  allowedPermissions: [],
})
shell.handle('echo', (_from, value) => value)
/**
 * Listens before the window exists, so that the page's message cannot come too early.
 */
const loaded = new Promise<void>((resolve) => shell.receive('loaded', () => resolve()))
const page = await shell.createWindow({
  min: { width: 300, height: 200 },
  title: 'Bench',
  chrome: 'system',
  background: '#000000',
  query: {},
})
await loaded

for (const size of [1000, 16_000, 64_000, 1_000_000]) await measureDown(size, 200 * MB)
await measureDown(64_000, 200 * MB)
console.log(`questions           ${await questions()}`)
/**
 * 100,000 bytes every 10 ms make the 10 MB/s of the label.
 */
const flow = setInterval(() => page.send('data', { data: new Uint8Array(100_000) }), 10)
console.log(`  beside 10 MB/s    ${await questions()}`)
clearInterval(flow)

const hosts = Array.from({ length: 20_000 }, (_, i) => ({
  id: i,
  name: `host ${i}`,
  tags: ['a', 'b'],
  text: 'x'.repeat(200),
}))
const start = performance.now()
page.send('text', JSON.stringify(hosts))
await page.sent
console.log(`6 MB of text        ${Math.round(performance.now() - start)} ms`)

// These two handlers must be in place before the window is destroyed, since closing it is what
// ends the run. An exit handler cannot wait for asynchronous work, so the folder is removed
// synchronously.
shell.on('allClosed', () => shell.quit())
process.on('exit', () => {
  void display.end()
  rmSync(folder, { recursive: true, force: true })
})
page.destroy()

async function measureDown(size: number, total: number): Promise<void> {
  // Values wrap at 256, so byte 256 is 0 again.
  const data = new Uint8Array(size).map((_, i) => i)
  await page.run('taken = 0')
  const before = performance.now()
  const cpu = process.cpuUsage()
  for (let sent = 0, i = 0; sent < total; sent += size, i++) {
    page.send('data', { id: 'one', data })
    // Waits for the queue after about every 4 MB, so that it cannot grow to the whole total: after
    // 4 messages of 1,000,000 bytes, 63 of 64,000 or 4000 of 1000.
    if ((i + 1) % Math.ceil((4 * MB) / size) === 0) await page.sent
  }
  await page.sent
  const seconds = (performance.now() - before) / 1000
  const { user, system } = process.cpuUsage(cpu)
  const taken = Number(await page.run('taken'))
  if (taken < total) throw new Error(`Only ${taken} bytes came`)
  const rate = Math.round(taken / MB / seconds)
  // CPU times are in microseconds: 1,000,000 of them within 2 seconds give 1e6 / 1e4 / 2 = 50 %.
  console.log(
    `${String(size).padStart(7)} bytes each  ${rate} MB/s, ${Math.round((user + system) / 1e4 / seconds)} % of a core`,
  )
}

async function questions(): Promise<string> {
  const [median, slowest] = (await page.run('measure(3000)')) as [number, number]
  return `${median.toFixed(2)} ms, 99 % within ${slowest.toFixed(1)} ms`
}
