const STEPS = 20

/**
 * The result of `work`, or an error that names who did not answer in time. Time is counted in ticks: while this process
 * is too busy to receive an answer, or the machine sleeps, only one of them passes.
 */
export async function withTimeout<Result>(ms: number, who: string, work: Promise<Result>): Promise<Result> {
  const late = Promise.withResolvers<never>()
  let steps = 0
  const timer = setInterval(() => ++steps === STEPS && late.reject(new Error(`${who} does not answer`)), ms / STEPS)
  try {
    return await Promise.race([work, late.promise])
  } finally {
    clearInterval(timer)
  }
}
