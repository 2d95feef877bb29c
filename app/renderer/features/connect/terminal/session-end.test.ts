/*
 * Checks which title and body keys sessionEndView picks for a session that is not running, and
 * whether it counts as a problem. The message keys are compared and not the translated texts, so a
 * change of wording breaks nothing here.
 */
import { expect, test } from 'vitest'
import type { PaneStatus } from '../../../workspace/status.ts'
import { sessionEndView } from './session-end.ts'

const error = (kind?: string, message = '') => ({ code: 1, kind, message })

test.each<[Partial<PaneStatus>, string, string | undefined]>([
  [{ state: 'closed', exitCode: 0 }, 'end.ended', 'end.endedBody'],
  [{ state: 'closed', exitCode: 3 }, 'end.ended', 'end.endedStatus'],
  [{ state: 'closed', exitSignal: 'SIGKILL' }, 'end.ended', 'end.endedSignal'],
  [{ state: 'closed', byUser: true, error: error('CONNECTION_LOST') }, 'end.closed', 'end.closedBody'],
  [{ state: 'closed', error: error('CONNECTION_REFUSED') }, 'end.ended', 'end.endedBody'],
  [{ error: error('KEY_PASSPHRASE_WRONG') }, 'end.auth', 'end.authBody'],
  [{ error: error('KEEPALIVE_TIMEOUT') }, 'end.lost', 'end.lostBody'],
  [
    { error: { ...error('CONNECTION_LOST'), fault: { kind: 'DATA_ALTERED', host: 'web' } } },
    'end.lost',
    'reason.DATA_ALTERED',
  ],
  [{ error: error(undefined, 'Session ended: gone') }, 'end.lost', 'end.lostBody'],
  [{ error: error('DNS_FAILED') }, 'end.failed', 'reason.DNS_FAILED'],
  [{ error: error('NEW_KIND') }, 'end.failed', 'reason.other'],
  [{ state: 'reconnecting', steady: true }, 'end.reconnecting', 'end.steady'],
])('the title and text for a session with %j', (status, title, body) => {
  const pane = { label: 'web', machine: { host: 'web' }, target: 'host', unread: false, awaitingInput: false } as const
  // The row is spread last, so that its state replaces 'error'. A row with only an error keeps
  // that state.
  const view = sessionEndView({ state: 'error', ...pane, ...status })
  expect([view.title.key, view.body?.key]).toEqual([title, body])
  // Derived from the expected title, so that each row also checks the flag: the seven or so error
  // titles must set it, the two calm ones must not.
  expect(view.problem).toBe(title !== 'end.ended' && title !== 'end.closed')
})
