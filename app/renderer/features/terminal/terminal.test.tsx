/*
 * Checks how panes, their sessions and the main process work together: opening, moving,
 * reconnecting and closing, and where typed, pasted or broadcast input ends up. Tests supply the
 * answers of the main process where they matter, push events in with main.emit, and read back what
 * the window requested (main.asked) or just sent (main.sent). Sessions are named s1, s2 and so on
 * in the order in which they are opened, which is how a test addresses a pane's output and
 * recognises its input. The pane opened last has the focus, so in the broadcast tests the keys are
 * often typed in s2 while s1 asks for a password.
 */
import { flushSync } from 'react-dom'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import { utf8 } from '#core-model/bytes'
import { newId } from '#core-model/ids'
import { defaultSettings } from '#core-model/settings/settings'
import { LOCKED, UNLOCKED } from '../../../../test/window/frame.tsx'
import { LONG_TIMEOUT, QUICK, openWorkspace, resolvedAlone } from '../../../../test/window/workspace.ts'
import { hostIn } from '../../../../test/profile/records.ts'
import { requestClosePane } from '../../workspace/close-requests.ts'
import { openDialog, useWorkspaceDialogs } from '../../workspace/dialogs.ts'
import { disconnect } from '../../workspace/runtime/connection.ts'
import { requestPaste } from '../../workspace/runtime/input.ts'
import { getController, sessionOfPane } from '../../workspace/runtime/runtimes.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { tabs } from '../../workspace/tabs.ts'

const button = (name: string) => page.getByRole('button', { name })

/**
 * Waits for the frames one after another, for layout work that has no result to poll for.
 */
async function frames(count: number): Promise<void> {
  for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame)
}

test('a hidden tab keeps its terminal mounted, and loses the focus to the shown one at once', async () => {
  const { open } = await openWorkspace()
  const paneId = await open()
  const { raw } = getController(paneId)!
  // The holder is compared again at the end: the same element shows that the terminal was hidden
  // and not mounted anew.
  const holder = raw.element!.parentElement!.parentElement
  await expect.poll(() => document.activeElement).toBe(raw.textarea)
  // flushSync makes React commit before the next line, so the checks below see the state at once
  // and would catch a focus that moves only later.
  flushSync(() => tabs.openLogViewer('log'))
  expect(raw.element!.checkVisibility()).toBe(false)
  expect(document.activeElement?.ariaLabel).toBe(tabs.getPane(tabOps.focusedPane()!.paneId)!.title)
  flushSync(() => tabs.focusPane(paneId))
  expect(document.activeElement).toBe(raw.textarea)
  expect(raw.element!.parentElement!.parentElement).toBe(holder)
})

test('a terminal enters the page when it is first shown, and then looks like any other', async () => {
  const { main, open, print } = await openWorkspace()
  // This tab is covered by the next one before its terminal has been shown.
  const unseen = tabs.openSession(QUICK)
  const seen = await open()
  await vi.waitUntil(() => sessionOfPane(unseen), LONG_TIMEOUT)
  // The widget in view has been measured, so its size is the one that both requests must carry.
  // The pane in view comes first in the list although it was opened second.
  const { cols, rows } = getController(seen)!.raw
  // The one in view does not wait for the other, whose programs already start with the size that it will have.
  expect(main.asked('session.open')).toMatchObject([seen, unseen].map((paneId) => ({ paneId, cols, rows })))
  for (const paneId of [unseen, seen]) await print(sessionOfPane(paneId)!, 'some words')
  const widthIn = (paneId: string) =>
    page.elementLocator(getController(paneId)!.raw.element!).getByText('some words').element().getBoundingClientRect()
      .width
  await expect.element(page.getByText('some words')).toBeVisible()
  const width = widthIn(seen)
  // The output has been accepted, yet the element is still outside the document. Its text can only
  // be measured once the tab is shown.
  expect(getController(unseen)!.raw.element!.isConnected).toBe(false)
  tabs.focusPane(unseen)
  await expect.poll(() => widthIn(unseen)).toBe(width)
})

