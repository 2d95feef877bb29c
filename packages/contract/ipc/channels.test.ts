import { expect, test } from 'vitest'
import {
  EVENT_CHANNELS,
  INVOKE_CHANNELS,
  LOCK_ALLOWED_INVOKES,
  LOCK_SUPPRESSED_EVENTS,
  UNAVAILABLE_ALLOWED_INVOKES,
  isInvokeChannel,
} from './channels.ts'

test('the lists of allowed channels contain only existing ones', () => {
  const known = new Set<string>([...INVOKE_CHANNELS, ...EVENT_CHANNELS])
  const gated = [...LOCK_ALLOWED_INVOKES, ...UNAVAILABLE_ALLOWED_INVOKES, ...LOCK_SUPPRESSED_EVENTS]
  expect(gated.filter((name) => !known.has(name))).toEqual([])
})

test.each(['Session.open', 'session.open ', 7, undefined, 'constructor'])('%j is not a channel', (name) => {
  expect(isInvokeChannel(name)).toBe(false)
})
