import type { KeywordHighlightRule, SMART_HIGHLIGHT_SETS } from '#core-model/settings/settings-records'
import { unsafeRegexShape } from '#core-model/text/safe-regex'
import { normalizeHex } from '../../theme/colour.ts'
import type { ThemeDraft } from '../../theme/theme-colours.ts'
import { Claims, type HighlightSpan, type RuleSet, scan } from './claims.ts'
import type { HighlightConfig } from './config.ts'
import { type Role, roleColors } from './roles.ts'
import { diff, isDiffHunkHeader, nextDiffState } from './sets/diff.ts'
import { levels } from './sets/levels.ts'
import { listing } from './sets/listing.ts'
import { addresses, http, links } from './sets/network.ts'
import { data, options, strings } from './sets/syntax.ts'
import { dates, ids, numbers, paths } from './sets/values.ts'

export type RuleSetId = (typeof SMART_HIGHLIGHT_SETS)[number]

/** A longer line is data, which people do not read. */
export const MAX_LINE_LENGTH = 2000
export const MAX_USER_RULES = 64
const MAX_KEYWORD_MATCHES = 512
/** After this time, no further rule set starts on a line. */
export const LINE_BUDGET_MS = 8
/** A keyword rule that takes longer on one line is disabled. */
const RULE_TRIP_MS = 40

/** In the order in which they run. */
const RULE_SETS: Record<RuleSetId, RuleSet> = {
  listing,
  diff,
  http,
  links,
  addresses,
  ids,
  dates,
  levels,
  data,
  paths,
  numbers,
  strings,
  options,
}

interface LineContext {
  inDiff?: boolean
  /** False to use only the keyword rules. */
  builtins?: boolean
}

export interface Highlighter {
  active: boolean
  /** Whether any rule set is on. */
  smart: boolean
  /** Keyword patterns in order, with their colours. One that proves too slow is removed permanently. */
  keywords: Map<RegExp, string>
  /** Returns the spans in ascending order. */
  line(text: string, context?: LineContext): HighlightSpan[]
}

/** A part of a line, for a preview. */
export interface HighlightSegment {
  text: string
  color?: string
  underline?: boolean
  bold?: boolean
}

export function compileHighlighter({ smart, off, rules }: HighlightConfig, now = () => performance.now()): Highlighter {
  const keywords = new Map(rules.slice(0, MAX_USER_RULES).flatMap(compileKeyword))
  const sets = Object.entries(RULE_SETS).flatMap(([id, set]) => (smart && !off.includes(id) ? [set] : []))

  function line(text: string, { inDiff = false, builtins = true }: LineContext = {}): HighlightSpan[] {
    if (text === '' || text.length > MAX_LINE_LENGTH) return []
    const claims = new Claims()
    const lineStart = now()
    for (const [pattern, color] of keywords) {
      const ruleStart = now()
      for (const { index, 0: found } of scan(pattern, text, MAX_KEYWORD_MATCHES))
        claims.claim({ start: index, end: index + found.length, color })
      if (now() - ruleStart > RULE_TRIP_MS) keywords.delete(pattern)
    }
    if (builtins) for (const set of sets) if (now() - lineStart <= LINE_BUDGET_MS) set(text, claims, { inDiff })
    return claims.spans.sort((a, b) => a.start - b.start)
  }

  return { active: sets.length + keywords.size > 0, smart: sets.length > 0, keywords, line }
}

export function highlightLines(highlighter: Highlighter, lines: readonly string[]): HighlightSpan[][] {
  let inDiff = false
  return lines.map((text) => {
    const spans = highlighter.line(text, { inDiff: inDiff && !isDiffHunkHeader(text) })
    inDiff = nextDiffState(inDiff, text)
    return spans
  })
}

export const spanColor = (span: HighlightSpan, colors: Record<Role, string>): string =>
  'color' in span ? span.color : colors[span.role]

export const isUnderlined = (span: HighlightSpan): boolean => 'role' in span && span.role === 'link'

/** Colours lines as a terminal with this theme would. */
export function highlightSegments(
  lines: readonly string[],
  config: HighlightConfig,
  theme: ThemeDraft,
  minContrast = 1,
): HighlightSegment[][] {
  const colors = roleColors(theme, minContrast)
  // Without a time limit: a preview is rendered once, and a slow moment must not leave its short lines half coloured.
  const highlighter = compileHighlighter(config, () => 0)
  return highlightLines(highlighter, lines).map((spans, at) => {
    const text = lines[at]!
    const segments = spans.flatMap((span, index): HighlightSegment[] => [
      { text: text.slice(spans[index - 1]?.end ?? 0, span.start) },
      { text: text.slice(span.start, span.end), color: spanColor(span, colors), underline: isUnderlined(span) },
    ])
    return [...segments, { text: text.slice(spans.at(-1)?.end) }].filter((segment) => segment.text !== '')
  })
}

/** Empty for an invalid rule: rules are also synced from other devices, whose version may have accepted them. */
function compileKeyword({ regex, color }: KeywordHighlightRule): [RegExp, string][] {
  const hex = normalizeHex(color)
  try {
    const pattern = new RegExp(regex, 'gi')
    return hex && regex !== '' && !unsafeRegexShape(regex) ? [[pattern, hex]] : []
  } catch {
    return []
  }
}
