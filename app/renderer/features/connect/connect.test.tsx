/*
 * Drives the connect screen in a real browser page, against a main process whose answers and
 * events the tests supply. Most tests start with `connecting`, which opens a pane and returns
 * helpers: `happen` and `ask` push progress and questions in, `answers` and `written` read what
 * the window sent back. Progress accumulates from call to call, so the order of the events
 * matters. Keys go to whatever has the focus, which is why tests wait for the focus before they
 * type. Several expectations are deliberately not polled, since the effect must be there as soon
 * as the event has been emitted.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { parseConnectInput } from '#core-model/connect/connect-input'
import type { ConnectProgress } from '#core-model/connect/connect-progress'
import { internalError } from '#core-model/errors'
import { makeLibrary } from '../../../../test/profile/library.ts'
import { seriousFindings } from '../../../../test/window/axe.ts'
import { type UntimedEvent, failing, progressAfter, planThrough, progressOf } from '../../../../test/window/connect.ts'
import { LOCKED, UNLOCKED } from '../../../../test/window/frame.tsx'
import { LONG_TIMEOUT, QUICK, openWorkspace, resolvedAlone } from '../../../../test/window/workspace.ts'
import type { Prompt } from '../../state/prompts.ts'
import { useUiStore } from '../../state/ui.ts'
import { applyConnectProgress, useConnectProgress } from '../../workspace/connect-progress.ts'
import { openHosts } from '../../workspace/open-hosts.ts'
import { openConnectLink } from '../../workspace/open-link.ts'
import { disconnect, reconnect } from '../../workspace/runtime/connection.ts'
import { getController, sessionOfPane } from '../../workspace/runtime/runtimes.ts'
import { tabOfPane, useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'

const HOP = { connId: 'c', hop: 0, label: 'web', progressId: 's1' }
/**
 * `promptId` is left out because `ask` assigns it. With one entry in `prompts`, an answer is a
 * list of one string.
 */
const PASSWORD: Omit<Prompt<'auth'>, 'promptId'> = {
  kind: 'auth',
  payload: {
    ...HOP,
    kind: 'password',
    username: 'ada',
    name: '',
    instruction: '',
    prompts: [{ prompt: '', echo: false }],
    canSave: false,
  },
}
/**
 * Without a `knownKey` the question is about an unknown key. The test for a changed key adds one.
 */
const KEY = {
  ...HOP,
  host: 'web',
  port: 22,
  alias: 'web',
  keyType: 'ssh-rsa',
  publicKey: '',
  fingerprintSha256: 'SHA256:new',
  fingerprintMd5: '',
  canReplace: true,
}
const LOG = [{ ts: 0, level: 'warn', msg: 'No route' } as const]

/**
 * Matches both "Connecting to web" and "Connection to web", so that the same locator still finds
 * the screen when its name changes between the two.
 */
const screen = page.getByRole('region', { name: /^Connect(ing|ion) to web/ })
const button = (name: string) => screen.getByRole('button', { name, exact: true })
/** It has the keyboard behind the screen while nothing is asked. */
const terminal = page.getByRole('textbox', { name: 'Terminal input' })

/** Opens a pane whose session "s1" is connecting. */
async function connecting() {
  // Both log channels serve the same line, so "No route" can be looked for in the details of a
  // failure as well as in the dialog of an ended session.
  const { main, open } = await openWorkspace({
    'session.reconnect': () => {},
    'session.connectProgress': () => ({ progress: null, log: LOG }),
    'session.connectionLog': () => ({ entries: LOG }),
  })
  const paneId = tabs.openSession(QUICK)
  // The session id arrives asynchronously. Progress for "s1" is emitted only after the pane knows
  // its session.
  await vi.waitUntil(() => sessionOfPane(paneId), LONG_TIMEOUT)
  let progress: ConnectProgress | undefined
  let asked = 0
  // The first call starts from a plan, and later ones add their events to the progress so far.
  // Several events in one call reach the window as a single update, and a call without events just
  // shows the initial progress.
  function happen(...events: UntimedEvent[]): void {
    progress = progress ? progressAfter(progress, ...events) : progressOf(planThrough('web'), ...events)
    main.emit('session.progress', { id: 's1', progress })
  }
  return {
    main,
    open,
    paneId,
    happen,
    // The progress is told to wait before the prompt arrives, so that the two agree. Prompt ids
    // count up as p1, p2 and so on.
    ask: (prompt: Omit<Prompt, 'promptId'>) => {
      happen({ type: 'wait', kind: prompt.kind === 'auth' ? 'password' : 'hostkey', hop: 0, open: true })
      main.emit('prompt.request', { promptId: `p${++asked}`, ...prompt } as Prompt)
    },
    answers: () => main.sent('prompt.respond').map(({ response }) => response),
    // Joins the data of all writes, whichever session they were for. Use `typedInto` where the
    // session matters.
    written: () =>
      main
        .sent('session.write')
        .map(({ data }) => data)
        .join(''),
  }
}

