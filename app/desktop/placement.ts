import { setTimeout as delay } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { Rect, Size, WindowOptions } from './desktop-shell.ts'
import type { Session } from './devtools.ts'
import { draggedBounds, restoredUnderPointer } from './geometry.ts'
import type { Drag } from './page/decor/frame.ts'
import { TaskQueue } from './task-queue.ts'

export type Mode = Protocol.Browser.WindowState

/** A window manager may take its time over a request, or ignore it. */
const SETTLE_ATTEMPTS = 50
const SETTLE_PAUSE_MS = 20

/** Position and state of a window, remembered so that a restarted browser can restore them. */
export class Placement {
  readonly #min: Size
  readonly #changed: () => void
  readonly #tasks = new TaskQueue()
  #browser: { root: Session; windowId: number } | null = null
  #mode: Mode
  /** Whether it was maximised before it was minimised or went to full screen. */
  #wasMaximized = false
  #bounds: Rect = { x: 0, y: 0, width: 0, height: 0 }
  #normalBounds: Partial<Rect>
  /**
   * Its last size when it was maximised or had the full screen. On the way between such states, the browser reports it
   * as normal for a moment, with that size.
   */
  #filled: Size | null = null
  #dragStart: Rect | null = null
  #lastDrag: Drag | null = null

  constructor({ bounds = {}, min, maximized }: WindowOptions, changed: () => void) {
    this.#normalBounds = bounds
    this.#min = min
    this.#mode = maximized ? 'maximized' : 'normal'
    this.#changed = changed
  }

  get mode(): Mode {
    return this.#mode
  }

  get bounds(): Rect {
    return this.#bounds
  }

  get normalBounds(): Rect {
    return { ...this.#bounds, ...this.#normalBounds }
  }

  attach(root: Session, windowId: number): Promise<void> {
    return this.#tasks.run(async () => {
      const [mode, bounds] = [this.#mode, this.#normalBounds]
      this.#browser = { root, windowId }
      // The browser opens a window in the state of the last one, which may be maximised.
      await this.#read()
      await this.#enter('normal')
      await this.#place(bounds)
      await this.#enter(mode)
    })
  }

  detach(): void {
    this.#browser = null
  }

  refresh(): Promise<void> {
    return this.#tasks.run(() => this.#read())
  }

  setBounds(bounds: Partial<Rect>): Promise<void> {
    return this.#tasks.run(async () => {
      await this.#enter('normal')
      await this.#place(bounds)
    })
  }

  setMode(mode: Mode): Promise<void> {
    return this.#tasks.run(() => this.#enter(mode))
  }

  /** Leaves this mode, if the window is in it, for the previous one. */
  leave(mode: 'minimized' | 'fullscreen'): Promise<void> {
    return this.#tasks.run(async () => {
      if (this.#mode === mode) await this.#enter(this.#wasMaximized ? 'maximized' : 'normal')
    })
  }

  /** The window manager cannot do this, because the browser has grabbed the pointer. */
  drag(drag: Drag): Promise<void> {
    this.#lastDrag = drag
    return this.#tasks.run(async () => {
      if (drag.isFirst) this.#dragStart = await this.#beginDrag(drag)
      // Each step counts from the start of the drag, so outdated ones can be skipped.
      if (this.#dragStart && drag === this.#lastDrag) await this.#ask(draggedBounds(this.#dragStart, drag, this.#min))
    })
  }

  async #beginDrag({ x }: Drag): Promise<Rect | null> {
    await this.#read()
    if (this.#mode === 'normal') return this.#bounds
    if (this.#mode !== 'maximized') return null
    const start = restoredUnderPointer(this.#bounds, this.normalBounds, x)
    await this.#enter('normal')
    return start
  }

  async #place(wish: Partial<Rect>): Promise<void> {
    await this.#read()
    const { x, y, width, height } = { ...this.#bounds, ...wish }
    await this.#ask({ x, y, width: Math.max(width, this.#min.width), height: Math.max(height, this.#min.height) })
    await this.#read()
  }

  async #enter(windowState: Mode): Promise<void> {
    if (this.#mode === windowState) return
    // The browser switches between special modes only by way of the normal one. Restored from minimised or full screen,
    // a window that was maximised before is so again, and needs a second switch.
    for (let step = 0; step < 2 && this.#needsNormalFirst(windowState); step++) await this.#switchTo('normal')
    if (this.#mode !== windowState) await this.#switchTo(windowState)
  }

  #needsNormalFirst(wanted: Mode): boolean {
    if (this.#mode === 'maximized') return wanted === 'normal'
    return this.#mode !== 'normal' && this.#mode !== wanted
  }

  async #switchTo(windowState: Mode): Promise<void> {
    const before = this.#mode
    await this.#browser?.root.send('Browser.setWindowBounds', {
      windowId: this.#browser.windowId,
      bounds: { windowState },
    })
    for (let attempt = 0; attempt < SETTLE_ATTEMPTS && this.#browser && this.#mode === before; attempt++) {
      await delay(SETTLE_PAUSE_MS)
      await this.#read()
    }
  }

  async #ask({ x: left, y: top, width, height }: Rect): Promise<void> {
    const bounds = { left, top, width, height }
    await this.#browser?.root.send('Browser.setWindowBounds', { windowId: this.#browser.windowId, bounds })
  }

  async #read(): Promise<void> {
    if (!this.#browser) return
    const { bounds } = await this.#browser.root.send('Browser.getWindowBounds', { windowId: this.#browser.windowId })
    const { left: x = 0, top: y = 0, width = 0, height = 0, windowState = 'normal' } = bounds
    this.#bounds = { x, y, width, height }
    if (windowState === 'maximized' || windowState === 'fullscreen') this.#filled = { width, height }
    else if (windowState === 'normal' && (width !== this.#filled?.width || height !== this.#filled.height))
      this.#normalBounds = this.#bounds
    if (windowState === 'normal' || windowState === 'maximized') this.#wasMaximized = windowState === 'maximized'
    if (windowState === this.#mode) return
    this.#mode = windowState
    this.#changed()
  }
}
