/*
 * Feeds short sequences of events through `reduceConnect` and checks the stages, waypoints,
 * waiting time and failures that come out. `run` gives the events the times 1, 2, 3, so an
 * expected `startedAt`, `endedAt` or `waitedMs` can be read off from positions in the sequence.
 * Small builders create the events, and small readers condense the state into strings or lists for
 * comparison. A few checks call the reducer directly, where object identity or the lack of a state
 * matters, and the last table tests `stageOfError` alone.
 */
import { describe, expect, test } from 'vitest'
import { ConnectProgress, type ConnectPlan } from './connect-progress.ts'
import { reduceConnect, type ConnectEvent } from './connect-reducer.ts'
import { stageOfError } from './connect-stages.ts'

/**
 * The conditional type is applied to each variant of the union in turn. A plain `Omit` on the
 * union would keep only the fields that the variants have in common.
 */
type Event<Type = ConnectEvent> = Type extends ConnectEvent ? Omit<Type, 'at'> : never

const begin = { type: 'begin', id: 'sess_1', protocol: 'ssh', label: 'db' } as const
const hop = (label: string) => ({ label, address: `${label}.example`, port: 22, username: 'ops' })
const plan = (...hops: string[]): Event => ({ type: 'plan', plan: { hops: hops.map(hop) } })
const step = (name: string, leg = 0, more = {}): Event => ({ type: 'step', step: name, hop: leg, ...more }) as Event
const error = { kind: 'DNS_FAILED', message: 'no such name', code: 7 }

/** Applies the events at the times 1, 2, 3 and so on. */
function run(...events: Event[]): ConnectProgress {
  let progress: ConnectProgress | undefined
  events.forEach((event, i) => {
    // The snapshot is compared after the call, so a reducer that writes into its input fails here
    // even if its result is right.
    const before = JSON.stringify(progress)
    const next = reduceConnect(progress, { ...event, at: i + 1 })
    expect(JSON.stringify(progress)).toBe(before)
    progress = next
  })
  // The strict schema rejects unknown keys and wrong ranges, which makes each `run` a check of the
  // shape too. A sequence has to start with `begin`, since without it the state stays undefined
  // and the parse throws.
  return ConnectProgress.parse(progress)
}

const stage = (progress: ConnectProgress, id: string) => progress.stages.find((candidate) => candidate.id === id)
const statuses = (progress: ConnectProgress) => progress.stages.map(({ id, status }) => `${id} ${status}`).join(', ')
const course = (progress: ConnectProgress) => progress.waypoints.map((point) => `${point.status} ${point.course}`)

test('a connection through a jump host goes through all stages', () => {
  const events: Event[] = [
    begin,
    plan('gate', 'db'),
    step('resolve', 0, { via: 'direct' }),
    step('dial'),
    step('transport'),
    step('hostkey'),
    { type: 'wait', kind: 'hostkey', hop: 0, open: true },
  ]
  const asked = run(...events)
  // The stage became active with `transport`, the fifth event. `hostkey` at 6 only adds
  // `checking`, and the question at 7 leaves the start time as it was.
  expect(stage(asked, 'identity:0')).toEqual({
    id: 'identity:0',
    kind: 'identity',
    hop: 0,
    status: 'waiting',
    checking: true,
    wait: 'hostkey',
    startedAt: 5,
  })
  // Hop 0 has three stages, one done and one waiting, so its course is (1 + 0.5) / 3 = 0.5.
  expect(course(asked)).toEqual(['reached 1', 'waiting 0.5', 'pending 0'])

  events.push({ type: 'wait', kind: 'hostkey', hop: 0, open: false }, step('authenticated'), step('dial', 1))
  const halfway = run(...events)
  // The question was opened at 7 and closed at 8.
  expect(halfway.waitedMs).toBe(1)
  expect(stage(halfway, 'reach:0')).toMatchObject({ status: 'done', resolving: false, via: 'direct', endedAt: 5 })
  // The last hop also owns the `open` stage, so one active stage out of four gives 0.5 / 4 =
  // 0.125.
  expect(course(halfway)).toEqual(['reached 1', 'reached 1', 'active 0.125'])

  const ready = run(...events, { type: 'connected' }, { type: 'opening' }, { type: 'ready' })
  expect(ready).toMatchObject({ phase: 'ready', seq: 13, endedAt: 13 })
  expect(course(ready)).toEqual(['reached 1', 'reached 1', 'reached 1'])
})

