/*
 * Checks that validation stops at the first problem and that overlong messages are refused.
 */
import { expect, test } from 'vitest'
import { z } from 'zod'
import { FIRST_PROBLEM, readForeignMessage } from './foreign-json.ts'

test('of a long list with wrong members only the first is described, and no endless message is read', () => {
  const list = z.object({ names: z.array(z.object({ name: z.string() })) })
  expect(list.safeParse({ names: [1, 2, 3] }, FIRST_PROBLEM).error?.issues).toHaveLength(1)
  // The padding is valid white space inside the object, so only the length, not the syntax, can
  // make the second message fail.
  const messageOf = (length: number) => `{"names":[]${' '.repeat(length)}}`
  expect(readForeignMessage(list, messageOf(2 ** 20))).toEqual({ names: [] })
  expect(readForeignMessage(list, messageOf(2 ** 23))).toBeUndefined()
})
