/*
 * Checks how the sync engine behaves between two devices of one person when the server, the
 * network or the clock misbehaves. Except for the reconnection test, which drives the listener
 * alone on fake timers, the tests start from devices that share a server. Many put a proxy handler
 * on a route, which counts, holds back, changes or refuses requests before the engine sees the
 * result. They then run a sync, by hand or through the started engine, and compare the engine's
 * state and reports with what is left in the stores.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { SyncState } from '#core-model/account/sync-records'
import { toB64U, utf8 } from '#core-model/bytes'
import { DAY_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import type { SessionLog } from '#core-model/terminal/session-log'
import type { VaultWire } from '#contract/api/vaults'
import { sealBytes } from '#crypto/envelope'
import { crypto } from '../../../test/profile/profile.ts'
import { base, hostIn, tagIn } from '../../../test/profile/records.ts'
import { type Device, deviceOf, openDevice, sync, twoDevices } from '../../../test/servers/synced-device.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { type RealtimeEvents, RealtimeListener, webSocketConnect, wsTicket } from './realtime.ts'

/**
 * Has the shape that a proxy handler returns, so the engine receives this refusal as if the server
 * had sent it.
 */
const refusal = (code: string, status = 401) => ({ status, body: { code, message: code } })

test('calls during a run share the next one', async () => {
  const { proxy, first } = await twoDevices()
  let pulls = 0
  let asked: Promise<unknown>[] = []
  proxy.on('sync.pull', async (_, forward) => {
    // The calls are made while the first pull is held here, so a run is certainly in progress.
    // They are only stored, because awaiting them inside the handler would block the run that they
    // wait for.
    if (++pulls === 1) asked = Array.from({ length: 3 }, () => first.engine.syncNow())
    return forward()
  })
  await first.engine.syncNow()
  const reports = await Promise.all(asked)
  // A set compares objects by identity, so a size of 1 means that the three callers received the
  // very same report.
  expect(new Set(reports).size).toBe(1)
  // One pull belongs to the run in progress and one to the run that the three calls share.
  // Separate runs would make it four.
  expect(pulls).toBe(2)
})

test('an edit reaches the other device automatically', async () => {
  const { server, first, second, vault } = await twoDevices()
  const connected = async ({ person }: Device) => {
    const authorize = () => wsTicket(server.url, person.token)
    const device = await openDevice(server.url, person, { realtime: webSocketConnect(server.url, authorize) })
    onTestFinished(() => device.close())
    // The listener is registered before the engine starts, so the opening of the channel cannot be
    // missed.
    const opened = new Promise<void>((resolve) => device.engine.onRealtimeOpen(resolve))
    device.engine.start()
    await Promise.all([opened, device.engine.first])
    return device
  }
  const [writer, reader] = [await connected(first), await connected(second)]
  const host = hostIn(vault)
  await writer.store.putItem(host)
  // Neither device calls syncNow here, so the edit has to be pushed and fetched by the engines
  // themselves.
  await expect.poll(() => reader.store.getItem(host.id)).toMatchObject({ label: host.label })
})

