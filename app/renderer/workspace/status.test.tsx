/*
 * Checks the stores behind a pane's status and the connect screen by feeding them events directly,
 * without rendering anything. Session events go in through applySessionState and bindSession,
 * output through markOutput, and progress records through applyConnectProgress; the tests then
 * read the resulting state. The stores outlive a single test, so they are reset before each one.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { ConnectProgress } from '#core-model/connect/connect-progress'
import { lastLine } from '#core-model/terminal/last-line'
import { forThisTest, resetStores } from '../../../test/window/frame.tsx'
import {
  SUMMARY_MS,
  applyConnectProgress,
  registerConnectScreen,
  skipConnectScreen,
  useConnectProgress,
} from './connect-progress.ts'
import { applySessionState, bindSession, markOutput, paneStatus, statusDot, useWorkspaceStatus } from './status.ts'

beforeEach(resetStores)

test('an event that arrives before its session has a pane is kept, and those of unknown sessions are limited', () => {
  for (let at = 0; at < 600; at++) applySessionState({ sessionId: `other_${at}`, state: 'closed' })
  applySessionState({ sessionId: 'mine', state: 'error', error: { code: 1, kind: 'AUTH', message: 'Refused' } })
  // Each new event keeps the latest 511 others: after 600 of them and "mine", other_89 to
  // other_599 remain beside it.
  expect(Object.keys(useWorkspaceStatus.getState().early)).toHaveLength(512)
  bindSession('pane', 'mine')
  expect(paneStatus('pane')).toMatchObject({ state: 'error', error: { message: 'Refused' }, byUser: false })
  applySessionState({ sessionId: 'mine', state: 'ready', cwd: '/srv' })
  // "ready" clears the error and the end time, but an event without `cwd` leaves the folder as it
  // was.
  applySessionState({ sessionId: 'mine', state: 'ready' })
  expect(paneStatus('pane')).toMatchObject({ error: undefined, endedAt: undefined, cwd: '/srv' })
})

test.each([
  ['', 'one\r\n\x1b[1m[sudo] Password for root: \x1b[0m', 'awaiting'],
  ['Enter pass', 'phrase\x1b]0;title\x07:', 'awaiting'],
  ['', 'Passwort: ', 'awaiting'],
  ['Password: ', '\r\n$ ', 'unread'],
  ['', 'password: hunter2', 'unread'],
])('the status after %j and then %j is "%s"', (tail, chunk, dot) => {
  // The pane is hidden, so `unread` is set in each case; "awaiting" wins where the last line asks
  // for a password, because statusDot tests it first.
  markOutput('pane', lastLine(tail + chunk), false)
  expect(statusDot(paneStatus('pane'))).toBe(dot)
  const before = useWorkspaceStatus.getState()
  markOutput('pane', lastLine(tail + chunk), true)
  // The same object, not just an equal one: patchPane returns before setState when no field
  // differs, which spares subscribers a call for each chunk.
  expect(useWorkspaceStatus.getState()).toBe(before)
})

test('an older progress record is ignored, and the summary waits until the connect screen has closed', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const report = (phase: ConnectProgress['phase'], seq: number) =>
    applyConnectProgress('s', {
      id: 's',
      protocol: 'ssh',
      label: '',
      reconnect: false,
      startedAt: 1,
      waitedMs: 0,
      waypoints: [],
      stages: [],
      phase,
      seq,
    })
  forThisTest(
    registerConnectScreen((_, onChange) => {
      let progress: ConnectProgress | null = null
      const update = (next: ConnectProgress | null) => {
        progress = next
        onChange()
      }
      const view = () => (progress ? ({ screen: 'shown', progress, skippable: true } as const) : undefined)
      // Skipping clears the progress, so `view` gives undefined from then on, and reports true.
      return { update, view, skip: () => (update(null), true), configure() {}, dispose() {} }
    }),
  )
  const shown = () => {
    const { byId, views, summaries } = useConnectProgress.getState()
    return [byId['s']?.phase, views['s']?.screen, summaries['s']]
  }
  report('connecting', 1)
  report('ready', 3)
  // Arrives last but has a lower `seq` than the record before it, so the phase must stay "ready".
  report('connecting', 2)
  expect(shown()).toEqual(['ready', 'shown', undefined])
  skipConnectScreen('s')
  expect(shown()).toEqual(['ready', undefined, true])
  vi.advanceTimersByTime(SUMMARY_MS)
  applyConnectProgress('s', null)
  expect(shown()).toEqual([undefined, undefined, undefined])
})
