/*
 * Tests how questions from the main process are queued, placed, answered and withdrawn in a
 * rendered window. Events are sent in with main.emit, and main.sent lists the answers that came
 * out. Where a test registers a component for the passphrase kind, its text is the id of the
 * question, which shows whose turn it is.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { newId } from '#core-model/ids'
import { LOCKED, UNLOCKED, forThisTest, openWindow } from '../../../test/window/frame.tsx'
import { type Prompt, usePromptsStore } from '../state/prompts.ts'
import { registerConnectScreen } from '../workspace/connect-progress.ts'
import { bindSession } from '../workspace/status.ts'
import { type PromptProps, registerPrompt } from './registry.ts'

/**
 * The progressId ties a question to a connection attempt. Without one, no pane can claim it and it
 * becomes a dialog at once.
 */
const question = (promptId: string, progressId?: string): Prompt => ({
  promptId,
  kind: 'passphrase',
  payload: { keyRef: 'key', attempt: 1, progressId },
})

const Passphrase = ({ prompt, respond }: PromptProps<'passphrase'>) => (
  <button data-testid="question" style={{ position: 'fixed', top: 80 }} onClick={() => respond({ passphrase: 'open' })}>
    {prompt.promptId}
  </button>
)
/**
 * The locator is evaluated at each use, so it finds whichever question is visible at that moment.
 */
const shown = page.getByTestId('question')

test('a question without a component can be denied, once even if it was sent twice, and never while locked', async () => {
  const main = await openWindow()
  const prompt: Prompt = { promptId: 'p', kind: 'save-credentials', payload: { hostId: newId() } }
  main.emit('prompt.request', prompt)
  const dialog = page.getByRole('dialog', { name: 'Action required' })
  await expect.element(dialog).toBeVisible()
  main.emit('lock.state', LOCKED)
  await expect.element(dialog).not.toBeInTheDocument()
  main.emit('lock.state', UNLOCKED)
  // The same promptId again: the single answer and the empty queue below show that it did not
  // become a second question.
  main.emit('prompt.request', prompt)
  // Escape must not count as an answer. If it did, the button would be gone before the click.
  await userEvent.keyboard('{Escape}')
  await dialog.getByRole('button', { name: 'Dismiss' }).click()
  expect(main.sent('prompt.respond')).toEqual([{ promptId: 'p', kind: 'save-credentials', response: { save: false } }])
  expect(usePromptsStore.getState().queue).toEqual([])
})

test('a withdrawn question disappears without an answer', async () => {
  const main = await openWindow()
  forThisTest(registerPrompt('passphrase', Passphrase))
  for (const promptId of ['first', 'second']) main.emit('prompt.request', question(promptId))
  await expect.element(shown).toMatchTextContent('first')
  main.emit('prompt.withdrawn', { promptId: 'first' })
  await expect.element(shown).toMatchTextContent('second')
  await shown.click()
  // The lengths of the arrays must match too, so this also proves that nothing was sent for the
  // withdrawn question.
  expect(main.sent('prompt.respond')).toMatchObject([{ promptId: 'second' }])
})

test('a pane shows its own question; others become a dialog, but never replace the visible one', async () => {
  const main = await openWindow()
  forThisTest(registerPrompt('passphrase', Passphrase), registerConnectScreen(vi.fn()))
  // Has to come before the questions, so that the wait for an owner runs on the fake clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  // The session "mine" now belongs to a pane, which keeps "claimed" out of the dialogs.
  bindSession('pane', 'mine')
  for (const prompt of [question('claimed', 'mine'), question('orphan', 'theirs'), question('plain')])
    main.emit('prompt.request', prompt)
  // The last question is visible first: "claimed" belongs to a pane, and "orphan" still waits for
  // an owner.
  await expect.element(shown).toMatchTextContent('plain')
  // The waiting time ends and "orphan" becomes a dialog. It is older in the queue than "plain",
  // but must not take its place.
  vi.advanceTimersByTime(1500)
  vi.useRealTimers()
  await shown.click()
  await shown.click()
  // The first click still went to "plain", and only the second reached "orphan".
  expect(main.sent('prompt.respond').map(({ promptId }) => promptId)).toEqual(['plain', 'orphan'])
  expect(shown.query()).toBeNull()
  // Here the progressId is given, not the promptId. "claimed" was still in the queue, because no
  // dialog had answered it.
  usePromptsStore.getState().withdraw('mine')
  expect(usePromptsStore.getState().queue).toEqual([])
})
