import type { ConnectProgress } from '#core-model/connect/connect-progress'
import type {
  ConnectScreenConfig,
  ConnectScreenControl,
  ConnectScreenView,
  ScreenState,
} from '../../../workspace/connect-progress.ts'
import { isHalted } from './course.ts'
import {
  type ConnectPace,
  connectPaceKey,
  connectPaceMotion,
  connectPaceNextAt,
  startConnectPace,
  stepConnectPace,
} from './pace.ts'
import { pacedConnectProgress } from './paced-progress.ts'
import { type PaceKind, connectPaceKind } from './timings.ts'

/** How long an attempt runs before its screen shows. With a paced animation, mode "always" shows it at once. */
const CONNECT_SCREEN_DELAY_MS = { always: 150, slow: 700 }
/** An unpaced screen that is visible for a shorter time would flicker. */
const CONNECT_SCREEN_MIN_MS = 450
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
    if (config.mode !== mode || config.pace !== pace || config.reducedMotion !== reducedMotion) this.#evaluate()
  }

  skip(): boolean {
    if (this.#progress?.phase !== 'ready' || this.#screen === 'hidden') return false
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
    clearTimeout(this.#timer)
    const now = Date.now()
    this.#step(now)
    const before = this.#view
    this.#view = this.#viewAt(now)
    if (before || this.#view) this.#onChange()
  }

  #step(now: number): void {
    const [progress, { mode }] = [this.#progress, this.#config]
    if (!progress || mode === 'never' || progress.phase === 'ended') return this.#finish()
    const isReady = progress.phase === 'ready'
    if (!isReady) this.#unplayedKey = connectPaceKey(progress)
    const kind = connectPaceKind(this.#config, progress)
    const isEager = mode === 'always' && kind !== 'off'

    if (this.#screen === 'hidden') {
      if (isReady && !(isEager && this.#unplayedKey === connectPaceKey(progress))) return
      const dueAt = progress.startedAt + CONNECT_SCREEN_DELAY_MS[mode]
      if (!isEager && !isHalted(progress) && now < dueAt) return this.#wakeAt(dueAt)
    }
    if (kind === 'off') this.#stepUnpaced(progress, now)
    else this.#stepPaced(progress, kind, now)
  }

  #stepUnpaced({ phase }: ConnectProgress, now: number): void {
    this.#pace = undefined
    if (phase !== 'ready') return this.#enter('shown', now)
    if (this.#screen === 'shown' && now < this.#since + CONNECT_SCREEN_MIN_MS)
      return this.#wakeAt(this.#since + CONNECT_SCREEN_MIN_MS)
    this.#enter('leaving', now)
    const goneAt = this.#since + (this.#config.reducedMotion ? 0 : CONNECT_LEAVE_MS)
    if (now < goneAt) this.#wakeAt(goneAt)
    else this.#finish()
  }

  #stepPaced(progress: ConnectProgress, kind: PaceKind, now: number): void {
    const before = this.#pace?.kind === kind ? this.#pace : startConnectPace(progress, kind, now)
    const pace = stepConnectPace(before, progress, now)
    if (pace.beat === 'done') return this.#finish()
    this.#pace = pace
    this.#enter(pace.beat === 'leave' ? 'leaving' : 'shown', now)
    this.#wakeAt(connectPaceNextAt(pace, progress, now))
  }

  #wakeAt(at: number | undefined): void {
    if (at !== undefined) this.#timer = setTimeout(() => this.#evaluate(), at - Date.now())
  }

  #enter(screen: ScreenState, now: number): void {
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
