/*
 * Checks in a real browser window how terminal add-ons and overlays share keys, input and output
 * with a pane's terminal. Each test opens its own workspace, types or prints, and compares what
 * the add-ons saw with what was sent to the main process.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { forThisTest } from '../../../../test/window/frame.tsx'
import { openWorkspace } from '../../../../test/window/workspace.ts'
import { registerPaneSlot } from '../../frame/registry.ts'
import { registerTerminalAddon } from '../../workspace/runtime/addons.ts'
import { focusTerminal } from '../../workspace/runtime/runtimes.ts'
import { tabs } from '../../workspace/tabs.ts'

test('add-ons get keys and input in order until one handles them, and never the replies of the widget', async () => {
  const { main, open, print } = await openWorkspace()
  const seen: string[] = []
  // Registered first but with the higher order, so the test shows that order decides and not
  // registration. It returns undefined, which leaves the input unhandled.
  forThisTest(registerTerminalAddon({ order: 2, attach: () => ({ onInput: (text) => void seen.push(text) }) }))
  await open()
  const first = { onKey: ({ key }: KeyboardEvent) => key === 'a', onInput: (text: string) => text === 'b' }
  forThisTest(registerTerminalAddon({ order: 1, attach: () => first }))
  // Asks the terminal for its status. The widget answers by itself with the reply expected below,
  // which must go out as a report and not as typed input.
  await print('s1', '\x1b[5n')
  await userEvent.keyboard('abc')
  // The first add-on takes "a" as a key and "b" as input, so only "c" gets past it.
  expect(seen).toEqual(['c'])
  expect(main.sent('session.report').map(({ data }) => data)).toEqual(['\x1b[0n'])
  expect(main.sent('session.write').map(({ data }) => data)).toEqual(['c'])
})

test('an add-on gets output after it is parsed, and is disposed once, with its pane or its registration', async () => {
  const { open, print } = await openWorkspace()
  const log: unknown[] = []
  const unregister = registerTerminalAddon({
    order: 1,
    attach: ({ paneId, ctl }) => ({
      onOutput: () => log.push(ctl.raw.buffer.active.cursorX),
      dispose: () => log.push(paneId),
    }),
  })
  const [first, second] = [await open(), await open()]
  // Four letters move the cursor to column 4. An add-on called before parsing would log 0.
  await print('s1', 'four')
  tabs.closePane(first)
  unregister()
  await print('s2', 'unseen')
  // The first pane's add-on is disposed by closing the pane, the second's by unregistering.
  // Neither id appears twice, and the later output adds nothing.
  expect(log).toEqual([4, first, second])
})

test('an overlay can receive the keys instead of the terminal', async () => {
  const { main, open } = await openWorkspace()
  const paneId = await open()
  const component = () => <input aria-label="Ahead" data-takes-keys className="absolute" />
  forThisTest(registerPaneSlot({ id: 'ahead', slot: 'overlay', order: 1, component }))
  await expect.element(page.getByLabelText('Ahead')).toBeVisible()
  focusTerminal(paneId)
  await userEvent.keyboard('ls')
  await expect.element(page.getByLabelText('Ahead')).toHaveValue('ls')
  // The overlay's input took both letters, so none may reach the session.
  expect(main.sent('session.write')).toEqual([])
})