test('a new attempt shows the previous route until its own is known', () => {
  const failed: Event[] = [begin, plan('a', 'b', 'db'), step('dial'), { type: 'failed', error }]
  // The only started stage of the first hop failed, which counts as half of one in three: 0.5 / 3.
  expect(course(run(...failed))).toEqual(['reached 1', 'failed 0.16666666666666666', 'pending 0', 'pending 0'])
  const again = run(...failed, { ...begin, label: '' })
  expect(again.waypoints.map(({ label, status }) => `${label} ${status}`)).toEqual([
    ' reached',
    'a pending',
    'b pending',
    'db pending',
  ])
  // Three hops with three stages each, and `open`. The empty label of the new attempt falls back
  // to the previous one.
  expect(again).toMatchObject({ label: 'db', stages: { length: 10 } })
  expect(again.failure).toBeUndefined()
  // With another protocol the old route is dropped. Telnet has only the `open` stage, which starts
  // at once and gives 0.5 / 1.
  const telnet = run(...failed, { ...begin, protocol: 'telnet' })
  expect(course(telnet)).toEqual(['reached 1', 'active 0.5'])
})

test('a route that gets longer keeps the stages that have started', () => {
  const grown = run(begin, plan('db'), step('transport'), plan('db', 'b', 'c'))
  expect(statuses(grown)).toMatch(/^reach:0 done, identity:0 active, auth:0 pending, reach:1 pending/)
  // `open` had not started, so the longer plan replaces it and moves it from hop 0 to hop 2.
  expect(stage(grown, 'open')).toMatchObject({ hop: 2, status: 'pending' })
})

test('a proxy is part of the route', () => {
  const route: ConnectPlan = { hops: [hop('db')], proxy: { label: 'p:1080', address: 'p', port: 1080 } }
  // The proxy has no stage of its own and follows `reach:0`, so both it and the destination are
  // active while that machine is dialled.
  expect(course(run(begin, { type: 'plan', plan: route }, step('dial')))).toEqual([
    'reached 1',
    'active 0.5',
    'active 0.125',
  ])
})

test('logging in shows the current method and key', () => {
  const key: Event[] = [
    begin,
    step('auth', 0, { method: 'publickey', keyLabel: 'work' }),
    step('auth-failed', 0, { method: 'publickey' }),
    step('auth-failed', 0, { method: 'publickey' }),
  ]
  // The second refusal of the same method adds no duplicate, and a refusal alone does not end the
  // stage.
  expect(stage(run(...key), 'auth:0')).toMatchObject({ keyLabel: 'work', refused: ['publickey'], status: 'active' })
  const password = stage(run(...key, step('auth', 0, { method: 'password' })), 'auth:0')
  expect(password).toMatchObject({ method: 'password', refused: ['publickey'] })
  // The label described the key of `publickey`, so changing to `password` without a new label has
  // to clear it.
  expect(password?.keyLabel).toBeUndefined()
})

test('a question about a later hop does not complete earlier stages', () => {
  const ask = (kind: 'password' | 'username', open: boolean): Event => ({ type: 'wait', kind, hop: 1, open })
  const events = [begin, plan('a', 'db'), step('dial')]
  expect(statuses(run(...events, ask('password', true)))).toMatch(/^reach:0 active.*auth:1 waiting/)
  expect(statuses(run(...events, ask('password', true), ask('password', false)))).toMatch(/auth:1 active/)
  // A user name is asked for before the login starts, so the answer returns the stage to pending,
  // while an answered password leaves it active.
  expect(statuses(run(...events, ask('username', true), ask('username', false)))).toMatch(/auth:1 pending/)
  // Once the session is opening, the same password question is charged to `open`, and the
  // completed login stays done.
  const sudo = [...events, { type: 'opening' } as const, ask('password', true)]
  expect(statuses(run(...sudo))).toMatch(/auth:1 done.*open waiting/)
  expect(statuses(run(...sudo, ask('password', false)))).toMatch(/auth:1 done.*open active/)
})

