/*
 * Checks `ZipWriter` by writing real archives to disk and reading them with the `unzip` program,
 * so the format is judged by an independent reader. `archive` feeds the entries through one writer
 * in order.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { ZipWriter } from './zip.ts'

async function archive(entries: [name: string, source: string, mtime: Date][]): Promise<string> {
  const file = join(temporaryFolder(), 'a.zip')
  const zip = new ZipWriter()
  const bytes = async function* () {
    for (const [name, source, mtime] of entries) yield* zip.add(name, source, mtime.getTime())
    // Runs only after every entry has been read to its end, when the directory is complete.
    yield zip.close()
  }
  await writeFile(file, bytes())
  return file
}

test('unzip reads names, times and contents', async () => {
  const folder = temporaryFolder()
  const [big, empty] = [join(folder, 'big'), join(folder, 'empty')]
  // More than three chunks of 256 KiB, so the checksum has to carry over from chunk to chunk.
  const bytes = randomBytes(900_000)
  writeFileSync(big, bytes)
  writeFileSync(empty, '')
  const file = await archive([
    ['early/empty', empty, new Date(1975, 5, 5)],
    ['wéb東/big', big, new Date(2024, 1, 29, 14, 37, 59)],
    ['late/empty', empty, new Date(2200, 0, 1)],
  ])
  const unzip = (...args: string[]) => execFileSync('unzip', args, { env: { ...process.env, LC_ALL: 'C.UTF-8' } })
  unzip(file, '-d', folder)
  expect(readFileSync(join(folder, 'wéb東/big')).equals(bytes)).toBe(true)
  // 1975 is raised to 1980 and 2200 lowered to 2107. Seconds are stored halved, so 59 reads back
  // as 58.
  expect(
    unzip('-ZT', file)
      .toString()
      .match(/\d{8}\.\d{6} .*/g),
  ).toEqual(['19800101.000000 early/empty', '20240229.143758 wéb東/big', expect.stringMatching(/^2107.* late\/empty$/)])
})

test('an unreadable source makes its entry fail', async () => {
  await expect(archive([['a', join(temporaryFolder(), 'gone'), new Date()]])).rejects.toThrow('ENOENT')
})

test('a file fits only if there is room for its compressed size to grow', () => {
  // The limit is 4,227,858,431 bytes. With a thousandth and 1024 bytes added, the sizes become
  // 4,227,224,024 and 4,228,225,024.
  expect([4_223_000_000, 4_224_000_000].map((size) => new ZipWriter().fits(size))).toEqual([true, false])
})