test('output is kept and acknowledged while its pane is hidden or moves; output without a pane is acknowledged at once', async () => {
  const { main, open, print } = await openWorkspace()
  const first = await open()
  await open()
  await print('s1', 'grün')
  await print('unknown', 'lost')
  // Acknowledgements count bytes and not characters: "grün" has four letters but takes five bytes
  // in UTF-8. Output for an unknown session is acknowledged as well, with its four bytes.
  expect(main.sent('session.ack').map(({ bytes }) => bytes)).toEqual([5, 4])

  // The move must keep both the text and the session, hence still two requests to open and none to
  // close.
  tabOps.movePaneToTab(first, tabs.activeTabId()!)
  await expect.element(page.getByRole('main').getByText('grün')).toBeVisible()
  expect([main.asked('session.open').length, main.asked('session.close')]).toEqual([2, []])
})

test('a terminal that is shown again in a smaller window still shows its last line', async () => {
  const { open, print } = await openWorkspace()
  const first = await open()
  await print('s1', `${'line\r\n'.repeat(200)}last`)
  await open()
  await page.viewport(900, 400)
  await frames(3)
  const { raw } = getController(first)!
  // Read while the pane is still hidden, so the wait below ends only when showing the pane has
  // fitted it to the smaller window.
  const { rows } = raw
  tabs.focusPane(first)
  await vi.waitUntil(() => raw.rows < rows, LONG_TIMEOUT)
  await frames(3)
  // The viewport equals baseY only when the terminal is scrolled to its very end.
  expect(raw.buffer.active.viewportY).toBe(raw.buffer.active.baseY)
})

test('panes are swapped by dragging their headers, and the moved one gets the focus', async () => {
  const { main, open } = await openWorkspace()
  const order = [await open(), await open(QUICK, 'right')]
  const headers = page.getByRole('main').getByText('ada@web')
  await userEvent.dragAndDrop(headers.first(), headers.last())
  expect(tabs.listTabs()[0]?.paneIds).toEqual(order.toReversed())
  // Locators are resolved at each use, so after the swap the last header belongs to the pane
  // opened first. That is why the key must reach s1.
  await headers.last().click()
  await userEvent.keyboard('x')
  expect(main.sent('session.write')).toEqual([{ sessionIds: ['s1'], data: 'x' }])
})

test('a host has its own look, and its first output is decoded with its character set', async () => {
  const legacy = hostIn({ id: newId() }, { config: { charset: 'ISO-8859-1', fontSize: 20 } })
  const { main, open, print } = await openWorkspace({ 'hosts.resolve': () => resolvedAlone(legacy) })
  const paneId = await open({ protocol: 'ssh', target: { hostId: legacy.id } })
  // 0xfc is "ü" in ISO-8859-1 but invalid in UTF-8, so the text comes out right only if the host's
  // character set is in use from the first byte.
  await print('s1', Uint8Array.of(0x67, 0x72, 0xfc, 0x6e))
  await expect.element(page.getByText('grün')).toBeVisible()

  main.emit('settings.changed', { ...defaultSettings(), fontSize: 11, terminalThemeId: 'nord' })
  const { options } = getController(paneId)!.raw
  // The host sets its own font size, so 20 outlasts the 11 of the settings. It sets no theme and
  // therefore follows them.
  expect([options.fontSize, options.theme?.background]).toEqual([20, '#2e3440'])
})

test('when a host changes, only it and those behind it are looked up again', async () => {
  const [gate, other] = [hostIn({ id: newId() }), hostIn({ id: newId() })]
  // This host is reached through the gate, so a change of the gate affects it although its own
  // record stays the same.
  const behind = hostIn({ id: newId() }, { config: { hostChain: [gate.id] } })
  const hosts = [gate, behind, other]
  const { main, open } = await openWorkspace({
    'hosts.resolve': ({ hostId }) => resolvedAlone(hosts.find(({ id }) => id === hostId)!),
  })
  for (const { id } of hosts) await open({ protocol: 'ssh', target: { hostId: id } })
  const before = main.asked('hosts.resolve').length
  main.emit('entities.changed', { types: ['host'], ids: [gate.id] })
  // Only lookups after the change count, and as a set: their order and repetitions do not matter,
  // but one for the unrelated host would fail the comparison.
  const lookedUp = () =>
    new Set(
      main
        .asked('hosts.resolve')
        .slice(before)
        .map(({ hostId }) => hostId),
    )
  await expect.poll(lookedUp).toEqual(new Set([gate.id, behind.id]))
})

