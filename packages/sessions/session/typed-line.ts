import { CTRL_C, ERASE_LINE, keysIn } from './keys.ts'

/** People who type without looking pause for less than this. */
export const TYPING_PAUSE_MS = 2000
/** Whoever has paused for this long in front of an empty prompt has seen that the line is gone. */
export const NEW_LINE_PAUSE_MS = 3000
/** Enter, Ctrl-C, Ctrl-D and Ctrl-U. */
const ENDS_LINE = /[\r\n\x03\x04\x15]$/

/**
 * Knows whether a session has the line that is being typed from its beginning. It outlives the session's streams: when a
 * connection drops, the keys that follow are meant for the old shell, where they may be the end of a command or text for
 * an editor. None of them reaches the new shell until the person has paused, and has then ended the line, or has paused at
 * the new prompt.
 */
export class TypedLine {
  readonly #onCut: (isCut: boolean) => void
  /** Sessions that get the same keys have the same line id, if they have that line from its beginning. */
  #id = Symbol('line')
  /** The person types a line in another session, and this one does not have it from the beginning. */
  #isLeftOut = false
  #isStarted = false
  #isCut = false
  /** Runs while the person types on without a pause. */
  #flow: NodeJS.Timeout | undefined
  /** Runs while the line is cut and the new shell is at its prompt. */
  #atPrompt: NodeJS.Timeout | undefined
  /** Keys of the cut line were dropped, perhaps some streams ago. */
  #hasLost = false
  #typedAt = -Infinity
  #isShared = false

  constructor(onCut: (isCut: boolean) => void) {
    this.#onCut = onCut
  }

  get isStarted(): boolean {
    return this.#isStarted
  }

  /** Whether the next key would be dropped. */
  get isCut(): boolean {
    return this.#isCut || this.#flow !== undefined
  }

  /**
   * Returns whether this session may get keys that the person types in `source`, or here if there is none. `isBegun`: a
   * line stands in one of the two.
   */
  follow(keys: string, source?: TypedLine, isBegun = false): boolean {
    const isOther = source !== undefined && source.#id !== this.#id && (isBegun || source.#isCut)
    // A connection that drops has its own rule. Ctrl-C and Ctrl-U run nothing.
    const isLeftOut = isOther && !this.isCut && keys !== CTRL_C && keys !== ERASE_LINE
    this.#change(() => (this.#isLeftOut = isLeftOut && !ENDS_LINE.test(keys)))
    if (source && !isOther) this.#id = source.#id
    return !isLeftOut
  }

  /** The beginning of a line was typed into both for the person, who goes on with it in `source`. */
  share(source: TypedLine): void {
    this.#id = source.#id
  }

  /** The next stream has shown its first prompt. */
  beginAtPrompt(): void {
    clearTimeout(this.#atPrompt)
    if (!this.isCut) return void (this.#atPrompt = undefined)
    this.#atPrompt = setTimeout(() => {
      this.#atPrompt = undefined
      // Other sessions may still have the old line, whose end must not come here.
      this.#id = Symbol('line')
      this.#change(() => (this.#isCut = false))
    }, NEW_LINE_PAUSE_MS)
  }

  /** The stream has ended. `isEmpty`: the person has erased what was typed, or it was no line. */
  cut(isEmpty: boolean): void {
    clearTimeout(this.#atPrompt)
    this.#atPrompt = undefined
    this.#hasLost &&= this.isCut
    this.#change(() => {
      this.#isCut ||= this.#isStarted && !isEmpty
      const left = this.#typedAt + TYPING_PAUSE_MS - performance.now()
      if (left > 0) this.#keepFlowing(left)
    })
    this.#isStarted = false
  }

  /**
   * Returns whether the session may get the input. `isShared`: other sessions get it too, and may have the beginning of
   * the line.
   */
  take(input: string, { hasStream, isShared }: { hasStream: boolean; isShared: boolean }): boolean {
    const keys = keysIn(input)
    if (keys === '') return hasStream
    const isLost = !hasStream || this.isCut
    const isEnded = ENDS_LINE.test(keys)
    this.#hasLost ||= isLost
    this.#typedAt = performance.now()
    this.#isShared = isShared
    this.#isStarted = !isLost && !isEnded
    if (!isLost && isEnded) this.#id = Symbol('line')
    this.#change(() => {
      this.#isCut = isLost && !isEnded
      if (!hasStream || this.#flow) this.#keepFlowing()
    })
    if (this.#atPrompt) this.beginAtPrompt()
    return !isLost
  }

  /** The next stream shows the same line again, as tmux does. */
  goOn(): void {
    if (!this.#hasLost) this.#end()
  }

  /** The person has reconnected the session. Only a line that other sessions have too goes on after that. */
  beginAnew(): void {
    if (!this.#isShared) this.#end()
  }

  /** The person has answered a question of the connect. Whoever types on without a pause has not seen it. */
  beginAfterAnswer(): void {
    if (!this.#flow) this.beginAnew()
  }

  dispose(): void {
    clearTimeout(this.#flow)
    clearTimeout(this.#atPrompt)
    this.#flow = this.#atPrompt = undefined
  }

  #end(): void {
    this.#change(() => {
      this.#isCut = false
      this.dispose()
    })
  }

  #keepFlowing(pauseMs = TYPING_PAUSE_MS): void {
    clearTimeout(this.#flow)
    this.#flow = setTimeout(() => this.#change(() => (this.#flow = undefined)), pauseMs)
  }

  #change(change: () => unknown): void {
    const before = this.#isMissing
    change()
    if (this.#isMissing !== before) this.#onCut(this.#isMissing)
  }

  /** The session does not get what the person types. */
  get #isMissing(): boolean {
    return this.isCut || this.#isLeftOut
  }
}
