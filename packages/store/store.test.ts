/*
 * Runs the store and its SQLite driver against real database files in a temporary folder, with
 * real encryption. A test opens a database under a new id, so tests share the key and the vault id
 * but no rows. Reopening closes the driver and opens the same file again, so that later reads come
 * from the disk and not from records in memory. Two helpers go around the store to write or read
 * the sealed content of a row, which imitates data of other versions or damage. The journal and
 * file size tests use the driver alone, and the last one holds back the disk itself.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { utf8 } from '#core-model/bytes'
import type { Vault } from '#core-model/records/entities'
import type { Host } from '#core-model/hosts/hosts'
import { newId } from '#core-model/ids'
import { createSodiumProvider } from '#crypto/sodium'
import { hostIn } from '../../test/profile/records.ts'
import { watchLog } from '../../test/system/log.ts'
import { openNodeSqlite } from './driver.ts'
import { RowSeal } from './row-seal.ts'
import { Store } from './store.ts'
import type { ChangeEvent } from './types.ts'

const crypto = await createSodiumProvider()
const folder = mkdtempSync(join(tmpdir(), 'velmarch-store-'))
afterAll(() => rmSync(folder, { recursive: true }))

const key = crypto.randomBytes(32)
/**
 * Has the same key as the stores below, so tests can seal and open row contents that a store will
 * accept.
 */
const rows = new RowSeal(crypto, key)
/**
 * Gives the same key for any name. Opening a store calls `set` only if `get` finds no key, so an
 * attempt to replace the existing key would fail the test.
 */
const secrets = { get: async () => key, set: () => Promise.reject(new Error('the key is there')) }
const vaultId = newId()

/**
 * A reopened store's first driver is closed twice, by `reopen` and again when the test ends, so
 * `close` has to accept a second call.
 */
async function openStore(name = newId()) {
  const driver = openNodeSqlite(join(folder, name))
  onTestFinished(() => driver.close())
  const store = await Store.open({ driver, secrets, crypto, profileId: 'default' })
  const events: ChangeEvent[] = []
  store.onChange((event) => events.push(event))
  const reopen = async () => {
    await driver.close()
    return openStore(name)
  }
  /** Writes content into a row that this version would not write. */
  const overwrite = (id: string, content: unknown) =>
    driver.run('UPDATE items SET enc = ? WHERE id = ?', [rows.sealJson('host', id, content), id])
  const contentOf = async (id: string) => {
    const row = await driver.get<{ enc: Uint8Array }>('SELECT enc FROM items WHERE id = ?', [id])
    return row && rows.openJson('host', id, row.enc)
  }
  return { name, driver, store, events, reopen, overwrite, contentOf }
}

/**
 * Overrides come last, so a test can also build an invalid host, for example with an empty label.
 */
const host = (fields: Partial<Host> = {}): Host => ({
  id: newId(),
  vaultId,
  type: 'host',
  createdAt: 1,
  updatedAt: 2,
  label: 'Mail relay',
  address: 'relay.example.org',
  parentGroupId: null,
  tagIds: [],
  notes: '',
  config: {},
  ...fields,
})

/**
 * Only two tests save this vault. The others save hosts under its id without a vault row, which
 * the store accepts.
 */
const vault: Vault = {
  id: vaultId,
  kind: 'team',
  name: 'Operations vault',
  teamId: newId(),
  permission: 'owner',
  keyVersion: 1,
  loggingEnabled: false,
  rotationRequired: false,
}

test('a value can be read beside an open transaction, as it was committed or is being set', async () => {
  const { store } = await openStore()
  await store.meta.set('sync.last', 'before')
  // `changed` tells that the transaction has written its value, `ended` lets it commit. Between
  // the two it is certainly open.
  const [changed, ended] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const transaction = store.transaction(async (inner) => {
    await inner.meta.set('sync.last', 'after')
    expect(await inner.meta.peek('sync.last')).toBe('after')
    changed.resolve()
    await ended.promise
  })
  await changed.promise
  // This read must not queue behind the transaction, which cannot end before `ended` is resolved
  // further down. Waiting here would be a deadlock.
  expect(await store.meta.peek('sync.last')).toBe('before')
  // Deliberately not awaited: the write cannot finish while the transaction is open. The read that
  // follows must give the value being set, not the missing one in the database.
  const setting = store.meta.set('sync.account', 'new')
  const read = store.meta.peek('sync.account')
  ended.resolve()
  // The order counts: 'sync.last' is read only after `read` has resolved, and by then the
  // transaction must have committed.
  expect([await read, await store.meta.peek('sync.last')]).toEqual(['new', 'after'])
  await Promise.all([transaction, setting])
})

