import { throwIfCancelled, unlessCancelled } from '../connect/cancel.ts'
import type { SessionManager } from '../session/manager.ts'
import { OSC_133_A } from '../session/prompt-watch.ts'

const SETTLE_IDLE_MS = 800
/** After its mark, the shell only has to draw the prompt. */
const SETTLE_MARKED_MS = 100
const SETTLE_MAX_MS = 5000

/** Types into one stream of a session on the person's behalf. Every wait rejects once that stream has ended. */
export class Typist {
  readonly sessionId: string
  readonly #sessions: SessionManager
  readonly #signal: AbortSignal

  constructor(sessions: SessionManager, sessionId: string, signal: AbortSignal) {
    this.sessionId = sessionId
    this.#sessions = sessions
    this.#signal = signal
  }

  /**
   * Waits until the shell is at its prompt: output also pauses at a password prompt, and while the person is typing a
   * line. `keys` is called at the last moment.
   */
  async type(keys: (takesPaste: boolean) => string): Promise<void> {
    const { status } = this.#sessions
    const id = this.sessionId
    // After a password was entered, wait for a real prompt: a wrong password is followed by silence, and then by the
    // same question.
    for (let hasWaited = false; status.isLineTaken(id) || (hasWaited && !status.showsPrompt(id)); hasWaited = true)
      await this.settle()
    throwIfCancelled(this.#signal)
    await this.#sessions.write([id], keys(status.takesPaste(id)))
  }

  /** Resolves when the host has printed something and then paused, or after some seconds at most. */
  async settle(): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>()
    const longest = setTimeout(resolve, SETTLE_MAX_MS)
    let quiet: NodeJS.Timeout | undefined
    let isMarked = false
    const unsubscribe = this.#sessions.onOutput(this.sessionId, ({ buffer, byteOffset, byteLength }) => {
      isMarked ||= Buffer.from(buffer, byteOffset, byteLength).includes(OSC_133_A)
      clearTimeout(quiet)
      quiet = setTimeout(resolve, isMarked ? SETTLE_MARKED_MS : SETTLE_IDLE_MS)
    })
    try {
      await unlessCancelled(promise, this.#signal)
    } finally {
      unsubscribe()
      clearTimeout(longest)
      clearTimeout(quiet)
    }
  }
}
