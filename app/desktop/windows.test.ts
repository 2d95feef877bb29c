/*
 * Drives desktop windows as a person would, with mouse and keys sent by `xdo`, and compares what
 * the shell reports with what the window manager shows. The tests share one notes page, whose
 * `heard` array records the clicks and double clicks that reach it, and one shell that opens the
 * windows. Window manager and browser react in their own time, so effects are polled with `soon`
 * before plain checks follow. Coordinates are those of the screen and depend on where the steps
 * before have left the window.
 */
import { Readable } from 'node:stream'
import { expect, onTestFinished, test, vi } from 'vitest'
import { BOUNDS, next, withNotes } from '../../test/desktop/notes.ts'
import { windowProperty, windowTitles, xdo } from '../../test/desktop/person.ts'
import { soon } from '../../test/desktop/private-desktop.ts'
import { findProcesses, killProcesses } from '../../test/desktop/processes.ts'

/**
 * The header is a drag region 40 px high, and its button of 100 by 40 px is exempt, so a press
 * there belongs to the page. The hang timeout decides how long the test with the endless loop
 * waits for its page to be restored.
 */
const notes = withNotes(
  `<body style="margin: 0">
<header style="height: 40px; -webkit-app-region: drag" ondblclick="heard.push('double')">
  <button style="width: 100px; height: 40px; -webkit-app-region: no-drag" onclick="heard.push('click')"><b>New</b></button>
</header>
<input autofocus>
<script>heard = []</script>`,
  { hangTimeoutMs: 8000 },
)
/**
 * Also expected as the work area, so the desktop must have no panel that takes space.
 */
const SCREEN = { x: 0, y: 0, width: 1280, height: 800 }

/**
 * The property holds the widths of the frame's four sides. A digit other than 0 means a frame: "0,
 * 0, 0, 0" gives false, "0, 0, 20, 0" gives true.
 */
async function hasFrame(title: string): Promise<boolean> {
  return /[1-9]/.test(await windowProperty(title, '_NET_FRAME_EXTENTS'))
}

test('a window changes its state and returns to its previous position', async () => {
  const window = await notes.open({ maximized: true })
  // The event reports changes, so the state at the start has to be read once.
  let told = window.state()
  window.on('state', () => (told = window.state()))
  expect(told.maximized).toBe(true)
  expect(await window.normalBounds()).toEqual(BOUNDS)

  window.setFullScreen(true)
  await soon(() => window.bounds()).toEqual(SCREEN)
  // Full screen hides the maximised state but must not lose it: leaving full screen brings it
  // back.
  expect(told).toMatchObject({ fullscreen: true, maximized: false })
  window.setFullScreen(false)
  await soon(() => told).toMatchObject({ fullscreen: false, maximized: true })
  window.minimize()
  await soon(() => told).toMatchObject({ minimized: true, focused: false })
  // Focusing also ends the minimised state, and the window is maximised as before. Only `restore`
  // then leads back to the normal bounds.
  window.focus()
  await soon(() => told).toEqual({ minimized: false, focused: true, maximized: true, fullscreen: false })
  expect(await window.normalBounds()).toEqual(BOUNDS)
  window.restore()
  await soon(() => window.bounds()).toEqual(BOUNDS)

  // By the window manager's own title bar.
  await xdo('mousemove 300 40 click --repeat 2 --delay 30 1')
  await soon(() => told.maximized).toBe(true)
  expect(await window.normalBounds()).toEqual(BOUNDS)
  window.restore()
  await soon(() => window.bounds()).toEqual(BOUNDS)

  // The window manager is asked for 50 by 50, but the minimum size of 300 by 200 holds against it
  // too.
  await xdo('getactivewindow windowsize 50 50')
  await soon(() => window.bounds()).toMatchObject({ width: 300, height: 200 })
  expect(await notes.shell.displays()).toEqual([{ workArea: SCREEN, primary: true }])
})

test('a screen is measured in CSS pixels, also where only GTK is told to enlarge them', async () => {
  vi.stubEnv('GDK_SCALE', '2')
  onTestFinished(() => void vi.unstubAllEnvs())
  // The factor 2 halves the screen: 1280 by 800 becomes 640 by 400.
  expect((await notes.shell.displays())[0]!.workArea).toEqual({ x: 0, y: 0, width: 640, height: 400 })
})

