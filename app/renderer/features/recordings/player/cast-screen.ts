import { appScheme } from '../../../theme/theme.ts'
import { currentSettings } from '../../../state/settings.ts'
import { terminalOptions } from '../../../workspace/runtime/options.ts'
import type { TerminalController } from '../../../workspace/terminal/controller.ts'
import type { CastSink } from './cast-player.ts'

/** Given to the widget at once. It never holds more, so that a jump back need not wait for all of the last jump. */
const IN_FLIGHT_LENGTH = 524_288

interface Size {
  cols: number
  rows: number
  isReset?: true
}

/** A terminal that takes no keys and keeps the recorded size. What it is given before it has loaded waits. */
export class CastScreen implements CastSink {
  #terminal: TerminalController | undefined
  #isDisposed = false
  #waiting: (string | Size)[] = []
  #inFlight = 0

  constructor(element: HTMLElement) {
    void this.#load(element)
  }

  /** All that still waits would be erased by it. */
  reset(cols: number, rows: number): void {
    this.#waiting = []
    this.#add({ cols, rows, isReset: true })
  }

  write(text: string): void {
    this.#add(text)
  }

  resize(cols: number, rows: number): void {
    this.#add({ cols, rows })
  }

  dispose(): void {
    this.#isDisposed = true
    this.#waiting = []
    this.#terminal?.dispose()
  }

  async #load(element: HTMLElement): Promise<void> {
    const { createTerminal } = await import('../../../workspace/terminal/widget.ts')
    if (this.#isDisposed) return
    const settings = currentSettings()
    const options = terminalOptions(settings, {}, {}, appScheme(settings.appTheme))
    this.#terminal = createTerminal(element, { ...options, cursorBlink: false }, {}, { fitted: false })
    this.#terminal.raw.options.disableStdin = true
    this.#pass()
  }

  #add(step: string | Size): void {
    this.#waiting.push(step)
    this.#pass()
  }

  #pass(): void {
    const terminal = this.#terminal
    while (terminal && !this.#isDisposed && this.#inFlight < IN_FLIGHT_LENGTH) {
      const step = this.#waiting.shift()
      if (step === undefined) return
      if (typeof step === 'string') {
        this.#inFlight += step.length
        terminal.write(step, () => {
          this.#inFlight -= step.length
          this.#pass()
        })
      } else {
        // An empty write, since the widget parses later: called at once, it would overtake the output before it.
        terminal.write('', () => {
          if (step.isReset) terminal.reset()
          terminal.raw.resize(step.cols, step.rows)
        })
      }
    }
  }
}
