import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { readFile, writeFile } from 'node:fs/promises'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { pathToFileURL } from 'node:url'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { setEnvironment } from '../../test/desktop/environment.ts'
import { next, withNotes } from '../../test/desktop/notes.ts'
import { windowTitles, xdo } from '../../test/desktop/person.ts'
import { run, soon } from '../../test/desktop/private-desktop.ts'
import type { SchemeAnswer } from './desktop-shell.ts'

let resetLanguage: () => void
beforeAll(() => void (resetLanguage = setEnvironment({ LANGUAGE: 'de_CH:fr' })))
afterAll(() => resetLanguage())

const notes = withNotes(`<body style="margin: 0">
<textarea style="display: block; width: 300px; height: 100px" autofocus></textarea>
<input type="file"><a href="https://example.com/">away</a><a href="ssh://example.com/" target="_blank">out</a>
<iframe srcdoc="<script>parent.inner = [typeof desktopCall, typeof decorCall, typeof notes]</script>"></iframe>
<script>
log = []
field = document.querySelector('textarea')
const sum = (bytes) => bytes.length + '#' + bytes.reduce((total, byte, i) => (total + byte * i) % 99991, 0)
permissions = Promise.all(['geolocation', 'microphone', 'notifications'].map((name) => navigator.permissions.query({ name })))
notes.on('log', (...args) => log.push(args.map((arg) => (arg instanceof Uint8Array ? sum(arg) : arg))))
</script>`)

test('messages keep their order, whether they go directly or through the worker', async () => {
  const window = await notes.open()
  const messages: unknown[][] = Array.from({ length: 60 }, (_, i) => {
    if (i % 4 === 0) return [i, 'text']
    if (i % 4 === 1) return [i, 'long '.repeat(i * 500)]
    // Bytes that would end a comment if they were not looked for.
    return [i, Buffer.alloc(i * 3001, i % 4 === 2 ? '*/' : 'x*/', 'utf16le'), 'end', Buffer.alloc(i % 8, i)]
  })
  // Goes directly to a page that has nothing else to take.
  messages.unshift([Buffer.from('echo')])
  await window.run('0')
  for (const message of messages) window.send('log', ...message)
  await window.sent
  const sum = (bytes: Buffer) => `${bytes.length}#${bytes.reduce((total, byte, i) => (total + byte * i) % 99991, 0)}`
  const expected = messages.map((message) => message.map((arg) => (Buffer.isBuffer(arg) ? sum(arg) : arg)))
  expect(await window.run('log')).toEqual(expected)
})

test('a page knows the languages of the system, even those that the browser is not translated into', async () => {
  const window = await notes.open()
  expect(await window.run('navigator.languages.slice(0, 2)')).toEqual(['de-CH', 'fr'])
})

test('the handler of a request knows which page sent it', async () => {
  const window = await notes.open()
  const off = notes.shell.handle('sum', (from, numbers, options) => ({ from, sum: [numbers, options] }))
  const asked = await window.run(`notes.invoke('sum', new Uint8Array([1, 2]), { deep: [new Uint8Array([3])] })
    .then(({ from, sum }) => [from, sum[0][1], sum[1].deep[0] instanceof Uint8Array])`)
  const url = pathToFileURL(join(notes.desktop.home, 'index.html')).href
  expect(asked).toEqual([{ pageId: window.pageId, frame: { url, isTop: true } }, 2, true])
  off()
  await window.run(
    `{ const { stringify } = JSON; JSON.stringify = () => '['; notes.send('x'); JSON.stringify = stringify }`,
  )
  await expect(window.run(`notes.invoke('sum')`)).rejects.toThrow('sum')
})

test('a disconnected page neither sends nor receives messages, and the next one does', async () => {
  const window = await notes.open()
  const heard: unknown[] = []
  onTestFinished(notes.shell.receive('say', (_, word) => heard.push(word)))
  window.disconnect()
  await window.run(`notes.send('say', 'old')`)
  expect(window.send('log', 'old')).toBe(false)

  await Promise.all([next(window, 'ready'), window.reload()])
  await window.run(`notes.send('say', 'new')`)
  expect([heard, window.send('log', 'new')]).toEqual([['new'], true])
})

