/*
 * Checks how the SQLite driver orders calls, scopes transactions and reports errors. Each test
 * opens its own in-memory table of unique numbers, so the rows left at the end show which writes
 * were kept. Several calls are deliberately started without being awaited: the assertions depend
 * on the order in which they are queued, so an added `await` can change what a test proves.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openNodeSqlite } from './driver.ts'
import type { SqlHandle } from './types.ts'

async function openNumbers() {
  const driver = openNodeSqlite(':memory:')
  await driver.exec('CREATE TABLE numbers (n INTEGER PRIMARY KEY)')
  // Inside a transaction body, pass its handle: the default one is refused there with
  // STORE_TX_OUTER.
  const add = (n: number, sql: SqlHandle = driver) => sql.run('INSERT INTO numbers VALUES (?)', [n])
  const all = async () => (await driver.all<{ n: number }>('SELECT n FROM numbers ORDER BY n')).map(({ n }) => n)
  return { driver, add, all }
}

test('a transaction has exclusive access, and a failure rolls back only that transaction', async () => {
  const { driver, add, all } = await openNumbers()
  const order: string[] = []
  const failing = driver.transaction(async (tx) => {
    await add(1, tx)
    await new Promise((resolve) => setTimeout(resolve, 5))
    order.push('body')
    throw new Error('no')
  })
  // Called outside the body, so it is queued rather than refused. The pause of 5 ms in the body
  // would let it slip in if access were not exclusive.
  const after = add(2).then(() => order.push('after'))
  await expect(failing).rejects.toThrow('no')
  await after
  expect(order).toEqual(['body', 'after'])
  expect(await all()).toEqual([2])
})

test('a nested transaction can be rolled back alone', async () => {
  const { driver, add, all } = await openNumbers()
  await driver.transaction(async (tx) => {
    await add(1, tx)
    // Started together, but `tx` runs them one after another. For 20, the second insert repeats
    // the 1 from above and fails, so its savepoint takes back 20 too, while 10, 11, 30 and 31
    // stay.
    const attempts = [10, 20, 30].map((n) =>
      tx.transaction(async (inner) => {
        await add(n, inner)
        await add(n === 20 ? 1 : n + 1, inner)
      }),
    )
    expect((await Promise.allSettled(attempts)).map(({ status }) => status)).toEqual([
      'fulfilled',
      'rejected',
      'fulfilled',
    ])
  })
  expect(await all()).toEqual([1, 10, 11, 30, 31])
})

test('using an outer handle within a transaction is refused, because it would wait forever', async () => {
  const { driver, add, all } = await openNumbers()
  const outer = expect.objectContaining({ code: 'STORE_TX_OUTER' })
  let leaked: SqlHandle = driver
  let later: Promise<unknown> = Promise.resolve()
  await driver.transaction(async (tx) => {
    leaked = tx
    await expect(add(1)).rejects.toThrow(outer)
    await tx.transaction((inner) => add(2, inner))
    await tx.transaction(() => expect(add(3, tx)).rejects.toThrow(outer))
    // The timer inherits the async context of the body, but by then that scope has ended. Only
    // open scopes cause a refusal, so 4 is stored.
    later = new Promise((resolve) => setTimeout(resolve, 5)).then(() => add(4))
  })
  await later
  expect(await all()).toEqual([2, 4])
  await expect(add(5, leaked)).rejects.toMatchObject({ code: 'STORE_TX_ENDED' })
})

test('the code after an awaited call runs before the next call starts', async () => {
  const { driver, add } = await openNumbers()
  const order: string[] = []
  const first = async () => {
    await driver.transaction((tx) => add(1, tx))
    order.push('cache of the first')
  }
  await Promise.all([first(), driver.transaction(async () => void order.push('second'))])
  expect(order).toEqual(['cache of the first', 'second'])
})

test('closing waits for earlier calls and refuses later ones', async () => {
  const { driver, add, all } = await openNumbers()
  // Registered in advance, because the driver may yield to the event loop, and an unhandled rejection would fail the
  // run.
  const refused = expect(add(1).then(all)).rejects.toMatchObject({ code: 'STORE_DRIVER_CLOSED' })
  // Queued behind the insert of 1 and before `close()`, so it still runs and sees that row.
  const read = all()
  const closed = driver.close()
  await expect(add(2)).rejects.toMatchObject({ code: 'STORE_DRIVER_CLOSED' })
  expect(await read).toEqual([1])
  await closed
  await driver.close()
  await refused
})

test("errors have SQLite's own codes", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, 'text.db'), 'x'.repeat(4096))
  expect(() => openNodeSqlite(join(folder, 'missing', 'a.db'))).toThrow(
    expect.objectContaining({ code: 'SQLITE_CANTOPEN' }),
  )
  expect(() => openNodeSqlite(join(folder, 'text.db'))).toThrow(expect.objectContaining({ code: 'SQLITE_NOTADB' }))
  const { add } = await openNumbers()
  await add(1)
  // SQLite reports the extended code 1555 for a repeated primary key; its low byte, 19, gives
  // CONSTRAINT.
  await expect(add(1)).rejects.toMatchObject({ code: 'SQLITE_CONSTRAINT' })
})
