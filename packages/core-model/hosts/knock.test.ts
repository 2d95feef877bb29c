/*
 * Parses each text and formats the result again, so that separators, case and the default protocol
 * end up in one form.
 */
import { expect, test } from 'vitest'
import { formatKnockSequence, parseKnockSequence } from './knock.ts'

test.each([
  ['7000 8000:udp 9000', '7000 8000:udp 9000'],
  [' 7000, 8000/UDP,,22:tcp ', '7000 8000:udp 22'],
  [' , ', null],
  [Array(16).fill(1).join(), Array(16).fill(1).join(' ')],
  [Array(17).fill(1).join(), null],
  ['7000 0', null],
  ['65536', null],
  ['000022', null],
  ['22:sctp', null],
])('%j is the sequence %j', (text, canonical) => {
  // Null stands for a refused text.
  const ports = parseKnockSequence(text)
  expect(ports && formatKnockSequence(ports)).toBe(canonical)
})
