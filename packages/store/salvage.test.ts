/*
 * Damages copies of a real database file in different ways, lets `salvage` repair each one, and
 * counts the hosts that the store still shows afterwards. `crashed` builds the original once per
 * test and returns `left`, which takes a function that damages the bytes and answers with that
 * count. The original is only read, so one test can try many kinds of damage on it. Expected
 * counts are lower bounds, because what is lost depends on which page is hit.
 */
import { copyFileSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Vault } from '#core-model/records/entities'
import { newId } from '#core-model/ids'
import { createSodiumProvider } from '#crypto/sodium'
import { hostIn } from '../../test/profile/records.ts'
import { temporaryFolder } from '../../test/system/folder.ts'
import { openNodeSqlite } from './driver.ts'
import { salvage } from './salvage.ts'
import { Store } from './store.ts'

/** What disks lose at once. */
const BLOCK = 4096
/** Each host takes more than 1,000 bytes of a page of 8,192. */
const HOSTS_OF_A_PAGE = 7
/**
 * Saved before the first connection is closed, and closing moves the journal into the file.
 */
const IN_FILE = 40
/**
 * Saved by the second connection, which stays open, so they are only in the `-wal` file when it is
 * copied.
 */
const IN_JOURNAL = 10

const crypto = await createSodiumProvider()
const key = crypto.randomBytes(32)

async function openStore(path: string) {
  const driver = openNodeSqlite(path)
  // Each opening must get the same key, because salvaged rows are copied in encrypted form and can
  // be read only with the original one.
  const secrets = { get: async () => key, set: async () => {} }
  const store = await Store.open({ driver, secrets, crypto, profileId: 'default' })
  return { store, driver }
}

/** A database whose last hosts are still in its journal, as after a crash. */
async function crashed() {
  const folder = temporaryFolder()
  const [whole, damaged, repaired] = [join(folder, 'whole'), join(folder, 'damaged'), join(folder, 'repaired')]
  const vault: Vault = {
    id: newId(),
    kind: 'local',
    name: 'Personal',
    teamId: null,
    permission: 'owner',
    keyVersion: 1,
    loggingEnabled: false,
    rotationRequired: false,
  }
  const hosts = (count: number) =>
    Array.from({ length: count }, () => ({ entity: hostIn(vault, { notes: 'x'.repeat(1000) }) }))
  const first = await openStore(whole)
  await first.store.upsertVault(vault)
  await first.store.putVaultKey(vault.id, 1, crypto.randomBytes(32))
  await first.store.putItems(hosts(IN_FILE))
  await first.driver.close()
  const { store, driver } = await openStore(whole)
  // Closed only after the test: closing the last connection would move the journal into the file
  // and remove it, and `left` would have no journal to copy.
  onTestFinished(() => driver.close())
  await store.putItems(hosts(IN_JOURNAL))

  /** The hosts that can be seen after the damage to the file was repaired. */
  const left = async (damage: (bytes: Buffer) => Uint8Array, hasJournal = true) => {
    // `salvage` needs an empty target, and a journal from the previous round could otherwise be
    // applied to the newly damaged file.
    for (const path of [damaged, repaired])
      for (const suffix of ['', '-wal', '-shm']) rmSync(path + suffix, { force: true })
    writeFileSync(damaged, damage(readFileSync(whole)))
    // The `-shm` file is not needed, since SQLite rebuilds this index from the journal.
    if (hasJournal) copyFileSync(`${whole}-wal`, `${damaged}-wal`)
    await salvage(damaged, repaired)
    const opened = await openStore(repaired)
    // Items can survive without their vault, but nobody could see them. Counting only hosts of
    // listed vaults also checks that a lost vault is restored.
    const vaults = new Set((await opened.store.listVaults()).map(({ id }) => id))
    const found = await opened.store.listItems({ type: 'host' })
    await opened.driver.close()
    return found.filter(({ vaultId }) => vaults.has(vaultId)).length
  }
  return { blocks: readFileSync(whole).length / BLOCK, left }
}

test('whichever block of a database is lost, only the hosts of its page are lost', { timeout: 60_000 }, async () => {
  const { blocks, left } = await crashed()
  for (let block = 0; block < blocks; block++) {
    // Block 3, for example, covers the bytes from 12,288 up to 16,384. `fill` changes only the
    // buffer that was just read. Of the 50 hosts, at least 43 must remain, even if the block held
    // the vault or the header.
    const found = await left((bytes) => bytes.fill(0, block * BLOCK, (block + 1) * BLOCK))
    expect(found, `block ${block}`).toBeGreaterThanOrEqual(IN_FILE + IN_JOURNAL - HOSTS_OF_A_PAGE)
  }
})

test('a database without a journal that has lost its beginning is read', async () => {
  const { left } = await crashed()
  // Without the journal, only the 40 hosts of the file can be found, so at least 33 must remain.
  expect(await left((bytes) => bytes.fill(0, 0, BLOCK), false)).toBeGreaterThanOrEqual(IN_FILE - HOSTS_OF_A_PAGE)
})

test('of a database that has lost its end, the rest is read', async () => {
  const { blocks, left } = await crashed()
  const counts = []
  // Part 0 leaves an empty file, which must not make `salvage` throw. The cut need not fall on a
  // page boundary.
  for (const part of [0, 0.3, 0.6, 0.9]) counts.push(await left((bytes) => bytes.subarray(0, part * blocks * BLOCK)))
  // A longer remainder must never yield fewer hosts than a shorter one. The comparison function is
  // needed because `toSorted` otherwise compares numbers as text.
  expect(counts).toEqual(counts.toSorted((a, b) => a - b))
  expect(counts.at(-1)).toBeGreaterThan(IN_FILE / 2)
})
