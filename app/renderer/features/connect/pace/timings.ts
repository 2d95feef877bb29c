import type { ConnectProgress } from '#core-model/connect/connect-progress'
import type { ConnectPaceMotion, ConnectScreenConfig } from '../../../workspace/connect-progress.ts'

export type PaceKind = ConnectPaceMotion['kind']

export interface ConnectPaceTimings {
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

const CONNECT_PACE_MS: Record<PaceKind, ConnectPaceTimings> = {
  full: { departMs: 100, checkMs: 700, restMs: 140, settleMs: 900, arriveMs: 1300, leaveMs: 200 },
  quick: { departMs: 100, checkMs: 430, restMs: 0, settleMs: 450, arriveMs: 750, leaveMs: 200 },
  stepped: { departMs: 400, checkMs: 0, restMs: 0, settleMs: 600, arriveMs: 900, leaveMs: 0 },
}

/** A long chain of jump hosts makes the boat faster, not the animation longer. */
const CONNECT_PACE_CAP_MS: Record<PaceKind, number> = { full: 12_000, quick: 8000, stepped: 4000 }

export function connectPaceKind(
  { pace, reducedMotion }: ConnectScreenConfig,
  { protocol, reconnect, attempt }: ConnectProgress,
): PaceKind | 'off' {
  if (pace === 'off' || protocol === 'local') return 'off'
  if (reducedMotion) return 'stepped'
  return reconnect && attempt !== undefined ? 'quick' : pace
}

export function connectPaceTimings(kind: PaceKind, checks: number, legs: number): ConnectPaceTimings {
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
