/*
 * Tests the lock of a profile across several runs of the application, on a real folder with a
 * cheap key derivation. A test creates a computer, with or without secret storage, and calls
 * `start` for each run; the files carry over, while the controller and the app are new. Without
 * secret storage, the passphrase has to open the secrets file before there is an app, and the app
 * lock takes over afterwards. The tests follow both stages, including writes that fail between
 * them.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import os from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { LockState } from '#core-model/settings/lock-state'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { CHEAP_KDF, crypto, openApp } from '../../../test/profile/profile.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { fakeSafeStorage } from '../../../test/main/safe-storage.ts'
import { temporaryPathOf } from '../disk/write-whole.ts'
import { LockController, type LockControllerOptions } from './lock-controller.ts'
import { profilePaths } from './paths.ts'
import { detectSecretMode, readSecretsFile } from './secrets-file.ts'

/** A computer with one profile. Each `start` is a new run of the application. */
function computer(hasSafeStorage: boolean) {
  const paths = profilePaths(temporaryFolder())
  const safe = fakeSafeStorage()
  // The clock stands still unless a test moves `now`. `told` collects the status at each reported
  // change, in order.
  const state = { now: 1_000_000, told: [] as LockState[] }
  let lock: LockController | undefined
  onTestFinished(() => lock?.app?.close())

  async function start(options: Partial<LockControllerOptions> = {}) {
    // The previous run must let go of the database before the next one opens the same file.
    await lock?.app?.close()
    const existing = await readSecretsFile(paths.secrets)
    // The mode is detected anew at each run, from the file that the previous run left.
    const mode = detectSecretMode(existing, hasSafeStorage)
    const started = new LockController({
      mode,
      secretsPath: paths.secrets,
      existing,
      crypto,
      safe,
      kdf: CHEAP_KDF,
      clock: () => state.now,
      openApp: (secrets) => openApp(paths.db, { secrets, secretStoreFallback: mode === 'passphrase' }),
      onChange: () => state.told.push(started.status()),
      ...options,
    })
    // Assigned before `start()`, so that an app is still closed after the test if the start fails
    // once it is open.
    lock = started
    await started.start()
    return started
  }
  return { paths, state, start }
}

test('with secret storage a profile opens automatically, and starts locked once it has a PIN', async () => {
  const { start } = computer(true)
  const first = await start()
  expect(first.status()).toEqual({ locked: false, hasPin: false, mode: 'pin', failedAttempts: 0 })
  await first.setPin('1234')

  const second = await start()
  expect(second.status()).toMatchObject({ locked: true, hasPin: true })
  expect(await second.unlock('1234')).toMatchObject({ locked: false })
  // Null is accepted here because the mode is 'pin': the secrets file does not depend on the PIN.
  expect(await second.setPin(null, '1234')).toMatchObject({ hasPin: false })
})

test('a profile with a passphrase is unlocked after a restart, and its folder contains no plain text', async () => {
  const { start, paths, state } = computer(false)
  const first = await start()
  expect(first.status()).toEqual({ locked: true, hasPin: false, mode: 'passphrase', failedAttempts: 0 })
  await expect(first.setPin('1234567')).rejects.toMatchObject({ code: 'VALIDATION' })
  // The passphrase is checked before a key is derived or a file written, so a refused one leaves
  // the profile as new as before.
  expect([first.setupPending, existsSync(paths.secrets)]).toEqual([true, false])
  await first.setPin('correct horse')
  // One entry only: the refused passphrase threw before the step that reports changes.
  expect(state.told).toEqual([{ locked: false, hasPin: true, mode: 'passphrase', failedAttempts: 0 }])

  const { entities, vaults, settings } = first.app!
  const host = await entities.save(
    hostIn(await vaults.personal(), { label: 'ledger', config: { password: 'hunter2' } }),
  )
  await settings.set({ fontFamily: 'Typewriter', 'sftp.downloadDir': '/home/somebody' })
  const files = readdirSync(paths.dir)
  // Recent writes may be in the write-ahead log only. Without it, the search below could miss
  // them.
  expect(files).toContain('velmarch.db-wal')
  // latin1 maps every byte to one character, so binary files can be searched as text.
  const bytes = files.map((name) => readFileSync(join(paths.dir, name), 'latin1')).join()
  expect(bytes).not.toMatch(/ledger|hunter2|Typewriter|somebody|Personal|correct horse|pinHash|velmarch\.ddk/)

  const second = await start()
  expect([second.app, second.setupPending]).toEqual([null, false])
  // Setting a passphrase is no way around unlocking: once a secrets file exists, `setPin` is
  // refused until the profile is open.
  await expect(second.setPin('another one')).rejects.toMatchObject({ code: 'LOCKED' })
  // Both requests go through the controller's queue. The one that runs when the app is already
  // open goes to the app lock and does not open the profile again.
  const answers = await Promise.all([second.unlock('correct horse'), second.unlock('correct horse')])
  expect(answers).toMatchObject([{ locked: false }, { locked: false }])
  expect(await second.app?.entities.get(host.id)).toEqual(host)
})

