/*
 * Checks the limits that `exportRange` derives from two typed days, in the local time zone of the
 * test run.
 */
import { expect, test } from 'vitest'
import { exportRange } from './export-range.ts'

test('a range includes its whole last day, and an invalid date sets no limit', () => {
  const firstOfMarch = new Date(2024, 2, 1).getTime()
  expect(exportRange('2024-03-01', '2024-03-31')).toEqual({ from: firstOfMarch, to: new Date(2024, 3, 1).getTime() })
  // 29 February exists in 2024, and its exclusive end is the midnight that begins 1 March.
  expect(exportRange('', '2024-02-29')).toEqual({ to: firstOfMarch })
  // The first day is not in the calendar, and the second lacks its two-digit month and day.
  expect(exportRange('2024-02-31', '2024-3-1')).toEqual({})
})