test('stored data survives a restart, and no file contains plain text', async () => {
  const { name, store, reopen } = await openStore()
  const saved = host({ config: { username: 'postmaster', password: 'correct horse', env: { STAGE: 'prod' } } })
  await store.upsertVault(vault)
  await store.putVaultKey(vaultId, 1, utf8('thirty-two bytes of a vault key!'))
  await store.putItem(saved)
  await store.secrets.set('ai.apiKey', 'sk-abcdefgh')
  await store.meta.set('lock.state', { attempts: 'seventeen' })
  await store.logChunks.put('log', 0, utf8('$ cat letter.txt'))

  const readableTexts = [
    'Mail relay',
    'relay.example',
    'postmaster',
    'horse',
    'prod',
    'Operations',
    'thirty-two',
    'sk-abc',
  ]
  // Files are matched by prefix, so the journal and other files that SQLite puts beside the
  // database are searched too.
  const found = () =>
    readdirSync(folder)
      .filter((file) => file.startsWith(name))
      .flatMap((file) => {
        const bytes = readFileSync(join(folder, file))
        return [...readableTexts, 'seventeen', 'letter'].filter((text) => bytes.includes(text))
      })
  // Ids are stored in plain text. Finding this one proves that the journal holds the record,
  // without which an empty search result would mean nothing.
  expect(readFileSync(join(folder, `${name}-wal`)).includes(saved.id)).toBe(true)
  expect(found()).toEqual([])

  const again = await reopen()
  expect(found()).toEqual([])
  expect(await again.store.listVaults()).toEqual([vault])
  expect(await again.store.getVaultKeys(vaultId)).toEqual(new Map([[1, utf8('thirty-two bytes of a vault key!')]]))
  expect(await again.store.listItems({ type: 'host' })).toEqual([
    { ...saved, revision: 0, dirty: true, localOnly: false },
  ])
  expect(await again.store.secrets.get('ai.apiKey')).toBe('sk-abcdefgh')
})

test('a record has one waiting change, which a newer one replaces', async () => {
  const { store } = await openStore()
  const [saved, other] = [host(), host()]
  // The other record's change also waits in the outbox, so it is filtered out.
  const waiting = async () => (await store.outbox.peek(10)).filter(({ itemId }) => itemId === saved.id)
  await store.putItem(saved)
  await store.putItem(other)
  const [first] = await waiting()
  expect(first).toMatchObject({ op: 'upsert', baseRevision: 0, attempts: 0 })

  // A version that comes from sync makes the record clean at revision 7, but leaves the waiting
  // local change exactly as it was.
  await store.putItem(saved, { fromSync: { revision: 7 } })
  expect(await store.getItem(saved.id)).toMatchObject({ revision: 7, dirty: false })
  expect(await waiting()).toEqual([first])

  // Records a failed attempt, so that the zero attempts and the empty error below show that a
  // replacement resets them.
  await store.outbox.fail(first!.seq, 'offline')
  await store.deleteItem(saved.id)
  const [deletion] = await waiting()
  // The deletion takes over the place of the first change in the queue, but is based on revision
  // 7, which arrived in between.
  expect(deletion).toMatchObject({ seq: first!.seq, op: 'delete', baseRevision: 7, attempts: 0, lastError: null })
  // It is another operation, so it needs a key of its own: with the old one it could pass for a
  // repetition of the upsert.
  expect(deletion!.idemKey).not.toBe(first!.idemKey)
  expect(await store.getItem(saved.id)).toBeUndefined()
  expect(await store.listTombstones('host')).toMatchObject([{ id: saved.id, vaultId, revision: 7, dirty: true }])

  // Saving a deleted record again continues from the revision of its tombstone: the base is 7, not
  // 0.
  await store.putItem(saved)
  expect(await waiting()).toMatchObject([{ seq: first!.seq, op: 'upsert', baseRevision: 7 }])
  // One call with far more numbers than SQLite's default limit of 32,766 parameters for a
  // statement. Numbers without a waiting change are ignored.
  await store.outbox.ack(Array.from({ length: 100_000 }, (_, seq) => seq))
  expect(await store.outbox.peek(10)).toEqual([])
})

