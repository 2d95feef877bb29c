/*
 * Drives the completion popup through a real page: keys go in through the browser, and the bytes
 * that reach the session come out as `session.write` messages. A shared helper opens a terminal
 * whose completion answers are computed from the asked line, and plays the host by printing typed
 * text back, since the completer waits for that echo before it asks. Tests then replace an answer,
 * hold it back or leave out the echo to reach one timing or state. Most checks join all writes
 * into one string, so the order of keys and inserted text counts too.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { InvokePayload } from '#contract/ipc/invoke'
import { seriousFindings } from '../../../../test/window/axe.ts'
import { openWorkspace } from '../../../../test/window/workspace.ts'
import { loseTyping, noteChoice } from '../../kit/layers/keyboard.ts'
import { useScreenReader } from '../../state/screen-reader.ts'
import { useAiPanel } from '../../workspace/ai/panel.ts'
import { activeTab } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import type { Suggestion } from './state.ts'
import './index.ts'

const CHECKOUT: Suggestion = { kind: 'subcommand', label: 'checkout', line: 'git checkout ', description: 'Switch' }
const STATUS: Suggestion = { kind: 'history', label: 'git status', line: 'git status' }
/**
 * `pending: false` matters: the completer asks again with `wait: true` for as long as an answer is
 * pending.
 */
const NOTHING = { items: [], ghost: null, afterTab: null, hasViKeys: false, tokenStart: 0, pending: false }

type Question = InvokePayload<'autocomplete.suggest'>

/** Opens a terminal whose host echoes typed text, as long as `echoes` allows it. */
async function openTerminal(items: Suggestion[] = [CHECKOUT, STATUS], ghost: string | null = null) {
  // Without a subcommand among the items this is undefined, `afterTab` is then null, and Tab is
  // left to the shell.
  const [only] = items.filter(({ kind }) => kind === 'subcommand')
  const asked: Question[] = []
  const workspace = await openWorkspace({
    'session.probeAutocomplete': () => ({ enabled: true }),
    'autocomplete.suggest': (question) => {
      asked.push(question)
      const { line } = question
      // Tab only ever extends the line: "git chec" gives "git checkout ", while "git x" gives
      // null.
      const afterTab = only?.line.startsWith(line) ? only.line : null
      // The word starts after the last space: 4 for "git chec". Without a space, -1 + 1 gives 0,
      // the start of the line.
      return { ...NOTHING, line, items, ghost, afterTab, tokenStart: line.lastIndexOf(' ') + 1 }
    },
  })
  await workspace.open()
  await workspace.print('s1', '$ ')
  const written = () => workspace.main.sent('session.write').map(({ data }) => data)
  return {
    ...workspace,
    asked,
    written,
    // The text is printed exactly as it was passed, so give it plain characters only. Keys such as
    // {Tab} go through `userEvent.keyboard`, which echoes nothing.
    type: async (keys: string) => {
      await userEvent.keyboard(keys)
      await workspace.print('s1', keys)
    },
  }
}

const option = (name: string) => page.getByRole('option', { name, exact: false })
const popup = page.getByRole('listbox')

// The line is "git chec" each time. Tab adds the rest of "git checkout ". The second item is "git
// status", which shares only "git " with it, so four deletes remove "chec" before "status" is
// typed. ArrowRight takes the grey text, and Enter runs the line as it stands because no item is
// selected yet.
test.each([
  ['{Tab}', 'kout '],
  ['{ArrowDown}{ArrowDown}{Enter}', '\x7f\x7f\x7f\x7fstatus'],
  ['{ArrowRight}', 'kout main'],
  ['{Enter}', '\r'],
  ['{Escape}', ''],
])('after a few letters, %s sends %j', async (keys, sent) => {
  const { type, written } = await openTerminal(undefined, 'kout main')
  await type('git chec')
  await expect.element(option('checkout')).toBeVisible()
  await expect.element(page.getByText('kout main')).toBeInTheDocument()
  expect(await seriousFindings()).toEqual([])
  // Counts the writes so far, so that only what the tested key sends is compared.
  const before = written().length
  await userEvent.keyboard(keys)
  await expect.poll(() => written().slice(before).join('')).toBe(sent)
  await expect.element(popup).not.toBeInTheDocument()
})