test.each([
  ['closed', (paneId: string) => tabs.closePane(paneId)],
  ['disconnected', disconnect],
])('a pane that is %s while its session opens leaves no session', async (_, end) => {
  // Holding back the answer keeps the session in the state of opening until the test has ended the
  // pane.
  const answer = Promise.withResolvers<{ sessionId: string }>()
  const { main } = await openWorkspace({ 'session.open': () => answer.promise })
  const paneId = tabs.openSession(QUICK)
  await vi.waitUntil(() => main.asked('session.open').length, LONG_TIMEOUT)
  end(paneId)
  answer.resolve({ sessionId: 'late' })
  // The id arrives when nobody needs it any more, so the window has to close that session itself
  // or it would go on running.
  await expect.poll(() => main.asked('session.close')).toEqual([{ sessionId: 'late' }])
  expect(sessionOfPane(paneId)).toBeNull()
})

test('a connection error names the port; a new session is opened only if the main process has lost the old one', async () => {
  // The answer below reads this variable at each call, so changing it later changes what the same
  // function rejects with.
  let code = 'LOCKED'
  const { main, open } = await openWorkspace({
    'session.reconnect': () => Promise.reject(internalError(code)),
  })
  await open()
  const fault = { kind: 'CONNECTION_REFUSED', host: 'web', port: 2222 }
  const error = { code: 1, kind: fault.kind, message: 'refused', details: { fault } }
  main.emit('session.state', { sessionId: 's1', state: 'error', error })
  await expect.element(page.getByText(/refused the connection on port 2222/)).toBeVisible()

  await button('Reconnect').click()
  await expect.element(page.getByText('Velmarch is locked')).toBeVisible()
  // A locked main process still has the session, so opening another would leave two.
  expect(main.asked('session.open')).toHaveLength(1)
  const refuse = main.answers['session.reconnect']!
  // Here the session is known but its host is gone: the main process first reports a state for s1
  // and then rejects. NOT_FOUND alone must therefore not lead to a new session.
  main.answers['session.reconnect'] = () => {
    const gone = { kind: 'NOT_FOUND', host: '' }
    main.emit('session.state', {
      sessionId: 's1',
      state: 'error',
      error: { code: 1, kind: gone.kind, message: 'gone', details: { fault: gone } },
    })
    throw internalError('NOT_FOUND', 'No such host')
  }
  await button('Reconnect').click()
  await expect.element(page.getByText('This host no longer exists.')).toBeVisible()
  expect(main.asked('session.open')).toHaveLength(1)
  main.answers['session.reconnect'] = refuse
  // Now the same code comes without any state for s1, which means that the session itself is
  // unknown, and a second one is opened.
  code = 'NOT_FOUND'
  await button('Reconnect').click()
  await expect.poll(() => main.asked('session.open')).toHaveLength(2)
})

test('broadcast input goes to every session, terminal replies do not, and a password only to those that ask for it', async () => {
  const { main, open, print } = await openWorkspace()
  await open()
  await open(QUICK, 'right')
  tabs.setBroadcast(tabs.activeTabId()!, true)
  const written = () => main.sent('session.write').map(({ sessionIds, data }) => [sessionIds.join(), data])
  await userEvent.keyboard('su{Enter}')
  // Like tmux, which then shows the name of the command that asks.
  await print('s1', '\x1b[5nPassword: \x1b7\x1b[9;1H[0] 0:sudo*\x1b8')
  // The status line is written last, but \x1b7 and \x1b8 save and restore the cursor, so the
  // prompt has to be recognised where the cursor stands and not at the end of the output.
  await expect.element(page.getByRole('main')).toMatchTextContent('Input goes only to ada@web')
  await userEvent.keyboard('p')
  // A program that echoes a star for each letter is still asking for the password, so the next key
  // must also stay with s1.
  await print('s1', '*')
  await userEvent.keyboard('w{Enter}')
  await button('Send to 1 pane').click()
  expect(written()).toEqual([
    ...['s', 'u', '\r'].map((key) => ['s1,s2', key]),
    ...['p', 'w', '\r'].map((key) => ['s1', key]),
  ])
  // \x1b[5n asks the terminal for its status, and the reply \x1b[0n belongs only to the session
  // that asked, even during a broadcast.
  expect(main.sent('session.report')).toEqual([{ sessionId: 's1', data: '\x1b[0n' }])

  await print('s1', '\r\nPassword: ')
  await userEvent.keyboard('ls{Enter}')
  await button('Send to the others').click()
  // The letters went only to s1, which looked like a password prompt. Once the person says that
  // they were a command, Ctrl+U (\x15) clears them there, and s2 gets the whole line at once.
  expect(written().slice(-4)).toEqual([
    ['s1', 'l'],
    ['s1', 's'],
    ['s1', '\x15'],
    ['s2', 'ls\r'],
  ])
  // Ctrl+C is not part of a password, so it goes to every session again although s1 is still
  // asking.
  await userEvent.keyboard('p{Control>}c{/Control}')
  expect(written().slice(-2)).toEqual([
    ['s1', 'p'],
    ['s1,s2', '\x03'],
  ])
})