test('keys typed before and on the connect screen arrive in order, and the next one closes the screen', async () => {
  const { paneId, happen, written } = await connecting()
  await expect.poll(() => getController(paneId)?.raw.textarea === document.activeElement).toBe(true)
  // "ec" and "hoo" make "echoo", Backspace takes one "o" away, and " a" with Enter completes "echo
  // a\r". The edit happens in the waiting line, so no Backspace is sent.
  await userEvent.keyboard('ec')
  happen({ type: 'step', hop: 0, step: 'dial' })
  await expect.element(screen).toBeVisible()
  await expect.element(terminal).toHaveFocus()
  await userEvent.keyboard('hoo{Backspace} a{Enter}')
  expect(written()).toBe('')
  happen({ type: 'ready' })
  // Not polled: the waiting line has to be written by the time the `ready` event has been handled.
  expect(written()).toBe('echo a\r')
  await userEvent.keyboard('ls')
  await expect.element(screen).not.toBeInTheDocument()
  expect(written()).toBe('echo a\rls')
})

test('Tab leads from the terminal to the buttons of its connect screen, and Escape gives up the connection', async () => {
  const { paneId, happen } = await connecting()
  happen({ type: 'step', hop: 0, step: 'dial' })
  await expect.element(screen).toBeVisible()
  await expect.element(terminal).toHaveFocus()
  await userEvent.keyboard('{Tab}')
  await expect.poll(() => screen.element().contains(document.activeElement)).toBe(true)
  // Escape is tried from the terminal, not from the button that Tab has reached.
  getController(paneId)!.focus()
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => tabs.getPane(paneId)).toBeUndefined()
})

test('whoever disconnects, reconnects and then cancels keeps the text of the terminal', async () => {
  const { main, open, print } = await openWorkspace()
  const paneId = await open()
  await print('s1', 'three hours of work')
  disconnect(paneId)
  await reconnect(paneId)
  // The reconnected pane runs as session "s2", so the progress gets that id before it is emitted.
  const progress = progressOf(planThrough('web'), { type: 'step', hop: 0, step: 'dial' })
  const asking = progressAfter(progress, { type: 'wait', kind: 'password', hop: 0, open: true })
  main.emit('session.progress', { id: 's2', progress: { ...asking, id: 's2' } })
  await button('Cancel').click()
  await expect.element(screen).not.toBeInTheDocument()
  // Cancelling a first connection closes its pane. This one already had a session with output, so
  // it has to stay.
  expect(tabs.getPane(paneId)).toBeDefined()
})

test('only the first terminal on a machine sails there; the next one, also a later one, is visible as soon as it is up', async () => {
  const { main, happen } = await connecting()
  happen({ type: 'step', hop: 0, step: 'dial' })
  await expect.element(screen).toBeVisible()
  happen({ type: 'ready' })
  const second = progressOf(planThrough('web'), { type: 'step', hop: 0, step: 'dial' })
  main.emit('session.progress', { id: 's2', progress: { ...second, id: 's2' } })
  // `toMatchObject` ignores other keys, so this only claims that "s1" is still shown. The next
  // check, on the exact keys, proves that "s2" has no view once it is ready.
  expect(useConnectProgress.getState().views).toMatchObject({ s1: { screen: 'shown' } })
  main.emit('session.progress', { id: 's2', progress: { ...progressAfter(second, { type: 'ready' }), id: 's2' } })
  expect(Object.keys(useConnectProgress.getState().views)).toEqual(['s1'])
  // Clearing both views leaves the map empty. That "s3" then adds none shows that a machine counts
  // as reached even after its views are gone.
  for (const id of ['s1', 's2']) applyConnectProgress(id, null)
  main.emit('session.progress', { id: 's3', progress: { ...second, id: 's3' } })
  expect(useConnectProgress.getState().views).toEqual({})
})

