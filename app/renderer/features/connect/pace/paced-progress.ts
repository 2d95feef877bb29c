/*
 * Rewrites a real progress record so that it shows no more than the boat has reached. The pace and
 * the time give the boat's course; from that each stage is kept, made active or reset to pending.
 * The waypoints are then charted from these stages and adjusted to the boat's leg. The inputs are
 * not changed, and the real record itself is returned once nothing has to be held back.
 */
import type { ConnectProgress, ConnectStage, ConnectWaypoint } from '#core-model/connect/connect-progress'
import { chartWaypoints, pendingStage } from '#core-model/connect/connect-stages'
import { TOLERANCE, connectLegs, connectPosition, isShortOf, legStages, sharesOf } from './course.ts'
import { type ConnectPace, courseAt } from './pace.ts'

interface Boat {
  leg: number
  course: number
  hasCaughtUp: boolean
  /** Whether the boat rests at a proxy or a jump host. */
  isAtBuoy: boolean
}

/** The progress to draw: list and picture follow the boat, not the connection. */
export function pacedConnectProgress(real: ConnectProgress, pace: ConnectPace, now: number): ConnectProgress {
  const { beat, leg, to } = pace
  // A stage is ticked when the sail towards it has ended, not in its slow last moments.
  const course = beat === 'sail' ? Math.min(courseAt(pace, now), to - 2 * TOLERANCE) : to
  const position = connectPosition(real)
  // During a sail the course stays two tolerances below its target, so a boat on its way to the
  // real position has not caught up yet.
  const hasCaughtUp = position.leg === leg && !isShortOf(course, position.course)
  if (beat === 'done' || beat === 'arrive' || beat === 'leave' || (beat === 'hold' && hasCaughtUp)) return real

  const boat = { leg, course, hasCaughtUp, isAtBuoy: beat === 'settle' && !isShortOf(to, 1) }
  const stages = real.stages.map((stage) => pacedStage(stage, real, boat))
  // The first waypoint is the start and ends no leg. Waypoint 2 ends leg 1, hence `index - 1`.
  const waypoints = chartWaypoints(real.waypoints, stages).map((waypoint, index) =>
    index === 0 ? waypoint : pacedWaypoint(waypoint, index - 1, pace, boat),
  )
  const handOff = boat.isAtBuoy && waypoints[leg + 1]?.kind === 'jump' ? waypoints[leg + 1]?.hop : undefined
  return { ...real, stages, waypoints, handOff, phase: 'connecting', failure: undefined, retryAt: undefined }
}

function pacedStage(stage: ConnectStage, real: ConnectProgress, boat: Boat): ConnectStage {
  const stop = real.waypoints.findIndex(({ hop }) => hop === stage.hop)
  // A stage whose hop has no waypoint is counted on the last leg.
  const leg = stop < 0 ? connectLegs(real) - 1 : stop - 1
  if (stage.status === 'pending' || leg < boat.leg) return stage
  const pending = pendingStage(stage.kind, stage.hop)
  // A finished stage is reopened here: its end time and any wait are removed, since the boat is
  // still sailing through it.
  const active = { ...stage, status: 'active', endedAt: undefined, wait: undefined } as const
  const place = legStages(real, leg).indexOf(stage)

  if (leg > boat.leg) {
    const isNext = leg === boat.leg + 1 && place === 0
    return isNext && (boat.isAtBuoy || real.waypoints[boat.leg + 1]?.kind === 'proxy') ? active : pending
  }
  const hasPassed = (mark: number) => !isShortOf(boat.course, mark / sharesOf(real, leg))
  if (stage.status === 'done' && hasPassed(place + 1)) return stage
  if (!hasPassed(place)) return pending
  // Once the boat has caught up, the unfinished stage appears as it really is, including a wait.
  return boat.hasCaughtUp && stage.status !== 'done' ? stage : active
}

function pacedWaypoint(charted: ConnectWaypoint, leg: number, pace: ConnectPace, boat: Boat): ConnectWaypoint {
  if (leg < boat.leg || (leg === boat.leg && boat.isAtBuoy)) return { ...charted, status: 'reached', course: 1 }
  if (leg > boat.leg) {
    const isNext = leg === boat.leg + 1 && boat.isAtBuoy && charted.status === 'active'
    return { ...charted, status: isNext ? 'active' : 'pending', course: 0 }
  }
  const isUnderWay = charted.status === 'reached' || (charted.status === 'pending' && pace.beat === 'sail')
  // The course is the end of the current sail, not the boat's position at this moment.
  return { ...charted, status: isUnderWay ? 'active' : charted.status, course: pace.to }
}
