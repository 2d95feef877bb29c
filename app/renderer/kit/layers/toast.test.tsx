/*
 * Drives the toast store and its callers in a real browser page, then checks either the store's
 * state or what is on screen. Tests that call toast themselves first draw the kit with draw, since
 * the store only holds the list, while timing, swiping and placement show up only once it is
 * rendered. The store is shared module state, so helpers such as attempt and copySecret are judged
 * by the toasts they leave there as well as by their return values.
 */
import { flushSync } from 'react-dom'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import { installFakeBridge } from '../../../../test/window/bridge.ts'
import { button, draw } from '../../../../test/window/kit.tsx'
import { copySecret } from '../clipboard.ts'
import { CodeBlock } from '../display/CodeBlock.tsx'
import { pickPath, pickSavePath } from '../file-dialogs.ts'
import { attempt, holdToastRightInset, toast, useToastStore } from './toast.ts'

/**
 * Includes the count, so that a merged repeat can be told from a second toast.
 */
const shown = () => useToastStore.getState().toasts.map(({ title, variant, count }) => `${variant} ${title} ${count}`)
/**
 * Its mere presence keeps a toast from being merged with an equal one.
 */
const undo = { label: 'Undo', onSelect() {} }

test('a repeated toast is counted and restarts its time; one with an action is separate and stays longer', async () => {
  await draw(null)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  // Rendering at once lets the timers start before the fake clock is moved.
  const first = flushSync(() => {
    toast({ title: 'Saved', action: undo })
    toast({ title: 'Saved', variant: 'error' })
    return toast({ title: 'Saved' })
  })
  vi.advanceTimersByTime(4000)
  expect(flushSync(() => toast({ title: 'Saved' }))).toBe(first)
  // The repeat came at 4000 ms, so the plain toast now ends at 9000 instead of 5000. This stops at
  // 8999, one millisecond short.
  vi.advanceTimersByTime(4999)
  expect(shown()).toEqual(['info Saved 1', 'info Saved 2'])
  vi.advanceTimersByTime(1)
  expect(shown()).toEqual(['info Saved 1'])
  // At 10000 ms in total, the toast with the action is gone too.
  vi.advanceTimersByTime(1000)
  expect(shown()).toEqual([])
})

test('clicking the action of a toast keeps the focus', async () => {
  await draw(<input autoFocus />)
  toast({ title: 'Deleted', action: undo })
  await button('Undo').click()
  await expect.element(page.getByRole('textbox')).toHaveFocus()
})

test('a toast can be swiped away to the right', async () => {
  await draw(null)
  toast({ title: 'Saved', action: undo })
  const card = page.getByRole('status')
  await userEvent.dragAndDrop(card, card, { sourcePosition: { x: 20, y: 10 }, targetPosition: { x: 200, y: 10 } })
  expect(shown()).toEqual([])
})

test('toasts stay clear of side panels until the last one closes, and never leave the window', async () => {
  await draw(null)
  const left = () => document.querySelector('[aria-live]')!.getBoundingClientRect().left
  const [first, second, huge] = ['21rem', '21rem', '100rem'].map(holdToastRightInset)
  await expect.poll(left).toBe(16)
  // The second call for the first panel must do nothing: both panels hold an equal "21rem", so
  // removing by value again would drop the inset of the one still open.
  for (const release of [huge, first, first]) release!()
  // Window width less 21rem (336 px) less the toast width of 320 leaves 244.
  await expect.poll(left).toBe(900 - 336 - 320)
  second!()
  await expect.poll(left).toBe(900 - 16 - 320)
})

test('many toasts leave the upper half of the window free, and show the newest', async () => {
  await draw(null)
  for (let number = 1; number <= 9; number++) toast({ title: `Question ${number}?`, variant: 'question', action: undo })
  const card = page.getByRole('alert').filter({ hasText: 'Question 9?' })
  await expect.element(card).toBeInViewport()
  expect(document.querySelector('[aria-live]')!.getBoundingClientRect().top).toBeGreaterThanOrEqual(
    innerHeight / 2 - 16,
  )
})

test('a failed action shows a toast, and returns false to the caller', async () => {
  await draw(null)
  const refuse = () => Promise.reject(internalError('LOCKED', 'Velmarch is locked'))
  const { answers } = installFakeBridge({ 'dialog.openFile': refuse, 'clipboard.writeSecret': refuse })
  // The first two failures have the same title and merge into one toast with count 2, while
  // copySecret reports under its own title.
  expect([await attempt(refuse), await pickPath(), await copySecret('s', 'Copied')]).toEqual([false, undefined, false])
  expect(shown()).toEqual(['error Velmarch is locked 2', 'error Could not copy to the clipboard 1'])

  answers['dialog.openFile'] = () => ({ canceled: false, paths: ['/a', '/b'] })
  answers['dialog.saveFile'] = () => ({ canceled: true, path: null })
  answers['clipboard.writeSecret'] = () => undefined
  // Of several chosen paths the first is returned, and a cancelled dialog gives undefined, not
  // null.
  expect([await pickPath(), await pickSavePath(), await copySecret('s', 'Copied')]).toEqual(['/a', undefined, true])
  await expect.element(page.getByRole('status')).toMatchTextContent(/^CopiedThe clipboard clears in \d+ s\.$/)
})

test('a code block shows OK only for the text that was copied', async () => {
  const write = vi
    .spyOn(navigator.clipboard, 'writeText')
    .mockRejectedValueOnce(new Error('Denied'))
    .mockResolvedValue()
  onTestFinished(() => write.mockRestore())
  const { rerender } = await draw(<CodeBlock>first key</CodeBlock>)
  await button('Copy').click()
  await expect.element(page.getByRole('alert')).toMatchTextContent('Denied')
  await button('Copy').click()
  await expect.element(button('OK')).toBeVisible()
  expect(write).toHaveBeenLastCalledWith('first key')
  // New text must bring back "Copy", since "OK" would claim that the second key is in the
  // clipboard.
  await rerender(<CodeBlock>second key</CodeBlock>)
  await expect.element(button('Copy')).toBeVisible()
})