test('pasted lines that the person has decided about are not sent again with the next Enter', async () => {
  const { main, open, print } = await openWorkspace()
  await open()
  const paneId = await open(QUICK, 'right')
  tabs.setBroadcast(tabs.activeTabId()!, true)
  await print('s1', 'Password: ')
  // Collects what one session received, whether it was addressed alone or together with others.
  const sentTo = (id: string) =>
    main.sent('session.write').flatMap(({ sessionIds, data }) => (sessionIds.includes(id) ? data : []))
  // Both ways to settle the question have to empty what was kept back for s2: cancelling, and
  // sending it.
  for (const choice of ['Cancel', 'Send to the others']) {
    requestPaste(paneId, 'one\ntwo\n')
    await expect.element(page.getByText(/^2 terminals \(broadcast\): /)).toBeVisible()
    await button('Paste').click()
    await button(choice).click()
  }
  await userEvent.keyboard('{Enter}')
  await button('Send to the others').click()
  // The single paste comes from the second round, and the Enter arrives alone. Text left over from
  // either round would stand before the last \r.
  expect(sentTo('s2')).toEqual(['\x1b[200~one\rtwo\r\x1b[201~', '\r'])
})

test('a password that was begun in a broadcast and ended in its own terminal does not become part of the next command', async () => {
  const { main, open, print } = await openWorkspace()
  const asking = await open()
  const other = await open(QUICK, 'right')
  const tabId = tabs.activeTabId()!
  tabs.setBroadcast(tabId, true)
  await print('s1', 'Password: ')
  await userEvent.keyboard('p')
  // The broadcast ends in the middle of the password, so the "p" typed so far may still be kept
  // for the other session when the rest is typed directly into s1.
  tabs.setBroadcast(tabId, false)
  tabs.focusPane(asking)
  await userEvent.keyboard('w{Enter}')
  await print('s1', '\r\n$ ')
  tabs.setBroadcast(tabId, true)
  tabs.focusPane(other)
  await userEvent.keyboard('l')
  // The final "l" goes out alone. A "p" in front of it would have put part of the password into a
  // command for both sessions.
  expect(main.sent('session.write').map(({ sessionIds, data }) => [sessionIds.join(), data])).toEqual([
    ...['p', 'w', '\r'].map((key) => ['s1', key]),
    ['s1,s2', 'l'],
  ])
})

