/*
 * Marks log levels and outcomes in two passes: first fixed words and service states, then level
 * names in any case that punctuation singles out. Both passes hand their matches to the claims of
 * the line.
 */
import { type RuleSet, scan } from '../claims.ts'
import type { Role } from '../roles.ts'

/** Matches whole words that are not part of a name, a path or an option. */
const word = (words: string, flags = '') =>
  new RegExp(String.raw`(?<![\w\-./])(?:${words})(?![\w\-/]|\.\w)`, `g${flags}`)

/**
 * Rows without the `i` flag match capitals only, so "ERROR" counts but "error" in a sentence does
 * not. "failed." at the end of a sentence matches, "failed.log" does not.
 */
const LEVELS_AND_OUTCOMES: readonly [RegExp, Role][] = [
  [word('ERROR|ERR|FATAL|CRITICAL|CRIT|EMERG|PANIC|FAILED|FAILURE|FAIL|DENIED|REFUSED'), 'error'],
  [word('WARNING|WARN|DEPRECATED'), 'warn'],
  [word('INFO|NOTICE'), 'info'],
  [word('OK|SUCCESS|PASSED|PASS'), 'ok'],
  [word('DEBUG|TRACE'), 'dim'],
  [word('failed|failure|denied|refused|unreachable|timed out', 'i'), 'error'],
  [word('deprecated', 'i'), 'warn'],
  [word('passed|succeeded|successful|success|enabled', 'i'), 'ok'],
  [/(?<![\w-])active \((?:running|exited|listening|waiting|mounted|plugged)\)/g, 'ok'],
  [/(?<![\w-])inactive \(dead\)/g, 'dim'],
  [/(?<=\bstate )UP\b/g, 'ok'],
  [/(?<=\bstate )DOWN\b/g, 'error'],
]

/**
 * Keys must be lower case, since matches are lowered before the lookup. They also form the
 * pattern, so a new key is recognised without further changes.
 */
const MARKED_ROLE: Record<string, Role> = {
  error: 'error',
  fatal: 'error',
  critical: 'error',
  warning: 'warn',
  warn: 'warn',
  info: 'info',
  notice: 'info',
  debug: 'dim',
  trace: 'dim',
}
const LEVEL = `(?:${Object.keys(MARKED_ROLE).join('|')})`
/** A lower-case word is a level only next to punctuation: "error:", "[warn]", "level=info". */
const MARKED = new RegExp(String.raw`(?<![\w\-./])${LEVEL}(?=[:\]>])|(?<=[[<=]|:")${LEVEL}(?![\w\-/.])`, 'gi')

export const levels: RuleSet = (text, claims) => {
  for (const [pattern, role] of LEVELS_AND_OUTCOMES) claims.addMatches(pattern, text, role)
  for (const { index, 0: level } of scan(MARKED, text))
    claims.add(index, level.length, MARKED_ROLE[level.toLowerCase()]!)
}