test('a frameless window is moved by its title bar, resized by its edges and maximised by a double click', async () => {
  const window = await notes.open({ chrome: 'frameless' })
  await soon(() => hasFrame('Notes')).toBe(false)
  expect(await window.bounds()).toEqual(BOUNDS)
  // The bounds are checked while the button is still down, so the window has to follow the pointer
  // during the drag and not just at its end.
  const drag = async (from: string, to: string, bounds: object) => {
    await xdo('mousemove', from, 'mousedown 1 mousemove_relative 5 5 mousemove', to)
    await soon(() => window.bounds()).toEqual(bounds)
    await xdo('mouseup 1')
  }

  // The pointer moves by 20 and 10 px between press and release but stays on the button, so this
  // is a click and must not move the window.
  await xdo('mousemove 90 70 mousedown 1 mousemove 110 80 mouseup 1')
  await soon(() => window.run('heard')).toEqual(['click'])
  await window.run(`document.querySelector('input').focus()`)
  // The pointer moves by 100 and 60, and so does the window, from 40, 50 to 140, 110.
  await drag('400 70', '500 130', { x: 140, y: 110, width: 700, height: 500 })
  // The lower right corner is at 840, 610, and the pointer grabs it 3 px inside. Moving by 50 and
  // 30 makes 700 by 500 into 750 by 530.
  await drag('837 607', '887 637', { x: 140, y: 110, width: 750, height: 530 })
  // The left edge is pulled beyond the right one, which stays at 890. The width stops at its
  // minimum of 300, so x ends at 890 - 300 = 590.
  await drag('141 400', '1000 400', { x: 590, y: 110, width: 300, height: 530 })
  expect(await window.run('document.activeElement.localName')).toBe('input')

  await xdo('mousemove 800 130 click --repeat 2 --delay 30 1')
  await soon(() => window.bounds()).toEqual(SCREEN)
  // The double click belonged to the title bar: the page's own `ondblclick` has heard nothing.
  expect(await window.run('heard')).toEqual(['click'])
  await soon(() => window.run('innerWidth')).toBe(SCREEN.width)
  // An element that covers the whole page must not take the title bar away from the pointer.
  await window.run(`document.body.insertAdjacentHTML('beforeend', '<div style="position: fixed; inset: 0"></div>')`)
  // Dragging a maximised window restores its size under the pointer. 640 is the middle of the
  // screen, so it stays the middle of the 300 px: x is 640 - 150 = 490, and y is 120 - 20 = 100.
  await drag('640 20', '640 120', { x: 490, y: 100, width: 300, height: 530 })
  await soon(() => hasFrame('Notes')).toBe(false)
})

test('windows that open at the same time each get their own frame', async () => {
  const opening = (['frameless', 'system'] as const).map((chrome) =>
    notes.shell.createWindow({ chrome, title: chrome, min: BOUNDS, background: '#202020', query: {} }),
  )
  // Returns the wait for "closed", so that the windows are gone before the next test counts
  // titles.
  for (const window of await Promise.all(opening)) onTestFinished(() => (window.destroy(), next(window, 'closed')))
  await soon(windowTitles).toEqual(['frameless', 'system'])
  expect([await hasFrame('frameless'), await hasFrame('system')]).toEqual([false, true])
  await expect(notes.open({ chrome: 'overlay' })).rejects.toThrow('"overlay"')
})

test('a window without a position is centred, asks before it closes, and the last one emits "allClosed"', async () => {
  const window = await notes.open({ bounds: { width: 680, height: 400 } })
  // (1280 - 680) / 2 = 300 and (800 - 400) / 2 = 200.
  expect(await window.bounds()).toMatchObject({ x: 300, y: 200 })
  let questions = 0
  // Refuses the first request and agrees to the second.
  window.onClosing(() => ++questions > 1)
  await xdo('key alt+F4')
  await soon(() => questions).toBe(1)
  expect(await window.run('1 + 1')).toBe(2)
  // Must listen before the key is pressed, or the event could pass unheard.
  const closed = new Promise<void>((resolve) => notes.shell.on('allClosed', resolve))
  await xdo('key alt+F4')
  await closed
  expect(window.send('log', 'late')).toBe(false)
})

test('keys pressed before the page has loaded neither open a window nor close this one', async () => {
  let isOpen = false
  let most = 0
  // `finally` ends the loop below even if opening fails; awaiting `opening` after it then reports
  // the error.
  const opening = notes.open().finally(() => (isOpen = true))
  while (!isOpen) {
    await xdo('key ctrl+n ctrl+w')
    most = Math.max(most, (await windowTitles()).length)
  }
  await opening
  // A 2 would mean that Ctrl+N got through, and a 0 that no window was seen while the keys were
  // pressed.
  expect(most).toBe(1)
})

test('the developer tools open and close', async () => {
  const window = await notes.open()
  window.toggleDevTools()
  await soon(windowTitles).toEqual(['Notes', expect.stringMatching(/^DevTools/)])
  window.toggleDevTools()
  await soon(windowTitles).toEqual(['Notes'])
})

