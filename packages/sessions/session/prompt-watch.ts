/** The mark that a shell prints before its prompt. */
export const OSC_133_A = '\x1b]133;A'
/** Without that mark, a pause of this length counts as a prompt. */
export const READY_IDLE_MS = 500

/** Detects, once, when the shell of a new stream shows its first prompt. */
export class PromptWatch {
  readonly #onPrompt: () => void
  #quiet: NodeJS.Timeout | undefined
  /** The end of the last chunk, to find a mark that is split between two chunks. Too short to contain a whole one. */
  #tail = ''

  constructor(idleMs: number, onPrompt: () => void) {
    this.#onPrompt = onPrompt
    this.#quiet = setTimeout(() => this.#report(), idleMs)
  }

  get isWatching(): boolean {
    return this.#quiet !== undefined
  }

  output(text: string): void {
    if (!this.#quiet) return
    const scanned = this.#tail + text
    if (scanned.includes(OSC_133_A)) return this.#report()
    this.#tail = scanned.slice(1 - OSC_133_A.length)
    this.#quiet.refresh()
  }

  dispose(): void {
    clearTimeout(this.#quiet)
    this.#quiet = undefined
  }

  #report(): void {
    this.dispose()
    this.#onPrompt()
  }
}
