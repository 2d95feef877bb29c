/*
 * Tests moving a profile aside on real files, with a fixed time of 0 so that folder names are
 * predictable. Failures come from a replaced `move` function, which is also used for moving files
 * back.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { moveProfileAside } from './move-aside.ts'
import { profilePaths } from './paths.ts'

const FILES = ['profiles.json', 'secrets.bin', 'velmarch.db', 'velmarch.db-wal']

function profile() {
  const paths = profilePaths(temporaryFolder())
  for (const name of FILES) writeFileSync(join(paths.dir, name), name)
  return paths
}

test("only the profile's own files are moved, each time to a new folder", async () => {
  const paths = profile()
  // `slice(1)` leaves out profiles.json, which has to stay where it is.
  expect(readdirSync(await moveProfileAside(paths, 0))).toEqual(['README.txt', ...FILES.slice(1)])
  // The same time gives the same name, which is taken, so the second folder ends in -2.
  expect(basename(await moveProfileAside(paths, 0))).toBe('unopened-profile-1970-01-01T00-00-00Z-2')
})

test('if one file cannot be moved, all stay in their place', async () => {
  const paths = profile()
  // The database and its -wal file move before secrets.bin, so this failure requires two files to
  // be moved back.
  const move: typeof rename = (from, to) =>
    from === paths.secrets ? Promise.reject(new Error('held')) : rename(from, to)
  await expect(moveProfileAside(paths, 0, move)).rejects.toThrow('held')
  expect(readdirSync(paths.dir)).toEqual(FILES)
})

test('a file that cannot be moved back is not deleted with the folder', async () => {
  const paths = profile()
  // Only the database can leave its place. The -wal file then fails, and so does moving the
  // database back, because that starts from its new path.
  const move: typeof rename = (from, to) => (from === paths.db ? rename(from, to) : Promise.reject(new Error('held')))
  await expect(moveProfileAside(paths, 0, move)).rejects.toThrow('held')
  expect(readdirSync(join(paths.dir, 'unopened-profile-1970-01-01T00-00-00Z'))).toEqual(['velmarch.db'])
})
