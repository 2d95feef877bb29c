/*
 * Opens widgets in a browser page and checks that heavy output, a hidden element or an echoing
 * host costs little and still leaves the terminal in the right state. Each test makes its own
 * terminal, adds just the parts it is about and cleans up through onTestFinished, which also runs
 * after a failure. Parsing and drawing happen later than the write, so most checks wait for the
 * write's callback, for frames or by polling. Where time matters, the timers or the clock are
 * replaced, so the result depends less on the speed of the machine.
 */
import { Terminal } from '@xterm/xterm'
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { showColoursPerFrame } from './colour-changes.ts'
import { createFloodWriter } from './flood.ts'
import { innerParts } from './inner.ts'
import { limitWork } from './limits.ts'
import { keepLinksWithoutMarkers } from './links.ts'

test('a widget with much unparsed output draws less often, and at every frame once it has caught up', async () => {
  const element = document.body.appendChild(document.createElement('div'))
  const terminal = new Terminal({ rows: 3 })
  terminal.open(element)
  const writer = createFloodWriter(terminal)
  // Animation frames stay real. Only the delays and the clock follow the test, which is why
  // shownAfter has to advance the one and then wait for the other.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  onTestFinished(() => {
    vi.useRealTimers()
    terminal.dispose()
    element.remove()
  })
  async function shownAfter(milliseconds: number): Promise<string> {
    await vi.advanceTimersByTimeAsync(milliseconds)
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
    return element.querySelector('.xterm-rows')!.textContent.trim()
  }

  // The parser stops at this sequence, and all later output waits.
  const held = Promise.withResolvers<boolean>()
  terminal.parser.registerOscHandler(999, () => held.promise)
  writer.write('1\r\n2\r\n3\r\n4')
  writer.write('\x1b]999;\x07')
  // These bytes stay unparsed behind the held sequence, so the writer has a backlog for as long as
  // the promise is pending.
  writer.write(new Uint8Array(200_000))
  expect(await shownAfter(1)).toBe('')
  // The four lines were parsed before the parser stopped. Three rows hold the last three of them,
  // and their texts are joined without a separator.
  expect(await shownAfter(100)).toBe('234')

  held.resolve(true)
  writer.write('\r\n5')
  // The backlog still counts just after the release: the old rows stay for 10 ms more, and the new
  // line appears within the next 50.
  expect(await shownAfter(10)).toBe('234')
  expect(await shownAfter(50)).toBe('345')
  writer.write('\r\n6')
  // Nothing is left to parse now, so a single millisecond is enough.
  expect(await shownAfter(1)).toBe('456')
})

test('the window stays responsive during a chunk that is slow to parse', async () => {
  const terminal = new Terminal()
  terminal.open(document.createElement('div'))
  onTestFinished(() => terminal.dispose())
  // Whenever the widget reads the clock, its time slice is used up.
  let now = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 100))
  onTestFinished(() => clock.mockRestore())
  let turns = 0
  terminal.onWriteParsed(() => turns++)
  await new Promise<void>((done) => createFloodWriter(terminal).write(new Uint8Array(65_536), done))
  // The widget looks at the clock between chunks, not within one. More than eight turns for 65,536
  // bytes mean that the writer has cut them into pieces, on average smaller than 8 KiB.
  expect(turns).toBeGreaterThan(8)
})

test('links need no markers, which every line that scrolls would visit, and only the newest are kept', async () => {
  const element = document.body.appendChild(document.createElement('div'))
  const terminal = new Terminal({ allowProposedApi: true })
  terminal.open(element)
  onTestFinished(() => {
    terminal.dispose()
    element.remove()
  })
  keepLinksWithoutMarkers(terminal)
  const { links } = innerParts(terminal)
  // Follows a cell of the first row to its address: the cell holds only the id of its link, and
  // the address is gone once the widget has dropped that id.
  const linkAt = (column: number) => {
    const { extended } = terminal.buffer.active.getLine(0)!.getCell(column) as unknown as {
      extended: { urlId: number }
    }
    return links.getLinkData(extended.urlId)?.uri
  }
  const link = (uri: string, text: string) => `\x1b]8;;${uri}\x07${text}`
  const write = (data: string) => new Promise<void>((done) => terminal.write(data, done))
  await write(link('https://one.example', '1') + link('https://two.example', '2') + link('', ''))
  expect([linkAt(0), linkAt(1), terminal.markers]).toEqual(['https://one.example', 'https://two.example', []])
  // These links have no text, so the "3" lands in column 2, right after the first two. Their
  // number pushes the old entries out.
  await write(link('https://', '').repeat(150_000) + link('https://three.example', '3'))
  expect([linkAt(0), linkAt(1), linkAt(2)]).toEqual([undefined, undefined, 'https://three.example'])
})

