/*
 * Drives the AI panel in a real browser page, with scripted answers in place of the main process.
 * openAi resets the panel, opens a workspace with AI switched on and opens one terminal. The tests
 * then act through the visible controls and check both the screen and the calls that reached the
 * main process. Answers given by a test override the defaults, whose preview asks for no
 * confirmation, so a request normally goes straight on to the model's answer.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { defaultSettings } from '#core-model/settings/settings'
import { seriousFindings } from '../../../../test/window/axe.ts'
import type { Answers } from '../../../../test/window/bridge.ts'
import { LONG_TIMEOUT, openWorkspace } from '../../../../test/window/workspace.ts'
import { internalError } from '#core-model/errors'
import { runAction } from '../../commands/actions.ts'
import { showAiPanel, useAiPanel } from '../../workspace/ai/panel.ts'
import { getController } from '../../workspace/runtime/runtimes.ts'
import { tabOfPane } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import './index.ts'

/**
 * Switched on and fully configured, so a request gets as far as the scripted answers.
 */
const READY = {
  ...defaultSettings(),
  aiEnabled: true,
  'ai.provider': { kind: 'openai', baseUrl: 'https://ai.example', model: 'm' },
} as const
/**
 * A preview text in which nothing was hidden.
 */
const unmarked = (text: string) => ({ text, spans: [] })
/**
 * Exact, because "Insert" would otherwise also match "Insert at prompt" and "Insert first line
 * only".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

/** `says` returns the model's answer, or throws its error. */
async function openAi(says: () => InvokeAnswer<'ai.complete'>, answers: Answers = {}) {
  // The panel's state belongs to a module and outlives a test, so a panel left open would show up
  // in the next one.
  showAiPanel(null)
  const workspace = await openWorkspace({
    'settings.get': () => READY,
    'ai.preview': ({ prompt, selectedText }) => ({
      prompt: unmarked(prompt),
      ...(selectedText && { selectedText: unmarked(selectedText) }),
      hidden: 0,
      confirm: false,
      nonce: 'n',
    }),
    'ai.complete': says,
    'ai.cancel': () => {},
    ...answers,
  })
  // Its session is s1, the id the tests use when they print or check what was typed.
  const paneId = await workspace.open()
  return { ...workspace, paneId }
}

/**
 * The first textbox is the question field. The draft field, if there is one, comes after it.
 */
async function ask(text: string) {
  await page.getByRole('textbox').first().fill(text)
  await userEvent.keyboard('{Enter}')
}

test('a command is inserted at the prompt of its own terminal, and is not run', async () => {
  // The answer ends in a line break, which must be gone from the text that is typed below.
  const { main, paneId, open } = await openAi(() => ({ text: 'rm -r old\n', warning: 'It deletes' }))
  // A second terminal and broadcasting are the two ways the command could end up in the wrong
  // place.
  await open(undefined, 'right')
  tabs.setBroadcast(tabOfPane(paneId)!.id, true)
  showAiPanel({ paneId, tab: 'command', selection: '', request: 'clean up' })
  await expect.element(button('Insert at prompt'), LONG_TIMEOUT).toBeVisible()
  expect(page.getByRole('alert').element().textContent).toContain('It deletes')
  expect(await seriousFindings()).toEqual([])
  const previewed = { prompt: 'clean up' }
  // The completion carries the previewed text and the preview's nonce, which tie it to what was
  // prepared.
  expect(main.asked('ai.complete')).toEqual([
    { kind: 'command', ...previewed, previewed, previewNonce: 'n', requestId: expect.any(String) },
  ])
  await button('Insert at prompt').click()
  // Exactly one call, for the first session and with run false, although its tab broadcasts and
  // another pane was opened later.
  expect(main.asked('session.type')).toEqual([
    { sessionId: 's1', text: 'rm -r old', run: false, row: '', goal: 'view' },
  ])
  // Focus returns to the pane the panel was opened for, and not to the one opened last.
  await expect.poll(() => document.activeElement).toBe(getController(paneId)!.raw.textarea)
})

