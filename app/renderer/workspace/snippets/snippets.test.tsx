/*
 * Drives the sending of snippets in a rendered workspace whose backend calls get canned answers,
 * from the choice of a target to the text that reaches a session. Most tests open terminals, send
 * a snippet and then compare the recorded `session.type` requests with the dialog or toast that
 * the person sees. Sessions are expected as "s1", "s2" in the order in which their panes were
 * opened, so that order matters. The last test needs no window: it checks accelerators against
 * settings directly.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import { defaultSettings } from '#core-model/settings/settings'
import type { TypingProblem } from '#core-model/terminal/prompt'
import { hostIn, snippetIn, vaultWith, viewOf } from '../../../../test/profile/records.ts'
import type { Answers } from '../../../../test/window/bridge.ts'
import { forThisTest } from '../../../../test/window/frame.tsx'
import { LONG_TIMEOUT, openWorkspace, resolvedAlone } from '../../../../test/window/workspace.ts'
import { registerOverlay } from '../../frame/registry.ts'
import { useToastStore } from '../../kit/layers/toast.ts'
import { useUiStore } from '../../state/ui.ts'
import { tabs } from '../tabs.ts'
import { RunInAllConfirm } from './RunInAllConfirm.tsx'
import { type Snippet, runInAllRequest, sendSnippet, sendWithDefaults } from './sending.ts'
import { snippetShortcutProblem } from './shortcuts.ts'
import { targetAt, targetOf } from './targets.ts'

const own = vaultWith('owner')
/**
 * The final line break is there to be dropped: insertScripts strips it, so the tests expect
 * "one\n\ttwo", which still counts as two lines.
 */
const lines = viewOf(snippetIn(own, { script: 'one\n\ttwo\n' }))
const named = viewOf(snippetIn(own, { script: 'ping {{$HOST}}' }))
const hosts = ['web', 'db'].map((label) => hostIn(own, { label }))
/**
 * The sequence with which a shell turns on bracketed paste. Once it is printed, takesPaste is true
 * for the pane and several lines go in without a question.
 */
const BRACKETED = '\x1b[?2004h'
const typed = (main: Awaited<ReturnType<typeof openWorkspace>>['main']) =>
  main.asked('session.type').map(({ sessionId, text, run }) => [sessionId, text, run])

/**
 * The target is looked up at the moment of the call, so a test must open and focus its panes
 * before it sends.
 */
const send = (snippet: Snippet, mode: 'run' | 'paste' = 'run') => sendWithDefaults(snippet, mode, targetOf(snippet))

/** Opens two hosts in a tab that broadcasts. */
async function openBroadcast(answers: Answers) {
  // `answers` is spread last, so a test can replace either default. By default each host renders
  // its own text, "ping web" or "ping db", which shows whether texts and panes stay paired.
  const window = await openWorkspace({
    'snippets.render': ({ hostId }) => ({ script: `ping ${hosts.find(({ id }) => id === hostId)?.label}` }),
    'hosts.resolve': ({ hostId }) => resolvedAlone(hosts.find(({ id }) => id === hostId)!),
    ...answers,
  })
  const paneIds = []
  // Opened one after the other, not in parallel, so that "web" gets s1 and "db" gets s2. The first
  // call passes no side; the second splits to the right and so lands in the same tab.
  for (const { id: hostId } of hosts)
    paneIds.push(await window.open({ target: { hostId }, protocol: 'ssh' }, paneIds.length > 0 ? 'right' : undefined))
  tabs.setBroadcast(tabs.activeTabId()!, true)
  return { ...window, paneIds: paneIds as [string, string] }
}

test('several lines are pasted at once or after a confirmation, and run only on request', async () => {
  const { main, open, print } = await openWorkspace()
  const paneId = await open()
  await sendSnippet(lines, 'paste', {}, targetAt(paneId))
  await expect.element(page.getByRole('dialog')).toMatchTextContent('Paste 2 lines?')
  // Declining must type nothing: the first entry in the list below is the run that follows, not
  // this paste.
  await userEvent.keyboard('{Escape}')
  // A run skips the question even without bracketed paste, because the lines are meant to be
  // executed.
  await sendSnippet(lines, 'run', {}, targetAt(paneId))
  await print('s1', BRACKETED)
  await sendSnippet(lines, 'paste', {}, targetAt(paneId))
  // A note is inserted without being run although the mode says "run", hence the second `false`
  // below.
  await sendSnippet({ ...lines, kind: 'note' }, 'run', {}, targetAt(paneId))
  await sendSnippet(lines, 'run', {}, targetAt(paneId))
  const text = 'one\n\ttwo'
  expect(typed(main)).toEqual([true, false, false, true].map((run) => ['s1', text, run]))
})