test('the rest of a line for a dropped session is not run in the next one', async () => {
  const { happen, written } = await connecting()
  // Both events go out in one update: the shell was up, and its connection is now being made
  // again. Unlike on a first connection, keys are then written at once and not held back.
  happen({ type: 'ready' }, { type: 'begin', id: 's1', protocol: 'ssh', label: 'web', reconnect: true, attempt: 1 })
  await expect.element(screen).toBeVisible()
  await userEvent.keyboard('rm *{Enter}')
  // Sent while there is no shell, so that the main process also drops what follows.
  expect(written()).toBe('rm *\r')
  // A second "rm *\r" here would mean that the line was also kept and replayed into the new shell.
  happen({ type: 'ready' })
  expect(written()).toBe('rm *\r')
})

test('Escape, typed for an editor whose line has dropped, ends no session and denies no question', async () => {
  const { main, happen, ask, answers, written } = await connecting()
  happen({ type: 'ready' }, { type: 'begin', id: 's1', protocol: 'ssh', label: 'web', reconnect: true, attempt: 1 })
  await expect.element(screen).toBeVisible()
  // The Escape is part of what is sent, as "\x1b", and does not give up the connection as it does
  // on a first one.
  await userEvent.keyboard('iabc{Escape}')
  ask(PASSWORD)
  await expect.element(screen.getByLabelText('Password', { exact: true })).toBeVisible()
  // The question has appeared in the middle of the typing. These keys must end nowhere: not in the
  // session, not as an answer, and not as a request to close.
  await userEvent.keyboard('{Escape}:w{Enter}')
  expect([written(), answers(), main.asked('session.close')]).toEqual(['iabc\x1b', [], []])
  await expect.element(button('Cancel')).toBeVisible()
})

test('keys typed right after choosing a host are kept for it, and do not reach the previously focused terminal', async () => {
  const host = makeLibrary(1).hosts[0]!
  // Holding this promise back keeps the new pane from opening while the keys are typed.
  const resolved = Promise.withResolvers<ReturnType<typeof resolvedAlone>>()
  const { main, open } = await openWorkspace({ 'hosts.resolve': () => resolved.promise })
  await open()
  void openHosts([host])
  await userEvent.keyboard('cd /Tmp{Enter}')
  // The one request belongs to the terminal that was open before. The chosen host has not got as
  // far as asking for a session.
  expect(main.asked('session.open')).toHaveLength(1)

  // The next key comes when the pane is there, and has not got the keyboard yet.
  const stop = useTabsStore.subscribe(() => {
    // Unsubscribing first makes this run for one store change only. The event is dispatched by
    // hand because it must land synchronously, within that change, whereas `userEvent` would come
    // later.
    stop()
    document.activeElement!.dispatchEvent(new KeyboardEvent('keypress', { key: 'l', bubbles: true, cancelable: true }))
  })
  // Turning mosh on in the resolved host is what makes the second request ask for the protocol
  // "mosh".
  resolved.resolve(resolvedAlone({ ...host, config: { moshEnabled: true } }))
  await vi.waitUntil(() => tabs.activeSessionId() === 's2', LONG_TIMEOUT)
  main.emit('session.state', { sessionId: 's2', state: 'ready' })
  expect(main.asked('session.open')[1]?.protocol).toBe('mosh')
  // The "l" from the store callback follows the line typed earlier, and "s1" is missing from the
  // result because it got nothing.
  await expect.poll(() => typedInto(main)).toEqual({ s2: 'cd /Tmp\rl' })
})

