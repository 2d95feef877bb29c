import type { NotificationRule } from '#core-model/notifications/notifications'
import { compileSafeRegex, type LimitedSearch, matchTexts, type SafeMatcher } from '#core-model/text/safe-regex'

/** The time limit applies to all rules of a search together, so a search must be short enough for harmless rules. */
const LINES_A_SEARCH = 200
/** With these values, searching a flood of output for 32 rules takes less than a tenth of the event loop. */
const SEARCH_EVERY_MS = 5
/** A tenth of a second of such a flood. If output arrives faster, part of it is not searched. */
const WAITING_MAX = 5000

interface Rule {
  rule: NotificationRule
  matcher: SafeMatcher
}

/**
 * The person's rules, compiled for searching. Shared by all sessions, so that a rule that takes too long is disabled
 * for all of them.
 */
export class CompiledRules {
  readonly #read: () => readonly NotificationRule[]
  readonly #search: LimitedSearch
  #source: readonly NotificationRule[] = []
  #rules: readonly Rule[] = []

  constructor(read: () => readonly NotificationRule[], search: LimitedSearch) {
    this.#read = read
    this.#search = search
  }

  /** Returns the first matching line for each rule that matches. */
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

  /** Leaves out invalid patterns. The editor refuses them, but an import may contain some. */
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

/** Searches the output of one session in small steps, so that a flood does not block other sessions. */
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