test('Tab completes a line whose newest letters the host has not echoed yet', async () => {
  const { type, written } = await openTerminal()
  await type('git c')
  await expect.element(option('checkout')).toBeVisible()
  // "he" is sent but not printed, so the screen still ends in "git c" when Tab is pressed. The
  // completer accepts any state between the line it last showed and "git che", then adds "ckout ",
  // and "fe" has to follow that.
  await userEvent.keyboard('he{Tab}fe')
  await expect.poll(() => written().join('')).toBe('git checkout fe')
})

test('Tab inserts the same before the list is there, and what is typed after it comes after it', async () => {
  const { type, written, main } = await openTerminal()
  const { promise, resolve } = Promise.withResolvers<void>()
  const answer = main.answers['autocomplete.suggest']!
  // Wraps the earlier answer instead of replacing it, so the content stays the same and only its
  // arrival is delayed until `resolve`.
  main.answers['autocomplete.suggest'] = async (question) => {
    await promise
    return answer(question)
  }
  await type('git chec')
  // The first Tab adds "kout " once the answer is there. No completion extends "git checkout
  // main", so the second Tab goes to the shell as \t, and Enter must stay behind it.
  await userEvent.keyboard('{Tab}main{Tab}{Enter}')
  expect(written().join('')).toBe('git chec')
  resolve()
  await expect.poll(() => written().join('')).toBe('git checkout main\t\r')
})

test('Tab chooses none of several, and the shell completes if the host is too slow', async () => {
  const { type, written, main } = await openTerminal([CHECKOUT, { ...CHECKOUT, label: 'cherry', line: 'git cherry ' }])
  const answer = main.answers['autocomplete.suggest']!
  // An `afterTab` equal to the typed line means that the candidates share nothing more. Tab then
  // counts as handled: it types nothing, and the shell does not get it either.
  main.answers['autocomplete.suggest'] = async (question) => ({ ...(await answer(question)), afterTab: question.line })
  await type('git che')
  await expect.element(option('cherry')).toBeVisible()
  await userEvent.keyboard('{Tab}{Tab}')
  await expect.element(popup).toBeVisible()
  expect(written().join('')).toBe('git che')

  // This answer never comes, so Tab runs into the completer's limit of 2000 ms.
  main.answers['autocomplete.suggest'] = () => new Promise(() => {})
  await type('c')
  await userEvent.keyboard('{Tab}k')
  // The timeout has to be longer than those 2000 ms, or the poll would give up before \t is sent.
  await expect.poll(() => written().join(''), { timeout: 5000 }).toBe('git chec\tk')
})

test('while a tab broadcasts, each shell completes its own word', async () => {
  const { open, type, main } = await openTerminal()
  await open(undefined, 'right')
  tabs.setBroadcast(activeTab()!.id, true)
  await type('git chec')
  await userEvent.keyboard('{Tab}')
  // One message with a plain \t goes to both sessions. "kout " would be the completion of the
  // first shell only.
  await expect.poll(() => main.sent('session.write').at(-1)).toMatchObject({ data: '\t', sessionIds: ['s1', 's2'] })
})

test('a line is completed however late the host echoes it', async () => {
  const { print } = await openTerminal()
  // Only `setTimeout` is faked, so a minute can pass at once while the rest of the page runs on.
  // Real timers must be back before the echo is printed, because the completer shows its list
  // through a `setTimeout` after the next frame.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  await userEvent.keyboard('git c')
  vi.advanceTimersByTime(60_000)
  vi.useRealTimers()
  await print('s1', 'git c')
  await expect.element(option('checkout')).toBeVisible()
})

test('suggestions that arrive while the shell draws its line anew are shown once it is there again', async () => {
  const { type, print, main } = await openTerminal()
  const { promise, resolve } = Promise.withResolvers<void>()
  const answer = main.answers['autocomplete.suggest']!
  main.answers['autocomplete.suggest'] = async (question) => {
    await promise
    return answer(question)
  }
  await type('git c')
  // Moves the cursor to the start of the row and erases it, so the typed text is not on screen
  // when the answer arrives.
  await print('s1', '\r\x1b[K')
  resolve()
  // Gives the released answer time to arrive while the row is still empty. Without this pause the
  // prompt could be back first, and the second wait for the echo would go untested.
  await new Promise((done) => requestIdleCallback(done))
  await print('s1', '$ git c')
  await expect.element(option('checkout')).toBeVisible()
})