test('what is not typed into the terminal in view is told, and typed there if the person still wants it', async () => {
  // Taken one by one, but only by requests with the goal "view"; the retry with "anywhere" gets no
  // problem. "program" is among the problems that offer to type anyway, while "secret" is only
  // told in a toast.
  const answers: TypingProblem[] = ['program', 'secret']
  const { main, open } = await openWorkspace({
    'session.type': ({ goal }) => ({ problem: goal === 'view' ? answers.shift()! : null, hasBegun: false }),
  })
  const paneId = await open()
  await sendSnippet(lines, 'run', {}, targetAt(paneId))
  await expect.element(page.getByRole('dialog')).toMatchTextContent('A program is running there.')
  await page.getByRole('button', { name: 'Type it now' }).click()
  await sendSnippet(lines, 'run', {}, targetAt(paneId))
  await expect.poll(() => useToastStore.getState().toasts.at(-1)?.description).toMatch(/It asks for a password/)
  expect(main.asked('session.type').map(({ goal }) => goal)).toEqual(['view', 'anywhere', 'view'])
})

test('each terminal gets its own text, and one where it cannot be typed is named', async () => {
  const { main, paneIds } = await openBroadcast({
    'session.type': ({ sessionId }) => ({ problem: sessionId === 's2' ? 'line' : null, hasBegun: false }),
  })
  const target = targetAt(paneIds[0])
  expect(target?.label).toBe('2 terminals (broadcast): SSH, SSH')
  await sendSnippet(named, 'run', {}, target)
  // Both sessions are asked, since the problem of s2 is known only from the answer to its request.
  // One of two failed, so the toast names that pane alone, by its title "SSH".
  expect(typed(main)).toEqual([
    ['s1', 'ping web', true],
    ['s2', 'ping db', true],
  ])
  const { description } = useToastStore.getState().toasts.at(-1)!
  expect(description).toBe('SSH: nothing was typed. There is already text at its prompt.')
})

test('“Run in all tabs” leaves out a host whose name the script cannot take, and runs on the others', async () => {
  const { main } = await openBroadcast({
    'session.typingProblem': () => ({ problem: null }),
    'snippets.render': ({ hostId }) => {
      // This message has to reach the dialog as the reason why the host is left out, and must not
      // make the whole request fail.
      if (hostId === hosts[0]!.id) throw internalError('VALIDATION', 'web (prod) cannot stand there.')
      return { script: 'ping db' }
    },
  })
  const request = await runInAllRequest(named, {})
  const component = () => <RunInAllConfirm run={request} onClose={() => {}} />
  forThisTest(registerOverlay({ id: 'run-in-all', order: 1, component }))
  await expect.element(page.getByRole('dialog')).toMatchTextContent('Left out. web (prod) cannot stand there.')
  await page.getByRole('button', { name: 'Run in 1 tab' }).click()
  await expect.poll(() => typed(main)).toEqual([['s2', 'ping db', true]])
})

test('a snippet that is sent from another screen shows its terminal; a macro runs in that one only', async () => {
  const { main, paneIds } = await openBroadcast({ 'macro.start': () => ({ runId: 'm' }) })
  // With two connected terminals, targetOf has no "only one" to fall back on, so the focused pane
  // decides.
  tabs.focusPane(paneIds[0])
  useUiStore.getState().showNav()
  const macro = viewOf(snippetIn(own, { kind: 'macro', script: 'send id' }))
  // The tab broadcasts, yet targetAt narrows a macro to its own pane: one id, and a plain title
  // instead of the broadcast label.
  expect(targetOf(macro)).toEqual({ paneId: paneIds[0], paneIds: [paneIds[0]], label: 'SSH' })
  send(lines, 'paste')
  // Read without waiting, so the view has to change before the sending first waits for something.
  expect(useUiStore.getState().view).toBe('tabs')
  await expect.element(page.getByRole('dialog')).toMatchTextContent('Paste 2 lines?')
  expect(main.asked('session.type')).toEqual([])
})

