/*
 * Runs the service and the store together, with one map in place of the saved data and another in
 * place of the system's notifications. Events go in through `notify`, and the tests compare the
 * store's records with what is left in the tray. Time stands still until a test moves `time.now`,
 * which decides about repeats, rates and age. A second store on the same saved data stands for a
 * restart, so the first one is flushed before.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { errorText } from '#core-model/error-text'
import { ENGLISH_NOTIFY } from '#core-model/notifications/notify-text'
import type { NotificationPrefs } from '#core-model/notifications/notifications'
import { defaultSettings, notificationPrefs } from '#core-model/settings/settings'
import { ShareRequests } from './shares.ts'
import { type NotificationInput, NotificationService, type SystemNotification } from './service.ts'
import { NotificationStore } from './store.ts'

const NOON = new Date(2030, 0, 1, 12).getTime()

/** A window that shows the session "seen" has the focus, unless a test says otherwise. */
async function open(prefs: Partial<NotificationPrefs> = {}, world: { isLocked?: boolean; focused?: boolean } = {}) {
  const values = new Map<string, unknown>()
  const meta = {
    get: async (key: string) => structuredClone(values.get(key)),
    // Copied both ways, so that a later change to a live record can't alter what was saved.
    set: async (key: string, value: unknown) => void values.set(key, structuredClone(value)),
  }
  const time = { now: NOON, settled: NOON }
  // Intervals measured with this clock follow the test's time as well. The spy changes a global
  // object, so it is undone when the test ends.
  const steady = vi.spyOn(performance, 'now').mockImplementation(() => time.now)
  onTestFinished(() => steady.mockRestore())
  const createStore = () =>
    new NotificationStore(
      meta,
      () => time.now,
      async () => time.settled,
    )
  const store = createStore()
  await store.ready
  const tray = new Map<string, SystemNotification>()
  const { focused = true } = world
  const service = new NotificationService({
    store,
    notifier: {
      show: async (notification) => {
        tray.set(notification.id, notification)
        return { outcome: 'shown' }
      },
      dismiss: (id) => tray.delete(id),
      isShown: (id) => tray.has(id),
    },
    prefs: () => ({ ...notificationPrefs(defaultSettings()), ...prefs }),
    attention: () => ({ focused, transfersVisible: false, sessionVisible: (id) => id === 'seen' }),
    // Read from `world` on each call, so a test can lock the application later. `focused` is fixed
    // at the start.
    isLocked: () => world.isLocked ?? false,
    isClosing: () => false,
    clock: () => time.now,
    translate: () => ENGLISH_NOTIFY,
    errorText,
  })
  const reopen = async () => {
    await store.flush()
    const next = createStore()
    await next.ready
    return next
  }
  return {
    service,
    store,
    tray,
    time,
    meta,
    reopen,
    createStore,
    titles: () => [...tray.values()].map(({ title, body }) => `${title}|${body}`),
  }
}

const bell = (sessionId: string): NotificationInput => ({
  kind: 'terminal.bell',
  params: { host: 'web' },
  source: { sessionId },
})
const failed: NotificationInput = { kind: 'transfer.failed', params: { name: 'a.txt', detail: 'Disk full' } }
const broken: NotificationInput = {
  kind: 'transfer.failed',
  params: { name: 'a.txt' },
  error: { kind: 'SFTP_NOT_EMPTY', message: '', details: { path: '/a' } },
}
const refused: NotificationInput = { kind: 'session.security', params: { host: 'web', reason: 'hostkey-revoked' } }
const stopped: NotificationInput = { kind: 'forward.stopped', params: { name: 'db' } }
/**
 * Sticky and without a session, so the service places it in a dialog, which counts as on screen.
 */
const question: NotificationInput = { ...failed, kind: 'transfer.needsAnswer', sticky: true }
const quiet = (from: number, to: number) => ({ quietHours: { enabled: true, from, to } })

