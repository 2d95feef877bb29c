/*
 * Checks one terminal pane in a real browser page, from key presses, wheel and mouse to the bytes
 * that reach the session, and from program output to what is drawn, selected or found. Tests open
 * a fresh workspace through openTerminal, print escape sequences or text as the program would, and
 * then compare the widget's buffer, its DOM or the recorded session.write messages. Layout and
 * painting follow later than the call that causes them, so such results are polled, while results
 * that must hold at once are compared directly.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { TerminalMenuMark } from '#contract/ipc/views/menu'
import { defaultSettings } from '#core-model/settings/settings'
import { TERMINAL_MENU_MARK_ATTR } from '#core-model/terminal/terminal-menu'
import { LONG_TIMEOUT, openWorkspace, QUICK } from '../../../../test/window/workspace.ts'
import { setSessionAppearance } from '../../workspace/appearance.ts'
import { commitSessionTheme, effectiveAppearanceOf, previewSessionTheme } from '../../workspace/runtime/look.ts'
import { getController } from '../../workspace/runtime/runtimes.ts'
import { tabs } from '../../workspace/tabs.ts'
import { setFindPane } from '../../workspace/terminal-ui.ts'

/**
 * The first session opened gets the id s1, so print is bound to it. The function written reads the
 * recorded messages anew at each call and has to be called after the input under test.
 */
async function openTerminal() {
  const { main, open, print } = await openWorkspace()
  const paneId = await open()
  const { raw } = getController(paneId)!
  const written = () => main.sent('session.write').map(({ data }) => data)
  return { main, paneId, raw, written, element: raw.element!, print: (text: string) => print('s1', text) }
}

function takeMark(): TerminalMenuMark | undefined {
  const mark = document.documentElement.getAttribute(TERMINAL_MENU_MARK_ATTR)
  // Removing the attribute makes each mark count once: a second call gives undefined unless
  // another menu was asked for in between.
  document.documentElement.removeAttribute(TERMINAL_MENU_MARK_ATTR)
  return mark ? TerminalMenuMark.parse(JSON.parse(mark)) : undefined
}

test('control keys such as Ctrl+L go to the session and not to the browser', async () => {
  const { raw, written } = await openTerminal()
  await userEvent.keyboard('{Control>}l/2{/Control}')
  // Ctrl clears the upper bits of a letter, so l (0x6c) becomes 0x0c. Ctrl+/ and Ctrl+2 have the
  // fixed codes 0x1f and 0x00.
  expect(written()).toEqual(['\x0c', '\x1f', '\x00'])
  expect([tabs.listTabs().length, raw.textarea!.autocomplete]).toEqual([1, 'off'])
})

test('the cursor blinks without a CSS animation, and stops after a while', async () => {
  const { element } = await openTerminal()
  await vi.waitUntil(() => element.querySelector('.xterm-cursor-blink'), LONG_TIMEOUT)
  const colour = () => getComputedStyle(element.querySelector('.xterm-cursor') ?? element).backgroundColor
  const isLit = () => colour() !== 'rgba(0, 0, 0, 0)'
  // Only the interval functions are faked, so other timers go on as usual. The focus event comes
  // after this, so that an interval started by it runs on the clock that the test advances.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  element.querySelector('textarea')!.dispatchEvent(new FocusEvent('focus'))
  const litAfter = (ms: number) => {
    vi.advanceTimersByTime(ms)
    return isLit()
  }
  // The checks fall at 500, 1000, 10500 and 11000 ms. A cursor that still changed every 500 ms
  // would be dark at 10500, after its 21st change, so two lit results half a second apart show
  // that it has stopped.
  expect([500, 500, 9500, 500].map(litAfter)).toEqual([false, true, true, true])
  expect(element.querySelector('.xterm-rows')!.getAnimations({ subtree: true })).toEqual([])
})

