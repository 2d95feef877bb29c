/*
 * Runs the sync endpoints against a started server, through the same API client that devices use.
 * Most tests sign in one person on two devices, push changes from one and check what the other
 * pulls, carrying revisions and cursors from each response into the next request. Time passes only
 * through `advance`, and expired data goes when `sweepOld` is called, so the tests on deletions
 * decide themselves when a cursor becomes too old.
 */
import { join as pathOf } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test } from 'vitest'
import type { SyncPushChange, SyncPushResult } from '#contract/api/sync'
import { DAY_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { createApiClient } from '#sync/client/api-client'
import { createSignedTeam, join, share } from '../../test/servers/signed-team.ts'
import { startHostileProxy } from '../../test/servers/hostile-proxy.ts'
import { type Person, signInAgain, signUp, startAccountServer } from '../../test/servers/account-server.ts'

/**
 * A base revision of '0' suits an item that is not stored yet. For a stored one it is a conflict,
 * as assigned revisions are above 0, so later changes must pass the revision from the last result.
 */
const changeIn = (person: Person, fields: Partial<SyncPushChange> = {}): SyncPushChange => ({
  id: newId(),
  vaultId: person.vault.id,
  type: 'host',
  baseRevision: '0',
  keyVersion: 1,
  deleted: false,
  data: 'c2VhbGVk',
  ...fields,
})
/**
 * Each call gets a new idempotency key unless one is passed. With a repeated key, the server would
 * return the earlier results instead of storing the items again.
 */
const push = async ({ api }: Person, changes: SyncPushChange[], idempotencyKey = newId()) =>
  (await api['sync.push']({ body: { idempotencyKey, changes } })).results
const pull = ({ api, vault }: Person, cursor = '0', limit?: number) =>
  api['sync.pull']({ body: { cursors: { [vault.id]: cursor }, limit } })

/**
 * Both devices belong to the same account and see the same vault, so `ada.vault.id` and
 * `other.vault.id` are interchangeable in the tests.
 */
async function twoDevices() {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  return { server, ada, other: await signInAgain(server, ada) }
}

test('one device pulls, page by page, what the other has pushed', async () => {
  const { ada, other } = await twoDevices()
  const changes = Array.from({ length: 5 }, () => changeIn(ada))
  const results = await push(ada, changes)
  expect(results.map(({ status }) => status)).toEqual(Array(5).fill('ok'))

  const seen: string[] = []
  let cursor = '0'
  // With a limit of 2, the five items arrive as pages of 2, 2 and 1. Only the last page finds no
  // further row and ends the loop.
  for (let hasMore = true; hasMore;) {
    const page = await pull(other, cursor, 2)
    expect(page.items.length).toBeLessThanOrEqual(2)
    seen.push(...page.items.map(({ id }) => id))
    cursor = page.cursors[other.vault.id]!
    hasMore = page.hasMore
  }
  // The order is that of the batch, because each stored change gets a higher revision than the one
  // before and `pull` sorts by revision.
  expect(seen).toEqual(changes.map(({ id }) => id))
  // A pull without news returns the very same cursor, so a device can repeat it at no cost.
  expect(await pull(other, cursor)).toMatchObject({ items: [], cursors: { [other.vault.id]: cursor }, hasMore: false })

  // The deletion moves the item to a new revision above the cursor, so it is the only row that
  // comes back. `writtenBy` names the account, which both devices share.
  await push(other, [changeIn(ada, { id: seen[0]!, baseRevision: results[0]!.revision, deleted: true, data: null })])
  expect((await pull(ada, cursor)).items).toMatchObject([
    { id: seen[0], deleted: true, data: null, writtenBy: ada.userId },
  ])
})

test.each([false, true])('large items are sent on separate pages, deleted: %s', async (deleted) => {
  const { ada, other } = await twoDevices()
  // 24 of these make 8,388,624 characters, 16 more than `ANSWER_MAX_LENGTH`. The first page
  // therefore ends after 23 of the 40 items, and the other 17 fit on the second. Deleted items
  // carry the same data in another column, which must count as well.
  const data = 'x'.repeat(349_526)
  for (let batch = 0; batch < 2; batch++)
    await push(
      ada,
      Array.from({ length: 20 }, () => changeIn(ada, { data, deleted })),
    )
  const first = await pull(other)
  expect(first).toMatchObject({ hasMore: true })
  expect(first.items.length).toBe(23)
  expect((await pull(other, first.cursors[ada.vault.id])).items.length).toBe(17)
})

test('an edit of an old version is a conflict: it stores nothing and returns the newer version', async () => {
  const { ada, other } = await twoDevices()
  const item = changeIn(ada)
  const [first] = await push(ada, [item])
  const [second] = await push(other, [{ ...item, baseRevision: first!.revision, data: 'bmV3' }])
  const late = { ...item, baseRevision: first!.revision }
  // A deletion must not win over a newer edit either, so both kinds of change are tried with the
  // outdated revision.
  for (const change of [late, { ...late, deleted: true, data: null }])
    expect(await push(ada, [change])).toEqual([
      {
        id: item.id,
        status: 'conflict',
        revision: second!.revision,
        server: expect.objectContaining({ data: 'bmV3', revision: second!.revision }),
      },
    ])
  expect((await pull(ada)).items).toMatchObject([{ data: 'bmV3' }])
})

test('a batch whose response was lost is stored once, and its conflicts are checked again', async () => {
  const { server, ada, other } = await twoDevices()
  const [fresh, stale] = [changeIn(ada), changeIn(ada)]
  // The other device stores this item first, so the first attempt below, with its base revision of
  // '0', meets a conflict.
  const [theirs] = await push(other, [stale])
  const proxy = await startHostileProxy(server.url)
  const answers: SyncPushResult[][] = []
  const restore = proxy.on('sync.push', async (_, forward) => {
    // The server handles the batch, and only its answer is withheld from the device. The answer is
    // kept here to compare the retry with it.
    answers.push((await forward()).body.results)
    return undefined
  })
  // The token is the same, so the retry without the proxy comes from the same account and device.
  // Remembered batches are looked up by these two and the key.
  const behindProxy = { ...ada, api: createApiClient({ baseUrl: proxy.url, getToken: () => ada.token }) }
  const key = newId()
  await expect(push(behindProxy, [fresh, stale], key)).rejects.toMatchObject({ code: 'NETWORK' })
  restore()
  const [ok, conflict] = answers[0]!
  expect([ok!.status, conflict!.status]).toEqual(['ok', 'conflict'])

  // Encrypted again, as devices do, after a restart of the server and a change from another device.
  await server.restart()
  await push(other, [{ ...fresh, baseRevision: ok!.revision, data: 'b3RoZXI' }])
  const retried = await push(
    ada,
    [
      { ...fresh, data: 'YWdhaW4' },
      { ...stale, baseRevision: theirs!.revision },
    ],
    key,
  )
  // The first result comes back although the item has changed since. Without the remembered
  // revision this would be a conflict, and 'YWdhaW4' must not replace what the other device wrote.
  expect(retried[0]).toEqual(ok)
  // Conflicts are not remembered with the key, so this change is compared again and now has the
  // right base revision.
  expect(retried[1]!.status).toBe('ok')
  const items = new Map((await pull(ada)).items.map(({ id, data }) => [id, data]))
  expect(items).toEqual(
    new Map([
      [fresh.id, 'b3RoZXI'],
      [stale.id, stale.data],
    ]),
  )
})

test('a batch is refused as a whole, and the error names the vaults that caused it', async () => {
  const { server, ada } = await twoDevices()
  const bob = await signUp(server, 'bob')
  const cases = [
    [changeIn(bob), 'NOT_FOUND', bob.vault.id],
    [changeIn(ada, { keyVersion: 2 }), 'CONFLICT', ada.vault.id],
  ] as const
  // The first change of each batch would be accepted alone, so the empty pull at the end shows
  // that it was not stored either.
  for (const [change, code, vaultId] of cases)
    await expect(push(ada, [changeIn(ada), change])).rejects.toMatchObject({
      code,
      details: { details: { vaultIds: [vaultId] } },
    })
  await expect(push(ada, [changeIn(ada, { keyVersion: 0 })])).rejects.toMatchObject({ code: 'STALE_KEY_VERSION' })
  // This refusal comes only while the second change is being stored, after the first has been
  // written. The write of the first must be undone for the pull to stay empty.
  const empty = [changeIn(ada), changeIn(ada, { data: null })]
  await expect(push(ada, empty)).rejects.toMatchObject({ code: 'VALIDATION' })
  expect((await pull(ada)).items).toEqual([])
  // Somebody else's vault is skipped.
  expect((await bob.api['sync.pull']({ body: { cursors: { [ada.vault.id]: '0' } } })).cursors).toEqual({})
})

test('an item keeps its type, on which policies and the audit log of a team rely', async () => {
  const { ada } = await twoDevices()
  const host = changeIn(ada)
  const [stored] = await push(ada, [host])
  // The base revision is the current one. Otherwise the change would end as a conflict before the
  // types are compared.
  const disguised = { ...host, type: 'command_history', baseRevision: stored!.revision }
  for (const change of [disguised, { ...disguised, deleted: true, data: null }])
    await expect(push(ada, [change])).rejects.toMatchObject({ code: 'VALIDATION' })
  expect((await pull(ada)).items).toMatchObject([{ type: 'host', deleted: false }])
})

test('a device that missed deletions that are no longer stored starts again, but one that is still reading goes on', async () => {
  const { server, ada, other } = await twoDevices()
  const [gone, kept, last] = [changeIn(ada), changeIn(ada), changeIn(ada)]
  const [first] = await push(ada, [gone])
  const cursor = (await pull(other)).cursors[ada.vault.id]!
  await push(ada, [kept])
  await push(ada, [{ ...gone, baseRevision: first!.revision, deleted: true, data: null }])
  // This cursor already includes the deletion of `gone`. It stands exactly at the floor that the
  // sweep sets later, and only cursors below the floor can expire.
  const upToDate = (await pull(ada)).cursors[ada.vault.id]!
  await push(ada, [last])

  // One day more than deletions are kept. The sweep removes the row of `gone` and raises the
  // vault's floor to the revision of that deletion.
  server.advance(91 * DAY_MS)
  server.sweepOld()
  await expect(pull(other, cursor)).rejects.toMatchObject({
    code: 'CURSOR_EXPIRED',
    details: { status: 410, details: { vaultIds: [ada.vault.id] } },
  })
  expect((await pull(ada, upToDate)).items).toMatchObject([{ id: last.id }])

  // The first page ends at `kept`, below the floor. Its cursor also holds the current floor, which
  // tells the server that this device started after the cleanup and missed nothing.
  const page = await pull(other, '0', 1)
  expect(page).toMatchObject({ items: [{ id: kept.id }], hasMore: true })
  expect((await pull(other, page.cursors[ada.vault.id])).items).toMatchObject([{ id: last.id }])
})

test('thousands of old deletions are forgotten in parts', async () => {
  const { server, ada } = await twoDevices()
  const database = new DatabaseSync(pathOf(server.data, 'velmarch.db'))
  onTestFinished(() => database.close())
  // Rows without data count as deleted, and an `updated_at` of 0 makes them all old enough. Their
  // revisions run from 1 to 5000.
  database.exec(`
    WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 5000)
    INSERT INTO items (vault_id, id, type, revision, key_version, updated_at) SELECT '${ada.vault.id}', n, 'host', n, 1, 0 FROM numbers`)
  const left = () => database.prepare('SELECT count(*) AS count FROM items').get()!['count']
  server.sweepOld()
  // The first part of 2000 is deleted within the call. Timers take the next 2000 and then the last
  // 1000, which is less than a full part and ends the series.
  expect(left()).toBe(3000)
  await expect.poll(left).toBe(0)
  // The floor must be the highest revision of all parts, whichever rows each of them took.
  expect(database.prepare('SELECT floor FROM vaults WHERE id = ?').get(ada.vault.id)).toEqual({ floor: 5000 })
})

test('session logs are stored only if the vault allows it, and are deleted with their record', async () => {
  const { ada, other } = await twoDevices()
  const log = changeIn(ada, { type: 'session_log' })
  const [stored] = await push(ada, [log])
  const params = { id: ada.vault.id, logId: log.id, idx: 0 }
  const body = { keyVersion: 1, data: 'bG9n' }
  const put = () => ada.api['logs.chunks.put']({ params, body })
  await put()
  // An edit of the record leaves the stored parts alone; only its deletion removes them.
  const [commented] = await push(ada, [{ ...log, baseRevision: stored!.revision }])
  expect(await other.api['logs.chunks.get']({ params })).toEqual(body)
  await push(ada, [{ ...log, baseRevision: commented!.revision, deleted: true, data: null }])
  await expect(other.api['logs.chunks.get']({ params })).rejects.toMatchObject({ code: 'NOT_FOUND' })

  // Stores a part again, so that the last check shows that turning logging off removes what is
  // there, besides refusing new parts.
  await put()
  await ada.api['vaults.update']({ params: { id: ada.vault.id }, body: { loggingEnabled: false } })
  await expect(put()).rejects.toMatchObject({ code: 'CONFLICT' })
  await expect(other.api['logs.chunks.get']({ params })).rejects.toMatchObject({ code: 'NOT_FOUND' })
})

test("nobody changes or deletes a colleague's session log unnoticed, and one's own are replaced without a trace", async () => {
  const server = await startAccountServer()
  const [ada, ben] = [await signUp(server, 'ada'), await signUp(server, 'ben')]
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben)
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  const [log, replaced] = [1, 2].map(() => changeIn(ada, { vaultId: vault.id, type: 'session_log' }))
  const [stored, old] = await push(ada, [log!, replaced!])
  // Ada deletes a log of her own, which must not appear among the events below.
  await push(ada, [{ ...replaced!, baseRevision: old!.revision, deleted: true, data: null }])
  const params = { id: vault.id, logId: log!.id, idx: 0 }
  // Ada's second call replaces her own part and leaves no entry. Ben's replaces a part of her log
  // and is the first event.
  for (const { api } of [ada, ada, ben]) await api['logs.chunks.put']({ params, body: { keyVersion: 1, data: 'bG9n' } })
  await ben.api['logs.delete']({ params })
  // Ada remains the author after Ben's edit. If the edit made him the author, his deletion on the
  // next line would pass as one of his own log and not be recorded.
  const [commented] = await push(ben, [{ ...log!, baseRevision: stored!.revision }])
  await push(ben, [{ ...log!, baseRevision: commented!.revision, deleted: true, data: null }])
  const { events } = await ada.api['teams.audit.get']({ params: { id: teamId } })
  // The newest event comes first: Ben's deletion and edit of the record, then his deletion and
  // replacement of the parts. The lengths must match too, so an entry for Ada would fail the test.
  expect(events.filter(({ type }) => type === 'item.changed')).toMatchObject([
    { actorId: ben.userId, meta: { itemType: 'session_log', action: 'deleted' } },
    { actorId: ben.userId, meta: { itemType: 'session_log', action: 'updated' } },
    { actorId: ben.userId, meta: { itemType: 'session_log', action: 'deleted' } },
    { actorId: ben.userId, meta: { itemType: 'session_log', action: 'updated' } },
  ])
})