test('a record that becomes local is never pushed, nor are its waiting changes', async () => {
  const { store } = await openStore()
  const saved = host()
  await store.putItem(saved)
  // Becoming local also removes the change that the first save left in the outbox.
  await store.putItem(saved, { localOnly: true })
  // Saved without the option, the record stays local: the mark is kept until told otherwise.
  await store.putItem({ ...saved, label: 'again' })
  expect(await store.getItem(saved.id)).toMatchObject({ label: 'again', localOnly: true, dirty: false })
  await store.deleteItem(saved.id)
  expect(await store.outbox.peek(10)).toEqual([])
})

test('what an earlier version stored beyond the limits of today is cut, not lost', async () => {
  const { store, reopen, overwrite } = await openStore()
  const saved = host()
  await store.putItem(saved)
  const notify = (length: number, count: number) => Array.from({ length: count }, () => 'x'.repeat(length))
  // Sealed directly, because this content exceeds the limits: the label is cut from 1000 to 256
  // characters, and 100 entries of 100 characters become 16 of 32.
  await overwrite(saved.id, { ...saved, label: 'x'.repeat(1000), config: { notify: notify(100, 100) } })
  const again = await reopen()
  const cut = { ...saved, label: 'x'.repeat(256), config: { notify: notify(32, 16) } }
  expect(await again.store.listItems({ type: 'host' })).toMatchObject([cut])
  // This is what other devices get.
  expect(await again.store.getWhole(saved.id)).toMatchObject({ entity: cut })
})

test('fields of a newer version survive a save, settings of an earlier one do not', async () => {
  const log = watchLog()
  const { store, reopen, overwrite } = await openStore()
  const saved = host({ seq: 5 })
  // An earlier version may have stored what is now refused as too deep when it comes from elsewhere.
  const shiny: unknown = JSON.parse(`${'['.repeat(300)}${']'.repeat(300)}`)
  // One setting of each kind: `username` is known, `telnetPassword` is retired, and `shiny` is
  // unknown to this version.
  const config = { username: 'root', telnetPassword: 'old', shiny }
  await store.putItem(saved)
  await overwrite(saved.id, { ...saved, seq: 12, big: 'x'.repeat(65_536), colour: 'red', config })

  const again = await reopen()
  expect(await again.store.itemsWithRetiredConfig()).toEqual([saved.id])
  const meta = { revision: 0, dirty: true, localOnly: false }
  // The reader gets only what this version knows. Unknown fields stay in the row, and the retired
  // setting is left out.
  expect(await again.store.getItem(saved.id)).toEqual({ ...saved, seq: 12, config: { username: 'root' }, ...meta })

  // The caller passes `seq` 5, but the row keeps its 12. `colour` and `shiny` are carried over
  // from the stored content, although the caller never saw them.
  await again.store.putItem({ ...saved, config: { username: 'admin' } })
  expect(await again.contentOf(saved.id)).toEqual({
    ...saved,
    seq: 12,
    colour: 'red',
    config: { username: 'admin', shiny },
  })
  expect(await again.store.itemsWithRetiredConfig()).toEqual([])
  expect(log.map(({ attrs }) => attrs)).toEqual([{ type: 'host', id: saved.id, field: 'big' }])
})

test('a row that cannot be read is logged and skipped, and can be saved again', async () => {
  const log = watchLog()
  const { store, driver, reopen, overwrite } = await openStore()
  const [moved, foreign, neighbour] = [host(), host(), host()]
  await store.putItems([moved, foreign, neighbour].map((entity) => ({ entity })))
  // The content is bound to the id of its row, so the neighbour's content cannot be opened in this
  // one, even with the right key.
  await driver.run('UPDATE items SET enc = (SELECT enc FROM items WHERE id = ?) WHERE id = ?', [neighbour.id, moved.id])
  // This row can be decrypted, but an empty label breaks the rules. Its `$checked` value must not
  // spare it the check.
  await overwrite(foreign.id, { ...foreign, label: '', $checked: 'by the rules of another version' })

  const again = await reopen()
  expect((await again.store.listItems({ type: 'host' })).map(({ id }) => id)).toEqual([neighbour.id])
  expect(log).toMatchObject([moved, foreign].map(({ id }) => ({ level: 'error', attrs: { id } })))
  // A save does not depend on the old content being readable. The list then has two hosts, `moved`
  // and `neighbour`.
  await again.store.putItem(moved)
  expect(await again.store.listItems({ type: 'host' })).toHaveLength(2)
})

test('a wrong key is distinguished from a damaged row', async () => {
  watchLog()
  const { store, driver } = await openStore()
  // Gives the next opening something to decrypt. Without any row, a wrong key could not be
  // noticed.
  await store.upsertVault(vault)
  const wrong = { ...secrets, get: async () => crypto.randomBytes(32) }
  await expect(Store.open({ driver, secrets: wrong, crypto, profileId: 'default' })).rejects.toMatchObject({
    code: 'CRYPTO_DECRYPT_FAILED',
  })
})

