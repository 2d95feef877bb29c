/*
 * Checks in a browser that typing reaches the session when a screen reader is on, both at a
 * password prompt and with the focus on a line of output.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openWorkspace } from '../../../../test/window/workspace.ts'
import { useScreenReader } from '../../state/screen-reader.ts'
import './index.ts'

async function openSpokenTerminal() {
  const workspace = await openWorkspace()
  await workspace.open()
  // The store is shared by the tests, so the mode is switched off again even if a test fails.
  onTestFinished(() => useScreenReader.setState(false))
  workspace.main.emit('window.screenReader', {})
  const written = () =>
    workspace.main
      .sent('session.write')
      .map(({ data }) => data)
      .join('')
  return { ...workspace, written }
}

test('a screen reader hears who asks for a password, and not its letters', async () => {
  const { print, written } = await openSpokenTerminal()
  await print('s1', '[sudo] password for root: ')
  const field = page.getByLabelText('[sudo] password for root:')
  await expect.element(field).toHaveFocus()
  await expect.element(field).toHaveAttribute('type', 'password')
  await userEvent.keyboard('ab{Backspace}c{Enter}')
  // Backspace arrives as \x7f and Enter as \r. The letters take the path through the field and
  // these two the replayed keydown, so this also checks that their order is kept.
  await expect.poll(written).toBe('ab\x7fc\r')
  await expect.element(page.getByLabelText('Terminal input')).toHaveFocus()
})

test('what is typed on a line that was read reaches the shell', async () => {
  const { print, written } = await openSpokenTerminal()
  await print('s1', 'one line')
  const line = page.getByRole('listitem').filter({ hasText: 'one line' })
  await expect.element(line).toBeInTheDocument()
  ;(line.element() as HTMLElement).focus()
  // The focus is on the list item here, not on the terminal's textarea, and the keys must still be
  // written.
  await userEvent.keyboard('ls{Backspace}')
  await expect.poll(written).toBe('ls\x7f')
})
