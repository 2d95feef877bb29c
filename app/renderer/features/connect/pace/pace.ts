import { type ConnectProgress, isAutomaticReconnect } from '#core-model/connect/connect-progress'
import type { ConnectPaceMotion, ConnectScreenConfig } from '../../../workspace/connect-progress.ts'
import {
  type Position,
  connectChecks,
  connectLegs,
  connectPosition,
  endOfShare,
  isCheckMark,
  isHalted,
  isShortOf,
  sharesOf,
} from './course.ts'

// A connection on a local network is ready too soon to be seen, so the boat sails at its own pace, but never ahead of
// the connection:
//
//   depart → sail → settle (on a check mark, or at a buoy) → sail → … → arrive → leave → done
//              ↕
//            hold (until the connection moves on)

/** Limits of a sail that catches up: long enough to see, short enough that no question waits for it. */
const HURRY_MS = { min: 80, max: 200 }
/** A part of a share takes at least this fraction of the time of a whole one. */
const MIN_STRETCH = 0.5
const MAX_TRANSITIONS = 64

const CONNECT_PACE_MS: Record<PaceKind, ConnectPaceTimings> = {
  full: { departMs: 100, checkMs: 700, restMs: 140, settleMs: 900, arriveMs: 1300, leaveMs: 200 },
  quick: { departMs: 100, checkMs: 430, restMs: 0, settleMs: 450, arriveMs: 750, leaveMs: 200 },
  stepped: { departMs: 400, checkMs: 0, restMs: 0, settleMs: 600, arriveMs: 900, leaveMs: 0 },
}

/** A long chain of jump hosts makes the boat faster, not the animation longer. */
const CONNECT_PACE_CAP_MS: Record<PaceKind, number> = { full: 12_000, quick: 8000, stepped: 4000 }

/** The two control points of a cubic Bézier curve from (0, 0) to (1, 1), by coordinate. */
const CURVES = {
  inout: { x: [0.4, 0.2], y: [0, 1] },
  out: { x: [0.2, 0.2], y: [0.7, 1] },
} as const

/** Bisection steps. They are exact to 2^-28, far below a pixel or a millisecond. */
const HALVINGS = 28

export type PaceKind = ConnectPaceMotion['kind']

/** One step of the boat's animation. Except while sailing, `from` and `to` are both its resting place. */
export interface ConnectPace extends Omit<ConnectPaceMotion, 'stop' | 'arriveMs' | 'leaveMs'> {
  /** The attempt that it belongs to. */
  key: string
  leg: number
  /** Catches up with a question or a failure. */
  hurry?: boolean
}

export function connectPaceKind(
  { pace, reducedMotion }: ConnectScreenConfig,
  progress: ConnectProgress,
): PaceKind | 'off' {
  if (pace === 'off' || progress.protocol === 'local') return 'off'
  if (reducedMotion) return 'stepped'
  return isAutomaticReconnect(progress) ? 'quick' : pace
}

export const connectPaceKey = ({ id, startedAt }: ConnectProgress): string => `${id}:${startedAt}`

export function startConnectPace(progress: ConnectProgress, kind: PaceKind, now: number): ConnectPace {
  const start = { key: connectPaceKey(progress), kind }
  if (isHalted(progress)) return rest(start, 'hold', connectPosition(progress), now)
  return rest(start, 'depart', { leg: 0, course: 0 }, now, timingsOf(start, progress).departMs)
}

/** Each beat starts when the last one should have ended, not now, so late timers do not add up. */
export function stepConnectPace(pace: ConnectPace, progress: ConnectProgress, now: number): ConnectPace {
  let current = pace.key === connectPaceKey(progress) ? pace : startConnectPace(progress, pace.kind, now)
  for (let transitions = 0; transitions < MAX_TRANSITIONS; transitions++) {
    const next = advance(current, progress, now)
    if (next === current) break
    current = next
  }
  return current
}