test('after five wrong passphrases, further attempts are delayed', async () => {
  const { start, state } = computer(false)
  // `os.uptime()` counts in seconds, hence the division. It moves together with the test's clock.
  const uptime = vi.spyOn(os, 'uptime').mockImplementation(() => state.now / 1000)
  onTestFinished(() => uptime.mockRestore())
  // On a new profile, `unlock` also creates the secrets file, with the given passphrase.
  await (await start()).unlock('correct horse')
  const lock = await start()
  // Guesses 1 to 4 cause no delay. The fifth, below, sets the end of the wait to 1_000_000 +
  // 30_000 = 1_030_000.
  for (let count = 1; count < 5; count++) expect(await lock.unlock('wrong')).not.toHaveProperty('backoffUntil')
  const waiting = await lock.unlock('wrong')
  expect(waiting).toMatchObject({ failedAttempts: 5, backoffUntil: state.now + 30_000 })
  expect(state.told.at(-1)).toEqual(waiting)
  // During the wait a passphrase is not even tried, so the correct one returns the same state and
  // adds no attempt.
  expect(await lock.unlock('correct horse')).toEqual(waiting)
  state.now += 30_000
  expect(await lock.unlock('correct horse')).toMatchObject({ locked: false, failedAttempts: 0 })
})

test('changing the passphrase encrypts the file again, and it cannot be removed', async () => {
  const { start } = computer(false)
  const first = await start()
  await first.setPin('correct horse')
  await expect(first.setPin(null, 'correct horse')).rejects.toThrow('Without an OS keychain')
  await first.setPin('battery staple', 'correct horse')
  // The current passphrase is checked before the file is sealed again, so a wrong one changes
  // nothing.
  await expect(first.setPin('a thief chose it', 'a guess')).rejects.toThrow('Current PIN is incorrect')

  const second = await start()
  await second.unlock('correct horse')
  expect(second.app).toBeNull()
  expect(await second.unlock('battery staple')).toMatchObject({ locked: false })
})

// A change first seals the secrets file again and then updates the verifier of the app lock. If
// the first step fails, the old passphrase stays valid for both. If the second fails, the file
// already needs the new one, so the change counts as done.
test.each([
  ['the secrets file', 'correct horse'],
  ['the verifier', 'battery staple'],
])('when %s cannot be written during a change, only %j opens the profile from then on', async (failing, right) => {
  const { start, paths } = computer(false)
  const first = await start()
  await first.setPin('correct horse')
  // A folder at the temporary path blocks the file that would be written there.
  if (failing === 'the secrets file') mkdirSync(temporaryPathOf(paths.secrets))
  else vi.spyOn(first.app!.settings, 'setInternal').mockRejectedValue(new Error('no space'))
  const isChanged = await first.setPin('battery staple', 'correct horse').then(Boolean, () => false)
  expect(isChanged).toBe(right === 'battery staple')
  // Tests the app lock within the same run; the restart below tests the secrets file.
  first.lockNow()
  expect(await first.unlock(right)).toMatchObject({ locked: false })

  const second = await start()
  expect(await second.unlock(right)).toMatchObject({ locked: false })
  // The first unlock after the restart opened the file. Locking again checks that the app lock
  // accepts the same passphrase.
  second.lockNow()
  expect(await second.unlock(right)).toMatchObject({ locked: false })
})

test('if the first run ended after writing the file, the app lock is still set up', async () => {
  const { start } = computer(false)
  // The secrets file is written before `openApp` is called, so this failure leaves a file without
  // an app lock.
  const first = await start({ openApp: () => Promise.reject(new Error('no space')) })
  await expect(first.setPin('correct horse')).rejects.toThrow('no space')

  const second = await start()
  await second.unlock('correct horse')
  second.lockNow()
  expect(second.status()).toMatchObject({ locked: true, hasPin: true })
})

test('the passphrase for a development build opens the profile without asking, if it is correct', async () => {
  const { start } = computer(false)
  // The first start creates the file with this passphrase but sets up no app lock, hence `hasPin:
  // false`.
  expect((await start({ testPassphrase: 'test' })).status()).toMatchObject({ locked: false, hasPin: false })
  // A wrong passphrase at the start is not counted as a guess by the user.
  expect((await start({ testPassphrase: 'other' })).status()).toMatchObject({ locked: true, failedAttempts: 0 })
  expect((await start({ testPassphrase: 'test' })).isLocked()).toBe(false)
})