test('a transaction commits records and secrets together, and emits one event', async () => {
  const { store, events } = await openStore()
  const [first, second, refused] = [host(), host(), host()]
  await store.transaction(async (all) => {
    await all.putItem(first)
    await all.secrets.set(`cred:${first.id}`, 'secret')
    expect(await all.listItems({ type: 'host' })).toHaveLength(1)
    // The outer store answers from its memory, which changes only at the commit.
    expect(await store.listItems({ type: 'host' })).toHaveLength(0)
    // Using the store itself would wait forever.
    await expect(store.putItem(second)).rejects.toMatchObject({ code: 'STORE_TX_OUTER' })

    // The nested part sees its own deletion and its own record, then throws. All three changes
    // must vanish, while the outer transaction goes on.
    const attempt = all.transaction(async (one) => {
      await one.secrets.set(`cred:${refused.id}`, 'secret')
      await one.putItem(refused)
      await one.deleteItem(first.id)
      expect(await one.listItems()).toMatchObject([{ id: refused.id }])
      throw new Error('refused')
    })
    await expect(attempt).rejects.toThrow('refused')
    await all.putItem(second)
  })
  // One event for the whole transaction, in the order of the saves. Neither the refused record nor
  // the undone deletion appears.
  expect(events).toEqual([{ types: ['host'], ids: [first.id, second.id] }])
  expect((await store.listItems({ type: 'host' })).map(({ id }) => id)).toEqual([first.id, second.id])
  expect([await store.secrets.get(`cred:${first.id}`), await store.secrets.get(`cred:${refused.id}`)]).toEqual([
    'secret',
    null,
  ])
})

test('a failed batch leaves no row, no record in memory, and no event', async () => {
  const { store, events, reopen } = await openStore()
  const kept = host()
  await store.putItem(kept)
  // Empties the same array that the listener pushes to, so only later events count.
  events.length = 0
  // The valid entry comes first, so it has already been written when the second fails and has to
  // be rolled back. The deletions below follow the same pattern.
  await expect(store.putItems([{ entity: host() }, { entity: host({ label: '' }) }])).rejects.toThrow('label')
  await expect(store.deleteItems([{ id: kept.id }, { id: newId() }])).rejects.toMatchObject({
    code: 'STORE_ITEM_NOT_FOUND',
  })
  // A deletion from sync may concern a record that was never here. Unlike a local one it does not
  // throw, and as no record changes, there is no event.
  await store.deleteItem(newId(), { fromSync: { revision: 3 } })
  expect(events).toEqual([])
  expect(await store.listItems({ type: 'host' })).toMatchObject([{ id: kept.id }])
  expect(await (await reopen()).store.listItems({ type: 'host' })).toMatchObject([{ id: kept.id }])
})

test('a record that is deleted while the library is being read stays deleted', async () => {
  const { store, reopen } = await openStore()
  const entries = Array.from({ length: 1000 }, () => ({ entity: host() }))
  await store.putItems(entries)
  const { store: again } = await reopen()
  // Every third record, starting with the first: 334 of 1000, which leaves 666.
  const deletions = entries.filter((_, index) => index % 3 === 0).map(({ entity }) => again.deleteItem(entity.id))
  // The library is read in pages, and deletions can run between them. A record from a page must
  // not return to memory after its deletion.
  await Promise.all([again.listItems({ type: 'host' }), ...deletions])
  expect(await again.listItems({ type: 'host' })).toHaveLength(1000 - deletions.length)
})

test('records in memory are immutable, and share no objects with the caller that saved them', async () => {
  const { store } = await openStore()
  const saved = host({ config: { env: { STAGE: 'prod' } } })
  await store.putItem(saved)
  // Changes the caller's object after the save. Were it shared, the record in memory would lose
  // its `env`.
  saved.config.env = {}
  const [record] = await store.listItems({ type: 'host' })
  expect(record?.config.env).toEqual({ STAGE: 'prod' })
  // `Object.assign` throws when it writes to a frozen object. If `env` were missing, the empty
  // object would take the value and the test would fail.
  expect(() => Object.assign(record?.config.env ?? {}, { STAGE: 'dev' })).toThrow(TypeError)
})

