/*
 * Browser tests of what may appear by itself while a person is typing: questions, notices, the end
 * of a session and a lock. A test opens a workspace on a fake bridge and waits until the terminal
 * has the focus. It then has the bridge emit an event or the terminal print output, and sends real
 * key presses. The results are read from the page and from the calls that the bridge recorded,
 * above all the text of `session.write`. The table of happenings and the key that leads to a
 * waiting card are shared by the tests.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { type ConnectLink, parseConnectInput } from '#core-model/connect/connect-input'
import { newId } from '#core-model/ids'
import type { FakeBridge } from '../../../test/window/bridge.ts'
import { LOCKED, UNLOCKED } from '../../../test/window/frame.tsx'
import { LONG_TIMEOUT, openWorkspace } from '../../../test/window/workspace.ts'
import type { Prompt } from '../state/prompts.ts'
import { openDialog } from '../workspace/dialogs.ts'
import { getController } from '../workspace/runtime/runtimes.ts'
import { tabs } from '../workspace/tabs.ts'
import './account/index.ts'
import './links/index.ts'
import './lock/index.ts'
import './notifications/index.ts'
import './prompts/index.ts'

/**
 * The result is `unknown` because some happenings only emit an event while one returns what
 * `print` gives back. A caller that needs the output to have arrived awaits it.
 */
type Happening = (main: FakeBridge, print: (output: string) => unknown) => unknown

const HOP = { connId: 'c', hop: 0, label: 'db', username: 'ada' }
/**
 * The id is the same for each question, so a test can withdraw the question as 'p' without having
 * kept anything from here.
 */
const ask =
  (prompt: Omit<Prompt, 'promptId'>): Happening =>
  (main) =>
    main.emit('prompt.request', { promptId: 'p', ...prompt } as Prompt)

/**
 * However long a step takes on a busy machine, the keys of the test follow each other without a pause, except where the
 * returned function makes one.
 */
function typeWithoutPause(): (ms: number) => void {
  // Each reading moves the clock by 0.01 ms, so a hundred readings make up one millisecond,
  // however long the machine really took. Events read the same variable without moving it, which
  // keeps their times comparable with `performance.now()`.
  let now = performance.now()
  const clocks = [
    vi.spyOn(performance, 'now').mockImplementation(() => (now += 0.01)),
    vi.spyOn(Event.prototype, 'timeStamp', 'get').mockImplementation(() => now),
  ]
  // Both spies replace globals of the page, so they must go when the test ends or the next test
  // would start with a clock that stands still.
  onTestFinished(() => clocks.forEach((clock) => clock.mockRestore()))
  // Nothing waits here. The pause exists only on the mocked clock, so a minute costs no time.
  return (ms) => void (now += ms)
}

/**
 * The modifiers are released again at the end, so keys typed after it arrive plain.
 */
const ANSWER_KEY = '{Control>}{Shift>}{Enter}{/Shift}{/Control}'

/** Everything that opens by itself, and what it calls itself. */
const HAPPENINGS: [title: string, happen: Happening][] = [
  [
    'Password for db',
    ask({
      kind: 'auth',
      payload: {
        ...HOP,
        kind: 'password',
        name: '',
        instruction: '',
        prompts: [{ prompt: '', echo: false }],
        canSave: false,
      },
    }),
  ],
  ['Save credentials?', ask({ kind: 'save-credentials', payload: { hostId: newId() } })],
  ['Allow clipboard access?', (_, print) => print('\x1b]52;c;aGVsbG8=\x07')],
  [
    'Open this ssh link?',
    (main) => {
      const { link } = parseConnectInput('ssh://root@192.0.2.7') as { link: ConnectLink }
      const waiting = [link]
      // `splice(0)` empties the list while returning it, so a link is handed out once and a second
      // call gets an empty array.
      main.answers['links.take'] = () => waiting.splice(0)
      main.emit('link.pending', {})
    },
  ],
  [
    'Open web?',
    (main) => {
      main.answers['cli.take'] = () => [{ id: newId(), label: 'web' }]
      main.emit('cli.pending', {})
    },
  ],
  [
    'Notifications',
    (main) => main.emit('notifications.activate', { id: newId(), action: 'open-forwarding', source: {} }),
  ],
  [
    'This sync would remove a lot',
    (main) =>
      main.emit('sync.state', {
        status: 'idle',
        pending: 0,
        held: { total: 13, byType: { host: { remove: 13, of: 14 } }, vaultIds: [], deletedBy: [] },
      }),
  ],
]

