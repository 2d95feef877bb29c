/*
 * Reads a real terminal in each frame while echoes take the place of predicted letters, and
 * expects the line to stay the same. The line is the text of the first row plus that of the guess,
 * so a letter missing from both, or present in both, would give a different string.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { defaultSettings } from '#core-model/settings/settings'
import { LONG_TIMEOUT, openWorkspace } from '../../../../test/window/workspace.ts'
import { getController } from '../../workspace/runtime/runtimes.ts'
import './index.ts'

test('typed letters stay in sight in every frame while their echo replaces the guess', async () => {
  const { open, print } = await openWorkspace({
    'settings.get': () => ({ ...defaultSettings(), 'terminal.localEcho': 'always' }),
  })
  const { raw } = getController(await open())!
  const textOf = (selector: string) => raw.element!.querySelector(selector)?.textContent.trimEnd() ?? ''
  const line = () => textOf('.xterm-rows > div') + textOf('[data-local-echo]')
  await expect.poll(() => raw.textarea === document.activeElement, LONG_TIMEOUT).toBe(true)
  await print('s1', '$ ')
  await userEvent.keyboard('echo')
  // This first echo makes the guess visible; "cho" is still pending after it.
  await print('s1', 'e')
  await expect.poll(line).toBe('$ echo')

  // A set, so a steady line leaves one entry however many frames pass.
  const frames = new Set<string>()
  let isEchoing = true
  async function watch(): Promise<void> {
    while (isEchoing) {
      await new Promise(requestAnimationFrame)
      // After all that is drawn in this frame.
      await new Promise((resolve) => setTimeout(resolve))
      frames.add(line())
    }
  }
  const watched = watch()
  for (const letter of 'cho') await print('s1', letter)
  isEchoing = false
  await watched
  expect([...frames]).toEqual(['$ echo'])
})
