import type { ConnectPaceMotion } from '../../../workspace/connect-progress.ts'
import { courseAt } from '../pace/pace.ts'

/** The longest time step of a frame, so that nothing jumps after the window was in the background. */
const FRAME_MAX_MS = 100
/** The time constants with which an unpaced boat follows the connection, and the waves start and stop. */
const FOLLOW_MS = 160
const SPEED_MS = 300
/** Closer than this, a value counts as at its target: the rest is less than a pixel. */
const NEAR = 0.002

const CONNECT_WAVE = {
  amplitude: 4.2,
  amplitudeCompact: 2.2,
  length: 46,
  /** The time in which the pattern moves by one wave length. */
  periodMs: 2600,
  /** The remaining fraction of the amplitude after arrival, and how long the change takes. */
  calm: 0.45,
  calmMs: 600,
  /** The distance between two points of a drawn wave. */
  step: 4,
}
const BOAT_SCALE = { full: 1.25, compact: 0.8 }
/**
 * `draught` lifts the drawing until its keel is on the wave. `rock` is how much of the wave's slope the boat follows:
 * with all of it, a hull longer than half a wave would seem to capsize.
 */
const CONNECT_BOAT = { width: 24, draught: 8, rock: 0.45 }
const CONNECT_BUOY = { width: 14, rock: 0.3 }

const TAU = 2 * Math.PI

export interface Scene {
  /** The covered fraction of each leg. */
  courses: number[]
  motion?: ConnectPaceMotion
  vertical: boolean
  compact: boolean
  hasArrived: boolean
  /** The connection waits for the person or has failed: the waves calm down, and then the animation stops. */
  isHalted: boolean
  /** Reduced motion: everything jumps to its place. */
  isStill: boolean
}

interface Leg {
  length: number
  origin: number
  baseline: number
  /** Where the boat or the end of its wake is drawn. */
  course: number
  part: (name: 'line' | 'wake' | 'boat' | 'buoy') => Element | null
}

/** Animates the waves, the boat and the buoys by setting their attributes, without rendering components. */
export class Sea {
  readonly #root: HTMLElement
  readonly #observer = new ResizeObserver(() => this.#layOut())
  #scene: Scene
  #legs: Leg[] = []
  #waveTime = 0
  #speed: number
  #height: number
  #frame: number | undefined
  #lastFrameAt: number | undefined

  constructor(root: HTMLElement, scene: Scene) {
    this.#root = root
    this.#scene = scene
    this.#speed = speedOf(scene)
    this.#height = heightOf(scene)
    this.#observer.observe(root)
  }

  /** Called after the passage has rendered. */
  show(scene: Scene): void {
    this.#scene = scene
    this.#layOut()
    if (!this.#isAtRest()) this.#frame ??= requestAnimationFrame(this.#onFrame)
  }

  dispose(): void {
    this.#observer.disconnect()
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame)
  }