/** When the beat ends or the boat passes a check mark. Undefined while only a new progress record can move it. */
export function connectPaceNextAt(pace: ConnectPace, progress: ConnectProgress, now: number): number | undefined {
  const { beat, leg, from, to, at, ms, ease } = pace
  if (beat === 'done' || beat === 'hold') return undefined
  const end = endOfBeat(pace, progress)
  const mark = endOfShare(courseAt(pace, now), sharesOf(progress, leg))
  if (beat !== 'sail' || !isShortOf(mark, to)) return end
  return Math.min(end, Math.max(now + 1, Math.ceil(at + ms * timeOfWay(ease, (mark - from) / (to - from)))))
}

export function connectPaceMotion(pace: ConnectPace, progress: ConnectProgress): ConnectPaceMotion {
  const { kind, beat, leg, from, to, at, ms, ease } = pace
  const { arriveMs, leaveMs } = timingsOf(pace, progress)
  return { kind, beat, stop: leg + 1, from, to, at, ms: beat === 'sail' ? ms : 0, ease, arriveMs, leaveMs }
}

/** The boat's position on its leg. */
export function courseAt({ from, to, at, ms, ease }: ConnectPace | ConnectPaceMotion, now: number): number {
  return ms > 0 ? from + (to - from) * connectPaceEase(ease, (now - at) / ms) : to
}

/** One transition, or the same record if there is none. */
function advance(pace: ConnectPace, progress: ConnectProgress, now: number): ConnectPace {
  const { beat, leg, to } = pace
  const here = { leg, course: to }
  if (beat === 'done') return pace
  if (progress.phase === 'ended') return rest(pace, 'done', here, now)
  const real = connectPosition(progress)
  const end = endOfBeat(pace, progress)

  if (beat === 'arrive' || beat === 'leave') {
    if (progress.phase !== 'ready') return rest(pace, 'hold', real, now)
    if (now < end) return pace
    if (beat === 'leave') return rest(pace, 'done', here, end)
    return rest(pace, 'leave', here, end, timingsOf(pace, progress).leaveMs)
  }
  const isAhead = real.leg < leg || (real.leg === leg && isShortOf(real.course, courseAt(pace, now)))
  if (isAhead) return rest(pace, 'hold', real, now)
  if (isHalted(progress)) return catchUp(pace, progress, now)
  if (beat === 'hold') return plan(pace, progress, here, now)
  if (now < end) return beat === 'sail' ? extend(pace, progress, now) : pace

  const { restMs } = timingsOf(pace, progress)
  const isTicked = isCheckMark(to, sharesOf(progress, leg)) && isShortOf(to, reachOn(leg, progress))
  if (beat === 'sail' && isTicked && restMs > 0) return rest(pace, 'settle', here, end, restMs)
  const isPastBuoy = beat === 'settle' && !isShortOf(to, 1)
  return plan(pace, progress, isPastBuoy ? { leg: Math.min(leg + 1, connectLegs(progress) - 1), course: 0 } : here, end)
}

function plan(pace: ConnectPace, progress: ConnectProgress, place: Position, at: number): ConnectPace {
  const { leg, course } = place
  if (isShortOf(course, 1)) {
    const limit = pace.kind === 'stepped' ? 1 : endOfShare(course, sharesOf(progress, leg))
    const target = Math.min(limit, reachOn(leg, progress))
    if (isShortOf(course, target)) return sail(pace, progress, place, target, at)
  } else {
    const { settleMs, arriveMs } = timingsOf(pace, progress)
    if (leg < connectLegs(progress) - 1) return rest(pace, 'settle', place, at, settleMs)
    if (progress.phase === 'ready') return rest(pace, 'arrive', place, at, arriveMs)
  }
  return pace.beat === 'hold' && pace.leg === leg ? pace : rest(pace, 'hold', place, at)
}

/** The connection has advanced during a sail, so the boat sails on, but not past its share. */
function extend(pace: ConnectPace, progress: ConnectProgress, now: number): ConnectPace {
  const { leg, from, to } = pace
  const target = Math.min(endOfShare(from, sharesOf(progress, leg)), reachOn(leg, progress))
  if (!isShortOf(to, target)) return pace
  return { ...sail(pace, progress, { leg, course: courseAt(pace, now) }, target, now), ease: 'out' }
}

