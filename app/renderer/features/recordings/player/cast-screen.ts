import type { Terminal } from '@xterm/xterm'
import { currentSettings } from '../../../state/settings.ts'
import { appScheme } from '../../../theme/theme.ts'
import { terminalOptions } from '../../../workspace/runtime/options.ts'
import type { TerminalController } from '../../../workspace/terminal/controller.ts'
import { innerParts } from '../../../workspace/terminal/inner.ts'
import { type CastSink, PLAYER_WRITE_CHUNK } from './cast-player.ts'
import { withoutScrolledOut } from './scrolled-out.ts'

/** Written before the next look at what waits: a jump back then takes over within a few frames. */
const BATCH_LENGTH = 16 * PLAYER_WRITE_CHUNK

/** Around the cells, in pixels. */
const PADDING = 8
/** Kept free of cells, so that the area's scroll bar does not change how much fits, and so come and go for ever. */
const SCROLL_BAR_WIDTH = 10
/** Smaller text is not read. */
const MIN_FONT_SIZE = 9

interface Size {
  cols: number
  rows: number
  isReset: boolean
}

/**
 * A terminal that takes no keys and keeps the recorded size. Its font shrinks until all columns are in view, as far as
 * they can then be read. What it is given before it has loaded waits.
 */
export class CastScreen implements CastSink {
  readonly #terminal: Promise<TerminalController | undefined>
  readonly #area: HTMLElement
  readonly #areaResized = new ResizeObserver(() => void this.#terminal.then((terminal) => this.#fitFont(terminal)))
  #waiting: (string | Size)[] = []
  #isDisposed = false
  #isRunning = false

  /** `area`: what it is seen through. */
  constructor(element: HTMLElement, area: HTMLElement) {
    element.style.padding = `${PADDING}px`
    this.#terminal = this.#load(element)
    this.#area = area
    this.#areaResized.observe(area)
  }

  /** It would erase all that still waits. */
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

  #add(step: string | Size): void {
    this.#waiting.push(step)
    if (!this.#isRunning) void this.#run()
  }

  /** Each step begins once the widget has parsed all before it, so that a new size never overtakes output. */
  async #run(): Promise<void> {
    this.#isRunning = true
    const terminal = await this.#terminal
    for (let step = this.#waiting.shift(); terminal && step !== undefined; step = this.#waiting.shift()) {
      if (typeof step === 'string') {
        await this.#print(terminal, step)
        continue
      }
      if (step.isReset) terminal.reset()
      terminal.raw.resize(step.cols, step.rows)
      this.#fitFont(terminal)
    }
    this.#isRunning = false
  }

  #fitFont(terminal: TerminalController | undefined): void {
    if (!terminal || this.#isDisposed) return
    const { raw } = terminal
    const { width } = innerParts(raw).renderer.dimensions.css.cell
    const widthPerSize = (width * raw.cols) / raw.options.fontSize!
    const room = this.#area.offsetWidth - 2 * PADDING - SCROLL_BAR_WIDTH
    const fitting = Math.floor(room / widthPerSize)
    raw.options.fontSize = Math.min(currentSettings().fontSize, Math.max(MIN_FONT_SIZE, fitting))
  }

  /** With all that follows up to the next new size, or until a reset makes it pointless. */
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

/** A jump over an hour of output would else take the widget seconds. */
function shorten(terminal: Terminal, output: string): string {
  const canScrollOut = terminal.buffer.active.type === 'normal' && !innerParts(terminal).hasMargins()
  // The cursor may have to come down the whole screen before the first line scrolls.
  return canScrollOut ? withoutScrolledOut(output, terminal.options.scrollback! + 2 * terminal.rows) : output
}
