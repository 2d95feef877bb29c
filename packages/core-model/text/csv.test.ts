/*
 * Checks that values become CSV cells and that the cells turn back into the same text, where null
 * comes back as an empty string.
 */
import { expect, test } from 'vitest'
import { csvCell, csvCellValue } from './csv.ts'

test.each([
  [null, ''],
  ['a,b', '"a,b"'],
  ['a "b"', '"a ""b"""'],
  ['-5', "'-5"],
  ["'-5", "''-5"],
  ["'x", "'x"],
  ["x'=y", "x'=y"],
  ['\t=1', "'\t=1"],
  ['me;=1+1', "me;'=1+1"],
  ["a;'=1;b", "a;''=1;b"],
  ['a\n=1', '"a\n\'=1"'],
  ['=1,"2"', '"\'=1,""2"""'],
])('%j is written as %s, and can be read back', (value, cell) => {
  expect(csvCell(value)).toBe(cell)
  // `csvCellValue` expects a cell without its quotes, so the outer pair is removed and doubled
  // quotes are halved first.
  const unquoted = cell.startsWith('"') ? cell.slice(1, -1).replaceAll('""', '"') : cell
  expect(csvCellValue(unquoted)).toBe(value ?? '')
})