function catchUp(pace: ConnectPace, progress: ConnectProgress, now: number): ConnectPace {
  const real = connectPosition(progress)
  const isOnLeg = pace.leg === real.leg
  const course = isOnLeg ? courseAt(pace, now) : 0
  if (!isShortOf(course, real.course)) return isOnLeg && pace.beat === 'hold' ? pace : rest(pace, 'hold', real, now)
  if (isOnLeg && pace.hurry && !isShortOf(pace.to, real.course)) return pace
  const next = sail(pace, progress, { leg: real.leg, course }, real.course, now)
  const ms = pace.kind === 'stepped' ? 0 : Math.min(HURRY_MS.max, Math.max(HURRY_MS.min, next.ms))
  return { ...next, ms, ease: 'out', hurry: true }
}

function sail(pace: ConnectPace, progress: ConnectProgress, from: Position, to: number, at: number): ConnectPace {
  const shares = (to - from.course) * sharesOf(progress, from.leg)
  const ms = Math.round(timingsOf(pace, progress).checkMs * Math.min(1, Math.max(MIN_STRETCH, shares)))
  return { ...rest(pace, 'sail', from, at, ms), to }
}

function rest(
  { key, kind }: Pick<ConnectPace, 'key' | 'kind'>,
  beat: ConnectPace['beat'],
  { leg, course }: Position,
  at: number,
  ms = 0,
): ConnectPace {
  return { key, kind, beat, leg, from: course, to: course, at, ms, ease: 'inout' }
}

/** How far the connection has come on the given leg. */
function reachOn(leg: number, progress: ConnectProgress): number {
  const real = connectPosition(progress)
  return real.leg > leg ? 1 : real.course
}

function endOfBeat(pace: ConnectPace, progress: ConnectProgress): number {
  return pace.at + (pace.beat === 'depart' ? Math.min(pace.ms, timingsOf(pace, progress).departMs) : pace.ms)
}

/** From the latest progress: the times shrink when a plan with more hops arrives. */
const timingsOf = ({ kind }: Pick<ConnectPace, 'kind'>, progress: ConnectProgress): ConnectPaceTimings =>
  connectPaceTimings(kind, connectChecks(progress), connectLegs(progress))

interface ConnectPaceTimings {
  departMs: number
  /** Time to sail one share of a leg. */
  checkMs: number
  /** The pause on a check mark. */
  restMs: number
  /** The pause at a proxy or a jump host. */
  settleMs: number
  arriveMs: number
  leaveMs: number
}

function connectPaceTimings(kind: PaceKind, checks: number, legs: number): ConnectPaceTimings {
  const { departMs, checkMs, restMs, settleMs, arriveMs, leaveMs } = CONNECT_PACE_MS[kind]
  const total =
    departMs + checks * checkMs + Math.max(0, checks - legs) * restMs + (legs - 1) * settleMs + arriveMs + leaveMs
  const scaled = (ms: number) => Math.min(ms, Math.floor((ms * CONNECT_PACE_CAP_MS[kind]) / total))
  return {
    departMs: scaled(departMs),
    checkMs: scaled(checkMs),
    restMs: scaled(restMs),
    settleMs: scaled(settleMs),
    arriveMs: scaled(arriveMs),
    leaveMs: scaled(leaveMs),
  }
}

type Ease = keyof typeof CURVES
type Controls = readonly [number, number]

/** The fraction of the distance covered at a fraction of the time. */
const connectPaceEase = (ease: Ease, time: number): number => across(CURVES[ease].x, CURVES[ease].y, time)

/** The fraction of the time at which a fraction of the distance is covered. */
const timeOfWay = (ease: Ease, way: number): number => across(CURVES[ease].y, CURVES[ease].x, way)

/** One coordinate of the curve where the other is `value`. Both are monotonic, so bisection finds the point. */
function across(given: Controls, wanted: Controls, value: number): number {
  if (value <= 0) return 0
  if (value >= 1) return 1
  let [low, high] = [0, 1]
  for (let halving = 0; halving < HALVINGS; halving++) {
    const middle = (low + high) / 2
    if (bezier(given, middle) < value) low = middle
    else high = middle
  }
  return bezier(wanted, (low + high) / 2)
}

const bezier = ([first, second]: Controls, t: number): number =>
  3 * (1 - t) ** 2 * t * first + 3 * (1 - t) * t ** 2 * second + t ** 3
