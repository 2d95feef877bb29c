/*
 * Near misses in spelling, non-strings and an inherited property name must all be refused.
 */
import { expect, test } from 'vitest'
import { isInvokeChannel } from './channels.ts'

test.each(['Session.open', 'session.open ', 7, undefined, 'constructor'])('%j is not a channel', (name) => {
  expect(isInvokeChannel(name)).toBe(false)
})
