/*
 * Recognises one line of a long directory listing and claims it column by column, from the type
 * letter to the name. A line that does not fit the whole pattern is left untouched.
 */
import type { RuleSet } from '../claims.ts'
import type { Role } from '../roles.ts'

const SIZE = String.raw`\d+(?:[.,]\d+)?[KMGTPE]?|\d+, +\d+`
const MONTH_DATE = String.raw`[A-Z][a-z]{2} +\d{1,2} +(?:\d{1,2}:\d{2}|\d{4})`
const ISO_DATE = String.raw`\d{4}-\d{2}-\d{2}(?: +\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?(?: +[+-]\d{4})?)?`
const LS_LONG = new RegExp(
  String.raw`^[bcdlpsD-][rwxsStT-]{9}([.+@]?) +(\d+) +(\S+) +(\S+) +(${SIZE}) +(${MONTH_DATE}|${ISO_DATE}) (.+)$`,
  'd',
)
/** The roles of the groups before the name: marker, link count, owner, group, size and date. */
const COLUMN_ROLES: readonly Role[] = ['dim', 'dim', 'owner', 'owner', 'number', 'dim']
const TYPE_ROLE: Record<string, Role> = { d: 'dir', l: 'symlink', '-': 'dim' }
const PERM_ROLE: Record<string, Role> = { r: 'permRead', w: 'permWrite', '-': 'dim' }

/** A line of `ls -l`. */
export const listing: RuleSet = (text, claims) => {
  // The shortest line that can match has 31 characters, so the cheap length check loses nothing.
  const match = text.length >= 30 && LS_LONG.exec(text)
  if (!match) return
  const type = text.charAt(0)
  const typeRole = TYPE_ROLE[type] ?? 'device'
  claims.add(0, 1, typeRole)
  for (let at = 1; at <= 9; at++) claims.add(at, 1, PERM_ROLE[text.charAt(at)] ?? 'permExec')
  for (const [at, role] of COLUMN_ROLES.entries()) {
    // Group 0 is the whole match, hence the shift by one. The `d` flag of the pattern provides
    // these positions.
    const [start, end] = match.indices![at + 1]!
    claims.claim({ start, end, role })
  }

  const name = match.at(-1)!
  // The name is the last group and runs to the end of the line, so its start follows from the
  // lengths.
  const nameAt = text.length - name.length
  const arrowAt = type === 'l' ? name.indexOf(' -> ') : -1
  if (arrowAt >= 0) claims.add(nameAt + arrowAt + 1, 2, 'dim')
  // For "a -> b" only "a" gets the link's role; the target is not claimed here.
  if (type !== '-') claims.add(nameAt, arrowAt < 0 ? name.length : arrowAt, typeRole)
  else if (/[xs]/.test(text.slice(1, 10))) claims.add(nameAt, name.length, 'exec')
  // A file named FAILED is no error.
  else claims.reserve(nameAt, name.length)
}
