const MOST_SESSIONS = 100

/**
 * Adds what the main process says about a session. The oldest answer goes then, and is asked for again if somebody needs
 * it: a window may see thousands of sessions.
 */
export function withAnswer<Answer>(
  known: Readonly<Record<string, Answer>>,
  sessionId: string,
  answer: Answer,
  isInUse: (answer: Answer) => boolean = () => false,
): Record<string, Answer> {
  const answers = { ...known, [sessionId]: answer }
  const ids = Object.keys(answers)
  const oldest = ids.find((id) => id !== sessionId && !isInUse(answers[id]!))
  if (ids.length > MOST_SESSIONS && oldest) delete answers[oldest]
  return answers
}