describe('an event without effect returns the same object', () => {
  // The phase is `retrying` and no question is open, so neither progress nor the closing of a
  // question may change anything.
  const retrying = run(begin, { type: 'retry', attempt: 1, error })
  test.each<Event>([
    step('dial'),
    { type: 'wait', kind: 'password', hop: 0, open: true },
    { type: 'wait', kind: 'password', hop: 0, open: false },
    { type: 'connected' },
    { type: 'opening' },
  ])('$type', (event) => expect(reduceConnect(retrying, { ...event, at: 9 })).toBe(retrying))

  test('and undefined if there was none', () => {
    expect(reduceConnect(undefined, { type: 'ready', at: 1 })).toBeUndefined()
  })
})

describe('a failure', () => {
  const failed: Event = { type: 'failed', error }
  const up: Event[] = [begin, plan('db'), { type: 'ready' }]

  test('is assigned to the current stage, or otherwise to the one where such an error belongs', () => {
    const waiting: Event = { type: 'wait', kind: 'password', hop: 0, open: true }
    // The error's kind would point to `reach`, but a stage that is waiting takes precedence. The
    // question was open from 2 to 3.
    expect(run(begin, waiting, failed)).toMatchObject({ failure: { ...error, stageId: 'auth:0', hop: 0 }, waitedMs: 1 })
    const onLeg: Event = { type: 'failed', error: { ...error, hop: 1 } }
    // No stage has started, so the kind selects the `reach` stages and the error's hop picks the
    // second one.
    expect(run(begin, plan('a', 'db'), onLeg).failure).toEqual({ ...error, stageId: 'reach:1', hop: 1 })
  })

  test('after the session was connected belongs to no stage, and resets all of them', () => {
    const lost = run(...up, failed)
    expect(lost.failure).toEqual(error)
    expect(statuses(lost)).not.toMatch(/done|failed/)
  })

  test('after a retry keeps the stage that the retry recorded', () => {
    const given: Event = { type: 'failed', error: { kind: 'CANCELLED', message: 'stopped' } }
    const retry: Event = { type: 'retry', attempt: 2, maxAttempts: 5, retryAt: 99, error }
    // The second error has no code, stage or hop, so those of the retry remain, while kind and
    // message are replaced.
    expect(run(begin, step('dial'), retry, given)).toMatchObject({
      phase: 'failed',
      attempt: 2,
      maxAttempts: 5,
      failure: { kind: 'CANCELLED', message: 'stopped', code: 7, stageId: 'reach:0', hop: 0 },
    })
    expect(run(...up, retry)).toMatchObject({ phase: 'retrying', reconnect: true, failure: { kind: 'DNS_FAILED' } })
    expect(run(...up, retry).failure).not.toHaveProperty('code')
  })

  test('is removed once the session is connected or has ended', () => {
    const retry: Event = { type: 'retry', attempt: 1, retryAt: 99, error }
    for (const type of ['ready', 'ended'] as const) {
      const { failure, retryAt } = run(begin, retry, { type })
      expect({ failure, retryAt }).toEqual({})
    }
  })
})

// The patterns are anchored at the start, which is why `PROXY_AUTH_FAILED` does not count as
// `auth` and falls through to `reach`.
test.each([
  ['HOSTKEY_REVOKED', 'identity'],
  ['ALGORITHM_NEGOTIATION_FAILED', 'identity'],
  ['KEY_PARSE_FAILED', 'auth'],
  ['NEEDS_INPUT', 'auth'],
  ['SFTP_PERMISSION', 'open'],
  ['TELNET_FAILED', 'open'],
  ['HOP_FAILED', 'reach'],
  ['PROXY_AUTH_FAILED', 'reach'],
])('%s belongs to the stage %s', (kind, expected) => expect(stageOfError(kind)).toBe(expected))
