// The time from a key press in the window to its echo over SSH, idle and while the same connection copies a file.
// Nothing is drawn before the browser's next frame, so the time until that frame is the reference.
import { writeFileSync } from 'node:fs'
import { loadavg } from 'node:os'
import { setTimeout as delay } from 'node:timers/promises'
import { newId } from '#core-model/ids'
import { invokeIn, startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { makeFolder, startSshServer } from '../../test/servers/sshd.ts'
import { logIn } from '../../test/application/window-steps.ts'

const KEYS = 200
/**
 * The keys in the first second of a copy, when the core and the server still allocate memory, are also reported
 * separately.
 */
const FIRST_KEYS = 15
const MEGABYTES = 250
const MOMENTS = { parsed: 'in the widget', drawn: 'drawn', frame: 'the next frame' }
type Times = Record<keyof typeof MOMENTS, number>

interface Bridge {
  on<Payload>(event: string, listener: (payload: Payload) => void): () => void
}

buildPage()
const [application, server] = await Promise.all([startApplication(), startSshServer()])
const { page } = application
await logIn(page, server)

/** The page measures the times itself, from the moment at which the browser got the key. */
const watch = await page.evaluateHandle(() => {
  const { velmarch } = globalThis as unknown as { velmarch: Bridge }
  const none = Promise.resolve(0)
  const watch = { sessionId: '', parsed: none, drawn: none, frame: none }
  let [onParsed, onDrawn] = [() => {}, () => {}]
  // The window's own listener was added first, and the widget parses the first output after a key immediately.
  velmarch.on<{ sessionId: string }>('session.data', ({ sessionId }) => {
    watch.sessionId = sessionId
    onParsed()
  })
  const rows = document.querySelector('.xterm-rows')!
  const letters = () => rows.textContent.split('x').length
  new MutationObserver(() => onDrawn()).observe(rows, { childList: true, subtree: true })

  function onKey({ key, timeStamp }: KeyboardEvent): void {
    const until = (wait: (done: () => void) => unknown) =>
      new Promise<number>((resolve) => wait(() => resolve(performance.now() - timeStamp)))
    // Measured with another key: requesting a frame makes it come earlier, and the echo would miss it.
    if (key !== 'x') return void (watch.frame = until(requestAnimationFrame))
    const before = letters()
    watch.parsed = until((done) => (onParsed = done))
    watch.drawn = until((done) => (onDrawn = () => letters() > before && done()))
  }
  addEventListener('keydown', onKey, { capture: true })
  return watch
})

async function press(key: string): Promise<Times> {
  // With a constant pause, every key would come at the same point between two frames.
  await delay(5 + Math.random() * 17)
  await page.keyboard.press(key)
  return watch.evaluate(async ({ parsed, drawn, frame }) => ({
    parsed: await parsed,
    drawn: await drawn,
    frame: await frame,
  }))
}

async function type(keys: number): Promise<Times[]> {
  const times: Times[] = []
  while (times.length < keys) {
    await press('x')
    times.push(await press('Shift'))
  }
  return times
}

function report(name: string, times: Times[]): void {
  console.log(`${name}, load ${loadavg()[0]!.toFixed(1)}`)
  for (const [moment, label] of Object.entries(MOMENTS)) {
    const sorted = times.map((time) => time[moment as keyof Times]).toSorted((a, b) => a - b)
    const at = (share: number) => sorted[Math.floor(sorted.length * share)]!.toFixed(1)
    console.log(`  ${label.padEnd(15)} median ${at(0.5)} ms, 99th percentile ${at(0.99)} ms`)
  }
}

// A command that starts with the same keys keeps suggestions and the grey completion on screen.
const [vault] = await invokeIn(page, 'vaults.list')
const now = Date.now()
const times = { createdAt: now, updatedAt: now, executedAt: now }
// A longer one would not be shown whole, and is not suggested.
const command = 'x'.repeat(100)
const run = { type: 'command_history', id: newId(), vaultId: vault!.id, hostId: null, command, ...times } as const
await invokeIn(page, 'entities.save', { entity: run })
const suggesting: Times[] = []
const plain: Times[] = []
for (let turn = 0; turn < 10; turn++) {
  await invokeIn(page, 'settings.set', { patch: { autocomplete: turn % 2 === 0 } })
  await page.keyboard.press('Control+c')
  await type(2)
  await (turn % 2 === 0 ? page.getByRole('listbox').waitFor() : delay(100))
  ;(turn % 2 === 0 ? suggesting : plain).push(...(await type(KEYS / 5)))
}
report('idle, with suggestions', suggesting)
report('idle, without', plain)
await invokeIn(page, 'settings.set', { patch: { autocomplete: true } })

const file = `${makeFolder(server)}/large`
// Not an empty file of this length: to read one, the system fills megabytes with zeros in one go, and whatever waits for
// the same processor waits for up to 50 ms.
writeFileSync(file, Buffer.alloc(MEGABYTES * 1e6, 'x'))
const { sftpId } = await invokeIn(page, 'sftp.open', { sessionId: await watch.evaluate(({ sessionId }) => sessionId) })
const [local, host] = [{ kind: 'local' }, { kind: 'sftp', sftpId }] as const

for (const [way, from, to] of [
  ['down', host, local],
  ['up', local, host],
] as const) {
  const dir = makeFolder(server)
  const typed = new AbortController()
  const start = performance.now()
  const copying = (async () => {
    let copies = 0
    for (; !typed.signal.aborted; copies++) {
      const done = page.evaluate(
        () => new Promise((end) => (globalThis as unknown as { velmarch: Bridge }).velmarch.on('xfer.done', end)),
      )
      await invokeIn(page, 'xfer.start', {
        src: { target: from, paths: [file] },
        dst: { target: to, dir },
        conflict: 'replace',
      })
      const { status } = (await done) as { status: string }
      if (status !== 'ok') throw new Error(`The copy ended as ${status}`)
    }
    return (copies * MEGABYTES * 1000) / (performance.now() - start)
  })()
  const times = await type(KEYS)
  typed.abort()
  report(`copying ${way} at ${(await copying).toFixed(0)} MB/s (bar: 12 ms)`, times)
  const first = times.slice(0, FIRST_KEYS)
  console.log(`  as it begins    in the widget within ${Math.max(...first.map(({ parsed }) => parsed)).toFixed(1)} ms`)
}

await application.end()
await server.stop()