test('a snippet with a variable opens the side panel instead of running', async () => {
  const { main, open } = await openWorkspace({ 'entities.list': () => [] })
  await open()
  send(viewOf(snippetIn(own, { script: 'echo {{what}}' })))
  await expect.element(page.getByRole('tab', { name: 'Snippets' })).toHaveAttribute('aria-selected', 'true')
  expect(typed(main)).toEqual([])
})

test('a macro runs in the session of its terminal, and an error is shown', async () => {
  const { main, open } = await openWorkspace()
  await open()
  const macro = viewOf(snippetIn(own, { kind: 'macro', script: 'send id' }))
  send(macro, 'paste')
  // No answer is set up for `macro.start`, so the call fails and its message becomes the toast.
  // The request is recorded all the same, and the mode "paste" does not keep a macro from
  // starting.
  await expect.poll(() => useToastStore.getState().toasts.at(-1)?.description).toBe('No answer for macro.start')
  expect(main.asked('macro.start')).toEqual([{ snippetId: macro.id, script: 'send id', sessionId: 's1', values: {} }])
})

test('a shared snippet shows its text before it runs from a shortcut or the palette', async () => {
  const approval = { key: 'k', vaultName: 'Ops', changedBy: 'Eve' }
  const { main, open, typed } = await openWorkspace({
    'snippets.approval': () => approval,
    'snippets.approve': () => {},
  })
  await open()
  // The 99 line breaks put the second command far below the first. The question must show both in
  // one element, which the `\s*` in the pattern spans.
  const snippet = viewOf(snippetIn(own, { script: `uptime${'\n'.repeat(99)}rm -r /` }))
  send(snippet)
  const question = page.getByRole('dialog')
  await expect.element(question.getByText(/^uptime\s*rm -r/)).toBeInViewport()
  await expect.element(question).toMatchTextContent('Eve has changed this snippet in Ops')
  expect(typed()).toEqual([])
  await question.getByRole('button', { name: 'Run' }).click()
  // This `typed` comes from openWorkspace and hides the function of the same name above; it gives
  // plain strings, with ⏎ after a text that is run.
  await expect.poll(typed).toEqual([`${snippet.script}⏎`])
  expect(main.asked('snippets.approve')).toEqual([{ snippetId: snippet.id, key: 'k' }])
})

test('a shortcut runs its snippet while a terminal has the focus', async () => {
  const { main, open } = await openWorkspace({
    'settings.get': () => ({ ...defaultSettings(), snippetShortcuts: { [lines.id]: 'F9', [named.id]: 'Ctrl+C' } }),
    'entities.get': () => lines,
  })
  await userEvent.keyboard('{F9}')
  // No terminal exists yet, so F9 must not even load the snippet.
  expect(main.asked('entities.get')).toEqual([])
  await open()
  await vi.waitUntil(() => document.activeElement?.closest('.xterm'), LONG_TIMEOUT)
  // Ctrl+C is assigned to a snippet but has to stay the terminal's interrupt, "\x03".
  // `entities.get` answers `lines` for any id, so a snippet run by Ctrl+C would show up as a
  // second typed entry.
  await userEvent.keyboard('{Control>}c{/Control}{F9}')
  await expect.poll(() => typed(main)).toEqual([['s1', 'one\n\ttwo', true]])
  expect(main.sent('session.write')).toEqual([{ sessionIds: ['s1'], data: '\x03' }])
})

test.each([
  ['Shift+A', 'linux', 'modifier'],
  ['Ctrl+C', 'linux', 'terminal'],
  ['Alt+B', 'win32', 'terminal'],
  ['Ctrl+Backspace', 'linux', 'terminal'],
  ['Ctrl+K', 'linux', 'app'],
  ['Cmd+K', 'darwin', 'app'],
  ['Alt+Ctrl+T', 'linux', 'snippet'],
  ['F9', 'linux', undefined],
  ['Ctrl+Alt+Y', 'linux', undefined],
] as const)('%s on %s as a snippet’s key: %s', (accelerator, platform, kind) => {
  // "Alt+Ctrl+T" collides with `other` although its modifiers are in another order, whereas F9 is
  // free because it belongs to the very snippet being checked.
  const settings = { ...defaultSettings(), snippetShortcuts: { own: 'F9', other: 'Ctrl+Alt+T' } }
  expect(snippetShortcutProblem(accelerator, 'own', settings, platform)?.kind).toBe(kind)
})
