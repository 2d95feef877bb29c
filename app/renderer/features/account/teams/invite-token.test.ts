/*
 * Checks that query, fragment and outer blanks are dropped, and that a link without a token comes
 * back whole.
 */
import { expect, test } from 'vitest'
import { inviteToken } from './invite-token.ts'

test.each([
  ['https://sync.example.com/invite/a-b_c?from=mail#top', 'a-b_c'],
  ['  a-b_c\n', 'a-b_c'],
  ['https://sync.example.com/invite/', 'https://sync.example.com/invite/'],
])('pasting %j joins with %j', (pasted, token) => expect(inviteToken(pasted)).toBe(token))
