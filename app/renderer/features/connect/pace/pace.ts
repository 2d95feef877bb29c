import type { ConnectProgress } from '#core-model/connect/connect-progress'
import type { ConnectPaceMotion } from '../../../workspace/connect-progress.ts'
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
import { connectPaceEase, timeOfWay } from './easing.ts'
import { type ConnectPaceTimings, type PaceKind, connectPaceTimings } from './timings.ts'

// A connection on a local network is ready too soon to be seen, so the boat sails at its own pace, but never ahead of
// the connection:
//
//   depart → sail → settle (on a check mark, or at a buoy) → sail → … → arrive → leave → done
//              ↕
//            hold (until the connection moves on)

/** One step of the boat's animation. Except while sailing, `from` and `to` are both its resting place. */
export interface ConnectPace extends Omit<ConnectPaceMotion, 'stop' | 'arriveMs' | 'leaveMs'> {
  /** The attempt that it belongs to. */
  key: string
  leg: number
  /** Catches up with a question or a failure. */
  hurry?: boolean
}

/** Limits of a sail that catches up: long enough to see, short enough that no question waits for it. */
const HURRY_MS = { min: 80, max: 200 }
/** A part of a share takes at least this fraction of the time of a whole one. */
const MIN_STRETCH = 0.5
const MAX_TRANSITIONS = 64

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
