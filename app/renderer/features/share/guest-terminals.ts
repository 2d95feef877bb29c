import type { EventPayload } from '#contract/ipc/messages'
import type { ShareStateView } from '#contract/ipc/views/share'
import { NewestOutput } from '#core-model/terminal/newest-output'
import { isAutomaticReport } from '#core-model/terminal/reports'
import { invoke } from '../../bridge.ts'
import { copyText } from '../../kit/clipboard.ts'
import { currentSettings, useSettings } from '../../state/settings.ts'
import { ignoreFailure, stopAll } from '../../state/subscriptions.ts'
import { appScheme, subscribeOsScheme } from '../../theme/theme.ts'
import type { Pane, SharePane } from '../../workspace/panes.ts'
import { terminalOptions } from '../../workspace/runtime/options.ts'
import { parkingLot } from '../../workspace/runtime/runtime.ts'
import { stopShare, useShares } from '../../workspace/share/shares.ts'
import { type Workspace, useTabsStore } from '../../workspace/tabs-store.ts'
import type { TerminalController } from '../../workspace/terminal/controller.ts'
import type { TerminalSize } from '../../workspace/terminal/fit-text.ts'

/** By pane id. They outlive the pane's component. */
const terminals = new Map<string, { shareId: string; terminal: GuestTerminal }>()
/** By share id: output that arrived before the first pane. */
const early = new Map<string, NewestOutput>()

/** Created when first shown. Undefined once the share has ended and was removed. */
export function guestTerminalOf({ paneId, shareId }: SharePane): GuestTerminal | undefined {
  const share = useShares.getState().shares[shareId]
  const existing = terminals.get(paneId)
  if (existing || !share) return existing?.terminal
  const terminal = new GuestTerminal(share)
  terminals.set(paneId, { shareId, terminal })
  for (const bytes of early.get(shareId)?.take() ?? []) terminal.write(bytes)
  early.delete(shareId)
  return terminal
}

export function showOutput({ shareId, data }: EventPayload<'share.output'>): void {
  const shown = [...terminals.values()].filter((entry) => entry.shareId === shareId)
  for (const { terminal } of shown) terminal.write(data)
  if (shown.length > 0) return
  const kept = early.get(shareId) ?? new NewestOutput()
  kept.push(data)
  early.set(shareId, kept)
}

export const forgetOutput = (shareId: string): void => void early.delete(shareId)

/** A guest leaves a share by closing its last pane. */
export function followGuestPanes(): () => void {
  const stopShares = useShares.subscribe(({ shares }, before) => {
    if (shares === before.shares) return
    for (const { shareId, terminal } of terminals.values()) {
      const share = shares[shareId]
      if (share && share !== before.shares[shareId]) terminal.follow(share)
    }
  })
  const stopTabs = useTabsStore.subscribe(({ panes }: Workspace, before) => {
    if (panes === before.panes) return
    for (const pane of sharePanes(before.panes)) if (!(pane.paneId in panes)) closePane(pane, sharePanes(panes))
  })
  return () => {
    stopShares()
    stopTabs()
  }
}

function closePane({ paneId, shareId }: SharePane, left: SharePane[]): void {
  terminals.get(paneId)?.terminal.dispose()
  terminals.delete(paneId)
  if (!left.some((pane) => pane.shareId === shareId)) void stopShare(shareId)
}

const sharePanes = (panes: Readonly<Record<string, Pane>>): SharePane[] =>
  Object.values(panes).filter((pane) => pane.kind === 'share')

/** With more unparsed output the terminal lags by seconds, so the rest is queued, and only the newest part is kept. */
const MAX_UNPARSED_BYTES = 4 * 1024 * 1024

/** The terminal of a joined share. It accepts input only while the host allows it. */
class GuestTerminal {
  readonly #shareId: string
  /** Moved between containers, never re-created. */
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

  /** Shows the terminal in the container until the returned function is called. */
  attach(container: HTMLElement): () => void {
    container.append(this.#element)
    const resized = new ResizeObserver(() => this.#widget?.fit())
    resized.observe(container)
    return () => {
      resized.disconnect()
      // It may already be in its next container.
      if (this.#element.parentElement === container) parkingLot().append(this.#element)
    }
  }

  write(bytes: Uint8Array): void {
    const isBehind = this.#waiting.size > 0 || this.#unparsed > MAX_UNPARSED_BYTES
    if (!this.#widget || isBehind) return this.#waiting.push(bytes)
    this.#unparsed += bytes.length
    this.#widget.write(bytes, () => {
      this.#unparsed -= bytes.length
      if (this.#unparsed === 0) this.#writeWaiting()
    })
  }

  follow(share: ShareStateView): void {
    this.#share = share
    // With control, no key may be lost, so the new size applies at once. Otherwise earlier output is drawn first, in
    // its own size.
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
    // These listeners end with the widget.
    widget.onInput((text) => this.#type(text))
    widget.onResize((size) => this.#hasControl && this.#sendSize(size))
    const applyOptions = () => {
      const changed = guestOptions()
      // Called for every changed setting, and setting options makes the widget measure itself again.
      if (JSON.stringify(changed) !== JSON.stringify(options)) widget.setOptions((options = changed))
    }
    this.#stop = stopAll(useSettings.subscribe(applyOptions), subscribeOsScheme(applyOptions))
    widget.raw.textarea?.toggleAttribute('data-takes-keys', true)
    widget.raw.options.disableStdin = true
    this.#apply()
    this.#writeWaiting()
    if (this.#isFocusWanted) widget.focus()
  }

  /** Uses the host's size, or that of its own pane while this guest has control. */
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

  /** Drops automatic replies: the host's own terminal answers programs. */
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
