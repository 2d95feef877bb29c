import type { NotificationRule } from '#core-model/notifications/notifications'
import { compileSafeRegex, type LimitedSearch, matchTexts, type SafeMatcher } from '#core-model/text/safe-regex'

/** The search has one time limit for all of them, and a harmless rule must not run into it. */
const LINES_A_SEARCH = 200
/** With these, a flood that is searched for 32 rules takes less than a tenth of the event loop. */
const SEARCH_EVERY_MS = 5
/** A tenth of a second of such a flood. Of what comes faster, a part is not searched. */
const WAITING_MAX = 5000

interface Rule {
  rule: NotificationRule
  matcher: SafeMatcher
}

/** The person's rules, ready to be searched for. All sessions share them: one that takes too long is off in each. */
export class CompiledRules {
  readonly #read: () => readonly NotificationRule[]
  readonly #search: LimitedSearch
  #source: readonly NotificationRule[] = []
  #rules: readonly Rule[] = []

  constructor(read: () => readonly NotificationRule[], search: LimitedSearch) {
    this.#read = read
    this.#search = search
  }

  /** For each rule that matches, the first line that it does. */
  find(lines: readonly string[]): { rule: NotificationRule; line: string }[] {
    const rules = this.#current()
    if (rules.length === 0) return []
    const found = matchTexts(
      rules.map(({ matcher }) => matcher),
      lines,
      this.#search,
    )
    return rules.flatMap(({ rule }, index) => {
      const line = lines[found[index]!.findIndex((match) => match !== null)]
      return line === undefined ? [] : [{ rule, line }]
    })
  }

  /** Those that cannot be searched for are left out: the editor admits none, but an import may bring some. */
  #current(): readonly Rule[] {
    const source = this.#read()
    if (source !== this.#source) {
      this.#source = source
      this.#rules = source.flatMap((rule) => {
        const compiled = compileSafeRegex(rule.regex, { caseSensitive: rule.caseSensitive ?? false })
        return compiled.ok ? [{ rule, matcher: compiled.matcher }] : []
      })
    }
    return this.#rules
  }
}

/** Searches what one session prints, a little at a time, so that a flood holds up no other session. */
export class RuleSearch {
  readonly #rules: CompiledRules
  readonly #onMatch: (rule: NotificationRule, line: string) => void
  #waiting: string[] = []
  #timer: NodeJS.Timeout | undefined

  constructor(rules: CompiledRules, onMatch: (rule: NotificationRule, line: string) => void) {
    this.#rules = rules
    this.#onMatch = onMatch
  }

  add(line: string): void {
    if (this.#waiting.length < WAITING_MAX) this.#waiting.push(line)
    this.#timer ??= setTimeout(() => this.#searchNext(), SEARCH_EVERY_MS)
  }

  dispose(): void {
    clearTimeout(this.#timer)
    this.#waiting = []
  }

  #searchNext(): void {
    const lines = this.#waiting.splice(0, LINES_A_SEARCH)
    this.#timer = this.#waiting.length > 0 ? setTimeout(() => this.#searchNext(), SEARCH_EVERY_MS) : undefined
    for (const { rule, line } of this.#rules.find(lines)) this.#onMatch(rule, line)
  }
}