test('a program that changes colours or titles, or resets the screen, thousands of times does not hold up the window', async () => {
  const element = document.body.appendChild(document.createElement('div'))
  const terminal = new Terminal({ cols: 400, rows: 100 })
  terminal.open(element)
  onTestFinished(() => {
    terminal.dispose()
    element.remove()
  })
  const { renderer } = innerParts(terminal)
  const rebuilds = vi.spyOn(renderer, '_injectCss')
  showColoursPerFrame(terminal)
  limitWork(terminal)
  const write = (data: string) => new Promise<void>((done) => terminal.write(data, done))

  await write(
    Array.from({ length: 2000 }, (_, i) => `\x1b]4;1;#${(i + 0x1000).toString(16).padStart(6, '0')}\x07`).join(''),
  )
  // The last colour wins, although most of those between are never shown: 1999 + 0x1000 is 0x17cf.
  await expect.poll(() => element.textContent).toContain('color: #0017cf')
  expect(rebuilds.mock.calls.length).toBeLessThan(200)

  // Whenever somebody reads the clock, the time of this turn is used up.
  let now = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 100))
  onTestFinished(() => clock.mockRestore())
  let isWriting = true
  let turns = 0
  // Counts how often other work gets a turn. A timer cannot run while the parser holds the thread.
  const turn = () => {
    turns++
    if (isWriting) setTimeout(turn)
  }
  turn()
  for (const output of ['\x1bc\x1b[2J', '\x1b]2;title\x07\x1b]133;A\x07']) {
    turns = 0
    // All 20 repetitions are one chunk, so the count rises above 20 only if parsing also pauses
    // inside a chunk.
    await write(output.repeat(20))
    expect(turns).toBeGreaterThan(20)
  }
  // Ends the chain of timers, which would otherwise go on during the next tests.
  isWriting = false
})

/** Only a terminal in the page can be shown and hidden. */
function openInPage() {
  const element = document.body.appendChild(document.createElement('div'))
  const terminal = new Terminal({ rows: 3 })
  terminal.open(element)
  onTestFinished(() => {
    terminal.dispose()
    element.remove()
  })
  return { element, terminal, isOffScreen: innerParts(terminal).isOffScreen }
}

test('a focused terminal that is shown again keeps its rendered rows', async () => {
  const { element, terminal, isOffScreen } = openInPage()
  const firstText = () => element.querySelector('.xterm-rows span')
  terminal.focus()
  createFloodWriter(terminal).write('kept\r\n')
  await expect.poll(() => firstText()?.textContent).toBe('kept')
  terminal.blur()
  element.style.contentVisibility = 'hidden'
  // The element stays in the page but is no longer rendered, which the widget learns from an
  // observer some time later.
  await expect.poll(isOffScreen).toBe(true)
  const drawn = firstText()

  element.style.contentVisibility = ''
  // The focus comes before the widget knows that it is visible again, which is the order when
  // somebody switches to it.
  terminal.focus()
  await expect.poll(isOffScreen).toBe(false)
  await new Promise(requestAnimationFrame)
  // Compares the element itself, not its text: a row that was drawn again would have a new span.
  expect(firstText()).toBe(drawn)
})

test('a hidden terminal that prints asks for no frame, and shows its last rows and its scroll bar in place later', async () => {
  const { element, terminal, isOffScreen } = openInPage()
  const writer = createFloodWriter(terminal)
  const print = (text: string) => new Promise<void>((done) => writer.write(text, done))
  const text = () => element.querySelector('.xterm-rows')!.textContent.trim()
  // The distance in pixels from the end of the slider to the end of its track, which is 0 while
  // the newest rows are in view.
  const belowBar = () => {
    const [track, slider] = ['.vertical', '.vertical > .slider'].map((part) => element.querySelector(part)!)
    return Math.round(track!.getBoundingClientRect().bottom - slider!.getBoundingClientRect().bottom)
  }
  await print('\n'.repeat(50))
  await expect.poll(belowBar).toBe(0)
  await userEvent.wheel(element.querySelector('.xterm-screen')!, { delta: { y: -120 } })
  // Kept for later, when the output has to end with exactly this row at the top of the screen.
  const { viewportY } = terminal.buffer.active
  expect(viewportY).toBeLessThan(terminal.buffer.active.baseY)
  terminal.scrollToBottom()
  // Moves the cursor to the top and drops the scrollback, so that the rows can be counted from 0
  // again.
  await print('\x1b[H\x1b[3J$')
  await expect.poll(text).toBe('$')

  element.style.contentVisibility = 'hidden'
  await expect.poll(isOffScreen).toBe(true)
  const frames = vi.spyOn(window, 'requestAnimationFrame')
  onTestFinished(() => frames.mockRestore())
  // The screen ends at the row to which somebody scrolled before.
  await print('\r\n'.repeat(viewportY + 2) + 'end')
  expect(frames).not.toHaveBeenCalled()
  // The view is now one row above the end, and "end" is just below it. The typed text has to bring
  // the view back, or the last checks would fail.
  terminal.scrollLines(-1)
  expect(terminal.buffer.active.viewportY).toBe(viewportY - 1)
  terminal.input('typed')

  element.style.contentVisibility = ''
  await expect.poll(text).toBe('end')
  // Not polled, because the bar has to be in place as soon as the text is.
  expect(belowBar()).toBe(0)
})

test('a host that echoes the answers of the terminal gets no further ones', async () => {
  const terminal = new Terminal()
  terminal.open(document.createElement('div'))
  onTestFinished(() => terminal.dispose())
  limitWork(terminal)
  const answers: string[] = []
  terminal.onData((answer) => answers.push(answer))
  const write = (data: string) => new Promise<void>((done) => terminal.write(data, done))
  // Each of these makes the terminal answer once, which the first count confirms. Without that,
  // silence after the echo would prove nothing.
  const questions = ['[c', '[>c', '[5n', '[6n', '[?6n', '[?7$p', '[4$p', ']10;?\x07', ']4;1;?\x07', 'P$qm\x1b\\']
  await write(questions.map((question) => `\x1b${question}`).join(''))
  expect(answers).toHaveLength(questions.length)
  // The answers come back as output, as from a host that echoes its input. One more answer here
  // could go round forever.
  await write(answers.join(''))
  expect(answers).toHaveLength(questions.length)
})