const NAMED = parseConnectInput('ssh web01')
test.each([
  {
    name: 'a name that several hosts have',
    // `expect.unreachable` throws, so a link that does not parse fails the test here, and the
    // other branch has the type of a link.
    connect: () => openConnectLink(NAMED.ok ? NAMED.link : expect.unreachable()),
  },
  { name: 'a tab that has closed', connect: () => openHosts([makeLibrary(1).hosts[0]!], { addTo: 'closed' }) },
])('if nothing opens because of $name, what was typed for it reaches no other terminal', async ({ connect }) => {
  const { main, open } = await openWorkspace({
    'session.target': () => Promise.reject(internalError('HOST_NAME_AMBIGUOUS', 'Several hosts have this name')),
  })
  const paneId = await open()
  // Not awaited yet, so that "reboot" is typed while the attempt is still running.
  const attempt = connect()
  await userEvent.keyboard('reboot')
  await attempt
  // The attempt has failed by now, but the person may not have noticed. The rest of the line and
  // even a whole further one are dropped, and "s1" must not run them.
  await userEvent.keyboard(' now{Enter}uptime{Enter}')
  // Clicking the terminal is a clear choice of where to type, and from here on keys reach it
  // again.
  await userEvent.click(getController(paneId)!.raw.element!)
  await userEvent.keyboard('date{Enter}')
  await expect.poll(() => typedInto(main)).toEqual({ s1: 'date\r' })
  expect(tabs.listTabs().map(({ focusedPaneId }) => focusedPaneId)).toEqual([paneId])
})

test('who gives up a connection returns to where they opened it', async () => {
  const { open } = await openWorkspace()
  const paneId = await open()
  // An extra tab makes the starting place differ from the most recently opened one. Returning
  // simply to the newest remaining tab would fail the check.
  tabs.openSession(QUICK)
  tabs.focusPane(paneId)
  tabs.giveUpPane(tabs.openSession(QUICK))
  expect([useUiStore.getState().view, tabs.activeTabId()]).toEqual(['tabs', tabOfPane(paneId)!.id])
  // From the navigation view, giving up leads back to that view, although there are tabs that
  // could be shown.
  useUiStore.getState().showNav()
  tabs.giveUpPane(tabs.openSession(QUICK))
  expect(useUiStore.getState().view).toBe('nav')
})

/** By session, whatever the pace. */
function typedInto(main: { sent: (channel: 'session.write') => { sessionIds: string[]; data: string }[] }) {
  // A write to several sessions counts for each of them: "both\r" for "s1" and "s2" adds the text
  // to both entries. Joining the pieces makes the result independent of how the keys were split
  // into writes.
  const typed: Record<string, string> = {}
  for (const { sessionIds, data } of main.sent('session.write'))
    for (const id of sessionIds) typed[id] = (typed[id] ?? '') + data
  return typed
}

test('a line that is typed ahead belongs to the terminals that it was begun in', async () => {
  const { main, open } = await openWorkspace()
  const tabId = tabOfPane(await open())!.id
  const paneId = tabs.openSession(QUICK, { split: 'right' })
  await expect.poll(() => getController(paneId)?.raw.textarea === document.activeElement).toBe(true)
  // Finished with Enter before broadcasting starts, so this line stays with "s2" although it is
  // sent later.
  await userEvent.keyboard('alone{Enter}')
  tabs.setBroadcast(tabId, true)
  // The Backspace finds an empty line. It must neither eat into "alone\r", which is complete, nor
  // show up in front of "both".
  await userEvent.keyboard('{Backspace}both{Enter}')
  await vi.waitUntil(() => sessionOfPane(paneId), LONG_TIMEOUT)
  main.emit('session.state', { sessionId: 's2', state: 'ready' })
  // The exact list also checks the order, and that "s1" gets nothing of the first line.
  expect(main.sent('session.write')).toEqual([
    { sessionIds: ['s2'], data: 'alone\r' },
    { sessionIds: ['s1', 's2'], data: 'both\r', sourceId: 's2' },
  ])
})