test('a listener that throws does not affect others', async () => {
  watchLog()
  const { store, events } = await openStore()
  // Registered between two working listeners, so that one is called before it and one after.
  store.onChange(() => {
    throw new Error('no')
  })
  const heard: ChangeEvent[] = []
  const stop = store.onChange((event) => heard.push(event))
  await store.putItem(host())
  stop()
  await store.putItem(host())
  expect([events.length, heard.length]).toEqual([2, 1])
})

/** Counts from the call on. Each restart adds one to a field of the journal's header. */
function journalRestarts(path: string): () => number {
  const field = () => readFileSync(`${path}-wal`).readUInt32BE(16)
  // Only the difference to this first reading means anything. The journal must already exist, so
  // callers write something first.
  const first = field()
  return () => field() - first
}

test('the journal is written back and restarted without blocking the event loop', async () => {
  const path = join(folder, newId())
  const driver = openNodeSqlite(path, 10)
  onTestFinished(() => driver.close())
  await driver.exec("CREATE TABLE texts (text TEXT); INSERT INTO texts VALUES ('written back')")
  // Nothing else is written here: the first write after a restart waits for the disk.
  await expect.poll(journalRestarts(path)).toBe(1)
  // The driver does not encrypt, so the text can be found in the main file once the journal has
  // been written back.
  expect(readFileSync(path).includes('written back')).toBe(true)
})

test('the journal restarts even if writes never pause', async () => {
  const path = join(folder, newId())
  const driver = openNodeSqlite(path, 10)
  onTestFinished(() => driver.close())
  await driver.exec('CREATE TABLE counts (count INTEGER); INSERT INTO counts VALUES (0)')
  const restarts = journalRestarts(path)
  let isWriting = true
  // Runs beside the polling, and each update starts as soon as the last has resolved, so the
  // journal gets no pause. The loop is ended in `finally`, also when polling fails.
  const writing = (async () => {
    while (isWriting) await driver.run('UPDATE counts SET count = count + 1')
  })()
  await expect
    .poll(restarts)
    .toBeGreaterThan(1)
    .finally(() => (isWriting = false))
  await writing
})

test.each(['NONE', 'INCREMENTAL'])('deleted data leaves the file (auto_vacuum = %s)', async (mode) => {
  const path = join(folder, newId())
  const earlier = new DatabaseSync(path)
  earlier.exec(`PRAGMA auto_vacuum = ${mode}; PRAGMA journal_mode = WAL; CREATE TABLE logs (id INTEGER, log BLOB)`)
  earlier.exec('INSERT INTO logs VALUES (1, zeroblob(40000000)), (2, zeroblob(1000000))')
  earlier.close()
  const driver = openNodeSqlite(path, 10)
  onTestFinished(() => driver.close())
  await driver.exec('DELETE FROM logs WHERE id = 1')
  // The file shrinks some time after the deletion has resolved, hence the polling. Of about 41 MB
  // only 1 MB is still in use, well below the limit.
  await expect.poll(() => statSync(path).size).toBeLessThan(10_000_000)
  expect(await driver.all('SELECT id, length(log) AS size FROM logs')).toEqual([{ id: 2, size: 1_000_000 }])
})

test('a write resolves only when it is on the disk, without blocking others', async () => {
  const { store } = await openStore()
  await using anyFile = await open(import.meta.filename)
  const disk = Promise.withResolvers<void>()
  // Node does not export the class, so its prototype is taken from an open file. A spy there
  // reaches every file handle of the process, including those opened by the driver.
  const files: FileHandle = Object.getPrototypeOf(anyFile)
  // Every flush now waits until `disk` is resolved, as if the disk were slow.
  const datasync = vi.spyOn(files, 'datasync').mockReturnValue(disk.promise)
  onTestFinished(() => datasync.mockRestore())
  const host = hostIn({ id: vaultId })
  const hasEnded = vi.fn()
  const writes = [store.putItem(host), store.secrets.set('ai.apiKey', 'secret')].map((write) => write.then(hasEnded))
  // Only once a flush has begun does it mean something that the writes have not ended.
  await expect.poll(() => datasync).toHaveBeenCalled()
  // Log chunks do not wait for the disk, so this resolves while both other writes are still held
  // back.
  await store.logChunks.put('log', 0, utf8('output'))
  // Both changes are already committed and visible to readers. Just the promises of their writers
  // wait.
  expect([(await store.getItem(host.id))?.id, await store.secrets.get('ai.apiKey')]).toEqual([host.id, 'secret'])
  expect(hasEnded).not.toHaveBeenCalled()
  disk.resolve()
  await Promise.all(writes)
})
