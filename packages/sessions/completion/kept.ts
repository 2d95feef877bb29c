/** Something that is read from the store, kept, and read again after a change. */
export class Kept<Value> {
  readonly #read: () => Promise<Value>
  #value: Value
  #reading: Promise<void> | undefined
  #isStale = true

  constructor(read: () => Promise<Value>, none: Value) {
    this.#read = read
    this.#value = none
  }

  /** As it was read last. */
  get value(): Value {
    return this.#value
  }

  noteChange(): void {
    this.#isStale = true
  }

  /** Reads it if it has changed. Undefined when there is nothing to wait for. The promise never fails. */
  refresh(): Promise<void> | undefined {
    if (!this.#isStale) return this.#reading
    this.#isStale = false
    const reading = Promise.resolve(this.#reading)
      .then(this.#read)
      .then((value) => void (this.#value = value))
      // What cannot be read is as it was.
      .catch(() => {})
      .finally(() => {
        if (this.#reading === reading) this.#reading = undefined
      })
    return (this.#reading = reading)
  }
}