// The columns are the event, the preferences, the world, the state of the record and what the
// system shows. Recording and telling are decided separately: an event at a quiet hour is recorded
// as unread but not told. Noon is minute 720, so the hours from 660 to 721 contain it. Those from
// 1320 to 720 run over midnight and have just ended, as the end is exclusive.
test.each<[string, NotificationInput, Partial<NotificationPrefs>, object, 'off' | 'read' | 'unread', string[]]>([
  ['of a session on screen', bell('seen'), {}, {}, 'read', []],
  ['of a session on screen, behind the lock', bell('seen'), {}, { isLocked: true }, 'unread', ['Terminal activity|']],
  ['of a hidden session', bell('hidden'), {}, {}, 'unread', ['Bell on web|']],
  ['of a hidden session, without details', bell('hidden'), { hideDetails: true }, {}, 'unread', ['Terminal activity|']],
  ['of a transfer, on another screen', failed, {}, {}, 'unread', ['Transfer failed|a.txt: Disk full']],
  ['of an error, told in words', broken, {}, {}, 'unread', ['Transfer failed|a.txt: The folder is not empty: /a']],
  ['of a forward, which has no screen', stopped, {}, {}, 'unread', []],
  [
    'of a forward, told in front as well',
    stopped,
    { whenInFront: true },
    {},
    'unread',
    ['Port forwarding stopped: db|'],
  ],
  ['of a question over the screen', question, {}, {}, 'read', []],
  ['at a quiet hour', bell('hidden'), quiet(660, 721), {}, 'unread', []],
  ['at the end of the quiet hours', bell('hidden'), quiet(1320, 720), {}, 'unread', ['Bell on web|']],
  ['of a kind that is off', failed, { kinds: { 'transfer.failed': false } }, {}, 'off', []],
  ['of what nobody may miss, with all off', refused, { enabled: false }, { focused: false }, 'unread', []],
])('an event %s', async (_, input, prefs, world, listed, told) => {
  const { service, titles } = await open(prefs, world)
  const record = service.notify(input)
  expect(record ? (record.read ? 'read' : 'unread') : 'off').toBe(listed)
  expect(titles()).toEqual(told)
})

test('nothing stays on the screen after the profile has closed, and a source that no window accepts is left out', async () => {
  const { service, store, tray } = await open()
  service.notify(bell('hidden'))
  // An id of 65 characters is too long for a source. The event is still recorded and shown, only
  // with an empty source.
  service.notify(bell('x'.repeat(65)))
  expect([tray.size, store.list().map(({ source }) => source)]).toEqual([2, [{}, { sessionId: 'hidden' }]])
  service.dispose()
  expect(tray.size).toBe(0)
})

test('what is on the screen when the application is locked loses its details, and nothing comes back', async () => {
  const world = { isLocked: false }
  const { service, tray, titles } = await open({}, world)
  const closed = service.notify(bell('a'))
  service.notify(bell('b'))
  // Closed without telling the service, which still counts the id as shown. If `hideDetails` did
  // not ask the notifier, it would bring this one back.
  tray.delete(closed!.id)
  world.isLocked = true
  service.hideDetails()
  expect(titles()).toEqual(['Terminal activity|'])
})

test('a system notification disappears when its record is read, removed or cleared', async () => {
  const { service, store, tray } = await open()
  const ids = ['a', 'b', 'c'].map((id) => service.notify(bell(id))!.id)
  expect([...tray.keys()]).toEqual(ids)
  // This and the calls below reach the tray through the store's change event, not through a call
  // to the service.
  store.markRead([ids[0]!])
  store.remove(ids[1]!)
  expect([...tray.keys()]).toEqual([ids[2]])
  store.clear()
  expect(tray.size).toBe(0)
})

test('repeated events renew an unread record, a series is counted, and neither refers to a single source', async () => {
  const { service, store, time, tray } = await open()
  const down = () => service.notify({ ...bell('s'), dedupeKey: 'down' })!.id
  const first = down()
  // The minute counts from the latest repeat: the third comes three minutes after the first event
  // and still renews it. One millisecond more than a minute makes a new record.
  for (let repeat = 0; repeat < 3; repeat++) {
    time.now += 60_000
    expect(down()).toBe(first)
  }
  time.now += 60_001
  const second = down()
  expect(second).not.toBe(first)
  store.markRead([second])
  expect(down()).not.toBe(second)

  const finish = (transferId: string) =>
    service.notify({
      kind: 'transfer.finished',
      params: { name: transferId },
      source: { transferId },
      coalesceKey: 'all',
    })
  const [, , last] = ['a', 'b', 'c'].map(finish)
  expect(last).toMatchObject({ title: '3 transfers finished', count: 3, source: {} })
  expect(tray.get(last!.id)?.title).toBe('3 transfers finished')
})

