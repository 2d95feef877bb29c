import { invoke, on, send } from '../../bridge.ts'
import { type TerminalController, type TerminalOptions, createTerminal } from '../terminal/controller.ts'
import type { SessionOpenRequest } from '#core-model/session-request'

export type Target = Pick<SessionOpenRequest, 'target' | 'protocol'>

/** One terminal and the session it shows. It outlives its place on the page: the element is moved, not made anew. */
export class TerminalRuntime {
  readonly element = document.createElement('div')
  readonly terminal: TerminalController
  #sessionId: string | undefined
  /** Rises with every connect, so that a late answer to an older one is not bound. */
  #attempt = 0

  constructor(options: TerminalOptions) {
    this.element.className = 'h-full w-full'
    this.terminal = createTerminal(this.element, options)
    this.terminal.onInput((data) => {
      if (this.#sessionId) send('session.write', { sessionIds: [this.#sessionId], data })
    })
    this.terminal.onBinary((text) => {
      const data = Uint8Array.from(text, (character) => character.charCodeAt(0))
      if (this.#sessionId) send('session.writeBytes', { sessionId: this.#sessionId, data })
    })
    this.terminal.onResize((size) => {
      // A session that has just ended cannot take the size, and needs none.
      if (this.#sessionId) void invoke('session.resize', { sessionId: this.#sessionId, ...size }).catch(() => {})
    })
  }

  get sessionId(): string | undefined {
    return this.#sessionId
  }

  /** Ends when the session exists, not when the host is reached. */
  async connect(target: Target): Promise<void> {
    await this.disconnect()
    const attempt = ++this.#attempt
    const { cols, rows } = this.terminal.raw
    const { sessionId } = await invoke('session.open', { ...target, cols, rows, paneId: 'main' })
    if (attempt === this.#attempt) {
      this.#sessionId = sessionId
      runtimes.set(sessionId, this)
    } else await invoke('session.close', { sessionId })
  }

  async disconnect(): Promise<void> {
    this.#attempt++
    const sessionId = this.#sessionId
    if (!sessionId) return
    this.#sessionId = undefined
    runtimes.delete(sessionId)
    await invoke('session.close', { sessionId })
  }

  dispose(): void {
    // The main process closes the sessions of a window that goes away by itself.
    void this.disconnect().catch(() => {})
    this.element.remove()
    this.terminal.dispose()
  }
}

const runtimes = new Map<string, TerminalRuntime>()

/** Output is acknowledged once the widget has parsed it: that alone paces the stream back to the host. */
export function deliverOutput(): () => void {
  return on('session.data', ({ sessionId, data }) => {
    const acknowledge = () => send('session.ack', { sessionId, bytes: data.length })
    const runtime = runtimes.get(sessionId)
    if (runtime) runtime.terminal.write(data, acknowledge)
    else acknowledge()
  })
}