test('a long list arrives complete, even with a nested byte array', async () => {
  const window = await notes.open()
  const value = Array.from({ length: 2500 }, (_, i) => ({ i, label: 'é*/'.repeat(i % 5) }))
  const answer = { ok: true, value, after: 'it' }
  onTestFinished(notes.shell.handle('list', (_from, more) => ({ ...answer, value: value.concat(Object(more)) })))
  expect(await window.run(`notes.invoke('list', [])`)).toEqual(answer)
  expect(await window.run(`notes.invoke('list', [new Uint8Array(3)]).then(({ value }) => value[2500].length)`)).toBe(3)
  const nested = { ok: true, value: { path: '/é', entries: value, after: 'it' } }
  onTestFinished(notes.shell.handle('folder', () => nested))
  expect(await window.run(`notes.invoke('folder')`)).toEqual(nested)
  // Cut between its runs, also within a letter of two units.
  const recording = { ok: true, value: { cast: `é${'😀*/"\n\x1b'.repeat(100_001)}`, after: 'it' } }
  onTestFinished(notes.shell.handle('recording', () => recording))
  expect((await window.run(`notes.invoke('recording')`)) as unknown).toEqual(recording)
})

test('a page cannot navigate away, open a window or use its bridge in a frame', async () => {
  const window = await notes.open()
  let navigations = 0
  window.on('navigating', () => navigations++)
  const before = await window.run('location.href')
  const tries = ['open("https://example.com/")', 'location = "about:blank"', 'location = "/other.html"']
  for (const script of [...tries, 'for (const link of document.links) link.click()'])
    await window.run(`mark = 1; ${script}`)
  await window.run(`document.links[0].style = 'position: fixed; inset: 0'; onblur = () => (mark = 'left')`)
  await xdo('mousemove 300 300 click 1 click 2 keydown shift click 1 keyup shift keydown ctrl click 1 keyup ctrl key x')
  await window.run(`new Promise((resolve) => setTimeout(resolve, 500)).then(() => (onblur = null))`)
  // Nor does a window survive that another program opens in our browser profile.
  const profile = `--user-data-dir=${join(notes.shell.folder('userData'), 'browser')}`
  await run('chromium', '--no-sandbox', profile, `--app=${String(before)}`)
  await soon(windowTitles).toEqual(['Notes'])
  expect(await window.run('[location.href, mark, typeof decorCall]')).toEqual([before, 1, 'undefined'])
  expect(await window.run('inner')).toEqual(['undefined', 'undefined', 'undefined'])
  expect(navigations).toBe(0)
})

