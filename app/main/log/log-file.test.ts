/*
 * Writes real files to a temporary folder and reads them back, to check how AppLogFile rotates and
 * how it recovers from a failed write.
 */
import { readFileSync, readdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { AppLogFile } from './log-file.ts'

/**
 * Every record here has a one-digit message, so all lines have this length and two fill a file
 * exactly.
 */
const LINE_BYTES = '1970-01-01T00:00:00.000Z INFO [t] 0\n'.length

function logOfTwoLines() {
  const log = new AppLogFile(join(temporaryFolder(), 'logs'), 2 * LINE_BYTES, 3)
  const write = (n: number) => log.write({ ts: 0, level: 'info', name: 't', msg: String(n) })
  const read = (n: number) => readFileSync(log.file(n), 'utf8').match(/\d$/gm)
  return { log, write, read }
}

test('a log file is filled up to its limit, and the oldest file is deleted', () => {
  const { log, write, read } = logOfTwoLines()
  for (let n = 0; n < 7; n++) write(n)
  expect(readdirSync(log.dir)).toHaveLength(3)
  // The files rotate before 2, 4 and 6. The third time, the file with 0 and 1 is deleted.
  expect([read(2), read(1), read(0)]).toEqual([['2', '3'], ['4', '5'], ['6']])
  expect([log.dir, log.path].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600])
})

test('deleting the log folder loses only one record', () => {
  const { log, write, read } = logOfTwoLines()
  write(0)
  rmSync(log.dir, { recursive: true })
  // The remembered size skips the creation of the folder, so this write fails and clears the size.
  // The next one measures again and creates the folder.
  write(1)
  write(2)
  expect(read(0)).toEqual(['2'])
})