test('what is over counts as read until it happens again, which renews it without another system notification', async () => {
  const { service, store, tray, time } = await open()
  const down = () => service.notify({ ...bell('s'), dedupeKey: 'down' })!.id
  const first = down()
  // Resolving marks the record as read, which also takes it off the tray. The repeat makes the
  // same record unread again, but its outcome is `deduped`, so the service does not tell it a
  // second time.
  store.resolve('down')
  expect(store.list()).toMatchObject([{ id: first, read: true }])
  expect(tray.size).toBe(0)
  expect(down()).toBe(first)
  expect(store.list()).toMatchObject([{ id: first, read: false }])
  expect(tray.size).toBe(0)
  // Read by the person before it was over, so a repeat starts a second record. The third is due to
  // the time that passes below.
  store.markRead([first])
  store.resolve('down')
  expect(down()).not.toBe(first)
  store.resolve('down')
  time.now += 60_001
  down()
  expect(store.list()).toHaveLength(3)
})

test('at most 30 events a minute are recorded, but never fewer for a revoked host key', async () => {
  const { service, store, time } = await open()
  // Of 50 events in the same instant 20 are dropped, whereas the refused host key still gets in as
  // the 31st record.
  for (let event = 0; event < 50; event++) service.notify(bell(`${event}`))
  service.notify(refused)
  expect(store.list().map(({ kind }) => kind)).toEqual(['session.security', ...Array(30).fill('terminal.bell')])
  time.now += 60_000
  const rate = { key: 'remote', minIntervalMs: 3000, perMinute: 2 }
  // At 2999 the interval of 3000 is not over, at 3000 it is. At 6000 the interval would allow the
  // event, but two were already kept in this minute.
  const kept = [0, 2999, 3000, 6000].map((after) => {
    time.now = NOON + 60_000 + after
    return service.notify({ ...bell('s'), rate }) !== null
  })
  expect(kept).toEqual([true, false, true, false])
})

test('no question outlives the application, which can no longer take its answer', async () => {
  const { service, reopen } = await open()
  const rang = service.notify(bell('a'))
  for (const input of [question, { kind: 'terminal.input' } as const, { kind: 'share.request' } as const])
    service.notify(input)
  expect((await reopen()).list()).toEqual([rang])
})

test('a transfer that failed before the last start cannot be tried again, so nothing offers that', async () => {
  const { service, reopen } = await open()
  const failed = service.notify({ kind: 'transfer.failed', actions: ['retry-transfer', 'show-transfers'] })
  expect((await reopen()).list()).toEqual([{ ...failed, actions: ['show-transfers'] }])
})

test('the history survives a restart, without damaged, old or excess records', async () => {
  const { service, store, time, meta, reopen, createStore } = await open()
  // A minute between events keeps the rate limit out of play, so only the limit of 200 records
  // drops the oldest ten.
  for (let minute = 0; minute < 210; minute++, time.now += 60_000) service.notify(bell(`${minute}`))
  expect(store.list()).toHaveLength(200)
  expect((await reopen()).list()).toEqual(store.list())

  const stored = (await meta.get('notifications.history')) as unknown[]
  await meta.set('notifications.history', [{ id: 'damaged' }, ...stored])
  // Exactly 30 days after the tenth newest record. It is just young enough to stay, as are the
  // nine after it, and the others are too old.
  time.now = time.settled = store.list()[9]!.time + 30 * 86_400_000
  // Not awaited, so the event is added before the saved history is known to be loaded. It has to
  // end up in front of the loaded records and not be overwritten by them.
  const late = createStore()
  const { record } = late.add({ kind: 'app.test', text: () => ({ title: 'Early', body: '' }) })
  await late.flush()
  expect(late.list()).toEqual([record, ...store.list().slice(0, 10)])
  expect(await meta.get('notifications.history')).toEqual(late.list())
})

test('a request to be let into a shared session ends with its answer', async () => {
  const { service, store } = await open()
  const requests = new ShareRequests(
    service.notify,
    (id) => store.remove(id),
    () => 'web',
  )
  const share = { shareId: 'share', sessionId: 'session', role: 'host', controller: '', hasControl: true } as const
  const waitFor = (...names: string[]) => {
    const waiting = names.map((name) => ({ userId: name, name }))
    requests.state({ ...share, participants: [], ended: false, waiting })
    return store.list().map(({ body }) => body)
  }
  expect(waitFor('Ben', 'Eve').toSorted()).toEqual(['Ben is waiting to be let in.', 'Eve is waiting to be let in.'])
  // Ben is missing from the second state, which removes his record. Eve is still waiting and is
  // not reported again.
  expect(waitFor('Eve')).toEqual(['Eve is waiting to be let in.'])
})
