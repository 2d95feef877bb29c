/*
 * Runs the lock handlers through complete starts of the app on one installation, so that a second
 * start() has to work with what the first one left on disk. Requests go through invoke, and heard
 * returns the events sent for a channel in their order. Two tests cover the normal way with a PIN
 * and with a passphrase. The other two change secrets.bin between starts and follow the failure to
 * recovery.
 */
import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { installation } from '../../../test/main/installation.ts'
import { hostIn } from '../../../test/profile/records.ts'

test('a first start creates a local vault; with a PIN, the next one is locked until the PIN is entered', async () => {
  const { start } = installation()
  const first = await start()
  const vaults = await first.invoke('vaults.list')
  expect(vaults).toMatchObject([{ kind: 'local', name: 'Personal' }])
  await first.invoke('lock.setPin', { pin: '1234' })

  const { invoke, heard } = await start()
  expect(await invoke('lock.status')).toEqual({ locked: true, hasPin: true, mode: 'pin', failedAttempts: 0 })
  await expect(invoke('vaults.list')).rejects.toMatchObject({ code: 'LOCKED' })
  // Even the correct current PIN does not remove the PIN while the profile is locked; the unlock
  // has to come first.
  await expect(invoke('lock.setPin', { pin: null, currentPin: '1234' })).rejects.toMatchObject({ code: 'LOCKED' })
  // A wrong PIN does not reject the request. It shows in the count, which is 1 in the first event
  // checked below.
  await invoke('lock.unlock', { pin: '4321' })
  await invoke('lock.unlock', { pin: '1234' })
  expect(await invoke('vaults.list')).toEqual(vaults)
  await invoke('lock.lockNow')
  // One event for each step, in order: the wrong PIN 4321, the right PIN 1234, and lockNow.
  expect(heard('lock.state')).toMatchObject([{ locked: true, failedAttempts: 1 }, { locked: false }, { locked: true }])
  // The hash of the PIN must not reach the window with the settings; an encoded Argon2 hash would
  // contain this name.
  expect(JSON.stringify(heard('settings.changed'))).not.toContain('argon2id')
})

test('without a keyring, a profile gets a first passphrase and is unlocked with it after a restart', async () => {
  const { start } = installation({ hasKeyring: false })
  const first = await start()
  expect(await first.invoke('lock.status')).toMatchObject({ locked: true, hasPin: false, mode: 'passphrase' })
  await first.invoke('lock.setPin', { pin: 'correct horse' })
  const { app } = first.container
  // This record is looked up after the restart, to show that the passphrase opens the same data.
  const { id } = await app.entities.save(hostIn(await app.vaults.personal()))

  // A keyring that becomes available later changes nothing for a profile that already has its passphrase.
  const { invoke, heard } = await start({ hasKeyring: true })
  // The first passphrase is set without a current one, so this way has to be shut once a
  // passphrase exists.
  await expect(invoke('lock.setPin', { pin: 'a thief chose it' })).rejects.toMatchObject({ code: 'LOCKED' })
  expect(await invoke('lock.unlock', { pin: 'wrong' })).toMatchObject({ locked: true, failedAttempts: 1 })
  await invoke('lock.unlock', { pin: 'correct horse' })
  expect(heard('lock.state').at(-1)).toMatchObject({ locked: false, hasPin: true })
  expect(await invoke('entities.list', { type: 'host' })).toMatchObject([{ id }])
})

test('a damaged secrets file is found at the unlock, and leads from the lock screen to recovery', async () => {
  const { start, dir } = installation({ hasKeyring: false })
  await (await start()).invoke('lock.setPin', { pin: 'correct horse' })
  const file = join(dir, 'secrets.bin')
  // The file still exists but ends after 100 bytes, so the start succeeds and the unlock fails.
  writeFileSync(file, readFileSync(file).subarray(0, 100))

  const { invoke, heard } = await start()
  await expect(invoke('lock.unlock', { pin: 'correct horse' })).rejects.toMatchObject({ code: 'SECRET_STORE_CORRUPT' })
  expect(heard('profile.state')).toMatchObject([{ state: 'unavailable', failure: { reason: 'secrets-corrupt' } }])
  // The status no longer says locked, otherwise the window would stay at a lock screen that no
  // passphrase can open.
  expect(await invoke('lock.status')).toMatchObject({ locked: false, hasPin: false })
})

test('damage that looks like a wrong passphrase leads to recovery after the file is removed', async () => {
  const { start, dir } = installation({ hasKeyring: false })
  await (await start()).invoke('lock.setPin', { pin: 'correct horse' })
  const file = join(dir, 'secrets.bin')
  // Four extra characters in one value leave the file readable as a whole, so the right passphrase
  // counts as failed attempt 1 and not as corruption.
  writeFileSync(file, readFileSync(file, 'utf8').replace('"ct":"', '"ct":"AAAA'))
  expect(await (await start()).invoke('lock.unlock', { pin: 'correct horse' })).toMatchObject({ failedAttempts: 1 })

  renameSync(file, `${file}.damaged`)
  const { invoke } = await start()
  await expect(invoke('lock.setPin', { pin: 'another horse' })).rejects.toThrow()
  expect(await invoke('profile.status')).toMatchObject({ failure: { reason: 'key-mismatch' } })
  // The same setPin call that was rejected above goes through once the profile has been started
  // empty.
  await invoke('profile.startEmpty')
  expect(await invoke('lock.setPin', { pin: 'another horse' })).toMatchObject({ locked: false })
})