test('a broadcast command goes on where it was begun if a terminal asks for a password meanwhile', async () => {
  const { main, open, print } = await openWorkspace()
  await open()
  await open(QUICK, 'right')
  tabs.setBroadcast(tabs.activeTabId()!, true)
  // In an editor, whose echo comes late.
  await userEvent.keyboard(':{Enter}')
  // This text looks like a prompt but is the late echo of an editor, and the "u" that follows must
  // still reach both sessions.
  await print('s1', 'password:')
  await userEvent.keyboard('u')
  await print('s1', '\x1b[2;1H')
  await userEvent.keyboard('{Enter}')
  await userEvent.keyboard('l')
  // The prompt appears when "l" has already gone to both, so "s" has to follow it to both.
  // Otherwise s2 would be left with half a command.
  await print('s1', 'Password: ')
  await userEvent.keyboard('s{Enter}')
  await button('Send to the others').click()
  // The first two messages are ":" and its Enter. Since s2 already has "ls", it only needs the \r,
  // while s1 is cleared with \x15 and gets no Enter.
  expect(main.sent('session.write').slice(2)).toEqual([
    ...['u', '\r', 'l'].map((data) => ({ sessionIds: ['s1', 's2'], sourceId: 's2', data })),
    { sessionIds: ['s1', 's2'], sourceId: 's2', data: 's' },
    { sessionIds: ['s1'], data: '\x15' },
    { sessionIds: ['s2'], sourceId: 's2', data: '\r' },
  ])

  await print('s1', '\r\n$ ')
  await userEvent.keyboard('ask Password:;')
  // The end of its own line is still on its way.
  await print('s1', 'ask Password:')
  await userEvent.keyboard('{Enter}')
  // What s1 shows is an echo of the typed command that has not yet reached its final semicolon. It
  // is no prompt, so the Enter goes to both without a question.
  expect(main.sent('session.write').at(-1)).toEqual({ sessionIds: ['s1', 's2'], sourceId: 's2', data: '\r' })
})

test('several pasted lines are confirmed, cleaned and pasted at once', async () => {
  const { main, open, print } = await openWorkspace()
  const paneId = await open()
  await print('s1', '\x1b[?2004h')
  const clipboardData = new DataTransfer()
  // The pasted text contains \x1b[201~, the end mark of a bracketed paste. Left in, it would end
  // the paste early, and the program would take the rest as typed keys.
  clipboardData.setData('text/plain', 'one\x1b[201~\ntwo')
  getController(paneId)!.raw.textarea!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  await expect.element(page.getByText('Paste 2 lines?')).toBeVisible()
  // Until the question is answered, not even the first line may be sent.
  expect(main.sent('session.write')).toEqual([])
  await button('Paste').click()
  expect(main.sent('session.write').map(({ data }) => data)).toEqual(['\x1b[200~one\rtwo\x1b[201~'])
})

test('a program that floods the clipboard causes one question, which closes with its pane', async () => {
  const { open, print } = await openWorkspace()
  const paneId = await open()
  await print('s1', ['first', 'second', 'last'].map((text) => `\x1b]52;c;${btoa(text)}\x07`).join(''))
  // Three requests arrive in one piece of output. The later ones replace the text of the open
  // question instead of adding further questions.
  expect(useWorkspaceDialogs.getState().dialogs).toEqual([{ kind: 'osc52', paneId, text: 'last' }])
  tabs.closePane(paneId)
  expect(useWorkspaceDialogs.getState().dialogs).toEqual([])
})

test('what a shell waits for is no longer asked once it has ended', async () => {
  const { main, open, print } = await openWorkspace()
  const paneId = await open()
  const copy = `\x1b]52;c;${btoa('text')}\x07`
  await print('s1', copy)
  openDialog({ kind: 'paste', paneId, text: 'a\nb', lineCount: 2, byteLength: 3 })
  openDialog({ kind: 'connLog', paneId })
  main.emit('session.state', { sessionId: 's1', state: 'reconnecting' })
  await print('s1', copy)
  // The clipboard and paste questions end with the shell they were meant for. The connection log
  // concerns the pane and stays, and output that arrives while reconnecting opens no new question.
  expect(useWorkspaceDialogs.getState().dialogs).toEqual([{ kind: 'connLog', paneId }])
})

test('a program that was refused the clipboard can ask again only after the next key', async () => {
  const { open, print } = await openWorkspace()
  const paneId = await open()
  const { textarea } = getController(paneId)!.raw
  const askToCopy = () => print('s1', `\x1b]52;c;${btoa('text')}\x07`)
  await askToCopy()
  await page.getByRole('button', { name: /^Answer/ }).click()
  await expect.element(page.getByRole('dialog').getByText(tabs.getPane(paneId)!.title, { exact: true })).toBeVisible()
  await button('Deny').click()
  await askToCopy()
  expect(useWorkspaceDialogs.getState().dialogs).toEqual([])
  // The key counts only if it reaches the terminal, so the focus has to be back there before "q"
  // is typed.
  await expect.poll(() => document.activeElement).toBe(textarea)
  await userEvent.keyboard('q')
  await askToCopy()
  await expect.element(page.getByText('Allow clipboard access?')).toBeVisible()
})