test.each(HAPPENINGS)('"%s" takes no key of a line that is being typed', async (title, happen) => {
  const { main, open, print } = await openWorkspace()
  const paneId = await open()
  // The pieces are joined so that the check does not depend on how many writes the keys were split
  // into.
  const written = () =>
    main
      .sent('session.write')
      .map(({ data }) => data)
      .join('')
  // Keys go to whatever has the focus, so typing before this point would miss the terminal.
  await expect.poll(() => getController(paneId)?.raw.textarea === document.activeElement, LONG_TIMEOUT).toBe(true)

  typeWithoutPause()
  await userEvent.keyboard('rm -r /srv/')
  await happen(main, (output) => print('s1', output))
  const card = page.getByRole('alert').filter({ hasText: title })
  await expect.element(card).toBeVisible()
  // The rest of the line includes spaces and Enter, which would press a button if the card had
  // taken the focus. The shell must receive both halves as one line, with Enter as `\r`.
  await userEvent.keyboard('old /tmp/old{Enter}')
  expect(written()).toBe('rm -r /srv/old /tmp/old\r')

  // The same card now has to leave a form alone as well: the text field gets the focus and keeps
  // all its words, spaces included.
  openDialog({ kind: 'saveTemplate', tabId: null })
  const name = page.getByRole('dialog').getByRole('textbox')
  await expect.element(name).toHaveFocus()
  await userEvent.keyboard('a name of words')
  await expect.element(name).toHaveValue('a name of words')
  await expect.element(card).toBeVisible()
  // No question was answered and no second tab was opened by the keys above.
  expect([main.sent('prompt.respond'), tabs.listTabs().length]).toEqual([[], 1])
})

// The focus starts on the button that declines, so an Enter pressed too early agrees to nothing.
test.each([
  ['Save credentials?', "Don't save"],
  ['Allow clipboard access?', 'Deny'],
  ['Open this ssh link?', 'Cancel'],
  ['This sync would remove a lot', 'Keep my local data'],
])('whoever answers "%s" by key begins on "%s"', async (title, button) => {
  const { main, open, print } = await openWorkspace()
  const paneId = await open()
  await expect.poll(() => getController(paneId)?.raw.textarea === document.activeElement, LONG_TIMEOUT).toBe(true)
  // The title must be that of a row in the table, as the lookup has no fallback.
  await HAPPENINGS.find(([name]) => name === title)![1](main, (output) => print('s1', output))
  await expect.element(page.getByRole('alert').filter({ hasText: title })).toBeVisible()
  await userEvent.keyboard(ANSWER_KEY)
  await expect.element(page.getByRole('dialog').getByRole('button', { name: button, exact: true })).toHaveFocus()
})

const LATER = 'later'
const PASTE = 'paste'
const CYRILLIC_CTRL_C = 'Ctrl+С'

