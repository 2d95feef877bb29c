import type { ShareStateView } from '#contract/ipc/views/share'
import { isAutomaticReport } from '#core-model/terminal/reports'
import { NewestOutput } from '#core-model/terminal/newest-output'
import { invoke } from '../../bridge.ts'
import { copyText } from '../../kit/clipboard.ts'
import { currentSettings, useSettings } from '../../state/settings.ts'
import { ignoreFailure, stopAll } from '../../state/subscriptions.ts'
import { appScheme, subscribeOsScheme } from '../../theme/theme.ts'
import { terminalOptions } from '../../workspace/runtime/options.ts'
import { parkingLot } from '../../workspace/runtime/runtime.ts'
import type { TerminalController } from '../../workspace/terminal/controller.ts'
import type { TerminalSize } from '../../workspace/terminal/fit-text.ts'

/** With more to parse the widget is seconds behind, and the rest waits as long as it stays the newest. */
const MOST_UNPARSED_BYTES = 4 * 1024 * 1024

/** The terminal of a joined share. It takes keys only while the host lets this guest type. */
export class GuestTerminal {
  readonly #shareId: string
  /** Moved from place to place, never rebuilt. */
  readonly #element = document.createElement('div')
  readonly #waiting = new NewestOutput()
  #share: ShareStateView
  #widget: TerminalController | undefined
  #unparsed = 0
  #hasControl = false
  #isFocusWanted = false
  #isDisposed = false
  #stop: (() => void) | undefined

  constructor(share: ShareStateView) {
    this.#shareId = share.shareId
    this.#share = share
    this.#element.className = 'velmarch-terminal-host'
    parkingLot().append(this.#element)
    void this.#load()
  }

  /** Shows it in the container until the returned function is called. */
  attach(container: HTMLElement): () => void {
    container.append(this.#element)
    const resized = new ResizeObserver(() => this.#widget?.fit())
    resized.observe(container)
    return () => {
      resized.disconnect()
      // It may be in its next place already.
      if (this.#element.parentElement === container) parkingLot().append(this.#element)
    }
  }

  write(bytes: Uint8Array): void {
    const isBehind = this.#waiting.size > 0 || this.#unparsed > MOST_UNPARSED_BYTES
    if (!this.#widget || isBehind) return this.#waiting.push(bytes)
    this.#unparsed += bytes.length
    this.#widget.write(bytes, () => {
      this.#unparsed -= bytes.length
      if (this.#unparsed === 0) this.#writeWaiting()
    })
  }

  follow(share: ShareStateView): void {
    this.#share = share
    // Whoever may type must not lose a key. Else what was printed before is drawn first, in its own size.
    if (share.hasControl) this.#apply()
    else this.#widget?.write('', () => this.#apply())
  }

  focus(): void {
    this.#isFocusWanted = true
    this.#widget?.focus()
  }

  copySelection(): void {
    const selection = this.#widget?.getSelection()
    if (selection) void copyText(selection)
  }

  dispose(): void {
    this.#isDisposed = true
    this.#stop?.()
    this.#widget?.dispose()
    this.#element.remove()
  }

  async #load(): Promise<void> {
    const { createTerminal } = await import('../../workspace/terminal/widget.ts')
    if (this.#isDisposed) return
    let options = guestOptions()
    const widget = createTerminal(this.#element, options)
    this.#widget = widget
    // These end with the widget.
    widget.onInput((text) => this.#type(text))
    widget.onResize((size) => this.#hasControl && this.#sendSize(size))
    const applyOptions = () => {
      const changed = guestOptions()
      // Any setting's change comes by here, and the widget would measure itself anew for each.
      if (JSON.stringify(changed) !== JSON.stringify(options)) widget.setOptions((options = changed))
    }
    this.#stop = stopAll(useSettings.subscribe(applyOptions), subscribeOsScheme(applyOptions))
    widget.raw.textarea?.toggleAttribute('data-takes-keys', true)
    widget.raw.options.disableStdin = true
    this.#apply()
    this.#writeWaiting()
    if (this.#isFocusWanted) widget.focus()
  }

  /** Its size is the host's, or, while this guest types, that of its own pane. */
  #apply(): void {
    const widget = this.#widget
    if (!widget || this.#isDisposed) return
    const { hasControl, ended, size } = this.#share
    const maySend = hasControl && !ended
    widget.raw.options.disableStdin = !maySend
    widget.holdSize(maySend ? undefined : size)
    if (maySend && !this.#hasControl) this.#sendSize(widget.raw)
    this.#hasControl = maySend
  }

  #writeWaiting(): void {
    for (const bytes of this.#waiting.take()) this.write(bytes)
  }

  /** The host's own terminal answers what programs ask of theirs. */
  #type(data: string): void {
    if (this.#hasControl && !isAutomaticReport(data))
      ignoreFailure(invoke('share.write', { shareId: this.#shareId, data }))
  }

  #sendSize({ cols, rows }: TerminalSize): void {
    ignoreFailure(invoke('share.resize', { shareId: this.#shareId, cols, rows }))
  }
}

function guestOptions() {
  const settings = currentSettings()
  return terminalOptions(settings, {}, {}, appScheme(settings.appTheme))
}