test('several lines are pasted at once, and only while the program supports bracketed paste', async () => {
  // The answer ends with the sequence that closes a bracketed paste. Passed through, it would end
  // the paste early, so the expected text below is without it.
  const { paneId, print, typed } = await openAi(() => ({ text: 'cd /tmp\nls\x1b[201~' }))
  const insert = async () => {
    showAiPanel({ paneId, tab: 'command', selection: '', request: 'x' })
    await button('Insert at prompt').click(LONG_TIMEOUT)
  }
  // The program turns on bracketed paste, so the dialog offers to insert all the lines.
  await print('s1', '\x1b[?2004h')
  await insert()
  await button('Insert').click(LONG_TIMEOUT)
  expect(typed()).toEqual(['cd /tmp\nls'])
  await insert()
  await expect.element(button('Insert'), LONG_TIMEOUT).toBeVisible()
  // The program turns it off while the dialog is open. The click on Insert must notice this and
  // lead to the form that offers the first line only.
  await print('s1', '\x1b[?2004l')
  await button('Insert').click()
  await button('Insert first line only').click()
  // The last thing typed is the first line without a line break, so it waits at the prompt.
  expect(typed().at(-1)).toBe('cd /tmp')
})

test('nothing is sent before the person has seen the preview, and nothing after a refusal', async () => {
  const text = 'login [REDACTED]'
  // "login " has 6 characters and "[REDACTED]" has 10, so the span runs from 6 to 16.
  const spans = [{ start: 6, end: 16, kind: 'vault-secret' as const }]
  const preview = { prompt: { text, spans }, hidden: 1, confirm: true, nonce: 'n' }
  const { main, paneId } = await openAi(() => ({ text: 'Because.', truncated: true }), { 'ai.preview': () => preview })
  showAiPanel({ paneId, tab: 'ask', selection: '' })
  await expect.element(page.getByText(/Only your question is sent/), LONG_TIMEOUT).toBeVisible()
  // The typed text differs from the scripted preview, which shows that the dialog displays what
  // the preview returned.
  await ask('login hunter2')
  const marked = page.getByLabelText('Hidden: Secret saved in your vault')
  await expect.element(marked, LONG_TIMEOUT).toHaveTextContent('[REDACTED]')
  expect(await seriousFindings()).toEqual([])
  // Closing the dialog with Escape counts as a refusal.
  await userEvent.keyboard('{Escape}')
  await expect.element(marked).not.toBeInTheDocument()
  expect(main.asked('ai.complete')).toEqual([])

  // The question is still in its field after the refusal, so it can be asked again without typing.
  await button('Ask').click()
  await button('Send').click()
  await expect.element(page.getByText('Because.')).toBeVisible()
  await expect.element(page.getByText(/cut off/)).toBeVisible()
  // One completion in total, and it carries the redacted text as previewed.
  expect(main.asked('ai.complete')).toMatchObject([{ previewed: { prompt: text } }])
})

test('what was typed and answered in a tab outlives a look at the other one, and is not asked for again', async () => {
  // Both tabs get the same reply: as a command it lands in a field, and as an answer it is shown
  // as text.
  const { main, paneId } = await openAi(() => ({ text: 'df -h' }))
  showAiPanel({ paneId, tab: 'command', selection: '', request: 'disks' })
  const command = page.getByRole('textbox', { name: /^Command/ })
  await expect.element(command, LONG_TIMEOUT).toHaveValue('df -h')
  // An edit by hand, which a repeated request on return to the tab would overwrite with "df -h".
  await command.fill('df -i')
  await page.getByRole('tab', { name: 'Explain or ask' }).click()
  await ask('what is an inode')
  await expect.element(page.getByText('df -h')).toBeVisible()
  await page.getByRole('tab', { name: 'Write a command' }).click()
  await expect.element(command).toHaveValue('df -i')
  await page.getByRole('tab', { name: 'Explain or ask' }).click()
  await expect.element(page.getByRole('textbox')).toHaveValue('what is an inode')
  await expect.element(page.getByText('df -h')).toBeVisible()
  // One request for the command and one for the question. The tab changes in between added none.
  expect(main.asked('ai.complete')).toHaveLength(2)
})

test('an answer goes away as soon as something else is asked for', async () => {
  // The first two requests succeed, one in each tab. The list is then empty, so the later ones
  // fail and show whether old results were cleared.
  const answers = ['rm -rf old', 'Because.']
  const { paneId } = await openAi(() => {
    const text = answers.shift()
    if (text === undefined) throw internalError('AI_TRUNCATED', 'cut off')
    return { text }
  })
  showAiPanel({ paneId, tab: 'command', selection: '', request: 'x' })
  await expect.element(button('Insert at prompt'), LONG_TIMEOUT).toBeVisible()
  await page.getByRole('tab', { name: 'Explain or ask' }).click()
  await ask('why')
  await expect.element(page.getByText('Because.')).toBeVisible()
  await ask('why else')
  await expect.element(page.getByRole('alert')).toBeVisible()
  // The error alone is not enough: the earlier answer must not remain beside it as if it belonged
  // to the new question.
  expect(page.getByText('Because.').length).toBe(0)
  await page.getByRole('tab', { name: 'Write a command' }).click()
  await ask('disks')
  await expect.element(page.getByRole('alert')).toBeVisible()
  // The same for the command tab: after the failed request, the old command can no longer be
  // inserted.
  expect(button('Insert at prompt').length).toBe(0)
})

