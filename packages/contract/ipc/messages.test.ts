/*
 * Tests message schemas at their limits, with the largest accepted count beside the first rejected
 * one, and missing fields beside null ones.
 */
import { expect, test } from 'vitest'
import { eventContract, sendContract } from './messages.ts'

/**
 * Repeats one id, so the limit of 16 is tested on entries, not on distinct sessions.
 */
const sessions = (count: number) => ({ sessionIds: Array(count).fill('s'), data: 'ls' })
const records = (count: number) => ({ records: Array(count).fill({ ts: 1, level: 'info', name: 'x', msg: '' }) })
const touch = { connId: 'c', hop: 0, keyRef: 'k' }

// The last four rows cover opposite rules: a label may be missing but not null, progress may be
// null but not missing.
test.each([
  ['input for 16 sessions', sendContract['session.write'], sessions(16), true],
  ['input for 17 sessions', sendContract['session.write'], sessions(17), false],
  ['50 log records', sendContract['log.write'], records(50), true],
  ['51 log records', sendContract['log.write'], records(51), false],
  ['a key without a label', eventContract['auth.touch'], touch, true],
  ['a key whose label is null', eventContract['auth.touch'], { ...touch, keyLabel: null }, false],
  ['an attempt that ended', eventContract['session.progress'], { id: 's', progress: null }, true],
  ['an attempt without progress', eventContract['session.progress'], { id: 's' }, false],
])('%s', (_, schema, payload, passes) => {
  expect(schema.safeParse(payload).success).toBe(passes)
})