// In the first row "hun" goes into the password field, the question goes, and "ter2" up to Enter
// is dropped, so only "ls" arrives. For a secret that was begun, a minute's pause does not end
// this, but Enter or Ctrl+C does. With nothing begun, keys that follow without a pause are dropped
// too, and so is a paste that comes first. In the last row "ls " comes after a pause and is meant
// for the shell, so the paste after it passes as well.
test.each<[begun: string, then: string[], arrived: string]>([
  ['hun', ['ter2{Enter}ls'], 'ls'],
  ['hun', [LATER, 'ter2', LATER, '{Control>}c{/Control}ls'], 'ls'],
  ['hun', [CYRILLIC_CTRL_C, 'ls'], 'ls'],
  ['hun', [LATER, PASTE, '{Enter}ls'], 'ls'],
  ['', ['hunter2', LATER, '{Enter}ls'], 'ls'],
  ['', [LATER, PASTE, '{Enter}ls'], 'ls'],
  ['', [LATER, 'ls ', PASTE], 'ls pasted'],
])('after "%s" was typed into a question that goes, %s leaves "%s" for the shell', async (begun, then, arrived) => {
  const { main, open } = await openWorkspace()
  const paneId = await open()
  const terminal = () => getController(paneId)?.raw.textarea
  const isInTerminal = () => terminal() === document.activeElement
  await expect.poll(isInTerminal, LONG_TIMEOUT).toBe(true)
  HAPPENINGS[0]![1](main, () => {})
  await expect.element(page.getByRole('alert').filter({ hasText: 'Password for db' })).toBeVisible()
  // The card has to be opened first, since the password field is in the dialog that this key leads
  // to.
  await userEvent.keyboard(ANSWER_KEY)
  await expect.element(page.getByRole('dialog').getByLabelText('Password', { exact: true })).toHaveFocus()
  const pass = typeWithoutPause()
  if (begun) await userEvent.keyboard(begun)
  main.emit('prompt.withdrawn', { promptId: 'p' })
  // The steps below need the terminal focused again, because the typed ones go to the focused
  // element.
  await expect.poll(isInTerminal).toBe(true)
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'pasted')
  // The key carries the Cyrillic letter but the physical code of C, as on a Russian keyboard
  // layout. Code that compared only `key` with a Latin "c" would miss this Ctrl+C.
  const ctrlC = { key: 'с', code: 'KeyC', ctrlKey: true, bubbles: true, cancelable: true }
  for (const step of then)
    if (step === LATER) pass(60_000)
    else if (step === CYRILLIC_CTRL_C) terminal()!.dispatchEvent(new KeyboardEvent('keydown', ctrlC))
    else if (step === PASTE) terminal()!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
    else await userEvent.keyboard(step)
  const written = () => main.sent('session.write').map(({ data }) => data)
  await expect.poll(() => written().join('')).toBe(arrived)
})

// Nobody is typing text here, yet the question must still wait as a card instead of taking the
// focus, although only an arrow key was pressed before it came.
test('a question takes no key of somebody who moves through a list, where the next one may be a letter or Enter', async () => {
  const { main } = await openWorkspace()
  document.querySelector<HTMLElement>('[role=tablist] ~ button, nav button')!.focus()
  typeWithoutPause()
  await userEvent.keyboard('{ArrowDown}')
  HAPPENINGS[0]![1](main, () => {})
  await expect.element(page.getByRole('alert').filter({ hasText: 'Password for db' })).toBeVisible()
})

test('the end of a session drops the rest of the line; a key of its own leads to its buttons', async () => {
  const { main, open } = await openWorkspace()
  const paneId = await open()
  await expect.poll(() => getController(paneId)?.raw.textarea === document.activeElement, LONG_TIMEOUT).toBe(true)
  typeWithoutPause()
  await userEvent.keyboard('cd /tm')
  main.emit('session.state', { sessionId: 's1', state: 'closed' })
  const reconnect = page.getByRole('button', { name: 'Reconnect' })
  await vi.waitUntil(() => reconnect.query(), LONG_TIMEOUT)
  // Tab could move the focus to a button, and the following space or Enter would then press it.
  // The single `session.open` checked below is the one from opening the pane, so nothing
  // reconnected.
  await userEvent.keyboard('{Tab}p && rm -r old{Enter}')
  expect(main.asked('session.open')).toHaveLength(1)
  await userEvent.keyboard(ANSWER_KEY)
  await expect.element(reconnect).toHaveFocus()
})

