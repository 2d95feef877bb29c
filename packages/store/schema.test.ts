/*
 * Runs the migrations on databases in memory and checks the tables and the version that result.
 * Passing a shorter, broken or longer list of migrations puts a database into an older, failed or
 * newer state, and a run with the default list then shows how that state is handled.
 */
import { expect, test } from 'vitest'
import { openNodeSqlite } from './driver.ts'
import { MIGRATIONS, readVersion, runMigrations } from './schema.ts'

const [first, second] = MIGRATIONS
// Also narrows both types, as the list could be empty as far as TypeScript knows.
if (!first || !second) throw new Error('two versions')

async function tables(driver: ReturnType<typeof openNodeSqlite>) {
  // The filter hides SQLite's own tables, such as `sqlite_sequence`, which AUTOINCREMENT in
  // `outbox` creates.
  const rows = await driver.all<{ name: string }>(
    "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%' ORDER BY name",
  )
  return rows.map(({ name }) => name)
}

test('a new database gets every table, without a snapshot before', async () => {
  const driver = openNodeSqlite(':memory:')
  // The callback would make the run fail if it were called. A database at version 0 has nothing
  // worth copying.
  await runMigrations(driver, () => Promise.reject(new Error('nothing to copy')))
  expect(await tables(driver)).toEqual([
    'items',
    'local_secrets',
    'log_chunks',
    'meta',
    'outbox',
    'pinned_keys',
    'recording_chunks',
    'recordings',
    'sync_cursors',
    'vault_keys',
    'vaults',
  ])
  // The version is stored as plain text bytes, since it is read before there is a key.
  expect(await driver.get("SELECT value FROM meta WHERE key = '__schema_version__'")).toEqual({
    value: new TextEncoder().encode('3'),
  })
})

test('the caller is told before an upgrade, and a failed one is rolled back and tried again', async () => {
  const driver = openNodeSqlite(':memory:')
  await runMigrations(driver, undefined, [first])
  const announced: unknown[] = []
  const announce = async (versions: unknown) => void announced.push(versions)
  // The valid statements run first and the repeated CREATE TABLE fails after them, so `recordings`
  // exists until the rollback removes it.
  const broken = { version: 2, sql: `${second.sql}; CREATE TABLE recordings (again TEXT)` }
  // `first` is skipped, because the database already has version 1.
  await expect(runMigrations(driver, announce, [broken, first])).rejects.toMatchObject({ code: 'SQLITE_ERROR' })
  expect(await tables(driver)).not.toContain('recordings')
  expect(await readVersion(driver)).toBe(1)

  await runMigrations(driver, announce)
  expect(await readVersion(driver)).toBe(3)
  // The failed attempt was announced too, since the callback runs before any migration. The second
  // run announces its two steps once, with the final version.
  expect(announced).toEqual([
    { from: 1, to: 2 },
    { from: 1, to: 3 },
  ])
})

test('a database of a newer version is refused and not changed', async () => {
  const driver = openNodeSqlite(':memory:')
  // With version 4 applied, the default list ends at 3, so the next run must throw before it
  // changes anything.
  await runMigrations(driver, undefined, [...MIGRATIONS, { version: 4, sql: 'CREATE TABLE newer (id TEXT)' }])
  await expect(runMigrations(driver)).rejects.toMatchObject({ code: 'STORE_NEWER' })
  expect(await readVersion(driver)).toBe(4)
})
