/*
 * Tests the snapshot folder's file access and the copying of a database into it, with real files
 * and a real SQLite database. The copies are made while the original is open, and both are then
 * queried to compare their content.
 */
import { mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openNodeSqlite } from '#store/driver'
import { runMigrations } from '#store/schema'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { copyDatabaseAside, FileSnapshotStorage } from './snapshot-storage.ts'

test('the storage keeps files in its folder, and cannot access any outside', async () => {
  const folder = join(temporaryFolder(), 'snapshots')
  const storage = new FileSnapshotStorage(folder)
  // The folder does not exist yet, which counts as empty.
  expect(await storage.list()).toEqual([])
  await storage.write('one.json', Uint8Array.of(1, 2))
  await storage.remove('never.tmp')
  mkdirSync(join(folder, 'folder'))
  expect(await storage.list()).toEqual([{ name: 'one.json', size: 2 }])
  expect([...(await storage.read('one.json'))]).toEqual([1, 2])
  for (const name of ['', '..', '../secrets.bin', 'a/b', 'a\\b'])
    await expect(storage.remove(name)).rejects.toThrow('Not a snapshot file name')
})

test('a copy of the database contains everything but the recordings; the three newest copies are kept', async () => {
  const folder = temporaryFolder()
  const snapshots = join(folder, 'snapshots')
  const original = join(folder, 'velmarch.db')
  const driver = openNodeSqlite(original)
  await runMigrations(driver)
  await driver.exec("INSERT INTO recordings VALUES ('r', 0, x'00'); INSERT INTO sync_cursors VALUES ('v', 'c')")
  for (const from of [8, 9, 10]) await copyDatabaseAside(original, snapshots, from, 0)
  // Three copies exist by now, so this fourth one pushes out version 8, the lowest of the others.
  // The new copy stays although its own version is lower still.
  const path = await copyDatabaseAside(original, snapshots, 2, 0)
  const copy = openNodeSqlite(path)
  const count = 'SELECT (SELECT count(*) FROM recordings) AS recordings, (SELECT count(*) FROM sync_cursors) AS cursors'
  expect(await copy.get(count)).toEqual({ recordings: 0, cursors: 1 })
  // The recordings are deleted in the copy only.
  expect(await driver.get(count)).toEqual({ recordings: 1, cursors: 1 })
  await Promise.all([copy.close(), driver.close()])

  writeFileSync(original, 'not a database')
  await expect(copyDatabaseAside(original, snapshots, 11, 0)).rejects.toMatchObject({ code: 'SQLITE_NOTADB' })
  // The third part of a name is the version, and the order is that of text. The failed copy of
  // version 11 has neither left a file nor removed an older one.
  expect(readdirSync(snapshots).map((name) => name.split('-')[2])).toEqual(['10', '2', '9'])
  expect(statSync(path).mode & 0o777).toBe(0o600)
})
