/*
 * Replays scripted status changes of one rule through watchForwards and compares the kinds of
 * notification that come out. The fake manager calls the listener inside onStatus, so every state
 * has passed before watchForwards returns. Only reports that wait for the rule's name are then
 * still pending.
 */
import { setImmediate } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { FwdStatus } from '#contract/ipc/views/forwards'
import { watchForwards } from './forwards.ts'

type Event = [state: FwdStatus['state'], auto?: boolean]

// In the second case 'stopped' clears the mark that 'active' set, so the later failure again
// counts as a start by hand and stays silent.
test.for<[string, Event[], string[]]>([
  ['a start by hand that fails', [['starting'], ['error']], []],
  ['another one after it has run', [['starting'], ['active'], ['stopped'], ['starting'], ['error']], []],
  ['a start by itself that fails', [['starting', true], ['error']], ['forward.stopped']],
  ['one that cannot even begin', [['error']], ['forward.stopped']],
  ['one that runs and breaks', [['starting'], ['active'], ['reconnecting'], ['error']], ['forward.stopped']],
  [
    'a start by itself',
    [
      ['starting', true],
      ['active', true],
    ],
    ['forward.autoStarted'],
  ],
])('%s is reported if nobody sees it', async ([, events, expected]) => {
  const kinds: string[] = []
  const forwards = {
    onStatus(listener: (status: FwdStatus) => void) {
      for (const [state, auto] of events) listener({ ruleId: 'r', state, auto, activeConnections: 0 })
      return () => {}
    },
  }
  watchForwards(
    forwards,
    async () => 'db',
    ({ kind }) => {
      kinds.push(kind)
      return null
    },
    () => {},
  )
  // By then, the names of the rules are read. An empty list before that would prove nothing.
  await setImmediate()
  expect(kinds).toEqual(expected)
})