test('for a screen reader the terminal is text, and Tab belongs to the shell', async () => {
  const { main, type, written, asked } = await openTerminal()
  // The store outlives this test. Registered before the mode is switched on, the reset also runs
  // if a check fails.
  onTestFinished(() => useScreenReader.setState(false))
  main.emit('window.screenReader', {})
  await type('git chec')
  await expect.element(page.getByRole('listitem').filter({ hasText: 'git chec' })).toBeInTheDocument()
  await userEvent.keyboard('{Tab}')
  expect([written().at(-1), asked]).toEqual(['\t', []])
})

test('the first character of a completion stays readable while the cursor below it blinks', async () => {
  const { type } = await openTerminal(undefined, 'kout main')
  await type('git chec')
  await expect.element(page.getByText('kout main')).toBeInTheDocument()
  const { color, backgroundColor } = getComputedStyle(document.querySelector('[data-ghost] > span')!)
  // A computed colour with transparency reads "rgba(", so this pattern demands an opaque
  // background that hides the cursor below.
  expect(backgroundColor).toMatch(/^rgb\(/)
  expect(backgroundColor).not.toBe(color)
})

test('what is being composed stands in place of the grey text, and disappears even if it goes nowhere', async () => {
  const { type, written } = await openTerminal(undefined, 'kout main')
  await type('git chec')
  const grey = page.getByText('kout main')
  await expect.element(grey).toBeVisible()
  const compose = (event: string, data: string) =>
    document.activeElement!.dispatchEvent(new CompositionEvent(event, { data, bubbles: true }))
  compose('compositionstart', '')
  await expect.element(grey).not.toBeVisible()
  onTestFinished(noteChoice)
  // Has to come between the start and the end of the composition, so that the finished character
  // is never written to the session.
  loseTyping()
  compose('compositionend', 'か')
  await expect.element(grey).toBeVisible()
  expect(written()).not.toContain('か')
})

test('completion starts after the host has echoed the line, and only at a prompt', async () => {
  const { type, print, asked } = await openTerminal()
  await type('l')
  // "s" is not echoed, so "ls" is long enough to complete but is not asked about. Enter still
  // records it as a command that was run.
  await userEvent.keyboard('s')
  // In turn: a program without echo, a question for a secret, a running command, a full-screen program.
  await userEvent.keyboard('{Enter}hidden{Enter}')
  await print('s1', '\r\nPasswort: ')
  await userEvent.keyboard('secret{Enter}')
  // Mark A reports a prompt and mark C a running command. "answer" is echoed, so only the mark
  // keeps it from being completed.
  await print('s1', '\r\n\x1b]133;A\x07$ \x1b]133;C\x07')
  await type('answer')
  // Mark A makes the completer believe in a prompt again, which leaves the alternate screen as the
  // only reason not to ask about "full".
  await print('s1', '\r\n\x1b]133;A\x07\x1b[?1049h')
  // "answer" was not followed by Enter. Control+U empties the followed line, so that later text
  // does not get appended to it.
  await userEvent.keyboard('{Control>}u{/Control}')
  await type('full')
  await userEvent.keyboard('{Control>}u{/Control}')
  await print('s1', '\x1b[?1049l\r\n$ ')
  await type('git')
  await expect.poll(() => asked.length).toBeGreaterThan(0)
  // The array must match in length, so this is the only question asked. The null stands for the
  // secret: that something was entered is reported, but not its text.
  expect(asked).toMatchObject([{ line: 'git', wait: false, ran: ['ls', 'hidden', null] }])
})

test('where the shell has vi keys, Escape closes the suggestions and reaches the shell', async () => {
  const { type, written, main } = await openTerminal()
  const answer = main.answers['autocomplete.suggest']!
  main.answers['autocomplete.suggest'] = async (question) => ({ ...(await answer(question)), hasViKeys: true })
  await type('git c')
  await expect.element(popup).toBeVisible()
  await userEvent.keyboard('{Escape}0iecho ')
  await expect.element(popup).not.toBeInTheDocument()
  expect(written().join('')).toBe('git c\x1b0iecho ')
})

// Escape alone sends nothing here, but together with some next keys it forms a shortcut of the
// shell, and then \x1b goes out ahead of that key. After "x" the Escape is forgotten, so the later
// "." is sent plain.
test.each([
  ['{Escape}.', '\x1b.'],
  ['{Escape}{Shift>}_{/Shift}', '\x1b_'],
  ['{Escape}{Backspace}', '\x1b\x7f'],
  ['{Escape}x.', 'x.'],
])('after the suggestions are closed, %s sends %j', async (keys, sent) => {
  const { type, written } = await openTerminal()
  await type('git ')
  await expect.element(popup).toBeVisible()
  await userEvent.keyboard(keys)
  expect(written().join('')).toBe(`git ${sent}`)
})

test('suggestions for a dismissed word stay hidden, and the next word has some again', async () => {
  const { type, asked } = await openTerminal()
  await type('git c')
  await expect.element(popup).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await type('h')
  // Waits until the longer word was asked about, so that the popup is missing because of the
  // dismissal and not because nothing has happened yet.
  await expect.poll(() => asked.at(-1)?.line).toBe('git ch')
  await expect.element(popup).not.toBeInTheDocument()
  // The line is now "git ch x", whose word starts at 7 and not at 4, so the dismissal no longer
  // applies.
  await type(' x')
  await expect.element(popup).toBeVisible()
})

test('control characters in a name from the host are not typed', async () => {
  // The line break becomes one space before the other control characters are dropped. In the
  // opposite order "b" and "c" would be joined to "abc".
  const { type, written } = await openTerminal([{ kind: 'path', label: 'file', line: 'cat a\x03\x0f\x9bb\r\nc' }])
  await type('cat')
  await userEvent.click(option('file'))
  expect(written().join('')).toBe('cat ab c')
})

test('a request in words opens the AI panel, and is removed from the prompt', async () => {
  const request = 'list large files'
  const { type, written } = await openTerminal([{ kind: 'ai', label: request, line: request }])
  await type(`# ${request}`)
  await expect.element(option(`Write a command: ${request}…`)).toBeVisible()
  await userEvent.keyboard('{ArrowDown}{Tab}')
  // The two characters of "# " and the 16 of the request make 18 deletes.
  expect(written().join('')).toBe(`# ${request}${'\x7f'.repeat(18)}`)
  expect(useAiPanel.getState().panel).toMatchObject({ tab: 'command', request })
})

test.each(['ai', 'history', 'snippet'] as const)(
  'Tab goes to the shell if only a line of the kind %s is offered',
  async (kind) => {
    // The line does begin with "k del", so a Tab that took the first match would insert a whole
    // command that may be destructive.
    const line = 'k delete pod web-1'
    const { type, written } = await openTerminal([{ kind, label: line, line }])
    await type('k del')
    await expect.element(popup).toBeVisible()
    await expect.element(page.getByText('Tab goes to the shell', { exact: false })).toBeVisible()
    await userEvent.keyboard('{Tab}')
    expect(written().join('')).toBe('k del\t')
  },
)

test.each(['key', 'mouse'])('a command is removed from the history with the %s', async (way) => {
  const removed: unknown[] = []
  const { type, written, main } = await openTerminal()
  // `void` discards the new length that `push` returns, so the answer is undefined.
  main.answers['history.removeCommand'] = (request) => void removed.push(request)
  await type('git ')
  await expect.element(option('git status')).toBeVisible()
  if (way === 'key') await userEvent.keyboard('{ArrowDown}{ArrowDown}{Shift>}{Delete}{/Shift}')
  else await userEvent.click(option('git status').getByTitle('Remove'))
  await expect.element(option('git status')).not.toBeInTheDocument()
  await expect.element(option('checkout')).toBeVisible()
  expect(removed).toEqual([{ hostId: null, command: 'git status' }])
  expect(written().join('')).toBe('git ')
})

test('a host without completion is reported once, and not asked again', async () => {
  let probes = 0
  // The number in the reason tells which probe a message came from.
  const { open, print, main } = await openWorkspace({
    'session.probeAutocomplete': () => ({ enabled: false, reason: `Refused ${++probes}` }),
  })
  await open()
  for (const key of 'git') {
    await userEvent.keyboard(key)
    await print('s1', key)
  }
  await expect.element(page.getByText('Refused 1')).toBeVisible()
  // A new session clears what is known about completion, but a refusal is kept for the pane, so
  // "ab" must not cause a second probe.
  main.emit('session.state', { sessionId: 's1', state: 'reconnecting' })
  main.emit('session.state', { sessionId: 's1', state: 'ready' })
  await userEvent.keyboard('ab')
  await print('s1', 'ab')
  expect(probes).toBe(1)
})