test('cancelling stops the request, and its late answer is ignored', async () => {
  // Leaves the moment of the answer to the test, so that it can arrive after the cancellation.
  const late = Promise.withResolvers<InvokeAnswer<'ai.complete'>>()
  const { main, paneId } = await openAi(() => ({ text: '' }), { 'ai.complete': () => late.promise })
  showAiPanel({ paneId, tab: 'command', selection: '', request: 'x' })
  // Cancelling earlier might happen before the completion was requested, and then there would be
  // no late answer to ignore.
  await vi.waitUntil(() => main.asked('ai.complete').length, LONG_TIMEOUT)
  await button('Cancel').click()
  late.resolve({ text: 'too late' })
  await expect.element(button('Write command')).toBeEnabled()
  expect(page.getByText('too late').length).toBe(0)
  // The cancellation names the same request id as the completion, and there is one for each.
  expect(main.asked('ai.cancel')).toEqual(main.asked('ai.complete').map(({ requestId }) => ({ requestId })))
})

// The last two columns tell whether a retry and the way to the settings are offered. The status
// matters too: a 503 may pass by itself, while a 401 also points to the settings.
test.each([
  ['AI_REQUEST_FAILED', { status: 503 }, true, false],
  ['AI_REQUEST_FAILED', { status: 401 }, true, true],
  ['AI_NOT_CONFIGURED', undefined, true, true],
  ['AI_DISABLED', undefined, false, false],
  ['LOCKED', undefined, true, false],
])('the error %s %j offers the action that helps', async (code, details, isRetried, needsSetup) => {
  const { paneId } = await openAi(() => {
    throw internalError(code, 'what happened', details)
  })
  showAiPanel({ paneId, tab: 'command', selection: '', request: 'x' })
  await expect.element(page.getByRole('alert'), LONG_TIMEOUT).toBeVisible()
  // One entry for each button, true if it is present, in the order of the two expected columns.
  const offered = ['Try again', 'Open Settings › AI'].map((name) => button(name).length === 1)
  expect(offered).toEqual([isRetried, needsSetup])
})

test('the shortcut opens and closes the panel, and goes to the terminal while AI is off', async () => {
  const { main } = await openAi(() => ({ text: '' }))
  // The action returns true both when it opens the panel and when it closes it.
  expect(runAction('terminal.ai')).toBe(true)
  expect(useAiPanel.getState().panel?.tab).toBe('command')
  expect(runAction('terminal.ai')).toBe(true)
  expect(useAiPanel.getState().panel).toBe(null)
  main.emit('settings.changed', { ...READY, aiEnabled: false })
  // False means the action did not take the key, so it is left to the terminal.
  expect(runAction('terminal.ai')).toBe(false)
})

test('the down arrow opens the panel only at an empty prompt', async () => {
  const { main, print } = await openAi(() => ({ text: '' }))
  // Read anew at each call, so the counts before and after a key press can be compared.
  const written = () => main.sent('session.write')
  // Types the keys and then the down arrow, and tells whether that opened the panel. It closes the
  // panel and waits until a terminal element has the focus again, or the next keys would go
  // elsewhere.
  const opens = async (keys: string) => {
    await userEvent.keyboard(`${keys}{ArrowDown}`)
    const isOpen = useAiPanel.getState().panel !== null
    showAiPanel(null)
    await expect.poll(() => document.activeElement?.className).toMatch(/xterm/)
    return isOpen
  }
  // No prompt has been marked yet, so the terminal cannot be known to be at one.
  expect(await opens('')).toBe(false)
  // The shell integration sequence 133;A marks the start of a prompt.
  await print('s1', '\x1b]133;A\x07$ ')
  // With a letter typed, the arrow belongs to the shell.
  expect(await opens('l')).toBe(false)
  // After Enter the line has been submitted, so this is no longer an empty prompt.
  expect(await opens('{Enter}')).toBe(false)
  await userEvent.keyboard('{Enter}')
  // 133;D reports the end of the command, and 133;A starts a new prompt.
  await print('s1', '\x1b]133;D\x07\x1b]133;A\x07$ ')
  const before = written().length
  expect(await opens('')).toBe(true)
  // The arrow that opens the panel is not also written to the session, where the shell would act
  // on it.
  expect(written()).toHaveLength(before)
  // A line that was typed and erased again counts as empty.
  expect(await opens('l{Backspace}')).toBe(true)
})
