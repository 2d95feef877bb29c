import type { IMarker, Terminal } from '@xterm/xterm'
import type { TerminalOptions } from '#core-model/settings/settings-records'
import { isSecretPromptLine, lastLine, outputTail, withoutSequences } from '#core-model/terminal/last-line'
import type { TerminalAddon } from '../../workspace/runtime/runtimes.ts'

/** In mode "auto", a connection counts as slow from this echo time on. */
const LOCAL_ECHO_AUTO_RTT_MS = 100
/** The minimum time that a prediction waits for its echo. */
const LOCAL_ECHO_TIMEOUT_MS = 1000
const MAX_PENDING = 64
/** Output that arrives later is not the key's echo. */
const SAMPLE_WINDOW_MS = 2000
/** One character that is one cell wide. */
const GUESSABLE = /^[\x20-\x7e\xa0-\u024f]$/

type Mode = NonNullable<TerminalOptions['localEcho']>

interface LocalEchoView {
  /** The cursor is at the end of a line, and no full-screen program runs. */
  canGuess(): boolean
  /** Replaces the prediction on screen. */
  show(text: string): void
}

/**
 * Shows typed keys before the host has echoed them. This only draws: sent data and the terminal's content are not
 * changed. Nothing is drawn before the host has echoed a key of the same line, so secrets never show.
 */
export class LocalEcho {
  readonly #view: LocalEchoView
  #mode: Mode = 'off'
  /** Typed text that was not echoed yet. */
  #pending = ''
  /** When each character of it was typed: somebody who types fast has several keys on their way. */
  #typedAt: number[] = []
  #rttMs: number | undefined
  /** Set after Enter, or after a prediction that got no echo. */
  #awaitsLineFeed = false
  /** The host echoed something else. Reset at Enter. */
  #distrust = false
  /** The host has echoed a key since its last prompt or line. */
  #isShown = false
  #tail = ''
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(view: LocalEchoView) {
    this.#view = view
  }

  get mode(): Mode {
    return this.#mode
  }

  setMode(mode: Mode): void {
    this.#mode = mode
    if (mode === 'off') this.#takeBack()
  }

  input(data: string): void {
    // While off it gets no output, which would be needed to finish what it started.
    if (this.#mode === 'off') return
    if (data === '\r') {
      this.#distrust = false
      this.#awaitsLineFeed = true
      // Pending text still has to be matched with its echo.
      return this.#draw(false)
    }
    if (!GUESSABLE.test(data)) return this.#takeBack()

    const hasRoom = this.#pending === '' ? this.#view.canGuess() : this.#pending.length < MAX_PENDING
    if (!hasRoom || this.#awaitsLineFeed || this.#distrust || isSecretPromptLine(lastLine(this.#tail))) return
    this.#pending += data
    this.#typedAt.push(Date.now())
    this.#draw(this.#isShown)
    this.#armTimer()
  }

  /** Called after the terminal has parsed the output, so that the cursor is where the prediction continues. */
  output(text: string): void {
    if (text === '') return
    this.#tail = outputTail(this.#tail, text)
    if (text.includes('\n')) this.#awaitsLineFeed = false
    if (this.#pending === '') return this.#takeBack()

    const echoed = withoutSequences(text)
    if (echoed === '') return
    const confirmed = echoed.slice(0, this.#pending.length)
    if (!this.#pending.startsWith(confirmed)) {
      this.#distrust = true
      return this.#takeBack()
    }
    this.#pending = this.#pending.slice(confirmed.length)
    this.#typedAt.splice(0, confirmed.length).forEach((at) => this.#measure(Date.now() - at))
    // Output beyond the echo may be a new line or a new prompt.
    this.#draw(echoed === confirmed)
    this.#armTimer()
  }

  dispose(): void {
    this.#takeBack()
  }

  #measure(took: number): void {
    if (took <= SAMPLE_WINDOW_MS) this.#rttMs = Math.round(0.75 * (this.#rttMs ?? took) + 0.25 * took)
  }

  #draw(isShown: boolean): void {
    const isWanted = this.#mode === 'always' || (this.#rttMs ?? 0) > LOCAL_ECHO_AUTO_RTT_MS
    if (isShown || this.#isShown) this.#view.show(isShown && isWanted ? this.#pending : '')
    this.#isShown = isShown
  }

  #takeBack(): void {
    clearTimeout(this.#timer)
    this.#pending = ''
    this.#typedAt = []
    this.#draw(false)
  }

  #armTimer(): void {
    clearTimeout(this.#timer)
    if (this.#pending === '') return
    const giveUp = () => {
      this.#awaitsLineFeed = true
      this.#takeBack()
    }
    // Until the line is measured, nothing is drawn that would have to go.
    const waits = this.#rttMs === undefined ? SAMPLE_WINDOW_MS : Math.max(LOCAL_ECHO_TIMEOUT_MS, 3 * this.#rttMs)
    this.#timer = setTimeout(giveUp, waits)
  }
}

export const localEchoAddon: TerminalAddon = {
  // After add-ons that may consume the input, because only sent input is echoed.
  order: 70,
  attach({ ctl }) {
    const echo = new LocalEcho(localEchoView(ctl.raw))
    const decoder = new TextDecoder()
    return {
      onOptions: ({ localEcho = 'off' }) => echo.setMode(localEcho),
      onInput: (text) => echo.input(text),
      onOutput(chunk) {
        if (echo.mode !== 'off')
          echo.output(typeof chunk === 'string' ? chunk : decoder.decode(chunk, { stream: true }))
      },
      dispose: () => echo.dispose(),
    }
  },
}

function localEchoView(terminal: Terminal): LocalEchoView {
  /** The prediction is attached to this marker, and is disposed with it. */
  let marker: IMarker | undefined
  return {
    canGuess() {
      const buffer = terminal.buffer.active
      const rest = buffer.getLine(buffer.baseY + buffer.cursorY)?.translateToString(true, buffer.cursorX)
      return buffer.type === 'normal' && buffer.cursorX < terminal.cols && !rest?.trim()
    },
    show(text) {
      const old = marker
      if (old) {
        // The echo is on the screen only once the widget has drawn it. Without the old guess, the letters would blink.
        const drawn = terminal.onRender(() => {
          drawn.dispose()
          old.dispose()
        })
        terminal.refresh(terminal.buffer.active.cursorY, terminal.buffer.active.cursorY)
        marker = undefined
      }
      const x = terminal.buffer.active.cursorX
      const guess = text.slice(0, terminal.cols - x)
      if (guess === '') return
      marker = terminal.registerMarker()
      const decoration = terminal.registerDecoration({ marker, x, width: guess.length, layer: 'top' })
      decoration?.onRender((element) => element.hasChildNodes() || element.append(drawGuess(guess, terminal)))
    },
  }
}

function drawGuess(guess: string, { options: { fontFamily, fontSize, theme } }: Terminal): HTMLElement {
  const row = document.createElement('div')
  row.toggleAttribute('data-local-echo', true)
  row.className = 'grid auto-cols-fr grid-flow-col bg-(--ground) text-center whitespace-pre underline'
  Object.assign(row.style, { fontFamily, fontSize: `${fontSize}px`, color: theme?.foreground })
  for (const character of guess) row.appendChild(document.createElement('span')).textContent = character
  return row
}
