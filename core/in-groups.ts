/** Linux takes 128 KB for one argument, and quoting makes some paths longer. */
const MOST_CHARACTERS = 60_000

/**
 * For commands, of which each has a high fixed cost: the calls that arrive while one runs are handled together by the
 * next.
 */
export function inGroups<Call extends string[], Answer>(
  handle: (calls: Call[]) => Promise<Answer[]>,
): (...call: Call) => Promise<Answer> {
  const waiting: { call: Call; answer: PromiseWithResolvers<Answer> }[] = []
  let isBusy = false
  const work = async (): Promise<void> => {
    while (waiting.length > 0) {
      let characters = 0
      const tooMany = waiting.findIndex(({ call }) => (characters += call.join('').length) > MOST_CHARACTERS)
      const group = waiting.splice(0, tooMany < 0 ? Infinity : Math.max(1, tooMany))
      await handle(group.map(({ call }) => call)).then(
        (answers) => group.forEach(({ answer }, index) => answer.resolve(answers[index]!)),
        (error: unknown) => group.forEach(({ answer }) => answer.reject(error)),
      )
    }
    isBusy = false
  }
  return (...call) => {
    const answer = Promise.withResolvers<Answer>()
    waiting.push({ call, answer })
    if (!isBusy) {
      isBusy = true
      // Others may follow in the same turn.
      setImmediate(() => void work())
    }
    return answer.promise
  }
}
