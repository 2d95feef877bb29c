/*
 * Checks with a real file that `watchSettled` reports content that arrives by a rename, and not
 * what was there before.
 */
import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { watchSettled } from './watch.ts'

test('every save is reported, even one that replaces the file', async () => {
  const path = join(temporaryFolder(), 'file')
  const seen: string[] = []
  writeFileSync(path, 'as it was')
  onTestFinished(watchSettled(path, () => seen.push(readFileSync(path, 'utf8'))))
  for (const text of ['first', 'second']) {
    // Repeated, since nothing tells when the watch has started.
    const save = () => {
      writeFileSync(`${path}.new`, text)
      renameSync(`${path}.new`, path)
      return seen
    }
    // Each save restarts the 300 ms of settling, so polling every 200 ms, say, could put the
    // report off again and again.
    await expect.poll(save, { interval: 500 }).toContain(text)
  }
  expect(seen).not.toContain('as it was')
})