test('the focus does not scroll a terminal that has become lower', async () => {
  const { raw, element, print } = await openTerminal()
  const { rows } = raw
  // As many lines as there are rows push the cursor to the bottom, the part that a lower window
  // cuts off first.
  await print('line\r\n'.repeat(rows))
  const { top } = element.getBoundingClientRect()
  await page.viewport(900, 300)
  // The terminal must have taken its new size before it is focused, or the focus would be tested
  // on the old layout.
  await expect.poll(() => raw.rows, LONG_TIMEOUT).toBeLessThan(rows)
  raw.textarea!.blur()
  raw.textarea!.focus()
  expect(element.getBoundingClientRect().top).toBe(top)
})

test.each([
  [14, 1.2],
  [23, 2],
])(
  'box lines are continuous at size %i and line height %d, even after a wide character',
  async (fontSize, lineHeight) => {
    const { paneId, element, print } = await openTerminal()
    setSessionAppearance(paneId, { fontSize, lineHeight })
    // The wide character fills two cells, as "ab" does above it, so the bar stands exactly below
    // the corner. The colour gives the bar a style of its own.
    await print('ab┌──\r\n漢\x1b[31m│')
    const pictures = () => Array.from(element.querySelectorAll('.velmarch-box i'), (i) => i.getBoundingClientRect())
    // Four box characters give three pictures, because the two dashes side by side are drawn as
    // one.
    await expect.poll(() => pictures().length).toBe(3)
    const [corner, across, down] = pictures()
    // The edges are compared without tolerance: even a fraction of a pixel between the corner and
    // its neighbours would be a gap.
    expect([across!.left, down!.left, down!.top]).toEqual([corner!.right, corner!.left, corner!.bottom])
  },
)

test('while a program handles the mouse it alone gets clicks, unless Shift is held', async () => {
  const { element, print } = await openTerminal()
  // dispatchEvent returns false once a listener has called preventDefault, so true means that the
  // browser may still do what it does by default.
  const isLeftToBrowser = (type: string, button: number, shiftKey = false) =>
    element.dispatchEvent(new MouseEvent(type, { button, shiftKey, bubbles: true, cancelable: true }))
  const acts = (shiftKey: boolean) => {
    isLeftToBrowser('contextmenu', 2, shiftKey)
    return { menu: takeMark() !== undefined, paste: isLeftToBrowser('mouseup', 1, shiftKey) }
  }
  expect(acts(false)).toEqual({ menu: true, paste: true })
  // Mode 1000 is how a program asks for mouse clicks. From here on the same two events have to
  // give the opposite result, except with Shift.
  await print('\x1b[?1000h')
  expect([acts(false), acts(true)]).toEqual([
    { menu: false, paste: false },
    { menu: true, paste: true },
  ])
})

test('in a full-screen program without mouse support, a notch of the wheel moves as many lines as in the scrollback', async () => {
  const { raw, written, element, print } = await openTerminal()
  const scrollUp = () => userEvent.wheel(element.querySelector('.xterm-screen')!, { delta: { y: -120 } })
  // 200 lines are more than the screen holds, which gives the wheel a scrollback to move in.
  await print('line\r\n'.repeat(200))
  const bottom = raw.buffer.active.viewportY
  await scrollUp()
  await expect.poll(() => bottom - raw.buffer.active.viewportY).toBeGreaterThan(1)
  // The distance scrolled here becomes the expected number of keys below: if one notch moved three
  // lines, the program must get three arrow-up sequences.
  const lines = bottom - raw.buffer.active.viewportY
  // Mode 1049 switches to the alternate screen, which has no scrollback, so the wheel can only be
  // passed on as keys.
  await print('\x1b[?1049h')
  await scrollUp()
  await expect.poll(written).toEqual(Array(lines).fill('\x1b[A'))
})