test("a revoked device keeps the person's own data, and a run in progress restores nothing of a team", async () => {
  const ended = vi.fn()
  const lost: string[] = []
  const vaultAccessLost = async (id: string) => {
    lost.push(id)
    // The guard fails on purpose: the team vault must be removed all the same, as the list of
    // vaults shows below.
    throw new Error('The disk is full')
  }
  const guard = { snapshot: async () => {}, vaultAccessLost, vaultAccessEnded: () => {} }
  let events: RealtimeEvents | undefined
  const realtime = (heard: RealtimeEvents) => {
    events = heard
    return { close: () => {}, send: () => true }
  }
  const { proxy, first, second, vault } = await twoDevices({ onWipe: ended, guard, realtime })
  const [personal] = await first.store.listVaults()
  const team = { ...personal!, id: newId(), kind: 'team' as const, teamId: newId() }
  await first.store.upsertVault(team)
  const [own, shared, unsent] = [hostIn(vault), hostIn(team), hostIn(vault)]
  // Stored as something that came from the server, so it is not queued. Only the unsent host
  // counts as a change later.
  await first.store.putItem(shared, { fromSync: { revision: 1 } })
  await second.store.putItem(own)
  await sync(second, first)
  await first.store.putItem(unsent)
  await first.store.meta.set('sync.account', { userId: 'u', serverUrl: 's', email: 'e', token: 't' })

  // This host is on the server but not yet on the first device, so the pull below carries it. It
  // must not appear among the items left at the end.
  const late = hostIn(vault)
  await second.store.putItem(late)
  await sync(second)
  const states: SyncState[] = []
  first.engine.onState((state) => states.push(state))
  // The order matters: the answer is fetched first, then the revocation arrives, and the answer is
  // handed over only after the device was wiped. The run thus continues with data that it may no
  // longer store.
  proxy.on('sync.pull', async (_, forward) => {
    const answer = await forward()
    events!.onMessage({ type: 'device-revoked' })
    await expect.poll(() => ended).toHaveBeenCalled()
    return answer
  })
  first.engine.start()
  await first.engine.first

  expect(ended).toHaveBeenCalledExactlyOnceWith('DEVICE_REVOKED')
  // Nothing is reported as pending, although the outbox still holds the unsent host, as the count
  // further down shows.
  expect(states.at(-1)).toMatchObject({ status: 'error', error: 'DEVICE_REVOKED', pending: 0 })
  expect(await first.store.listVaults()).toEqual([{ ...personal, kind: 'local' }])
  const left = (await first.store.listItems()).map(({ id }) => id)
  expect(new Set(left)).toEqual(new Set([own.id, unsent.id]))
  expect(lost).toEqual([team.id])
  expect(await first.store.outbox.count([vault.id])).toBe(1)
  // The account is remembered with the vault, but without its token.
  expect(await first.store.meta.get('sync.keptVaults')).toEqual({
    [vault.id]: { userId: 'u', serverUrl: 's', email: 'e' },
  })
  expect(await first.engine.syncNow()).toMatchObject({ errors: ['NOT_SIGNED_IN'] })
})

test.each(['PASSWORD_CHANGED', 'UNAUTHORIZED'])(
  'after %s, sync waits for the password, or until the server knows the session again',
  async (code) => {
    const onNeedsPassword = vi.fn()
    const { proxy, first, second, vault } = await twoDevices({ onNeedsPassword })
    const routes = ['sync.pull', 'users.keys.get'] as const
    const restore = routes.map((route) => proxy.on(route, async () => refusal(code)))
    // Two runs fail in the same way, yet the password is asked for once, as the list of calls
    // below proves.
    for (let run = 0; run < 2; run++) expect(await first.engine.syncNow()).toMatchObject({ errors: [code] })
    // Whoever is offline is told nothing about a password.
    const reconnect = proxy.on('users.keys.get', async () => undefined)
    await first.engine.syncNow()
    expect(first.engine.state).toMatchObject({ status: 'offline', error: 'NETWORK' })
    reconnect()
    expect(onNeedsPassword.mock.calls).toEqual([[true]])

    for (const stop of restore) stop()
    await first.store.putItem(hostIn(vault))
    await sync(first, second)
    expect(await second.store.listItems({ type: 'host' })).toHaveLength(1)
    // The successful sync withdraws the request with a single false.
    expect(onNeedsPassword.mock.calls).toEqual([[true], [false]])
  },
)

test('the content of session logs is uploaded once that is allowed, and a refused log does not block others', async () => {
  const { proxy, first, second, vault } = await twoDevices()
  const log = (hostLabel: string): SessionLog => ({
    ...base(vault),
    type: 'session_log',
    hostId: null,
    hostLabel,
    protocol: 'ssh',
    startedAt: 1,
    endedAt: 2,
    byteLength: 6,
    chunkCount: 2,
    truncated: false,
    charset: 'UTF-8',
    cols: 80,
    rows: 24,
    bookmarked: false,
    comment: '',
    authorUserId: null,
    deviceName: 'laptop',
  })
  const [refused, taken] = [log('refused'), log('taken')]
  for (const { id } of [refused, taken])
    for (const index of [0, 1]) await first.store.logChunks.put(id, index, utf8(`${index}`))
  await first.store.putItems([{ entity: refused }, { entity: taken }])
  await sync(first, second)
  // While the setting is off, not even the records of the logs reach the other device.
  expect(await second.store.listItems({ type: 'session_log' })).toEqual([])

  first.settings['sync.syncLogs'] = true
  const sent: string[] = []
  proxy.on('logs.chunks.put', async ({ path }, forward) => {
    if (path.includes(refused.id)) return refusal('CONFLICT', 409)
    // The path ends with the chunk's index. One character is enough, since the logs have only the
    // chunks 0 and 1.
    sent.push(path.slice(-1))
    return forward()
  })
  for (let run = 0; run < 2; run++)
    expect(await first.engine.syncNow()).toMatchObject({ errors: ['LOG_UPLOAD_FAILED'] })
  // The second run fails again for the refused log but does not repeat the chunks of the other
  // one, otherwise this would be 0, 1, 0, 1.
  expect(sent).toEqual(['0', '1'])
  await sync(second)
  expect(await second.engine.downloadLog(taken.id, vault.id, 2)).toBe(2)
  expect(await second.store.logChunks.get(taken.id, 1)).toEqual(utf8('1'))

  // The log was recorded again: chunks that were downloaded before must not be mixed with the new ones.
  await first.store.putItem({ ...taken, updatedAt: 3, endedAt: 3 })
  await first.engine.syncNow()
  await sync(second)
  expect(await second.store.logChunks.list(taken.id)).toEqual([])
})