  readonly #onFrame = (at: number): void => {
    this.#advance(Math.min(FRAME_MAX_MS, at - (this.#lastFrameAt ?? at)))
    const isAtRest = this.#isAtRest()
    this.#lastFrameAt = isAtRest ? undefined : at
    this.#frame = isAtRest ? undefined : requestAnimationFrame(this.#onFrame)
  }

  /** The only place that reads the layout. */
  #layOut(): void {
    const { vertical, courses } = this.#scene
    this.#legs = Array.from(this.#root.querySelectorAll<HTMLElement>('[data-leg]'), (box, index) => ({
      length: vertical ? box.offsetHeight : box.offsetWidth,
      origin: vertical ? box.offsetTop : box.offsetLeft,
      baseline: (vertical ? box.offsetWidth : box.offsetHeight) / 2,
      course: this.#legs[index]?.course ?? courses[index] ?? 0,
      part: (name) => box.querySelector(`[data-part=${name}]`),
    }))
    this.#advance(0)
  }

  #advance(ms: number): void {
    const scene = this.#scene
    const approach = (value: number, target: number, timeConstant: number) =>
      scene.isStill || Math.abs(target - value) < NEAR ? target : value + (target - value) * (ms / timeConstant)
    this.#speed = approach(this.#speed, speedOf(scene), SPEED_MS)
    this.#height = approach(this.#height, heightOf(scene), CONNECT_WAVE.calmMs / 3)
    this.#waveTime += ms * this.#speed

    for (const [index, leg] of this.#legs.entries()) {
      const { motion } = scene
      const course = scene.courses[index] ?? 0
      if (!motion) leg.course = approach(leg.course, course, FOLLOW_MS)
      else leg.course = motion.stop === index + 1 && motion.ms > 0 ? courseAt(motion, Date.now()) : course
      this.#draw(leg)
    }
  }

  #draw({ length, origin, baseline, course, part }: Leg): void {
    const { compact, vertical } = this.#scene
    const scale = compact ? BOAT_SCALE.compact : BOAT_SCALE.full
    const amplitude = (compact ? CONNECT_WAVE.amplitudeCompact : CONNECT_WAVE.amplitude) * this.#height
    const water = { time: this.#waveTime, amplitude, origin, baseline, vertical }
    const boat = part('boat')
    const x = boatPlace(course, length, (CONNECT_BOAT.width / 2) * scale)
    // A buoy is drawn at the start of the next stop's column.
    const buoyX = length + (CONNECT_BUOY.width / 2) * scale

    part('line')?.setAttribute('d', wavePath(length, water))
    part('wake')?.setAttribute('d', wavePath(boat && course > 0 ? x : course * length, water))
    // The boat returns to an even keel as the waves calm down.
    boat?.setAttribute(
      'transform',
      floatingAt(x, water, { scale, rock: CONNECT_BOAT.rock * this.#speed, lift: CONNECT_BOAT.draught }),
    )
    part('buoy')?.setAttribute('transform', floatingAt(buoyX, water, { scale, rock: CONNECT_BUOY.rock * this.#speed }))
  }

  #isAtRest(): boolean {
    const scene = this.#scene
    const isMoored = this.#legs.every(({ course }, index) => course === (scene.courses[index] ?? 0))
    return isMoored && this.#speed === 0 && speedOf(scene) === 0 && this.#height === heightOf(scene)
  }
}

const speedOf = ({ isHalted, isStill }: Scene): number => (isHalted || isStill ? 0 : 1)
const heightOf = ({ hasArrived }: Scene): number => (hasArrived ? CONNECT_WAVE.calm : 1)

/** The water of one leg at one moment. In layout pixels: x runs along the course, y across it and downwards. */
interface Water {
  time: number
  amplitude: number
  /** Where the leg starts in the passage, so that the waves continue from leg to leg. */
  origin: number
  baseline: number
  vertical: boolean
}

interface Floater {
  scale: number
  rock: number
  lift?: number
}

function wavePath(to: number, water: Water): string {
  if (to <= 0) return ''
  const places = Array.from({ length: Math.ceil(to / CONNECT_WAVE.step) }, (_, index) => index * CONNECT_WAVE.step)
  return `M${[...places, to].map((x) => point(x, water.baseline + waveY(x, water), water)).join('L')}`
}

/** The position of the boat's centre, at least half a hull from either end of the leg. */
function boatPlace(course: number, length: number, halfHull: number): number {
  const margin = Math.min(length / 2, halfHull)
  return margin + course * (length - 2 * margin)
}

/** The transform of a floating element at `x`. On a vertical leg it only sways. */
function floatingAt(x: number, water: Water, { scale, rock, lift = 0 }: Floater): string {
  const y = waveY(x, water)
  const slope = water.amplitude * (TAU / CONNECT_WAVE.length) * Math.cos(phaseAt(x, water))
  const tilt = rock * (water.vertical ? 2 * y : (Math.atan(slope) * 360) / TAU)
  const across = water.baseline + y - (water.vertical ? 0 : lift * scale)
  return `translate(${point(x, across, water)}) rotate(${tilt.toFixed(2)}) scale(${scale})`
}

const waveY = (x: number, water: Water): number => water.amplitude * Math.sin(phaseAt(x, water))

const phaseAt = (x: number, { origin, time }: Water): number =>
  TAU * ((origin + x) / CONNECT_WAVE.length - time / CONNECT_WAVE.periodMs)

function point(along: number, across: number, { vertical }: Water): string {
  const [x, y] = vertical ? [across, along] : [along, across]
  return `${x.toFixed(2)} ${y.toFixed(2)}`
}