test('text that cannot be parsed is not logged', async () => {
  const { print } = await openTerminal()
  const logs = (['log', 'info', 'warn', 'error'] as const).map((level) => vi.spyOn(console, level))
  onTestFinished(() => logs.forEach((log) => log.mockRestore()))
  // Three sequences are broken by a letter outside ASCII: a control sequence, an operating system
  // command and a bare escape.
  await print('\x1b[1é\x1b]é\x07\x1bé')
  expect(logs.flatMap((log) => log.mock.calls)).toEqual([])
})

test('a key without text is sent after AltGr, too', async () => {
  const { written } = await openTerminal()
  await userEvent.keyboard('{AltGraph}{Enter}{AltGraph}{ArrowUp}')
  // An Alt state left over from AltGr would show in the arrow key, which would then carry a
  // modifier, as in \x1b[1;3A.
  expect(written()).toEqual(['\r', '\x1b[A'])
})

test('in a busy window, composed text is sent once and before a key that follows', async () => {
  const { raw, written } = await openTerminal()
  const field = raw.textarea!
  // Key code 229 marks a key press that the input method handles. All events up to the b are
  // dispatched without a pause, so no timer can run between them.
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Process', keyCode: 229 }))
  field.dispatchEvent(new CompositionEvent('compositionstart'))
  // Synthetic composition events do not edit the field, so the text has to be put there by hand.
  field.value += 'á'
  field.dispatchEvent(new CompositionEvent('compositionupdate', { data: 'á' }))
  field.dispatchEvent(new CompositionEvent('compositionend', { data: 'á' }))
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'b', keyCode: 66, cancelable: true }))
  // The widget's own timers run only now.
  await new Promise((resolve) => setTimeout(resolve, 10))
  // The pieces are joined because only order and number matter: text sent twice would give "ááb",
  // and text sent late "bá".
  expect(written().join('')).toBe('áb')
})

test('the selection is copied with the same key on a layout without Latin letters', async () => {
  const { raw, print, element } = await openTerminal()
  await print('copied')
  raw.selectAll()
  const copy = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  onTestFinished(() => copy.mockRestore())
  // The value of key is a Cyrillic letter that looks like a Latin C, while code names the physical
  // key. The shortcut is found only if code is considered.
  const keys = { key: 'С', code: 'KeyC', ctrlKey: true, shiftKey: true, bubbles: true }
  element.querySelector('textarea')!.dispatchEvent(new KeyboardEvent('keydown', keys))
  await expect.poll(() => copy.mock.calls).toEqual([[expect.stringContaining('copied')]])
})

test('the menu shows checked and disabled entries, and acts only on its own pane', async () => {
  const { main, paneId, element } = await openTerminal()
  // An action for another pane has to be ignored. If it closed this one, the steps below would
  // have no terminal left to work on.
  main.emit('terminal.menuAction', { paneId: 'other', id: 'close' })
  main.emit('terminal.menuAction', { paneId, id: 'smartHighlight' })
  // The menu is opened after the toggle, so its mark has to show the new state of smartHighlight.
  await userEvent.click(element, { button: 'right' })
  expect(effectiveAppearanceOf(paneId).smartHighlight).toBe(false)
  expect(takeMark()?.items).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ id: 'smartHighlight', checked: false }),
      expect.objectContaining({ id: 'moveToNewTab', disabled: true }),
      expect.objectContaining({ id: 'snippets', label: 'Snippets', keys: 'Ctrl+Shift+P' }),
    ]),
  )
})

test('a previewed theme is not kept, and a chosen one is', async () => {
  const { main, paneId, raw } = await openTerminal()
  main.emit('settings.changed', { ...defaultSettings(), terminalThemeId: 'dracula' })
  // Each background is read right after its step, so a theme has to apply synchronously. Without
  // an argument the preview ends; with null it shows the theme of the settings although nord is
  // already chosen for the pane. The last step picks nord again, which must end that preview even
  // though the choice itself does not change.
  const backgrounds = [
    () => previewSessionTheme(paneId, 'nord'),
    () => previewSessionTheme(paneId),
    () => commitSessionTheme(paneId, 'nord', 'test'),
    () => previewSessionTheme(paneId, null),
    () => commitSessionTheme(paneId, 'nord', 'test'),
  ].map((step) => {
    step()
    return raw.options.theme?.background
  })
  expect(backgrounds).toEqual(['#2e3440', '#282a36', '#2e3440', '#282a36', '#2e3440'])
})

