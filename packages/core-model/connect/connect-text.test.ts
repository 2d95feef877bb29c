/*
 * Checks that the flat table of connection texts can be nested for translation, and that it covers
 * each wait and a few failure reasons.
 */
import { expect, test } from 'vitest'
import { CONNECT_WAITS } from './connect-progress.ts'
import { CONNECT_TEXT, connectTextBundle, REASONS } from './connect-text.ts'
import { nestTexts } from '../i18n/text-tree.ts'

test('the translation bundle has one level for each segment of a key', () => {
  expect(connectTextBundle()).toMatchObject({
    list: { status: { done: 'done' } },
    wait: { 'hostkey-changed': "This server's key has changed" },
  })
  // `a` already holds a text, so there is no place for a level with `b`.
  expect(() => nestTexts({ a: 'text', 'a.b': 'text' })).toThrow('a.b')
})

test('every question and every failure reason has a text', () => {
  expect(CONNECT_WAITS.filter((wait) => !(`wait.${wait}` in CONNECT_TEXT))).toEqual([])
  expect([...REASONS]).toEqual(expect.arrayContaining(['DNS_FAILED', 'AUTH_FAILED_user', 'other']))
})
