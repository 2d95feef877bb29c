export type InTurn = <Value>(job: () => Promise<Value> | Value) => Promise<Value>

/** Gives a function that lets only so many jobs run at once. */
export function lanes(count: number): InTurn {
  const last: Promise<unknown>[] = []
  let begun = 0
  return (job) => {
    const lane = begun++ % count
    const done = Promise.resolve(last[lane]).then(job)
    // A failure is its own caller's affair.
    last[lane] = done.catch(() => {})
    return done
  }
}