test('questions are shown in the pane, and ignore the line that is being typed ahead', async () => {
  const { happen, ask, answers, written } = await connecting()
  happen()
  await expect.element(terminal).toHaveFocus()
  await userEvent.keyboard('early')
  ask({ kind: 'hostkey-new', payload: KEY })
  await expect.element(screen.getByRole('group', { name: 'The key of web:22 is not known yet' })).toBeVisible()
  // Space, Tab and Enter would operate a button if the question had taken them. The focus stays on
  // the screen itself, so they do nothing.
  await userEvent.keyboard(' {Tab} {Enter}')
  await expect.element(screen).toHaveFocus()
  await expect.poll(() => seriousFindings()).toEqual([])
  // An Enter after the key that answers must not end the connection.
  await userEvent.keyboard('{Control>}{Shift>}{Enter}{/Shift}{/Control}')
  // The key combination moves the keyboard into the question, and its first stop is "Copy", which
  // answers nothing.
  await expect.element(button('Copy')).toHaveFocus()
  await button('Trust once').click()

  ask(PASSWORD)
  // Clicking inside the question is the other way to hand it the keyboard. Without that, "secret"
  // would be ignored like the keys above.
  await screen.getByRole('heading', { name: 'Password for web' }).click()
  await userEvent.keyboard('secret{Enter}')
  // What was typed ahead was sent when the question came, while there was no shell to get it.
  expect([answers(), written()]).toEqual([[{ accept: true, once: true }, { answers: ['secret'] }], 'early'])
  // With both questions answered, typing ahead works again. "id\r" waits for the shell and follows
  // "early", which is not sent a second time.
  await userEvent.keyboard('id{Enter}')
  happen({ type: 'ready' })
  expect(written()).toBe('earlyid\r')
})

test('after a pause, the rest of a line that was typed ahead is no password', async () => {
  const { happen, ask, answers } = await connecting()
  happen()
  await expect.element(screen).toBeVisible()
  await userEvent.keyboard('sudo rm ')
  // Stands in for a pause of a minute after the last key. The mocked clock stands still at that
  // moment, and is restored even if an expectation fails.
  const later = performance.now() + 60_000
  const clock = vi.spyOn(performance, 'now').mockReturnValue(later)
  onTestFinished(() => clock.mockRestore())
  ask(PASSWORD)
  const field = screen.getByLabelText('Password', { exact: true })
  await expect.element(field).toBeVisible()
  // Even after the pause, the Tab and Enter of the old line neither reach the field nor submit it.
  // Only the key combination below lets "hunter2" in.
  await userEvent.keyboard('-r{Tab}old{Enter}')
  await expect.element(screen).toHaveFocus()
  await expect.element(field).toHaveValue('')
  await userEvent.keyboard('{Control>}{Shift>}{Enter}{/Shift}{/Control}hunter2{Enter}')
  await expect.poll(answers).toEqual([{ answers: ['hunter2'] }])
})

test('a host with a changed key is not shown as new', async () => {
  const { ask } = await connecting()
  ask({
    kind: 'hostkey-new',
    payload: { ...KEY, knownKey: { keyType: 'ssh-ed25519', fingerprintSha256: 'SHA256:old' } },
  })
  const question = screen.getByRole('group', { name: 'Unexpected host key for web:22' })
  // The text of neighbouring elements is joined without a space, hence "keySHA256:old".
  await expect.element(question).toMatchTextContent(/did not present the key.*Saved ssh-ed25519 keySHA256:old/)
  // The screen has the focus and not one of the buttons, so a stray Enter accepts nothing.
  await expect.element(screen).toHaveFocus()
})