test('a log whose author claims endless chunks, and delivers them, fills neither the memory nor the disk', async () => {
  const { proxy, first, vault } = await twoDevices()
  const logId = newId()
  let served = 0
  proxy.on('logs.chunks.get', async ({ path }) => {
    served++
    // Each chunk is sealed for the index that was asked for, so it is refused for the amount of
    // data and not for a wrong place.
    const chunk = { logId, vaultId: vault.id, index: Number(path.split('/').at(-1)) }
    const data = toB64U(sealBytes(crypto, vault.key, 1, chunk, new Uint8Array(2 ** 20)))
    return { status: 200, body: { keyVersion: 1, data } }
  })
  const download = (count: number) => first.engine.downloadLog(logId, vault.id, count)
  // At 1 MiB each, 1000 chunks would come to about 1 GiB. The download is given up, and the chunks
  // received until then are not kept.
  await expect(download(1000)).rejects.toMatchObject({ code: 'SYNC_ERROR' })
  expect(await first.store.logChunks.list(logId)).toEqual([])
  // Empty ones would never reach the limit of bytes.
  served = 0
  await expect(download(Number.MAX_SAFE_INTEGER)).rejects.toMatchObject({ code: 'SYNC_ERROR' })
  // A count this high is refused before the first request.
  expect(served).toBe(0)
})

test('the realtime channel reconnects after 1 to 30 seconds', () => {
  // The fake timers also replace Date, so the differences measured below are exact waiting times.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const connections: RealtimeEvents[] = []
  const heard = vi.fn()
  const connect = (events: RealtimeEvents) => {
    connections.push(events)
    return { close: () => {}, send: () => true }
  }
  const listener = new RealtimeListener(
    connect,
    { onOpen: () => {}, onMessage: () => {}, onClose: heard },
    { minBackoffMs: 1000, maxBackoffMs: 30_000 },
  )
  expect(listener.send({ type: 'presence', vaultId: newId(), entityIds: [] })).toBe(false)
  listener.start()
  // Closes the latest connection and fires one timer after another until the listener connects
  // again. Returns the seconds that this took.
  const waitOf = () => {
    const before = connections.length
    connections.at(-1)!.onClose(1006)
    const from = Date.now()
    while (connections.length === before) vi.advanceTimersToNextTimer()
    return (Date.now() - from) / 1000
  }
  // The wait doubles after each failure: 1, 2, 4, 8, 16. The next would be 32, which is cut to the
  // maximum of 30.
  expect(Array.from({ length: 7 }, waitOf)).toEqual([1, 2, 4, 8, 16, 30, 30])
  // Only a connection that really opened resets the wait. The seven before were closed without
  // opening.
  connections.at(-1)!.onOpen()
  expect(waitOf()).toBe(1)
  listener.stop()
  expect(vi.getTimerCount()).toBe(0)
})

test('after a start without a connection, the time of the last sync is still known', async () => {
  const { server, first } = await twoDevices()
  // Both devices use this file and the same device id, so the second one finds what the first has
  // stored, as after a restart.
  const path = join(temporaryFolder(), 'velmarch.db')
  const before = await openDevice(server.url, first.person, { path, deviceId: async () => 'device' })
  await sync(before)
  await before.close()
  const fetch = () => Promise.reject(new TypeError('fetch failed'))
  const device = await openDevice(server.url, first.person, { path, deviceId: async () => 'device', fetch })
  onTestFinished(() => device.close())
  device.engine.start()
  await device.engine.first
  await expect.poll(() => device.engine.state).toMatchObject({ status: 'offline', lastSyncAt: expect.any(Number) })
})

test('an expired certificate of the server is not taken for a missing connection', async () => {
  const { server, first } = await twoDevices()
  // The error has the same type and message as without a connection. Only the code of its cause
  // tells them apart.
  const fetch = () => Promise.reject(new TypeError('fetch failed', { cause: { code: 'CERT_HAS_EXPIRED' } }))
  const { engine } = await deviceOf(server.url, first.person, { fetch })
  await engine.syncNow()
  expect(engine.state).toMatchObject({ status: 'error', error: 'CERTIFICATE_EXPIRED' })
})

