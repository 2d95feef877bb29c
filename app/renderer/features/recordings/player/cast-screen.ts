import type { Terminal } from '@xterm/xterm'
import { currentSettings } from '../../../state/settings.ts'
import { appScheme } from '../../../theme/theme.ts'
import { terminalOptions } from '../../../workspace/runtime/options.ts'
import type { TerminalController } from '../../../workspace/terminal/controller.ts'
import { innerParts } from '../../../workspace/terminal/inner.ts'
import { type CastSink, PLAYER_WRITE_CHUNK } from './cast-player.ts'
import { withoutScrolledOut } from './scrolled-out.ts'

/** The output written before the queue is checked again, so that a jump back takes effect within a few frames. */
const BATCH_LENGTH = 16 * PLAYER_WRITE_CHUNK

/** Space around the cells, in pixels. */
const PADDING = 8
/** Reserved, because a scroll bar that takes space could change the font size, and so appear and disappear for ever. */
const SCROLL_BAR_WIDTH = 10
/** Smaller text is not readable. */
const MIN_FONT_SIZE = 8

interface Size {
  cols: number
  rows: number
  isReset: boolean
}

interface Find {
  text: string
  /** How many later occurrences to skip. */
  later: number
}

/**
 * A read-only terminal of the recorded size. Its font shrinks until all columns are visible or the minimum size is
 * reached. Calls before it has loaded are queued.
 */
export class CastScreen implements CastSink {
  readonly #terminal: Promise<TerminalController | undefined>
  readonly #area: HTMLElement
  readonly #areaResized = new ResizeObserver(() => void this.#terminal.then((terminal) => this.#fitFont(terminal)))
  #waiting: (string | Size | Find)[] = []
  #hasFound = false
  #isDisposed = false
  #isRunning = false

  /** `area` is the visible part of the element. */
  constructor(element: HTMLElement, area: HTMLElement) {
    element.style.padding = `${PADDING}px`
    this.#terminal = this.#load(element)
    this.#area = area
    this.#areaResized.observe(area)
  }

  /** Drops what is still queued, since a reset would erase it. */
  reset(cols: number, rows: number): void {
    this.#waiting = []
    this.#add({ cols, rows, isReset: true })
  }

  write(text: string): void {
    this.#add(text)
  }

  resize(cols: number, rows: number): void {
    this.#add({ cols, rows, isReset: false })
  }

  /** Scrolls to what has been printed before this call. */
  find(text: string, later: number): void {
    this.#add({ text, later })
  }

  dispose(): void {
    this.#isDisposed = true
    this.#waiting = []
    this.#areaResized.disconnect()
    void this.#terminal.then((terminal) => terminal?.dispose())
  }

  async #load(element: HTMLElement): Promise<TerminalController | undefined> {
    const { createTerminal } = await import('../../../workspace/terminal/widget.ts')
    if (this.#isDisposed) return undefined
    const settings = currentSettings()
    const options = terminalOptions(settings, {}, {}, appScheme(settings.appTheme))
    const terminal = createTerminal(element, { ...options, cursorBlink: false }, {}, { fitted: false })
    terminal.raw.options.disableStdin = true
    return terminal
  }

  #add(step: string | Size | Find): void {
    this.#waiting.push(step)
    if (!this.#isRunning) void this.#run()
  }

  /** Each step starts after the terminal has parsed all before it, so that a resize never overtakes output. */
  async #run(): Promise<void> {
    this.#isRunning = true
    const terminal = await this.#terminal
    for (let step = this.#waiting.shift(); terminal && step !== undefined; step = this.#waiting.shift()) {
      if (typeof step === 'string') {
        this.#leaveMatch(terminal)
        await this.#print(terminal, step)
        this.#showCursor(terminal)
        continue
      }
      if ('text' in step) {
        this.#showMatch(terminal, step)
        continue
      }
      if (step.isReset) terminal.reset()
      terminal.raw.resize(step.cols, step.rows)
      this.#fitFont(terminal)
    }
    this.#isRunning = false
  }

  #showMatch(terminal: TerminalController, { text, later }: Find): void {
    const { raw } = terminal
    this.#hasFound = true
    raw.clearSelection()
    for (let skipped = 0; skipped <= later; skipped++) terminal.search(text, { direction: 'prev' })
    const { baseY, cursorY, viewportY } = raw.buffer.active
    // A text that was typed letter by letter is not complete yet.
    const row = (raw.getSelectionPosition()?.start.y ?? baseY + cursorY) - viewportY
    const { height } = innerParts(raw).renderer.dimensions.css.cell
    this.#area.scrollTop = PADDING + row * height - this.#area.clientHeight / 2
  }

  /** A high terminal does not fit, and most happens in its last rows. */
  #showCursor({ raw }: TerminalController): void {
    const { height } = innerParts(raw).renderer.dimensions.css.cell
    const top = raw.buffer.active.cursorY * height
    const lowest = top + height + 2 * PADDING - this.#area.clientHeight
    this.#area.scrollTop = Math.min(top, Math.max(lowest, this.#area.scrollTop))
  }

  /** Otherwise the terminal would stay there while the recording goes on. */
  #leaveMatch({ raw }: TerminalController): void {
    if (!this.#hasFound) return
    this.#hasFound = false
    raw.clearSelection()
    raw.scrollToBottom()
  }

  #fitFont(terminal: TerminalController | undefined): void {
    if (!terminal || this.#isDisposed) return
    const { raw } = terminal
    const { width } = innerParts(raw).renderer.dimensions.css.cell
    const widthPerSize = (width * raw.cols) / raw.options.fontSize!
    const room = this.#area.offsetWidth - 2 * PADDING - SCROLL_BAR_WIDTH
    const fitting = Math.floor(room / widthPerSize)
    raw.options.fontSize = Math.min(currentSettings().fontSize, Math.max(MIN_FONT_SIZE, fitting))
    if (!this.#hasFound) this.#showCursor(terminal)
  }

  /** Joins it with the following output up to the next resize, and stops at a reset, which would erase it. */
  async #print(terminal: TerminalController, text: string): Promise<void> {
    const waiting = this.#waiting
    let output = text
    for (let [next] = waiting; typeof next === 'string'; [next] = waiting) {
      output += next
      waiting.shift()
    }
    const shown = output.length > BATCH_LENGTH ? shorten(terminal.raw, output) : output
    for (let at = 0; at < shown.length && this.#waiting === waiting; at += BATCH_LENGTH)
      await new Promise<void>((parsed) => terminal.write(shown.slice(at, at + BATCH_LENGTH), parsed))
  }
}

/** Otherwise a jump over an hour of output would take the terminal seconds. */
function shorten(terminal: Terminal, output: string): string {
  const canScrollOut = terminal.buffer.active.type === 'normal' && !innerParts(terminal).hasMargins()
  // The cursor may have to move down the whole screen before the first line scrolls.
  return canScrollOut ? withoutScrolledOut(output, terminal.options.scrollback! + 2 * terminal.rows) : output
}
