import { type Cast, castTimeline, lastAtOrBefore, parseCastResize } from '#core-model/terminal/asciicast'

export const PLAYBACK_SPEEDS = [0.5, 1, 1.5, 2, 3, 4] as const
const [MIN_SPEED, MAX_SPEED] = [0.5, 4]
/** Large enough that a jump over an hour needs few writes, small enough that none of them delays a frame. */
export const PLAYER_WRITE_CHUNK = 65_536
/** Times are sums of decimal fractions, so an event at exactly the target time needs some tolerance. */
const TOLERANCE_SEC = 1e-9

/** The screen for a recording. Calls take effect in order. */
export interface CastSink {
  /** Clears everything and sets the size. */
  reset(cols: number, rows: number): void
  write(text: string): void
  resize(cols: number, rows: number): void
}

export interface PlayerTimers {
  /** A monotonic clock in milliseconds. */
  now(): number
  setTimeout(run: () => void, ms: number): number
  clearTimeout(handle: number | undefined): void
}

export interface PlayerState {
  readonly playing: boolean
  /** Seconds on the timeline, which is shorter while idle time is skipped. */
  readonly position: number
  readonly duration: number
  readonly speed: number
  readonly skipIdle: boolean
}

interface PlayerOptions {
  timers?: PlayerTimers
  speed?: number
  skipIdle?: boolean
}

const windowTimers: PlayerTimers = {
  now: () => performance.now(),
  setTimeout: (run, ms) => window.setTimeout(run, ms),
  clearTimeout: (handle) => clearTimeout(handle),
}

/** Plays a recording on a sink. The sink has all events before `#next`, and none after it. */
export class CastPlayer {
  readonly #cast: Cast
  readonly #sink: CastSink
  readonly #timers: PlayerTimers
  readonly #listeners = new Set<(state: PlayerState) => void>()
  #timeline: readonly number[]
  #speed: number
  #skipIdle: boolean
  #next = 0
  #isPlaying = false
  /** The position at the time `#since`. Constant while paused. */
  #anchor = 0
  #since = 0
  #timer: number | undefined

  constructor(cast: Cast, sink: CastSink, { timers = windowTimers, speed = 1, skipIdle = false }: PlayerOptions = {}) {
    this.#cast = cast
    this.#sink = sink
    this.#timers = timers
    this.#speed = clampSpeed(speed)
    this.#skipIdle = skipIdle
    this.#timeline = castTimeline(cast.events, skipIdle)
    this.#reset()
  }

  get duration(): number {
    return this.#timeline.at(-1) ?? 0
  }

  get position(): number {
    if (!this.#isPlaying) return this.#anchor
    const played = ((this.#timers.now() - this.#since) / 1000) * this.#speed
    return Math.min(this.duration, this.#anchor + played)
  }

  get state(): PlayerState {
    return {
      playing: this.#isPlaying,
      position: this.position,
      duration: this.duration,
      speed: this.#speed,
      skipIdle: this.#skipIdle,
    }
  }

  /** The position of an event, with the current treatment of idle time. */
  timeOf(index: number): number {
    return this.#timeline[Math.max(0, Math.min(this.#timeline.length - 1, index))] ?? 0
  }

  /** Returns the unsubscribe function. */
  onChange(listener: (state: PlayerState) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Starts again from the beginning if it has reached the end. */
  play(): void {
    if (this.#isPlaying) return
    if (this.#next === this.#timeline.length) {
      this.#reset()
      this.#moveTo(0)
    }
    this.#isPlaying = true
    this.#goOnFrom(this.#anchor)
  }

  pause(): void {
    if (!this.#isPlaying) return
    this.#anchor = this.position
    this.#isPlaying = false
    this.#timers.clearTimeout(this.#timer)
    this.#notify()
  }

  toggle(): void {
    if (this.#isPlaying) this.pause()
    else this.play()
  }

  seek(seconds: number): void {
    this.#moveTo(Math.max(0, Math.min(this.duration, seconds)))
    this.#goOnFrom(this.#anchor)
  }

  setSpeed(speed: number): void {
    const { position } = this
    this.#speed = clampSpeed(speed)
    this.#goOnFrom(position)
  }

  /**
   * The screen stays as it is. The position keeps its distance from the last event, unless the next one comes earlier.
   */
  setSkipIdle(isOn: boolean): void {
    if (isOn === this.#skipIdle) return
    const last = this.#next - 1
    const sinceLast = this.position - (this.#timeline[last] ?? 0)
    this.#skipIdle = isOn
    this.#timeline = castTimeline(this.#cast.events, isOn)
    const nextTime = this.#timeline[this.#next] ?? this.duration
    this.#goOnFrom(Math.min((this.#timeline[last] ?? 0) + sinceLast, nextTime))
  }

  dispose(): void {
    this.#timers.clearTimeout(this.#timer)
    this.#isPlaying = false
    this.#listeners.clear()
  }

  #reset(): void {
    const { width, height } = this.#cast.header
    this.#sink.reset(width, height)
    this.#next = 0
  }

  #moveTo(time: number): void {
    const isBack = this.#next > 0 && this.#timeline[this.#next - 1]! > time + TOLERANCE_SEC
    if (isBack) this.#reset()
    this.#applyUntil(time)
    this.#anchor = time
  }

  /** Notifies the listeners, and while playing waits for the next event. */
  #goOnFrom(position: number): void {
    this.#anchor = position
    this.#since = this.#timers.now()
    this.#schedule()
    this.#notify()
  }

  #schedule(): void {
    this.#timers.clearTimeout(this.#timer)
    if (!this.#isPlaying) return
    const nextTime = this.#timeline[this.#next]
    if (nextTime === undefined) {
      this.#anchor = this.duration
      this.#isPlaying = false
      return
    }
    const wait = Math.max(0, ((nextTime - this.position) / this.#speed) * 1000)
    this.#timer = this.#timers.setTimeout(() => {
      this.#applyUntil(this.position)
      this.#schedule()
      this.#notify()
    }, wait)
  }

  /** Joins the output of all these events, so that a long jump needs only a few large writes. */
  #applyUntil(time: number): void {
    const end = lastAtOrBefore(this.#timeline, time + TOLERANCE_SEC) + 1
    let output = ''
    for (; this.#next < end; this.#next++) {
      const [, code, data] = this.#cast.events[this.#next]!
      const size = code === 'r' ? parseCastResize(data) : undefined
      if (code === 'o') output = this.#writeFull(output + data)
      if (!size) continue
      if (output !== '') this.#sink.write(output)
      output = ''
      this.#sink.resize(size.cols, size.rows)
    }
    if (output !== '') this.#sink.write(output)
  }

  /** Writes full chunks, and returns the rest. */
  #writeFull(output: string): string {
    let at = 0
    for (; output.length - at >= PLAYER_WRITE_CHUNK; at += PLAYER_WRITE_CHUNK)
      this.#sink.write(output.slice(at, at + PLAYER_WRITE_CHUNK))
    return output.slice(at)
  }

  #notify(): void {
    const { state } = this
    for (const listener of Array.from(this.#listeners)) listener(state)
  }
}

function clampSpeed(speed: number): number {
  return Number.isFinite(speed) ? Math.max(MIN_SPEED, Math.min(MAX_SPEED, speed)) : 1
}