test('find steps in both directions, and rejects a pattern that is invalid or too slow', async () => {
  const { paneId, raw, print } = await openTerminal()
  await print(`one\r\ntwo\r\none\r\none\r\n${'a'.repeat(70)}!`)
  setFindPane(paneId)
  const field = page.getByRole('textbox', { name: 'Find in terminal' })
  const foundRow = () => raw.getSelectionPosition()?.start.y
  await field.fill('one')
  // Rows count from 0, and "one" stands in rows 0, 2 and 3. The first match is the lowest one.
  expect(foundRow()).toBe(3)
  await userEvent.keyboard('{Enter}{Enter}{Shift>}{Enter}{/Shift}')
  // Enter goes upwards from row 3 to 2 and then to 0, and Shift+Enter goes back down to 2.
  expect(foundRow()).toBe(2)
  const tabId = tabs.activeTabId()!
  tabs.openSession(QUICK)
  await expect.element(field).not.toBeInTheDocument()
  tabs.activateTab(tabId)
  await expect.element(field).toHaveValue('one')

  await page.getByRole('button', { name: 'Regular expression' }).click()
  // The first pattern is a syntax error. The second backtracks exponentially on the 70 letters
  // that end in "!" instead of the end of the line. After each, "t.o" must still find "two" in row
  // 1, so a rejected pattern may not block later searches.
  for (const pattern of ['(', '(a+)+$']) {
    await field.fill(pattern)
    await expect.element(page.getByText('No results'), LONG_TIMEOUT).toBeVisible()
    await field.fill('t.o')
    await expect.poll(foundRow, LONG_TIMEOUT).toBe(1)
  }
  await userEvent.keyboard('{Escape}')
  expect(document.activeElement).toBe(raw.textarea)
})

test('the search field never covers the match', async () => {
  const { paneId, raw, print } = await openTerminal()
  // The two words and the spaces fill the top row exactly: 5 + (cols - 10) + 5. With a match at
  // either end, moving the field sideways would not help, so it has to go down.
  await print(`first${' '.repeat(raw.cols - 10)}first\r\n\n\n\n\n\nsecond`)
  setFindPane(paneId)
  const field = page.getByRole('textbox', { name: 'Find in terminal' })
  const { top: topOfScreen, height } = raw.element!.getBoundingClientRect()
  const isInUpperHalf = () => field.element().getBoundingClientRect().top < topOfScreen + height / 2
  await field.fill('second')
  expect(isInUpperHalf()).toBe(true)
  await field.fill('first')
  await expect.poll(isInUpperHalf).toBe(false)
})

test('a narrower terminal keeps nothing of a full-screen program beyond its edge', async () => {
  const { raw, element, print } = await openTerminal()
  // The row is filled to its last column, so a narrower terminal has to cut it. The check reads
  // the drawn row and not the buffer.
  await print(`\x1b[?1049h${'x'.repeat(raw.cols)}`)
  raw.resize(20, raw.rows)
  await expect.poll(() => element.querySelector('.xterm-rows > div')!.textContent).toBe('x'.repeat(20))
})

