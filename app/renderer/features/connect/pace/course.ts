import type { ConnectProgress, ConnectStage } from '#core-model/connect/connect-progress'

// A leg is the line between two waypoints. It is divided equally among the stages of the machine at its end, with a
// check mark between two shares.

/** Positions are sums of fractions, so they are compared with this tolerance. */
export const TOLERANCE = 1e-6

export interface Position {
  leg: number
  /** From 0 to 1. */
  course: number
}

export const connectLegs = ({ waypoints }: ConnectProgress): number => Math.max(1, waypoints.length - 1)

/** Empty on the way to a proxy. */
export function legStages({ waypoints, stages }: ConnectProgress, leg: number): ConnectStage[] {
  const hop = waypoints[leg + 1]?.hop
  const lastHop = Math.max(0, ...stages.map((stage) => stage.hop))
  return stages.filter((stage) => stage.hop === hop && (stage.kind !== 'open' || hop === lastHop))
}

export const sharesOf = (progress: ConnectProgress, leg: number): number => Math.max(1, legStages(progress, leg).length)

export function connectChecks(progress: ConnectProgress): number {
  return Array.from({ length: connectLegs(progress) }, (_, leg) => sharesOf(progress, leg)).reduce((a, b) => a + b)
}

/** The real position of the connection. */
export function connectPosition(progress: ConnectProgress): Position {
  const legs = connectLegs(progress)
  for (let leg = 0; leg < legs; leg++) {
    const course = progress.waypoints[leg + 1]?.course ?? 0
    if (isShortOf(course, 1)) return { leg, course }
  }
  return { leg: legs - 1, course: 1 }
}

export const isShortOf = (course: number, mark: number): boolean => course < mark - TOLERANCE

export const endOfShare = (course: number, shares: number): number =>
  Math.min(1, (Math.floor(course * shares + TOLERANCE) + 1) / shares)

export const isCheckMark = (course: number, shares: number): boolean =>
  isShortOf(course, 1) && Math.abs(course * shares - Math.round(course * shares)) < TOLERANCE

/** The connection waits for the person or has failed, so the boat has nowhere to go. */
export const isHalted = ({ wait, phase }: ConnectProgress): boolean =>
  wait !== undefined || phase === 'failed' || phase === 'retrying'