test('vaults are still refreshed after the clock was set back', async () => {
  let ahead = DAY_MS
  const { proxy, first } = await twoDevices({ clock: () => Date.now() + ahead })
  let asked = 0
  proxy.on('vaults.list', (_, forward) => {
    asked++
    return forward()
  })
  // Times noted during the setup now lie a day in the future. An age computed from them is
  // negative, and would look recent for a whole day.
  ahead = 0
  await sync(first)
  expect(asked).toBe(1)
})

test('an edit is sent at once, also after the clock was set back', async () => {
  let ahead = DAY_MS
  const { first, second, vault } = await twoDevices({ clock: () => Date.now() + ahead, timing: { pushIntervalMs: 1 } })
  for (const name of ['before', 'after']) {
    first.engine.start()
    await first.engine.first
    await first.store.putItem(tagIn(vault, name))
    await expect.poll(() => first.engine.pendingCount()).toBe(0)
    // Ends what is scheduled by the old time.
    first.engine.stop()
    // The first round runs a day ahead and the second at the real time, on the same engine and
    // store.
    ahead = 0
  }
  await sync(second)
  expect(await second.store.listItems({ type: 'tag' })).toHaveLength(2)
})

test("if a vault's key is refused as old, the vault is refreshed and its changes are sent with the new key", async () => {
  const { proxy, first, second, vault } = await twoDevices()
  const lists: string[] = []
  proxy.on('vaults.list', async ({ path }, forward) => {
    lists.push(path)
    return forward()
  })
  proxy.on('sync.push', async () => {
    // The handler replaces itself at its first call, so exactly one push is refused and the next
    // one reaches the server.
    proxy.on('sync.push', (_, forward) => forward())
    return refusal('STALE_KEY_VERSION', 409)
  })
  await first.store.putItem(tagIn(vault, 'urgent'))
  await sync(first, second)
  expect(lists).toHaveLength(1)
  expect(await second.store.listItems({ type: 'tag' })).toHaveLength(1)
})

test('a server that hides the personal vault, lists it twice, or assigns it to a team removes nothing from the device', async () => {
  const lost: string[] = []
  const vaultAccessLost = async (id: string) => void lost.push(id)
  const guard = { snapshot: async () => {}, vaultAccessLost, vaultAccessEnded: () => {} }
  const { proxy, first, vault } = await twoDevices({ guard })
  await first.store.putItem(hostIn(vault))
  await sync(first)
  const before = await first.store.listVaults()
  // Each function turns a listed vault into what the server claims instead. Since flatMap joins
  // the results, it can also hide the vault or list it twice.
  const lists: [change: (listed: VaultWire) => VaultWire[], code: string][] = [
    [(listed) => [{ ...listed, kind: 'team', teamId: newId() }], 'SYNC_ERROR'],
    [(listed) => [{ ...listed, teamId: newId() }], 'SYNC_ERROR'],
    [(listed) => [listed, listed], 'SYNC_ERROR'],
    [() => [], 'NOT_FOUND'],
    [(listed) => [{ ...listed, id: newId() }], 'NOT_FOUND'],
  ]
  for (const [change, code] of lists) {
    proxy.on('vaults.list', async (_, forward) => {
      const { status, body } = await forward()
      return { status, body: body.flatMap(change) }
    })
    // Makes the next run ask for the list again, so that it meets the changed answer.
    first.engine.markVaultsStale()
    await first.engine.syncNow()
    expect(first.engine.state).toMatchObject({ status: 'error', error: code })
  }
  expect(await first.store.listVaults()).toEqual(before)

  // A vault that was kept from another account, whose server knows its id.
  const kept = { ...before[0]!, kind: 'local' as const }
  await first.store.upsertVault(kept)
  await first.store.meta.set('sync.keptVaults', { [vault.id]: { userId: 'another', serverUrl: 's', email: 'e' } })
  // The server answers truthfully again. The error below is thus due to the kept vault, which
  // belongs to another user but has the id of a listed one.
  proxy.on('vaults.list', (_, forward) => forward())
  expect(await first.engine.syncNow()).toMatchObject({ errors: ['SYNC_ERROR'] })
  expect(await first.store.listVaults()).toEqual([kept])
  expect(await first.store.listItems({ type: 'host' })).toHaveLength(1)
  // Covers the false lists as well as the kept vault: in none of these cases was the guard told
  // that access was lost.
  expect(lost).toEqual([])
})
