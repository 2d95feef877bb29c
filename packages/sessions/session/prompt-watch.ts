/** With it a shell says that its prompt begins. */
export const OSC_133_A = '\x1b]133;A'
/** Without the mark, so much quiet counts as a prompt. */
export const READY_IDLE_MS = 500

/** Tells, once, when the shell behind a new stream has come to its prompt. */
export class PromptWatch {
  readonly #onPrompt: () => void
  #quiet: NodeJS.Timeout | undefined
  /** Too short to hold the mark, long enough to find one that two chunks share. */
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
