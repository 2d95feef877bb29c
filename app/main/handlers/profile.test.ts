/*
 * Damages a profile on disk, starts the application again and checks what it reports and how it
 * recovers. `damaged` prepares each case: it saves one host, keeps a backup and a healthy copy
 * outside the profile, quits, does the damage and starts again. The tests then act as a window
 * would, through `invoke`. They recover by restoring the files, by starting empty or by restoring
 * the backup, and read the outcome from 'profile.status'.
 */
import { cpSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ProfileStatus } from '#contract/ipc/views/profiles'
import { utf8 } from '#core-model/bytes'
import { createBackup } from '#crypto/backup'
import { KDF_FLOOR } from '#crypto/kdf'
import { PNG } from '../../../test/main/files.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { installation } from '../../../test/main/installation.ts'
import { CHEAP_KDF, crypto } from '../../../test/profile/profile.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { fakeSafeStorage } from '../../../test/main/safe-storage.ts'
import { type ProfilePaths, profilePaths } from '../profile/paths.ts'

/**
 * Not empty, but without the header of an SQLite database. The diagnostics test below expects this
 * size of 4096 bytes.
 */
const notADatabase = ({ db }: ProfilePaths) => writeFileSync(db, 'x'.repeat(4096))

/** A profile with one host is damaged, and the application started again. */
async function damaged(damage: (paths: ProfilePaths) => void) {
  const kdf = { secrets: CHEAP_KDF, lock: CHEAP_KDF, backup: KDF_FLOOR }
  const { dir, start, quit } = installation({ safeStorage: fakeSafeStorage(), kdf })
  const { app } = (await start()).container
  await app.entities.save(hostIn(await app.vaults.personal(), { label: 'ledger' }))
  // The blur of 7 and the image come back in the restore test, which shows that the backup carries
  // them.
  const device = { terminalBackground: { image: PNG.toString('base64'), opacity: 40, blur: 7 } }
  // Outside the profile folder, so neither the damage nor the removal of that folder reaches the
  // backup and the copy.
  const healthy = temporaryFolder()
  const backup = { path: join(healthy, 'backup'), password: 'backup password' }
  writeFileSync(backup.path, await app.exporter.backup(backup.password, { device }))
  await quit()
  // Copied after quitting, when the application no longer writes to these files, and before the
  // damage, so the copy stays whole.
  cpSync(dir, healthy, { recursive: true })
  damage(profilePaths(dir))

  const { invoke, window, desktop } = await start()
  // Also serves as the check that the profile is open: the promise rejects while it is
  // unavailable.
  const labels = async () =>
    (await invoke('entities.list', { type: 'host' })).map((host) => 'label' in host && host.label)
  return { dir, healthy, backup, invoke, window, desktop, labels }
}

// Each row holds a title, the expected reason and the damage. Lost pages keep the first 8192 bytes
// and overwrite the rest with 255, so the header survives. An empty secrets file and a missing one
// have different reasons. The database is removed before the folder is made, as `mkdirSync` fails
// on a path that exists.
test.each<[string, string, (paths: ProfilePaths) => void]>([
  ['a database that is none', 'database-corrupt', notADatabase],
  ['a database with lost pages', 'database-corrupt', ({ db }) => writeFileSync(db, readFileSync(db).fill(255, 8192))],
  ['an empty secrets file', 'keychain', ({ secrets }) => writeFileSync(secrets, '')],
  ['a lost secrets file', 'key-mismatch', ({ secrets }) => rmSync(secrets)],
  ['a folder in place of the database', 'disk', ({ db }) => (rmSync(db), mkdirSync(db))],
])('%s is reported as %s, and the profile opens after its files are restored', async (_, reason, damage) => {
  const { dir, healthy, invoke, labels } = await damaged(damage)
  await expect(labels()).rejects.toMatchObject({ code: 'PROFILE_UNAVAILABLE' })
  // The damage is still there, so a retry must leave the profile unavailable with the same reason.
  await invoke('profile.retry')
  expect(await invoke('profile.status')).toMatchObject({ state: 'unavailable', dir, failure: { reason } })

  // Removed as a whole first: a folder in place of the database could not be overwritten by a
  // file.
  rmSync(dir, { recursive: true })
  cpSync(healthy, dir, { recursive: true })
  await invoke('profile.retry')
  expect(await labels()).toEqual(['ledger'])
  // Once the profile is open, there is nothing to recover and these requests are refused.
  for (const channel of ['profile.retry', 'profile.startEmpty', 'profile.copyDiagnostics'] as const)
    await expect(invoke(channel)).rejects.toMatchObject({ code: 'PROFILE_NOT_UNAVAILABLE' })
})