test('the key that answers goes to what has waited longest; what leads elsewhere asks before it closes a form', async () => {
  const { main, open } = await openWorkspace()
  const paneId = await open()
  await expect.poll(() => getController(paneId)?.raw.textarea === document.activeElement, LONG_TIMEOUT).toBe(true)
  // `print` does nothing here, so this helper suits only happenings that arrive as events.
  const happen = (title: string) => HAPPENINGS.find(([other]) => other === title)![1](main, () => {})
  const card = (title: string) => page.getByRole('alert').filter({ hasText: title })
  const name = page.getByRole('dialog').getByRole('textbox')
  happen('Open web?')
  // The hint with the key marks the card that the key would go to. It stays on the older card when
  // a second one arrives.
  await expect.element(card('Open web?').getByText('Enter')).toBeVisible()
  happen('Save credentials?')
  await expect.element(card('Save credentials?')).toBeVisible()
  await expect.element(card('Save credentials?').getByText('Enter')).not.toBeVisible()

  openDialog({ kind: 'saveTemplate', tabId: null })
  await expect.element(name).toHaveFocus()
  // Following the first card would close the form, so a confirmation comes up. "Keep editing" must
  // preserve "half", open no tab and leave the card in place.
  await userEvent.keyboard(`half${ANSWER_KEY}`)
  await page.getByRole('button', { name: 'Keep editing' }).click()
  await expect.element(name).toHaveValue('half')
  expect(tabs.listTabs()).toHaveLength(1)
  await expect.element(card('Open web?')).toBeVisible()
  // The second press leads to the later question, even though the first card is still there.
  await userEvent.keyboard(ANSWER_KEY)
  await expect.element(page.getByRole('dialog', { name: 'Save credentials?' })).toBeVisible()
})

test('what need not be answered can be dismissed with a key or a click; a question stays', async () => {
  const { main, open } = await openWorkspace()
  const paneId = await open()
  await expect.poll(() => getController(paneId)?.raw.textarea === document.activeElement, LONG_TIMEOUT).toBe(true)
  const card = (title: string) => page.getByRole('alert').filter({ hasText: title })
  typeWithoutPause()
  await userEvent.keyboard('l')
  for (const title of ['Open web?', 'Notifications', 'Save credentials?']) {
    HAPPENINGS.find(([other]) => other === title)![1](main, () => {})
    await expect.element(card(title)).toBeVisible()
  }
  const DISMISS_KEY = '{Control>}{Shift>}{Backspace}{/Shift}{/Control}'
  // The key removes the card that has waited longest. The shell must not see it, so the only write
  // remains the "l" typed earlier.
  await userEvent.keyboard(DISMISS_KEY)
  await expect.element(card('Open web?')).not.toBeInTheDocument()
  expect(main.sent('session.write').map(({ data }) => data)).toEqual(['l'])
  await card('Notifications')
    .getByRole('button', { name: /^Dismiss/ })
    .click()
  await expect.element(card('Notifications')).not.toBeInTheDocument()
  await expect.element(card('Save credentials?').getByText('Enter')).toBeVisible()
  // "Save credentials?" is now the card in front, as its hint shows, but it needs an answer, so
  // the same key leaves it standing and sends no response.
  await userEvent.keyboard(DISMISS_KEY)
  await expect.element(card('Save credentials?')).toBeVisible()
  expect([main.sent('prompt.respond'), tabs.listTabs().length]).toEqual([[], 1])
})

test('a lock that closes over a line gets neither its rest nor its Enter, and the line no Enter meant for the lock', async () => {
  const { main, open } = await openWorkspace({ 'lock.unlock': () => UNLOCKED })
  const paneId = await open()
  await expect.poll(() => getController(paneId)?.raw.textarea === document.activeElement, LONG_TIMEOUT).toBe(true)
  typeWithoutPause()
  await userEvent.keyboard('rm -r /srv/')
  main.emit('lock.state', LOCKED)
  // The focus is on the dialog itself and not on the PIN field, so the rest of the line ends up in
  // no field.
  await expect.element(page.getByRole('dialog')).toHaveFocus()
  await userEvent.keyboard('old{Tab}{Enter}')
  const pin = page.getByLabelText('PIN')
  await expect.element(pin).toHaveValue('')
  await pin.click()
  await userEvent.keyboard('1234{Enter}')
  await expect.element(pin).not.toBeInTheDocument()
  // This Enter comes right after unlocking. If it reached the terminal, it would run the
  // half-typed "rm -r /srv/".
  await userEvent.keyboard('{Enter}')
  // A single request with "1234" shows that the Enter typed as part of the line did not submit the
  // lock.
  expect(main.asked('lock.unlock')).toEqual([{ pin: '1234' }])
  expect(
    main
      .sent('session.write')
      .map(({ data }) => data)
      .join(''),
  ).toBe('rm -r /srv/')
})
