/*
 * These tests drive a real shell and its browser on a display of their own, against a small page
 * written to a temporary folder. One shell serves them all, so each test opens its own window and
 * closes it before the next one starts. The page reports on the channel "loaded" once its script
 * has run, and the tests wait for that message before they talk to it. What the page then received
 * or may do is read back by running script in it.
 */
import { execFileSync } from 'node:child_process'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startDisplay } from '../../test/desktop/private-display.ts'
import { killProcesses } from '../../test/desktop/processes.ts'
import { createShell } from './chromium-shell.ts'
import type { DesktopShell, ShellWindow } from './desktop-shell.ts'

/**
 * The frame writes what it can see of the bridge into its parent as `inner`, for the test about
 * powers to read.
 */
const page = `<!doctype html><title>Notes</title><a href="https://example.com/">away</a>
<iframe srcdoc="<script>parent.inner = [typeof desktopCall, typeof notes]</script>"></iframe>
<script src="page.js"></script>`
/**
 * "loaded" goes out last, when the listener for "log" is in place, so nothing sent after it is
 * missed. The checksum weighs each byte by its position, so swapped bytes show: [1, 2] gives
 * "2#2", [2, 1] gives "2#1".
 */
const script = `
log = []
const sum = (bytes) => bytes.length + '#' + bytes.reduce((total, byte, i) => (total + byte * i) % 99991, 0)
notes.on('log', (...args) => log.push(args.map((arg) => (arg instanceof Uint8Array ? sum(arg) : arg))))
notes.send('loaded')`

let folder: string
let display: Awaited<ReturnType<typeof startDisplay>>
let shell: DesktopShell

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'desktop-'))
  await writeFile(join(folder, 'index.html'), page)
  await writeFile(join(folder, 'page.js'), script)
  display = await startDisplay()
  shell = createShell({ name: 'notes', userData: join(folder, 'data'), resources: folder })
  // Inline script is allowed so that the frame's script can run and set `inner`.
  await shell.start({
    pageRoot: folder,
    entry: 'index.html',
    bridgeScript: '(port) => { globalThis.notes = port }',
    policy: "default-src 'self'; script-src 'self' 'unsafe-inline'",
    allowedPermissions: [],
  })
})

afterAll(async () => {
  // Quitting ends in process.exit, which would stop the test run before the display and the folder
  // are cleared away.
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never)
  shell.quit()
  await vi.waitFor(() => expect(exit).toHaveBeenCalled(), 5000)
  exit.mockRestore()
  await display.end()
  await rm(folder, { recursive: true, force: true })
})

async function openWindow(): Promise<ShellWindow> {
  // Listens before the window exists, since the page may report before createWindow returns.
  const loaded = nextMessage('loaded')
  const window = await shell.createWindow({
    bounds: { x: 40, y: 50, width: 700, height: 500 },
    min: { width: 300, height: 200 },
    title: 'Notes',
    chrome: 'system',
    background: '#202020',
    query: { chrome: 'system' },
  })
  await loaded
  return window
}

/**
 * The shell keeps one receiver per channel, so two of these must not wait on the same channel at
 * once.
 */
function nextMessage(channel: string): Promise<unknown[]> {
  return new Promise((resolve) => {
    const off = shell.receive(channel, (_from, ...args) => {
      off()
      resolve(args)
    })
  })
}

test('messages keep their order on both roads, whatever their size and content', async () => {
  const window = await openWindow()
  // Short and long messages alternate, so a small one could overtake a big one: message 57 is a
  // text of 142,500 characters, message 58 carries 174,058 bytes.
  const messages = Array.from({ length: 60 }, (_, i) => {
    if (i % 4 === 0) return [i, 'text']
    if (i % 4 === 1) return [i, 'long '.repeat(i * 500)]
    // Bytes that would end a comment, were they not looked for.
    return [i, Buffer.alloc(i * 3001, i % 4 === 2 ? '*/' : 'x*/', 'utf16le'), 'end', Buffer.alloc(i % 8, i)]
  })
  for (const message of messages) window.send('log', ...message)
  await window.sent
  const sum = (bytes: Buffer) => `${bytes.length}#${bytes.reduce((total, byte, i) => (total + byte * i) % 99991, 0)}`
  const expected = messages.map((message) => message.map((arg) => (Buffer.isBuffer(arg) ? sum(arg) : arg)))
  expect(await window.run('log')).toEqual(expected)
  window.destroy()
})

test('a page asks and is answered, and the main process knows which page it was', async () => {
  const window = await openWindow()
  const off = shell.handle('sum', (from, numbers, options) => ({ from, sum: [numbers, options] }))
  const asked = await window.run(`notes.invoke('sum', new Uint8Array([1, 2]), { deep: [new Uint8Array([3])] })
    .then(({ from, sum }) => [from, sum[0][1], sum[1].deep[0] instanceof Uint8Array])`)
  const url = pathToFileURL(join(folder, 'index.html')).href
  expect(asked).toEqual([{ pageId: window.pageId, frame: { url, isTop: true } }, 2, true])
  off()
  // With the handler gone, the error names the channel, and it reaches the page as a rejection.
  await expect(window.run(`notes.invoke('sum')`)).rejects.toThrow('sum')
  window.destroy()
})

test('a page cannot leave, open a window or lend its powers to a frame', async () => {
  const window = await openWindow()
  const before = await window.run('location.href')
  // Tries a link, a new window and a change of location. The mark survives only if the document
  // was never replaced.
  await window.run(
    `window.mark = 1; document.querySelector('a').click(); open('https://example.com/'); location = 'about:blank'`,
  )
  await window.run(`new Promise((resolve) => setTimeout(resolve, 200))`)
  expect(await window.run('[location.href, window.mark, inner]')).toEqual([before, 1, ['undefined', 'undefined']])
  expect(await window.run(`fetch('https://example.com/').then(() => 'reached', () => 'refused')`)).toBe('refused')
  expect(shell.windows()).toEqual([window])
  window.destroy()
})

test('closing asks first, and the last window says so', async () => {
  const window = await openWindow()
  let mayClose = false
  const asked = new Promise<void>((resolve) =>
    window.onClosing(() => {
      resolve()
      return mayClose
    }),
  )
  // The key press goes through the window system, not through close().
  execFileSync('xdotool', ['key', 'alt+F4'])
  await asked
  expect(await window.run('1 + 1')).toBe(2)
  mayClose = true
  const closed = new Promise<void>((resolve) => shell.on('allClosed', resolve))
  window.close()
  await closed
  expect(window.send('log', 'late')).toBe(false)
})

test('a crashed page and a killed browser come back with their page id', async () => {
  const window = await openWindow()
  const reasons: string[] = []
  const off = shell.on('pageGone', (pageId, reason) => reasons.push(`${pageId === window.pageId} ${reason}`))

  // Listens before the kill, or the reloaded page could report unheard.
  let loaded = nextMessage('loaded')
  killProcesses(`--user-data-dir=${folder}`, '--type=renderer')
  await loaded
  expect(await window.run('document.title')).toBe('Notes')

  loaded = nextMessage('loaded')
  killProcesses(`--user-data-dir=${folder}`, '--remote-debugging-pipe', '--no-startup-window')
  await loaded
  expect(await window.bounds()).toEqual({ x: 40, y: 50, width: 700, height: 500 })
  expect(reasons).toEqual(['true crashed', 'true browser ended'])
  off()
  window.destroy()
})