test('find searches a line that is longer than the scrollback, up to its start and end', async () => {
  const { paneId, raw, print } = await openTerminal()
  await print(`${'a'.repeat(1_500_000)}needle1${'a'.repeat(500_000)}needle2`)
  const terminal = getController(paneId)!
  // A wrapped first row is the continuation of a row that has already been dropped, so the line
  // has lost its real start.
  expect(raw.buffer.active.getLine(0)!.isWrapped).toBe(true)
  const found = (query: string) => terminal.search(query, { regex: true }) && terminal.getSelection()
  // Repeated searches step through both matches and then begin again at the first.
  expect(['z', 'needle.', 'needle.', 'needle.'].map(found)).toEqual([false, 'needle1', 'needle2', 'needle1'])
})

test('a selection that has gone does not come back at a new size', async () => {
  const { raw, element, print } = await openTerminal()
  await print('some words')
  const isPainted = () => element.querySelector('.xterm-selection')!.childElementCount > 0
  raw.select(0, 0, 4)
  await expect.poll(isPainted).toBe(true)
  raw.clearSelection()
  await expect.poll(isPainted).toBe(false)
  raw.resize(20, 5)
  // One frame gives a repaint after the resize the chance to draw the old selection again.
  await new Promise(requestAnimationFrame)
  expect(isPainted()).toBe(false)
})

test('a selection ends when other text takes its place, by output or at a new width', async () => {
  const copy = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  onTestFinished(() => copy.mockRestore())
  const { main, paneId, raw, element, print } = await openTerminal()
  await print('\x1b[2Jtitle\r\nsome words')
  raw.select(0, 1, 4)
  await page.elementLocator(element).click({ button: 'right', position: { x: 5, y: 5 } })
  // The rest of both rows changes, but the four selected cells get the same letters again, so the
  // selection stays.
  await print('\x1b[Htitle!\r\nsome news')
  expect(raw.getSelection()).toBe('some')
  await print('\x1b[2Hmore news')
  expect(raw.hasSelection()).toBe(false)
  // The menu was opened before.
  main.emit('terminal.menuAction', { paneId, id: 'copy' })
  // The menu copies the text that was selected when it opened, although that selection has ended
  // since.
  expect(copy.mock.calls).toEqual([['some']])
  raw.selectAll()
  await print('\x1b[2Hmore words')
  // A selection of everything does not end with new output but takes in the new text.
  expect(raw.getSelection()).toContain('more words')
  raw.clearSelection()

  const columns = raw.cols
  // A plain click selects nothing, and the narrower width must not turn it into a selection.
  await page.elementLocator(element).click({ position: { x: 300, y: 5 } })
  raw.resize(10, raw.rows)
  expect(raw.hasSelection()).toBe(false)
  raw.resize(columns, raw.rows)
  raw.select(0, 1, 4)
  raw.resize(columns - 1, raw.rows)
  expect(raw.getSelection()).toBe('more')
  // "more" still fits its row at one column less, but at three columns it would be split, and the
  // selection ends.
  raw.resize(3, raw.rows)
  expect(raw.hasSelection()).toBe(false)
})

test('counts in sequences and numbers of combining marks are limited to what a screen can show', async () => {
  const { raw, print } = await openTerminal()
  // Waits for the final size, since the expected numbers depend on it.
  await expect.poll(() => raw.cols).not.toBe(80)
  const lineAt = (row: number) => raw.buffer.active.getLine(row)!.translateToString(true)
  // 2147483647 is the largest signed 32-bit number. Carried out literally, such counts of tabs,
  // scrolled, inserted or deleted lines would keep the window busy for a long time.
  await print(`gone${Array.from('IZSTLM', (final) => `\x1b[2147483647${final}`).join('')}`)
  await print(`\x1b[Ha\x1b[2147483647b\r\ne${'\u0301'.repeat(5000)}!`)
  // The repeat is capped at one row's width: with 100 columns, the printed "a" and 100 repeats
  // fill row 0 and leave one in row 1. Of the 5000 accents, 15 stay on their letter.
  expect([0, 1, 2].map(lineAt)).toEqual(['a'.repeat(raw.cols), 'a', `e${'\u0301'.repeat(15)}!`])
})