test('starting with an empty profile keeps the old files, and one window shows where', async () => {
  const { invoke, window, desktop, labels } = await damaged(notADatabase)
  await invoke('profile.copyDiagnostics')
  // With the `s` flag, `.*` also runs across lines, so this fixes the order of the named lines but
  // not what stands between them.
  expect(desktop.clipboardText).toMatch(
    /^Velmarch could not open its data\n.*\nreason: database-corrupt \(SQLITE_NOTADB\)\n.*\nvelmarch.db: 4096 bytes\n/s,
  )

  // Listens before the recovery starts, or the event could pass unheard. The first status after
  // the reload is the one that carries `recovered`.
  const atReload = new Promise<ProfileStatus>((resolve) => {
    window.frame.on('ready', () => resolve(invoke('profile.status')))
  })
  // Not awaited, so that the second request arrives while the first is still running.
  const starting = invoke('profile.startEmpty')
  await expect(invoke('profile.startEmpty')).rejects.toMatchObject({ code: 'BUSY' })
  await starting
  const { recovered } = await atReload
  expect(recovered?.backup).toBe('none')
  expect(readdirSync(recovered!.backupDir)).toEqual(['README.txt', 'secrets.bin', 'snapshots', 'velmarch.db'])
  // The place of the old files was told in the status before this one, so it is now null.
  expect(await invoke('profile.status')).toMatchObject({ state: 'ready', recovered: null })
  expect(await labels()).toEqual([])
})

test('a backup restores hosts and background image; with a wrong password nothing is moved', async () => {
  const { dir, invoke, backup, labels } = await damaged(({ secrets }) => writeFileSync(secrets, ''))
  await expect(invoke('profile.restoreBackup', { ...backup, password: 'wrong' })).rejects.toMatchObject({
    code: 'CRYPTO_DECRYPT_FAILED',
  })
  // This path exists but is not a regular file. Like the wrong password, it must fail before any
  // file is moved.
  await expect(invoke('profile.restoreBackup', { ...backup, path: '/dev/null' })).rejects.toThrow('is not a file')
  expect(readdirSync(dir).join()).not.toContain('unopened')
  await invoke('profile.restoreBackup', backup)
  expect(await invoke('profile.status')).toMatchObject({ recovered: { backup: 'restored' } })
  expect(await labels()).toEqual(['ledger'])
  expect(await invoke('terminalBackground.get')).toMatchObject({ width: 1 })
  expect(await invoke('settings.get')).toMatchObject({ 'terminal.backgroundBlur': 7 })
})

test('without a keyring, a backup is restored after the new profile has its passphrase', async () => {
  const { invoke, backup, desktop } = await damaged(notADatabase)
  // Changed after the start, so it is the new profile that has no keyring. The backup then stays
  // 'pending' until a passphrase is set.
  desktop.hasKeyring = false
  await invoke('profile.restoreBackup', backup)
  expect(await invoke('profile.status')).toMatchObject({ recovered: { backup: 'pending' } })
  expect(await invoke('lock.setPin', { pin: 'correct horse' })).toMatchObject({ locked: false })
})

test('a backup that can be opened but not restored is reported as an error', async () => {
  const { invoke, backup } = await damaged(notADatabase)
  // Encrypted with the right password, so it opens, but its content is an empty object that cannot
  // be restored. The request itself succeeds and the error is found in the status.
  writeFileSync(backup.path, await createBackup(crypto, backup.password, [utf8('{}')], KDF_FLOOR))
  await invoke('profile.restoreBackup', backup)
  expect(await invoke('profile.status')).toMatchObject({ recovered: { backup: 'none', error: expect.any(String) } })
})

test('if the files cannot be moved, the recovery screen shows why', async () => {
  const { dir, invoke } = await damaged(notADatabase)
  // With a file where the folder was, each path below it fails with ENOTDIR.
  rmSync(dir, { recursive: true })
  writeFileSync(dir, 'a file in place of the folder')
  await invoke('profile.startEmpty')
  expect(await invoke('profile.status')).toMatchObject({ recoveryError: expect.stringContaining('ENOTDIR') })
  // A retry clears the error of the failed recovery, though the profile itself still does not
  // open.
  await invoke('profile.retry')
  expect(await invoke('profile.status')).toMatchObject({ state: 'unavailable', recoveryError: null })
})
