import { createContext, Script } from 'node:vm'
import type { LimitedSearch } from '#core-model/text/safe-regex'

const context: { search?: () => unknown } = createContext({})
const script = new Script('search()')

/**
 * Searches with a time limit. A regular expression blocks the event loop and cannot be stopped in any other way, and
 * the remote host supplies the text. Each call costs 0.3 ms, however much it searches.
 */
export const limitedSearch: LimitedSearch = (expressions, texts, limitMs) => {
  let found: (string | null)[][] | null = null
  context.search = () => {
    found = expressions.map((expression) => texts.map((text) => expression.exec(text)?.[0] ?? null))
  }
  try {
    script.runInContext(context, { timeout: limitMs })
  } catch {
    // Timed out, or the engine gave up: either way there is no result.
  }
  return found
}
