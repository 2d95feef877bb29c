/*
 * Decides when the connect screen appears, what it draws and when it goes. Each new progress,
 * changed setting, successful skip or elapsed timer leads to one evaluation: it cancels the timer,
 * moves the screen state and the boat's pace forward, arms the next timer if time alone can change
 * something, and rebuilds the view before it reports the change. With a pace, the view holds a
 * rewritten progress that follows the boat; without one, it holds the real progress. The owner has
 * to call `dispose` at the end, or a pending timer still fires.
 */
import type { ConnectProgress, ConnectStage, ConnectWaypoint } from '#core-model/connect/connect-progress'
import { chartWaypoints, pendingStage } from '#core-model/connect/connect-stages'
import type {
  ConnectScreenConfig,
  ConnectScreenControl,
  ConnectScreenView,
  ScreenState,
} from '../../../workspace/connect-progress.ts'
import { TOLERANCE, connectLegs, connectPosition, isHalted, isShortOf, legStages, sharesOf } from './course.ts'
import {
  type ConnectPace,
  type PaceKind,
  connectPaceKey,
  connectPaceKind,
  connectPaceMotion,
  connectPaceNextAt,
  courseAt,
  startConnectPace,
  stepConnectPace,
} from './pace.ts'

/** How long an attempt runs before its screen shows. With a paced animation, mode "always" shows it at once. */
const CONNECT_SCREEN_DELAY_MS = { always: 150, slow: 700 }
/** An unpaced screen that is visible for a shorter time would flicker. */
const CONNECT_SCREEN_MIN_MS = 450
/**
 * Must match no timer elsewhere in the class: it applies to unpaced screens, while a paced one
 * takes its leaving time from the pace.
 */
const CONNECT_LEAVE_MS = 180

export const createConnectScreenControl = (config: ConnectScreenConfig, onChange: () => void): ConnectScreenControl =>
  new ScreenControl(config, onChange)

/** Updates when a progress record arrives and when a beat ends, never every frame. */
class ScreenControl implements ConnectScreenControl {
  readonly #onChange: () => void
  #config: ConnectScreenConfig
  #progress: ConnectProgress | null = null
  #screen: ScreenState = 'hidden'
  /** When `#screen` last changed. */
  #since = 0
  #pace: ConnectPace | undefined
  /** The latest attempt that was seen connecting and not animated since. No other attempt is shown once it is ready. */
  #unplayedKey: string | undefined
  #timer: ReturnType<typeof setTimeout> | undefined
  /**
   * Kept between evaluations, so `view()` returns the same object until something is evaluated
   * again.
   */
  #view: ConnectScreenView | undefined

  constructor(config: ConnectScreenConfig, onChange: () => void) {
    this.#config = config
    this.#onChange = onChange
  }

  update(progress: ConnectProgress | null): void {
    this.#progress = progress
    this.#evaluate()
  }

  configure(config: ConnectScreenConfig): void {
    const { mode, pace, reducedMotion } = this.#config
    this.#config = config
    // Compared by value, so a new config object with equal settings neither restarts a timer nor
    // causes a callback.
    if (config.mode !== mode || config.pace !== pace || config.reducedMotion !== reducedMotion) this.#evaluate()
  }