test('a shortcut acts on the pane that gets the keys, and once while it is held', async () => {
  const { open } = await openWorkspace()
  const [left, right] = [await open(), await open(QUICK, 'right')]
  // The focus of the newly opened pane arrives late. Without this wait it could take the focus
  // back from the left pane.
  await expect.poll(() => getController(right)?.raw.textarea === document.activeElement, LONG_TIMEOUT).toBe(true)
  // As with Tab, or by a screen reader.
  getController(left)!.focus()
  // The left pane has the keyboard focus without having been chosen through the tabs, and it is
  // the one that must close.
  await userEvent.keyboard('{Control>}{Alt>}w{/Alt}{/Control}')
  await expect.poll(() => [tabs.getPane(left), tabs.getPane(right)?.paneId]).toEqual([undefined, right])

  for (const id of ['a', 'b', 'c']) tabs.openLogViewer(id, id)
  // The w is pressed four times without a release, as when a key is held. There are four tabs, so
  // three left means that only the first press closed one.
  await userEvent.keyboard('{Control>}{Shift>}{w>4/}{/Shift}{/Control}')
  expect(tabs.listTabs()).toHaveLength(3)
})

test('a key press that confirms one question does not confirm the next', async () => {
  const { main } = await openWorkspace({ 'shell.openExternal': () => {} })
  for (const url of ['https://one.example', 'https://two.example']) openDialog({ kind: 'link', url })
  await expect.element(button('Cancel')).toHaveFocus()
  // Tab moves from Cancel to the confirming button, and the first Enter opens the first link. The
  // second Enter meets the next question with its focus on Cancel, so that one is dismissed.
  await userEvent.keyboard('{Tab}{Enter}{Enter}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(main.asked('shell.openExternal')).toEqual([{ url: 'https://one.example' }])
})

test('a Backspace that an input method handles is not sent', async () => {
  const { main, open } = await openWorkspace()
  const { textarea } = getController(await open())!.raw
  textarea!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Backspace', keyCode: 229, isComposing: true }))
  await userEvent.keyboard('{Backspace}')
  // Two key presses but one \x7f: the first has key code 229 and isComposing set, so it belongs to
  // the input method.
  expect(main.sent('session.write').map(({ data }) => data)).toEqual(['\x7f'])
})

test('the name of a font cannot inject styles into the window', async () => {
  const { main, open } = await openWorkspace()
  await open()
  // The name contains a line break and a closing brace. Copied unescaped into a style sheet, it
  // would end the rule and make the main area invisible.
  main.emit('settings.changed', { ...defaultSettings(), fontFamily: 'x\n;} main { opacity: 0 } a {' })
  expect(getComputedStyle(page.getByRole('main').element()).opacity).toBe('1')
})

test('a connected terminal closes only if the person agrees to end what runs in it', async () => {
  const answers = [false, true]
  const { main, open } = await openWorkspace({ 'window.mayClose': () => ({ mayClose: answers.shift()! }) })
  const paneId = await open()
  await button('Close pane').click()
  // A refusal changes nothing in the window, so the used-up answer is the only sign that the
  // question was asked and that the next check is not too early.
  await expect.poll(() => answers).toEqual([true])
  expect(main.asked('session.close')).toEqual([])
  requestClosePane(paneId)
  await expect.poll(() => main.asked('session.close')).toEqual([{ sessionId: 's1' }])
})

test('the first shell of a new session starts below the text of the last one', async () => {
  const { main, open, print } = await openWorkspace({
    'session.reconnect': () => Promise.reject(internalError('NOT_FOUND', 'No such session')),
  })
  const paneId = await open()
  await print('s1', 'old$ ')
  main.emit('session.state', { sessionId: 's1', state: 'closed' })
  await button('Reconnect').click()
  await expect.poll(() => main.asked('session.open')).toHaveLength(2)
  await expect.poll(() => sessionOfPane(paneId)).toBe('s2')
  await print('s2', 'new$ ')
  const { active } = getController(paneId)!.raw.buffer
  // The old prompt left the cursor in the middle of row 0, and without a line break the new one
  // would continue there.
  expect([0, 1].map((row) => active.getLine(row)!.translateToString(true).trim())).toEqual(['old$', 'new$'])
})

test.each([
  ['of which the window has heard', true],
  ['under the lock', false],
])('the shell after a reconnect %s starts below the text of the last one', async (_when, isHeard) => {
  const { main, open } = await openWorkspace()
  const paneId = await open()
  // Emits without waiting, unlike the print of the workspace, so that both pieces are pending
  // together. The flag isNextShell travels with the data and marks where the new shell begins.
  const print = (text: string, isNextShell?: true) =>
    main.emit('session.data', { sessionId: 's1', data: utf8(text), isNextShell, wasCutOff: isNextShell })
  // All of it arrives before the terminal has parsed any.
  print('old$ ')
  if (isHeard) main.emit('session.state', { sessionId: 's1', state: 'reconnecting', attempt: 1 })
  print('new$ ', true)
  const { active } = getController(paneId)!.raw.buffer
  // The notice between the two shells has to appear in both cases, so it cannot depend on a
  // reconnecting state that the window may not have received.
  await expect
    .poll(() => [0, 1, 2].map((row) => active.getLine(row)!.translateToString(true).trim()))
    .toEqual(['old$', expect.stringMatching(/^Connection lost\. .* was ended\.$/), 'new$'])
})

test.each([
  ['', 0],
  [' in a window that is busy', 20],
])(
  'the shell after a reconnect%s keeps the text of the previous program, but not its terminal modes',
  async (_, ms) => {
    const { main, open, print } = await openWorkspace()
    const paneId = await open()
    // Each step seems to take this long, so the widget pauses wherever it can.
    const clock = vi.spyOn(performance, 'now')
    onTestFinished(() => clock.mockRestore())
    let now = performance.now()
    // Each reading of the clock is 20 ms later than the last, while without a delay the real clock
    // stays in use.
    if (ms > 0) clock.mockImplementation(() => (now += ms))
    // The program leaves behind the alternate screen, mouse tracking (1002) and bracketed paste
    // (2004), as an editor does that is cut off.
    await print('s1', '$ vi\r\n\x1b[?1049h\x1b[?1002h\x1b[?2004h\x1b[2J\x1b[Hnot\r\nsaved')
    main.emit('session.state', { sessionId: 's1', state: 'reconnecting', attempt: 1 })
    main.emit('session.data', { sessionId: 's1', data: utf8('$ '), isNextShell: true })
    // An empty print gives the test something to await after the data emitted without waiting.
    await print('s1', '')
    const { modes, buffer } = getController(paneId)!.raw
    const rows = [0, 1, 2, 3].map((row) => buffer.active.getLine(row)!.translateToString(true).trim())
    // The text of the alternate screen moves below the "$ vi" of the normal one, and the new
    // prompt starts under both.
    expect(rows).toEqual(['$ vi', 'not', 'saved', '$'])
    expect([buffer.active.type, modes.mouseTrackingMode, modes.bracketedPasteMode]).toEqual(['normal', 'none', false])
  },
)

test('a size that changed while locked is sent after the unlock', async () => {
  const { main, open } = await openWorkspace()
  const paneId = await open()
  main.emit('lock.state', LOCKED)
  getController(paneId)!.raw.resize(50, 10)
  // Counts the requests made so far, including those under the lock, so that only what the unlock
  // triggers is compared.
  const refused = main.asked('session.resize').length
  main.emit('lock.state', UNLOCKED)
  expect(main.asked('session.resize').slice(refused)).toEqual([{ sessionId: 's1', cols: 50, rows: 10 }])
})

test('a shell that does not exist on this computer is not started', async () => {
  const { main, open } = await openWorkspace({ 'terminal.shells': () => ({ shells: [] }) })
  await open({ protocol: 'local', target: { local: { shell: '/usr/bin/anything' } } })
  // The list of shells is empty, so the requested path is left out of the target and is not passed
  // on to the main process.
  expect(main.asked('session.open')[0]?.target).toEqual({ local: {} })
})
