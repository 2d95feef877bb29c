/** A value that is read from the store and cached until it changes. */
export class CachedValue<Value> {
  readonly #read: () => Promise<Value>
  #value: Value
  #reading: Promise<void> | undefined
  #isStale = true

  constructor(read: () => Promise<Value>, none: Value) {
    this.#read = read
    this.#value = none
  }

  /** The last value that was read. */
  get value(): Value {
    return this.#value
  }

  noteChange(): void {
    this.#isStale = true
  }

  /** Reads the value again if it has changed. Undefined if there is nothing to wait for. The promise never rejects. */
  refresh(): Promise<void> | undefined {
    if (!this.#isStale) return this.#reading
    this.#isStale = false
    const reading = Promise.resolve(this.#reading)
      .then(this.#read)
      .then((value) => void (this.#value = value))
      // On a failure the last value stays.
      .catch(() => {})
      .finally(() => {
        if (this.#reading === reading) this.#reading = undefined
      })
    return (this.#reading = reading)
  }
}