  skip(): boolean {
    if (this.#progress?.phase !== 'ready' || this.#screen === 'hidden') return false
    // Finishing also forgets the unplayed attempt. Without that, the evaluation below could show
    // the same ready attempt again.
    this.#finish()
    this.#evaluate()
    return true
  }

  view(): ConnectScreenView | undefined {
    return this.#view
  }

  dispose(): void {
    clearTimeout(this.#timer)
  }

  #evaluate(): void {
    // At most one timer is pending. Each evaluation works out the next wake-up afresh, so the old
    // one must go first.
    clearTimeout(this.#timer)
    const now = Date.now()
    this.#step(now)
    const before = this.#view
    this.#view = this.#viewAt(now)
    // The old view counts too, so that the change to hidden is reported. Hidden before and after
    // stays silent.
    if (before || this.#view) this.#onChange()
  }

  #step(now: number): void {
    const [progress, { mode }] = [this.#progress, this.#config]
    if (!progress || mode === 'never' || progress.phase === 'ended') return this.#finish()
    const isReady = progress.phase === 'ready'
    // Noted even while the screen is still hidden, so a later change to an eager mode can still
    // play an attempt that became ready meanwhile.
    if (!isReady) this.#unplayedKey = connectPaceKey(progress)
    const kind = connectPaceKind(this.#config, progress)
    const isEager = mode === 'always' && kind !== 'off'

    if (this.#screen === 'hidden') {
      if (isReady && !(isEager && this.#unplayedKey === connectPaceKey(progress))) return
      const dueAt = progress.startedAt + CONNECT_SCREEN_DELAY_MS[mode]
      // The delay counts from the start of the attempt, not from its first update. A start at 0 in
      // mode "slow" shows at 700, but a question or a failure shows at once.
      if (!isEager && !isHalted(progress) && now < dueAt) return this.#wakeAt(dueAt)
    }
    if (kind === 'off') this.#stepUnpaced(progress, now)
    else this.#stepPaced(progress, kind, now)
  }

  #stepUnpaced({ phase }: ConnectProgress, now: number): void {
    // Without a pace the view draws the real progress, and a later switch back to a paced kind
    // starts afresh.
    this.#pace = undefined
    if (phase !== 'ready') return this.#enter('shown', now)
    if (this.#screen === 'shown' && now < this.#since + CONNECT_SCREEN_MIN_MS)
      return this.#wakeAt(this.#since + CONNECT_SCREEN_MIN_MS)
    // Repeated calls keep `#since`, so the end of leaving does not move. Shown at 150 and ready at
    // 350, the screen leaves at 600 and is gone at 780; with reduced motion it is gone at 600.
    this.#enter('leaving', now)
    const goneAt = this.#since + (this.#config.reducedMotion ? 0 : CONNECT_LEAVE_MS)
    if (now < goneAt) this.#wakeAt(goneAt)
    else this.#finish()
  }

  #stepPaced(progress: ConnectProgress, kind: PaceKind, now: number): void {
    // Another kind has other timings, so it starts over. A new attempt of the same kind is noticed
    // by its key in `stepConnectPace`.
    const before = this.#pace?.kind === kind ? this.#pace : startConnectPace(progress, kind, now)
    const pace = stepConnectPace(before, progress, now)
    if (pace.beat === 'done') return this.#finish()
    this.#pace = pace
    this.#enter(pace.beat === 'leave' ? 'leaving' : 'shown', now)
    // During a hold there is no next time, so no timer runs until the next update.
    this.#wakeAt(connectPaceNextAt(pace, progress, now))
  }

  #wakeAt(at: number | undefined): void {
    if (at !== undefined) this.#timer = setTimeout(() => this.#evaluate(), at - Date.now())
  }

  #enter(screen: ScreenState, now: number): void {
    // Only a real change restarts the clock that the minimum and leaving times are measured from.
    if (this.#screen !== screen) this.#since = now
    this.#screen = screen
  }

  #finish(): void {
    this.#screen = 'hidden'
    this.#pace = undefined
    this.#unplayedKey = undefined
  }

  #viewAt(now: number): ConnectScreenView | undefined {
    const [screen, real, pace] = [this.#screen, this.#progress, this.#pace]
    if (screen === 'hidden' || !real) return undefined
    return {
      screen,
      progress: pace ? pacedConnectProgress(real, pace, now) : real,
      motion: pace && connectPaceMotion(pace, real),
      skippable: screen === 'shown' && real.phase === 'ready',
    }
  }
}

interface Boat {
  leg: number
  course: number
  hasCaughtUp: boolean
  /** Whether the boat rests at a proxy or a jump host. */
  isAtBuoy: boolean
}

/** The progress to draw: list and picture follow the boat, not the connection. */
function pacedConnectProgress(real: ConnectProgress, pace: ConnectPace, now: number): ConnectProgress {
  const { beat, leg, to } = pace
  // A stage is ticked when the sail towards it has ended, not in its slow last moments.
  const course = beat === 'sail' ? Math.min(courseAt(pace, now), to - 2 * TOLERANCE) : to
  // The boat may rest where the connection is. Then the real record is returned as it is, with its
  // question or failure.
  const position = connectPosition(real)
  const hasCaughtUp = position.leg === leg && !isShortOf(course, position.course)
  if (beat === 'done' || beat === 'arrive' || beat === 'leave' || (beat === 'hold' && hasCaughtUp)) return real

  // A settle beat also occurs on check marks within a leg, so only one at the end of the leg
  // counts as a buoy.
  const boat = { leg, course, hasCaughtUp, isAtBuoy: beat === 'settle' && !isShortOf(to, 1) }
  const stages = real.stages.map((stage) => pacedStage(stage, real, boat))
  const waypoints = chartWaypoints(real.waypoints, stages).map((waypoint, index) =>
    index === 0 ? waypoint : pacedWaypoint(waypoint, index - 1, pace, boat),
  )
  const handOff = boat.isAtBuoy && waypoints[leg + 1]?.kind === 'jump' ? waypoints[leg + 1]?.hop : undefined
  // Failure and retry time stay hidden until the boat has caught up, so the picture does not run
  // ahead of it.
  return { ...real, stages, waypoints, handOff, phase: 'connecting', failure: undefined, retryAt: undefined }
}

function pacedStage(stage: ConnectStage, real: ConnectProgress, boat: Boat): ConnectStage {
  const stop = real.waypoints.findIndex(({ hop }) => hop === stage.hop)
  const leg = stop < 0 ? connectLegs(real) - 1 : stop - 1
  if (stage.status === 'pending' || leg < boat.leg) return stage
  const pending = pendingStage(stage.kind, stage.hop)
  const active = { ...stage, status: 'active', endedAt: undefined, wait: undefined } as const
  const place = legStages(real, leg).indexOf(stage)

  if (leg > boat.leg) {
    const isNext = leg === boat.leg + 1 && place === 0
    // On a leg ahead, at most the first stage is active: while the boat rests at the buoy before
    // it, or is on the way to a proxy, a leg that has no stages of its own.
    return isNext && (boat.isAtBuoy || real.waypoints[boat.leg + 1]?.kind === 'proxy') ? active : pending
  }
  // With four shares, the stage at place 1 begins at course 0.25 and is done at 0.5.
  const hasPassed = (mark: number) => !isShortOf(boat.course, mark / sharesOf(real, leg))
  if (stage.status === 'done' && hasPassed(place + 1)) return stage
  if (!hasPassed(place)) return pending
  return boat.hasCaughtUp && stage.status !== 'done' ? stage : active
}

function pacedWaypoint(charted: ConnectWaypoint, leg: number, pace: ConnectPace, boat: Boat): ConnectWaypoint {
  if (leg < boat.leg || (leg === boat.leg && boat.isAtBuoy)) return { ...charted, status: 'reached', course: 1 }
  if (leg > boat.leg) {
    const isNext = leg === boat.leg + 1 && boat.isAtBuoy && charted.status === 'active'
    return { ...charted, status: isNext ? 'active' : 'pending', course: 0 }
  }
  // A waypoint that the connection has already reached is still under way for the boat.
  const isUnderWay = charted.status === 'reached' || (charted.status === 'pending' && pace.beat === 'sail')
  return { ...charted, status: isUnderWay ? 'active' : charted.status, course: pace.to }
}
