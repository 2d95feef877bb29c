/*
 * Checks which values a team may sign for a policy, and how two values of the same policy are
 * ordered. Each table row runs both checks against the real catalogue row, so changing a limit or
 * the order of choices there can fail a case here. The position of a value in its list is the
 * expected result, which makes the order of the lists significant.
 */
import { expect, test } from 'vitest'
import { ROWS, type PolicyValue } from './policy-catalogue.ts'
import { isValidPolicy, orderPolicy } from './policy-values.ts'

/**
 * The assertion hides a missing key, so a misspelled one fails only when the row is used.
 */
const rowOf = (key: string) => ROWS.get(key)!

const A = 'https://a.example'
const B = 'https://b.example:8443'

// The values of each kind of policy from strictest to loosest, followed by invalid ones.
test.each<[string, PolicyValue[], PolicyValue[]]>([
  ['lock.required', [true, false], [1, 'true']],
  ['localShell.allowed', [false, true], []],
  ['auth.requirePasskey', ['everyone', 'signers', 'off'], ['on', true]],
  ['lock.maxMinutes', [1, 10, 1440], [0, 1441, 15.5, '10']],
  ['retention.sessionLogsMaxDays', [3650, 90, 1], [0, 3651]],
  ['audit.retentionDays', [0, 100_000, 400, 30], [29, -1]],
  ['apps.minVersion', ['1.3.0', '1.3.0-rc.1', '1.2.9'], ['1.2.3+build.5', '1.2', '01.2.3', 3]],
  [
    'ai.approvedProviders',
    [[], [A], [A, B], [A, B, 'http://localhost:11434']].map((list) => list.toSorted()),
    [
      ['https://a.example:443'],
      ['https://a.example:65536'],
      ['http://localhost:80'],
      ['http://a.example'],
      ['https://A.example'],
      ['https://a.example/'],
      ['https://-a.example'],
      [A, A],
      [B, A],
      A,
    ],
  ],
])('%s', (key, values, refused) => {
  const row = rowOf(key)
  expect(values.filter((value) => !isValidPolicy(row.values, value))).toEqual([])
  expect(refused.filter((value) => isValidPolicy(row.values, value))).toEqual([])
  // Every value is compared with every other in both directions, so for three values the nine
  // results must match their positions.
  const order = values.map((a) => values.map((b) => orderPolicy(row, a, b)))
  const word = (i: number, j: number) => (i === j ? 'same' : i < j ? 'stricter' : 'looser')
  expect(order).toEqual(values.map((_, i) => values.map((_, j) => word(i, j))))
})

test('some changes are neither stricter nor looser', () => {
  // Fewer days give 30 - 90 = -60, which would read as "stricter", but this range has no stricter
  // side.
  expect(orderPolicy(rowOf('retention.recordingsMaxDays'), 30, 90)).toBe('lowered')
  expect(orderPolicy(rowOf('retention.recordingsMaxDays'), 90, 30)).toBe('looser')
  expect(orderPolicy(rowOf('ai.approvedProviders'), [A], [B])).toBe('apart')
})