test('the icon of the page is used for the window in full size', async () => {
  const window = await notes.open()
  for (const color of ['1c449c', 'ea3b78']) {
    // The address has to be encoded: a bare # would end the data, and a double quote would end the
    // `href` attribute.
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1"><path d="M0 0h1v1H0" fill="#${color}"/></svg>`
    await window.run(
      `document.head.innerHTML = '<title>Notes</title><link rel="icon" href="data:image/svg+xml,${encodeURIComponent(svg)}">'`,
    )
    const icon = () => windowProperty('Notes', '_NET_WM_ICON', '-len', '24', '-f', '_NET_WM_ICON', '32x', ' $0+')
    // Width and height come first, then the pixels with alpha in front: 0x80 is 128, and 0xff is
    // opaque. The second colour shows that a change of the icon is followed.
    await soon(icon).toContain(`0x80, 0x80, 0xff${color}`)
  }
})

test('closing the overlays of a window closes its print dialog, which blocks the page', async () => {
  const window = await notes.open()
  let isPrinted = false
  // `print()` returns only when its dialog is closed, so this promise tells when that happens.
  void window.run('print()').then(() => (isPrinted = true))
  await soon(() => {
    // Repeated with each poll, because the dialog may not be there yet at the first call.
    window.closeOverlays()
    return isPrinted
  }).toBe(true)
  expect(await window.run('1 + 1')).toBe(2)
})

test('a crashed page, a hung page and a killed browser are restored in the same place', async () => {
  const window = await notes.open({ chrome: 'frameless' })
  const reasons: string[] = []
  onTestFinished(notes.shell.on('pageGone', (pageId, reason) => pageId === window.pageId && reasons.push(reason)))
  const profile = `--user-data-dir=${notes.shell.folder('userData')}`
  const question = { title: 'Notes', message: 'Sure?', buttons: ['Yes', 'No'], defaultId: 0, cancelId: 1 }

  // The expectation is attached before the kill, so the rejection never goes unhandled.
  const waiting = expect(window.run('new Promise(() => {})')).rejects.toThrow()
  const answer = notes.shell.messageBox(question, window)
  // Focus in this element means that the question is on show, so the crash hits it while it is
  // open.
  await soon(() => window.run('document.activeElement.localName')).toBe('desktop-layer')
  killProcesses(profile, '--type=renderer')
  await Promise.all([next(window, 'ready'), waiting])
  // The crash takes the question away, which counts as its `cancelId`.
  expect(await answer).toBe(1)

  // The timer lets `run` return before the loop blocks the page.
  await window.run('setTimeout(() => { for (;;); })')
  await next(window, 'ready')

  // Moved away from where it was opened, so that a browser started anew has to use the latest
  // position.
  await xdo('getactivewindow windowmove 200 150')
  await soon(() => window.bounds()).toMatchObject({ x: 200, y: 150 })
  // These arguments pick out the browser process itself, not one of its renderers.
  killProcesses(profile, '--remote-debugging-pipe', '--no-startup-window')
  await next(window, 'ready')
  expect(await window.bounds()).toEqual({ ...BOUNDS, x: 200, y: 150 })
  await soon(() => hasFrame('Notes')).toBe(false)
  expect(reasons).toEqual(['crashed', 'unresponsive', 'browser ended'])
})

test('a drawing that takes forever hangs only its own frame, whose process is ended', async () => {
  // Each group draws the one before it ten times, so `a1` has 10 paths and `a11` has 10 to the
  // power of 11.
  const copies = Array.from({ length: 11 }, (_, i) => `<g id="a${i + 1}">${`<use href="#a${i}"/>`.repeat(10)}</g>`)
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg"><path id="a0" d="M0 0h9v9"/>${copies.join('')}</svg>`
  const asked = Promise.withResolvers<void>()
  const off = notes.shell.serveScheme('notes-file', async () => {
    asked.resolve()
    return { status: 200, headers: { 'Content-Type': 'image/svg+xml' }, body: Readable.from([Buffer.from(drawing)]) }
  })
  onTestFinished(off)
  const window = await notes.open()
  const gone: string[] = []
  onTestFinished(notes.shell.on('pageGone', (_, reason) => gone.push(reason)))
  await window.run(`{ const frame = document.body.appendChild(document.createElement('iframe'))
    frame.sandbox = ''
    frame.onerror = () => frame.title = 'empty'
    frame.srcdoc = '<img src="notes-file://f/drawing">' }`)
  // Once the drawing is requested, the frame's process exists and belongs to the list taken next.
  await asked.promise
  const renderers = () => findProcesses(notes.shell.folder('userData'), '--type=renderer')
  const before = renderers()
  // Turns false as soon as one of the earlier processes has ended.
  await soon(() => before.every((pid) => renderers().includes(pid))).toBe(false)
  await soon(() => window.run('document.querySelector("iframe").title')).toBe('empty')
  // The page outlives its frame, so no "pageGone" may be reported.
  expect(gone).toEqual([])
})
