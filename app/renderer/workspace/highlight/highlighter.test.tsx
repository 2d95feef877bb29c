/*
 * Drives the highlighter in a real browser: a test prints text and escape sequences into a pane,
 * then polls the rendered rows for coloured text. Polling is needed because a pass runs on a timer
 * after output settles.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { defaultSettings } from '#core-model/settings/settings'
import { LONG_TIMEOUT, openWorkspace } from '../../../../test/window/workspace.ts'
import { setSessionAppearance } from '../appearance.ts'
import { getController } from '../runtime/runtimes.ts'
import { paneStatus } from '../status.ts'
import { tabs } from '../tabs.ts'

async function openHighlighted(...patterns: string[]) {
  const { main, open, print } = await openWorkspace()
  const keywordHighlight = { enabled: true, rules: patterns.map((regex) => ({ regex, color: '#d00' })) }
  main.emit('settings.changed', { ...defaultSettings(), keywordHighlight })
  const paneId = await open()
  const { raw } = getController(paneId)!
  // Until the terminal is fitted to its pane, it has xterm's default size.
  await expect.poll(() => [raw.cols, raw.rows], LONG_TIMEOUT).not.toEqual([80, 24])
  /** The characters that the highlighter has coloured, for each row with any. */
  const coloured = () =>
    Array.from(raw.element!.querySelector('.xterm-rows')!.children, (row) =>
      Array.from(row.querySelectorAll('[style*="color"]'), ({ textContent }) => textContent).join(''),
    ).filter(Boolean)
  // Rows without colour are left out, so the arguments are the coloured rows from top to bottom.
  const shows = (...rows: string[]) => expect.poll(coloured, LONG_TIMEOUT).toEqual(rows)
  return { paneId, raw, shows, open, print: (text: string) => print('s1', text) }
}

test('plain output is coloured, even across wrapped rows; only keyword rules replace the colours of a program', async () => {
  const { paneId, raw, print, shows } = await openHighlighted('mine')
  // The program's own blue keeps `FAILED` out of the result, while the keyword `mine` overrides
  // it. The dots and the space leave four columns, so the address wraps after `10.0`.
  await print(`漢 ERROR \x1b[34mFAILED mine\x1b[m\r\n${'.'.repeat(raw.cols - 5)} 10.0.0.5\r\n`)
  await shows('ERRORmine', '10.0', '.0.5')
  setSessionAppearance(paneId, { smartHighlight: false })
  await shows('mine')
})

test('a link is underlined without changing the content of the terminal', async () => {
  const { paneId, print, shows } = await openHighlighted()
  await print('see https://example.com\r\n')
  await shows('https://example.com')
  expect(getComputedStyle(page.getByText('https://example.com').element()).textDecorationLine).toBe('underline')
  // Colours written into the buffer would be serialized as SGR sequences.
  expect(getController(paneId)!.serialize()).not.toMatch(/\x1b\[[\d;]*m/)
})

test('prompts and typed commands are not coloured, and other handlers still get the marks', async () => {
  const { paneId, print, shows } = await openHighlighted()
  await print('$ ping 10.0.0.1')
  await userEvent.keyboard('{Enter}')
  // Only one address qualifies: Enter marks the first command, the marks A and C enclose
  // `/var/log` and the second command, and the last line still holds the cursor.
  await print('\r\n\x1b]133;A\x07/var/log\r\n$ ping 10.0.0.2\r\n\x1b]133;C\x07from 10.0.0.3\r\nfrom 10.0.0.4')
  await shows('10.0.0.3')
  expect(paneStatus(paneId).running).toBe(true)
})

test('a full-screen program is not coloured', async () => {
  const { paneId, print, shows } = await openHighlighted()
  await print('ERROR\r\n')
  await shows('ERROR')
  await print('\x1b[?1049h\x1b[HERROR\r\n')
  // No polling here: switching buffers erases the decorations at once, not at the next pass.
  expect(getController(paneId)!.highlightStats().decorations).toBe(0)
  await print('\x1b[?1049l')
  await shows('ERROR')
})

test('a diff is recognized by a header far above the screen, and a changed line is coloured again', async () => {
  const { print, shows } = await openHighlighted()
  // The header is about 300 rows up, within the 400 that are searched backwards for the start of a
  // diff.
  await print(`@@ -1 +1 @@\r\n${' same\r\n'.repeat(300)}+new\r\n`)
  await shows('+new')
  // Moves the cursor up one row and overwrites `+new`, so the line's signature changes and it is
  // painted again.
  await print('\x1b[Ais OK\r\n')
  await shows('OK')
})

test('a rule that takes too long is removed, and the others continue', async () => {
  const { print, shows } = await openHighlighted(`${'a*'.repeat(12)}b`, 'mine')
  // With no `b` to find, the twelve adjacent `a*` can divide 200 letters in a vast number of ways
  // before the match fails.
  await print(`${'a'.repeat(200)}\r\nmine\r\n`)
  await shows('mine')
})

test('output of a hidden pane is coloured when it is shown again', async () => {
  const { paneId, open, print, shows } = await openHighlighted()
  await open()
  await expect.poll(() => getController(paneId)!.isOnScreen(), LONG_TIMEOUT).toBe(false)
  await print('ERROR\r\n')
  // Longer than the delay of a pass.
  await new Promise((resolve) => setTimeout(resolve, 300))
  // While the pane was hidden, the pass was only noted as postponed; the next render after it is
  // shown must schedule it, as no new output arrives.
  tabs.focusPane(paneId)
  await shows('ERROR')
})
