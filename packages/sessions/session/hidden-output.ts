/** Far more than a shell prints for a short script. */
const MAX_HIDDEN = 256 * 1024

/** Holds back what the host prints up to a mark. */
export class HiddenOutput {
  /** Resolves with the mark, or with null if it never came. */
  readonly ended: Promise<RegExpExecArray | null>
  readonly #mark: RegExp
  readonly #replace: (mark: RegExpExecArray) => string
  readonly #end: (mark: RegExpExecArray | null) => void
  #held = ''

  /** `mark` is a pattern for bytes. `replace` returns what is printed in place of everything up to it. */
  constructor(mark: RegExp, replace: (mark: RegExpExecArray) => string) {
    const { promise, resolve } = Promise.withResolvers<RegExpExecArray | null>()
    this.ended = promise
    this.#end = resolve
    this.#mark = mark
    this.#replace = replace
  }

  /** Returns what may be shown now. */
  output(bytes: Uint8Array): Uint8Array | undefined {
    this.#held += Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('latin1')
    const found = this.#mark.exec(this.#held)
    if (!found) return this.#held.length > MAX_HIDDEN ? this.giveUp() : undefined
    this.#end(found)
    return Buffer.from(this.#replace(found) + this.#held.slice(found.index + found[0].length), 'latin1')
  }

  /** Returns all that was held back: it may say why there is no mark. */
  giveUp(): Uint8Array {
    this.#end(null)
    return Buffer.from(this.#held, 'latin1')
  }
}