test('a page has no access to the network, whatever its policy allows', async () => {
  const window = await notes.open()
  let contacts = 0
  const server = createServer((socket) => socket.destroy())
    .on('connection', () => contacts++)
    .listen(0, '127.0.0.1')
  const datagrams = createSocket('udp4', () => contacts++).bind(0, '127.0.0.1')
  onTestFinished(() => {
    server.close()
    datagrams.close()
  })
  await Promise.all([once(server, 'listening'), once(datagrams, 'listening')])
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`
  await window.run(`Promise.allSettled([
    fetch('http://${host}/'),
    new Promise((done) => (new WebSocket('ws://${host}/').onclose = done)),
    new Promise((done) => {
      const iceServers = [{ urls: 'stun:127.0.0.1:${datagrams.address().port}' }, { urls: 'turn:${host}?transport=tcp', username: 'a', credential: 'b' }]
      const call = new RTCPeerConnection({ iceServers })
      call.onicegatheringstatechange = () => call.iceGatheringState === 'complete' && done()
      call.createDataChannel('out')
      call.setLocalDescription()
      setTimeout(done, 3000)
    }),
  ])`)
  expect(contacts).toBe(0)
})

test('a page has no permissions from its first script on', async () => {
  const window = await notes.open()
  const states = await window.run('permissions.then((found) => found.map(({ state }) => state))')
  expect(states).toEqual(['denied', 'denied', 'denied'])
})

test('a page can write to the clipboard but not read it; the paste keys and editing commands work', async () => {
  const window = await notes.open()
  const { clipboard } = notes.shell
  await window.run(`navigator.clipboard.writeText('one ')`)
  await soon(() => clipboard.readText()).toBe('one ')
  await expect(window.run('navigator.clipboard.readText()')).rejects.toThrow(/denied/)
  expect(await window.run(`document.execCommand('paste')`)).toBe(false)

  await clipboard.write({ 'text/plain': 'twö ' })
  await window.run(`field.onkeydown = (event) => event.preventDefault()`)
  await xdo('key ctrl+shift+v shift+Insert')
  await soon(() => window.run('field.value')).toBe('twö twö ')
  await window.run(`field.onkeydown = null`)
  for (const command of ['paste', 'selectAll', 'cut'] as const) window.edit(command)
  await soon(() => clipboard.readText()).toBe('twö twö twö ')
  window.edit('undo')
  await soon(() => window.run('field.value')).toBe('twö twö twö ')
})

test.each([
  ['lets them pass', ''],
  ['stops them on their way', 'event.stopPropagation()'],
])('no key runs a command of the browser when the page %s', async (_, handling) => {
  const window = await notes.open()
  const look = '[mark, devicePixelRatio, innerWidth, innerHeight]'
  const before = await window.run(`mark = 1; prevented = []; ${look}`)
  await window.run(`addEventListener('keydown', (event) => event.defaultPrevented && prevented.push(event.key))
    field.onkeydown = field.onwheel = (event) => { ${handling} }`)
  const keys = [
    ...'t n w r f g p s o u d h j l k e plus minus 0 1 Tab F4 F5'.split(' ').map((key) => `ctrl+${key}`),
    ...'t n w r i j c b o m p q Delete'.split(' ').map((key) => `ctrl+shift+${key}`),
    ...'F1 F3 F5 F6 F7 F11 F12 alt+Left alt+Home alt+e alt+f shift+Escape XF86Reload XF86HomePage'.split(' '),
  ]
  await xdo('key', ...keys, 'mousemove 100 100 keydown ctrl click 4 keyup ctrl key a space b ctrl+BackSpace c')
  await soon(() => window.run('field.value')).toBe('a c')
  expect(await window.run(look)).toEqual(before)
  expect(await window.run('prevented')).toEqual([])
  expect(await windowTitles()).toEqual(['Notes'])
})

test('dropped and chosen files have paths, and a file dropped elsewhere opens nothing', async () => {
  const window = await notes.open()
  const files = ['a b.html', 'ü.txt'].map((name) => join(notes.desktop.home, name))
  for (const file of files) await writeFile(file, 'text')
  await window.run(`const tell = (files) => log.push([...files].map(notes.pathForFile))
    field.ondragover = (event) => event.preventDefault()
    field.ondrop = (event) => tell(event.dataTransfer.files)
    document.querySelector('input').onchange = (event) => tell(event.target.files)`)
  const steer = await steerPage()
  const data = { items: [], files, dragOperationsMask: 1 }
  for (const at of [
    { x: 600, y: 400 },
    { x: 20, y: 20 },
  ])
    for (const type of ['dragEnter', 'dragOver', 'drop']) await steer('Input.dispatchDragEvent', { type, data, ...at })
  const { result } = await steer('Runtime.evaluate', { expression: `document.querySelector('input')` })
  await steer('DOM.setFileInputFiles', { objectId: result.objectId, files: files.slice(1) })
  await soon(() => window.run('log')).toEqual([files, files.slice(1)])
  expect(await window.run(`[new File([], 'made'), {}, null].map(notes.pathForFile)`)).toEqual(['', '', ''])
  expect(await windowTitles()).toEqual(['Notes'])
})

test('a custom scheme serves images as a whole and long recordings by ranges', async () => {
  const sound = silence(40 * 2 ** 20)
  const ranges: number[][] = []
  const off = notes.shell.serveScheme('notes-file', async ({ url, headers }): Promise<SchemeAnswer> => {
    const picture = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>')
    if (url === 'notes-file://f/picture')
      return { status: 200, headers: { 'Content-Type': 'image/svg+xml' }, body: Readable.from([picture]) }
    if (url !== 'notes-file://f/sound') return { status: 404, headers: {} }
    const [first = 0, wanted = Infinity] = headers['range']?.match(/\d+/g)?.map(Number) ?? []
    const last = Math.min(wanted, sound.length - 1)
    ranges.push([first, last])
    return {
      status: 206,
      headers: {
        'Content-Type': 'audio/wav',
        'Accept-Ranges': 'bytes',
        'Content-Range': `bytes ${first}-${last}/${sound.length}`,
      },
      body: Readable.from([sound.subarray(first, last + 1)]),
    }
  })
  onTestFinished(off)
  const window = await notes.open()
  const width = (name: string) =>
    window.run(
      `image = new Image(); image.src = 'notes-file://f/${name}'; image.decode().then(() => image.width, () => 0)`,
    )
  expect([await width('picture'), await width('missing')]).toEqual([7, 0])
  const reached = await window.run(`new Promise((resolve, reject) => {
    const audio = new Audio('notes-file://f/sound')
    audio.onloadedmetadata = () => (audio.currentTime = 5000)
    audio.onseeked = () => resolve(audio.currentTime)
    audio.onerror = () => reject(new Error(audio.error.message))
  })`)
  expect(reached).toBe(5000)
  expect(ranges.some(([first]) => first! > 30 * 2 ** 20)).toBe(true)
  expect(ranges.reduce((sum, [first, last]) => sum + last! - first!, 0)).toBeLessThan(sound.length / 2)
})

test('a reload by the page or the application replaces the document and keeps the window; errors are reported', async () => {
  const window = await notes.open()
  const heard: string[] = []
  window.on('navigating', () => heard.push('navigating'))
  window.on('consoleError', (message) => heard.push(message.split('\n')[0]!))
  window.onClosing(() => heard.push('closing') < 0)
  await Promise.all([next(window, 'ready'), window.reload()])
  await Promise.all([next(window, 'ready'), window.run('setTimeout(() => location.reload())')])
  window.send('log', Buffer.of(1, 2))
  await window.sent
  expect(await window.run(`console.error('bad', 1); setTimeout(() => { throw new Error('worse') }); log`)).toEqual([
    ['2#2'],
  ])
  await soon(() => heard).toEqual(['navigating', 'navigating', 'bad 1', 'Error: worse'])
})

/** Sends commands to the one open page, through the browser's debugging port. */
async function steerPage() {
  const [port] = (await readFile(join(notes.shell.folder('userData'), 'browser/DevToolsActivePort'), 'utf8')).split(
    '\n',
  )
  const targets: { type: string; webSocketDebuggerUrl: string }[] = await (
    await fetch(`http://127.0.0.1:${port}/json`)
  ).json()
  const socket = new WebSocket(targets.find(({ type }) => type === 'page')!.webSocketDebuggerUrl)
  onTestFinished(() => socket.close())
  await once(socket, 'open')
  return async (method: string, params: object): Promise<{ result: { objectId: string } }> => {
    socket.send(JSON.stringify({ id: 1, method, params }))
    return JSON.parse((await once(socket, 'message'))[0].data).result
  }
}

/** A WAV file of 8000 bytes a second. */
function silence(length: number): Buffer {
  const file = Buffer.alloc(length, 128)
  file.write('RIFF....WAVEfmt ')
  file.write('1000000001000100401f0000401f00000100080064617461', 16, 'hex')
  file.writeUInt32LE(length - 8, 4)
  file.writeUInt32LE(length - 44, 40)
  return file
}
