import { createContext, Script } from 'node:vm'
import type { LimitedSearch } from '#core-model/text/safe-regex'

const context: { search?: () => unknown } = createContext({})
const script = new Script('search()')

/**
 * Ends a search that takes too long, which nothing else can: the engine runs on the one event loop, and the remote host
 * supplies the text. Each call costs 0.3 ms, however much it searches.
 */
export const limitedSearch: LimitedSearch = (expressions, texts, limitMs) => {
  let found: (string | null)[][] | null = null
  context.search = () => {
    found = expressions.map((expression) => texts.map((text) => expression.exec(text)?.[0] ?? null))
  }
  try {
    script.runInContext(context, { timeout: limitMs })
  } catch {
    // Out of time, or the engine gave up by itself: either way the search has no end.
  }
  return found
}
