/*
 * Tests the recording controls through the window as a person uses them, with the main process
 * replaced by scripted answers and emitted events. Each test opens a workspace with openTerminal,
 * acts through the session menu and the dialog, and then checks the badge, the menu entry or the
 * calls that were made. All of them use the session 's1', so the store is emptied before each one.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { RecordingStateView } from '#contract/ipc/views/recordings'
import { internalError } from '#core-model/errors'
import type { Answers } from '../../../../test/window/bridge.ts'
import { forThisTest } from '../../../../test/window/frame.tsx'
import { dialogButton } from '../../../../test/window/records.ts'
import { openWorkspace } from '../../../../test/window/workspace.ts'
import { useRecordingStates } from './recording-states.ts'
import { registerSessionRecording } from './register.tsx'

/**
 * Builds the state of a recording of 's1'; input says whether typed text is recorded too, and is
 * off unless given.
 */
const by = (reason: RecordingStateView['reason'], input = false): RecordingStateView => ({
  sessionId: 's1',
  recordingId: 'r1',
  reason,
  input,
})

/**
 * Without other answers, the session starts with no recording. The given answers are spread last,
 * so a test can replace that default.
 */
async function openTerminal(answers: Answers = {}) {
  // The store belongs to the module and outlives a test, so a recording left by the one before
  // would show up here.
  useRecordingStates.setState({ bySession: {} })
  const { main, open } = await openWorkspace({ 'session.recording.get': () => null, ...answers })
  // Registered before the terminal opens, so that the controls are listening when its first events
  // and answers come.
  forThisTest(registerSessionRecording())
  await open()
  return main
}
const badge = () => page.getByText('Recording', { exact: true })
const entry = (name: string) => page.getByRole('menuitem', { name, exact: true })
const openMenu = () => page.getByRole('button', { name: /^Session menu/ }).click()

test('a session is recorded from its menu, optionally with typed text, until it is stopped', async () => {
  const main = await openTerminal({
    'session.recording.start': ({ input }) => by('session', input),
    'session.recording.stop': () => ({ stopped: true }),
  })
  await openMenu()
  await entry('Record this session…').click()
  await page.getByRole('checkbox').click()
  await expect.element(page.getByRole('alert')).toMatchTextContent(/password or passphrase prompt/)
  await dialogButton('Start recording').click()
  await expect.element(badge()).toBeVisible()
  await expect.element(page.getByTitle('You are recording this session. What you type is recorded too.')).toBeVisible()
  await openMenu()
  await entry('Stop recording').click()
  await expect.element(badge()).not.toBeInTheDocument()
  // Input is true because the checkbox was clicked, and the single item shows that recording was
  // started only once.
  expect(main.asked('session.recording.start')).toEqual([{ sessionId: 's1', input: true }])
  await openMenu()
  // The menu is already open when the session closes, so this also checks that an open menu
  // follows the pane's state.
  main.emit('session.state', { sessionId: 's1', state: 'closed' })
  await expect.element(entry('Record this session…')).toHaveAttribute('aria-disabled', 'true')
})

test('a recording that cannot start shows the reason, and can be started again', async () => {
  const main = await openTerminal({
    'session.recording.start': () => Promise.reject(internalError('INTERNAL', 'The disk is full')),
  })
  await openMenu()
  await entry('Record this session…').click()
  await dialogButton('Start recording').click()
  await expect.element(page.getByText('The disk is full')).toBeVisible()
  // The dialog is still open after the failure, so the second click retries from the same place. A
  // null answer means that no recording is running: the dialog closes and no badge appears.
  main.answers['session.recording.start'] = () => null
  await dialogButton('Start recording').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(badge().elements()).toEqual([])
})

test('a required recording cannot be stopped, and an event that arrives before an answer is newer', async () => {
  // The promise is resolved by hand, to hold back the first answer until an event has overtaken
  // it.
  const { promise, resolve } = Promise.withResolvers<RecordingStateView>()
  const main = await openTerminal({ 'session.recording.get': () => promise })
  // Waits until the question has been asked; otherwise, the event would come before it and not
  // between question and answer.
  await expect.poll(() => main.asked('session.recording.get')).toHaveLength(1)
  main.emit('session.recording', { sessionId: 's1', state: by('team') })
  // This late answer says 'host' while the event said 'team'. The menu must go on showing the
  // team's label.
  resolve(by('host'))
  await openMenu()
  await expect.element(entry('Recorded: your team records its hosts')).toHaveAttribute('aria-disabled', 'true')
  // A later event does replace the state, so it is only the overtaken answer that is ignored.
  main.emit('session.recording', { sessionId: 's1', state: by('host') })
  await expect.element(entry('Recorded: the host records its sessions')).toBeVisible()
})