test('Escape asks before it discards a typed answer; cancelling denies the question and closes the pane', async () => {
  const { paneId, ask, answers } = await connecting()
  ask(PASSWORD)
  const field = screen.getByLabelText('Password', { exact: true })
  await expect.element(field).toHaveFocus()
  // The single typed letter is what makes Escape ask first. The second Escape backs out of that
  // question and returns to the field, and the third brings it up again.
  await userEvent.keyboard('x{Escape}')
  await expect.element(button('Keep going')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await button('Stop connecting').click()
  // Stopping sends one `cancel` for the open prompt and closes the pane, so the server's question
  // is not left without an answer.
  expect([answers(), tabs.getPane(paneId)]).toEqual([[{ cancel: true }], undefined])
})

test('half an answer outlives a look at another tab, but not the lock', async () => {
  const { main, paneId, ask } = await connecting()
  ask(PASSWORD)
  const field = screen.getByLabelText('Password', { exact: true })
  await field.fill('hunt')
  const look = async () => {
    tabs.openLogViewer('log', 'web')
    // Waiting until the screen has left the document ensures that the value read afterwards comes
    // from a field that was mounted anew.
    await expect.element(screen).not.toBeInTheDocument()
    tabs.focusPane(paneId)
  }
  await look()
  await expect.element(field).toHaveValue('hunt')
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await button('Keep going').click()
  // Locking alone must clear the answer. The same prompt is still open after unlocking, but its
  // field is empty.
  main.emit('lock.state', LOCKED)
  main.emit('lock.state', UNLOCKED)
  await expect.element(field).toHaveValue('')
})

test('a question in another pane does not take the focus', async () => {
  const { open, ask, written } = await connecting()
  const other = await open(QUICK, 'right')
  await expect.poll(() => getController(other)?.raw.textarea === document.activeElement).toBe(true)
  ask(PASSWORD)
  // The question has to be visible before typing, or the keys could reach the terminal merely
  // because they came earlier.
  await expect.element(screen.getByLabelText('Password', { exact: true })).toBeVisible()
  await userEvent.keyboard('ls')
  expect(written()).toBe('ls')
})

test('a question does not take the focus from a field outside the pane', async () => {
  const { happen, ask } = await connecting()
  happen()
  await expect.element(terminal).toHaveFocus()
  // A plain input outside the app stands for any field that the person is using elsewhere in the
  // window.
  const field = document.body.appendChild(document.createElement('input'))
  onTestFinished(() => field.remove())
  field.focus()
  ask(PASSWORD)
  await expect.element(screen.getByLabelText('Password', { exact: true })).toBeVisible()
  expect(document.activeElement).toBe(field)
})

test('a failure shows its reason, its log and the next steps, and stops the animation', async () => {
  const { main, happen } = await connecting()
  happen({ type: 'step', hop: 0, step: 'dial' })
  await expect.element(screen.getByRole('status')).toMatchTextContent('Reaching web…')
  happen(failing('CONNECTION_REFUSED'))
  await expect.element(screen).toMatchTextContent(/Could not connect to web.*refused the connection on port 2222/)
  // A quick connection has no saved host to edit. `query` gives null for a missing element, so the
  // check does not wait or throw.
  expect(button('Edit host').query()).toBeNull()
  await button('Details').click()
  await expect.element(screen).toMatchTextContent(/as reported.*No route/)
  await expect.poll(() => seriousFindings()).toEqual([])

  // Bound before the spy is installed, so that the frames this test waits for are not counted as
  // the screen's own.
  const nextFrame = requestAnimationFrame.bind(window)
  const frames = vi.spyOn(window, 'requestAnimationFrame')
  onTestFinished(() => frames.mockRestore())
  async function requestedFrames(): Promise<number> {
    frames.mockClear()
    for (let frame = 0; frame < 3; frame++) await new Promise(nextFrame)
    // Adds the frames requested during three frames to the CSS animations that are still running.
    // Zero means that neither kind of motion is left.
    return frames.mock.calls.length + screen.element().getAnimations({ subtree: true }).length
  }
  // Polled, because animations that were under way when the failure came may take a moment to
  // finish.
  await expect.poll(requestedFrames, LONG_TIMEOUT).toBe(0)
  await button('Try again').click()
  expect(main.asked('session.reconnect')).toEqual([{ sessionId: 's1' }])
})

test('what a server says without asking is shown in a box under its name', async () => {
  const { happen } = await connecting()
  happen({ type: 'said', hop: 0, text: 'Authorized use only' }, { type: 'said', hop: 0, text: 'Enter the number 42' })
  await expect.element(screen.getByText('web says')).toBeVisible()
  // The anchored pattern matches only an element that holds both messages, one per line, and so
  // rules out a box for each.
  await expect.element(screen.getByText(/^Authorized use only\nEnter the number 42$/)).toBeVisible()
})

test.each([
  ['a login has failed', false],
  ['a password was refused', true],
])('after %s, a quick connection goes on with a key file, or with old algorithms', async (_, isAsking) => {
  const { main, happen, ask, paneId } = await connecting()
  main.answers['dialog.openFile'] = () => ({ canceled: false, paths: ['/home/ada/cloud.pem'] })
  // A refused password is a repeated question, not a failure, so the button has to be offered in
  // both states.
  if (isAsking) ask({ ...PASSWORD, payload: { ...PASSWORD.payload, isRetry: true } })
  else happen(failing('AUTH_FAILED'))
  await button('Choose a key file…').click()
  const quick = { username: 'ada', address: 'web', port: 2222, keyFiles: ['/home/ada/cloud.pem'] }
  // The new attempt is another session in the same pane: the id changes from "s1" to "s2" while
  // `paneId` stays.
  await vi.waitUntil(() => sessionOfPane(paneId) === 's2', LONG_TIMEOUT)
  expect(main.asked('session.open').at(-1)).toMatchObject({ paneId, target: { quick } })

  const progress = { ...progressOf(planThrough('web'), failing('ALGORITHM_NEGOTIATION_FAILED')), id: 's2' }
  main.emit('session.progress', { id: 's2', progress })
  await button('Allow legacy algorithms').click()
  await vi.waitUntil(() => sessionOfPane(paneId) === 's3', LONG_TIMEOUT)
  // The second remedy is added to the first. The key file that was chosen before must still be in
  // the target.
  expect(main.asked('session.open').at(-1)?.target).toEqual({ quick: { ...quick, legacyAlgorithms: true } })
})

test('a failure shows the name of its saved host even if no route was found', async () => {
  const [host] = makeLibrary(1).hosts
  const { main } = await openWorkspace({
    'entities.list': ({ type }) => (type === 'host' ? [{ ...host!, revision: 0, dirty: false, localOnly: false }] : []),
    'hosts.resolve': () => resolvedAlone(host!),
  })
  await openHosts([host!])
  // The label is empty and no plan follows, so the progress itself names no machine. The name on
  // the screen can only come from the saved host.
  const begin = { type: 'begin', id: 's1', protocol: 'ssh', label: '' } as const
  main.emit('session.progress', { id: 's1', progress: progressAfter(undefined, begin, failing('VALIDATION')) })
  await expect.element(page.getByText(`Could not connect to ${host!.label}`, { exact: true })).toBeVisible()
  await expect.element(page.getByText(`Reach ${host!.label}`)).toBeVisible()
})

test('a shell that exits is not shown as a failure, and its log can still be read', async () => {
  const { main, happen } = await connecting()
  happen({ type: 'ready' }, { type: 'ended' })
  main.emit('session.state', { sessionId: 's1', state: 'closed', exitCode: 0 })
  const box = page.getByRole('group', { name: 'The session ended' })
  await expect.element(box).toHaveFocus()
  // `elements` returns an empty list when nothing matches, and is read at once because the box is
  // already there.
  expect(page.getByRole('img', { name: 'Failed' }).elements()).toEqual([])
  await box.getByRole('button', { name: 'Connection steps' }).click()
  await expect.element(page.getByRole('dialog', { name: 'Connection steps' })).toMatchTextContent('No route')
})

test('in a narrow pane, the end of a session is read in whole words', async () => {
  const { main, open } = await connecting()
  // Two more splits leave three panes side by side, which makes the one of "s3" narrow.
  await open(QUICK, 'right')
  await open(QUICK, 'right')
  main.emit('session.state', { sessionId: 's3', state: 'closed', exitCode: 0 })
  const title = page.getByRole('heading', { name: 'The session ended' })
  await expect.element(title).toBeInTheDocument()
  // A title broken inside its words would stack up into many short lines and grow taller than 50
  // pixels.
  expect(title.element().getBoundingClientRect().height).toBeLessThan(50)
})
