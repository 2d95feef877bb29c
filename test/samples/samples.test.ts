/*
 * Checks that the current code still reads the samples that make.ts has stored, one group of tests
 * for each JSON file in this folder. Each test unpacks its own copy of the archive, starts servers
 * and applications on the folders in it, and compares what they show with the facts in the JSON
 * file or with fixed expectations. As the copies are separate, a test may unlock, sync or migrate
 * its data without touching the others. The expected values come from the steps in make.ts, so the
 * two must agree.
 */
import { execFileSync } from 'node:child_process'
import { globSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { Secret, TOTP } from 'otpauth'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { openNodeSqlite } from '#store/driver'
import { runMigrations } from '#store/schema'
import { Database } from '../../server/database.ts'
import { hosts, sync } from '../main/accounts.ts'
import { temporaryFolder } from '../system/folder.ts'
import { ACCOUNT, contentOf, PASSPHRASE, PIN, serve, start, storedNames } from './sample.ts'

/**
 * Unpacks a sample. Until the end of the test, it is the minute after it was made, so that nothing in it is old enough to
 * be deleted.
 */
function unpack(version: string) {
  const { madeAt, authenticator, content, names } = JSON.parse(
    readFileSync(join(import.meta.dirname, `${version}.json`), 'utf8'),
  )
  // Only Date is faked. Timers stay real, so polling and timeouts go on working, and the faked
  // date moves along with real time.
  vi.useFakeTimers({ toFake: ['Date'], now: madeAt + 60_000, shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  const folder = temporaryFolder()
  execFileSync('tar', ['-xzf', join(import.meta.dirname, `${version}.tar.gz`), '-C', folder])
  // Made after the clock is set, since a code depends on the time. With the usual period of 30
  // seconds, the minute that was added also makes it a later code than the one used when the
  // sample was made.
  const code = new TOTP({ secret: Secret.fromBase32(authenticator) }).generate()
  return { at: (name: string) => join(folder, name), content, names, code }
}

/**
 * Registers the closing only once opening has succeeded. Vitest runs such hooks in reverse order,
 * so an application that was opened after its server is closed before it.
 */
async function untilTestEnds<Opened extends { close(): Promise<void> }>(opening: Promise<Opened>): Promise<Opened> {
  const opened = await opening
  onTestFinished(() => opened.close())
  return opened
}

/** Without comments and white space. */
function schemaOf(path: string): string[] {
  const database = new DatabaseSync(path)
  // Sorted by name, so the order in which migrations created things does not count. Indexes that
  // SQLite makes by itself have no SQL and are left out.
  const rows = database.prepare('SELECT sql FROM sqlite_schema WHERE sql IS NOT NULL ORDER BY name').all()
  database.close()
  return rows.map(({ sql }) => String(sql).replaceAll(/--.*|\s+/g, ' '))
}

const versions = globSync('*.json', { cwd: import.meta.dirname }).map((name) => basename(name, '.json'))

describe.each(versions)('what version %s has stored can be read:', (version) => {
  test('a profile with its account, PIN, records, settings, recordings, logs and snapshots', async () => {
    const { at, content } = unpack(version)
    const { fetch } = await untilTestEnds(serve(at('server')))
    const ada = await untilTestEnds(start(at('ada'), { fetch }))
    expect(await ada.invoke('lock.status')).toMatchObject({ locked: true, hasPin: true, failedAttempts: 1 })
    expect(await ada.invoke('lock.unlock', { pin: PIN })).toMatchObject({ locked: false })
    // toMatchObject accepts additional members. As the content is keyed by id, new records or
    // fields pass, while a missing or changed one fails.
    expect(await contentOf(ada)).toMatchObject(content)
    expect(await ada.invoke('profiles.list')).toMatchObject({ profiles: [{ name: 'Default' }, { name: 'Work' }] })
    await sync(ada)
    expect(await ada.invoke('account.devices')).toMatchObject([{ name: 'laptop', current: true }])
    expect(await ada.invoke('teams.list')).toMatchObject([{ name: 'Ops' }])
  })

  test('an account on the server, with its second factor and its team', async () => {
    const { at, code } = unpack(version)
    const { fetch } = await untilTestEnds(serve(at('server')))
    // This folder is not in the sample, so the profile starts empty and everything it lists must
    // have come from the server.
    const second = await untilTestEnds(start(at('second'), { fetch }))
    await second.invoke('account.login', { ...ACCOUNT, totp: code })
    await sync(second)
    expect(await hosts(second)).toEqual(['Personal: web, of the host', 'Servers: of the team, of everybody'])
  })

  test('a backup', async () => {
    const { at } = unpack(version)
    const main = await untilTestEnds(start(at('new')))
    const { previewId } = await main.invoke('import.backupPreview', { path: at('backup'), password: PASSPHRASE })
    await main.invoke('import.backup', { previewId, vaultIds: [], extras: [] })
    // The backup was made after the host of this device was saved, but before the records of full
    // length and the special addresses.
    expect(await hosts(main)).toEqual(['Personal: of this device, of this device', 'Personal: web, of the host'])
  })

  test('a profile with a passphrase, and a synced folder', async () => {
    const { at } = unpack(version)
    const ben = await untilTestEnds(start(at('ben')))
    expect(await ben.invoke('lock.unlock', { pin: PASSPHRASE })).toMatchObject({ locked: false })
    expect(await ben.invoke('folderSync.status')).toMatchObject({ enabled: true })
    const records = ['Personal: in the folder, of the folder']
    expect(await hosts(ben)).toEqual(records)

    // A new profile that knows only the folder and its passphrase must arrive at the same records.
    const other = await untilTestEnds(start(at('other')))
    other.desktop.picks.push(at('synced'))
    await other.invoke('folderSync.choose')
    await other.invoke('folderSync.enable', { path: at('synced'), passphrase: PASSPHRASE })
    expect(await hosts(other)).toEqual(records)
  })

  test('no name or label has changed, not even of what few people have', () => {
    const today = new Set(storedNames())
    // Only names that have disappeared are reported. New ones may be added freely.
    expect(unpack(version).names.filter((name: string) => !today.has(name))).toEqual([])
  })

  test('databases that are brought up to date become like new ones', async () => {
    const { at } = unpack(version)
    // The same migrations run on the old file and on one that does not exist yet, so any
    // difference in the schemas comes from the older starting point.
    for (const path of [at('ada/velmarch.db'), at('new.db')]) {
      const driver = openNodeSqlite(path)
      await runMigrations(driver)
      await driver.close()
    }
    for (const path of [at('server/velmarch.db'), at('new-server.db')]) new Database(path).close()
    expect(schemaOf(at('ada/velmarch.db'))).toEqual(schemaOf(at('new.db')))
    expect(schemaOf(at('server/velmarch.db'))).toEqual(schemaOf(at('new-server.db')))
  })
})
