/*
 * Marks values by their shape alone: identifiers, dates, paths and numbers. Since such shapes also
 * occur inside names and other values, the patterns check the neighbouring characters, and hashes
 * and paths pass further tests in code.
 */
import { type RuleSet, scan } from '../claims.ts'

const UUID = /(?<![\w-])[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}(?![\w-])/gi
const HEX_LITERAL = /(?<![\w.])0x[0-9a-fA-F]+(?![\w.])/g
const HASH = /(?<![\w./+=-])[0-9a-f]{7,64}(?![\w./+=-])/g

export const ids: RuleSet = (text, claims) => {
  if (text.length < 7) return
  claims.addMatches(UUID, text, 'dim')
  claims.addMatches(HEX_LITERAL, text, 'dim')
  // Only digits are a number, and only letters a word.
  for (const { index, 0: hash } of scan(HASH, text))
    if (/\d/.test(hash) && /[a-f]/.test(hash)) claims.add(index, hash.length, 'dim')
}

const MONTH = '(?:Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec)'
const WEEKDAY = '(?:Mon|Tue|Wed|Thu|Fri|Sat|Sun)'
const DATES = new RegExp(
  [
    // 2026-10-07T19:36:01Z
    String.raw`(?<![\w.-])\d{4}-\d{2}-\d{2}(?:[T ]\d{2}:\d{2}(?::\d{2}(?:[.,]\d+)?)?(?:Z| ?[+-]\d{2}:?\d{2})?)?(?![\w-])`,
    // Wed Apr 15 19:36:01 2026
    String.raw`(?<![\w-])(?:${WEEKDAY} )?${MONTH} [ \d]\d (?:\d{2}:\d{2}(?::\d{2})?(?: \d{4})?| \d{4})(?![\w:-])`,
    // 07/Oct/2026:19:36:01 +0200
    String.raw`(?<![\w-])\d{2}/${MONTH}/\d{4}:\d{2}:\d{2}:\d{2}(?: [+-]\d{4})?`,
    // 19:36:01.250
    String.raw`(?<![\w:.-])\d{1,2}:\d{2}:\d{2}(?:[.,]\d+)?(?![\w:-])`,
  ].join('|'),
  'g',
)

export const dates: RuleSet = (text, claims) => {
  if (text.length >= 8) claims.addMatches(DATES, text, 'dim')
}

const SEGMENTS = String.raw`(?:/[\w.@%+,=-]+)+/?`
const ABSOLUTE = new RegExp(String.raw`(?<![\w/.~@$\\-])${SEGMENTS}`, 'g')
const HOME = new RegExp(String.raw`(?<![\w/.~@$\\-])~${SEGMENTS}`, 'g')
/** Known top-level folders. Any other single segment could also be a chat command or an option of a Windows program. */
const ROOTS = new Set(
  'etc usr var home tmp opt bin sbin lib lib64 dev proc sys run mnt srv root boot media snap Users Applications Library Volumes System'.split(
    ' ',
  ),
)
const DRIVE_BEFORE = /(?:^|[^\w/])[A-Za-z]:$/

export const paths: RuleSet = (text, claims) => {
  const add = (start: number, path: string) => claims.add(start, path.length, path.endsWith('/') ? 'dir' : 'strong')
  for (const { index, 0: found } of scan(ABSOLUTE, text)) {
    // Full stops and commas at the end belong to the sentence, so "/var/log/nginx," is claimed
    // without its comma. The lookbehind makes a match start at the first of them.
    const path = found.replace(/(?<![.,])[.,]+$/, '')
    const [first = '', second] = path.split('/').filter(Boolean)
    // "/etc" passes as a known root and "/srv/www" by its second segment, but "/help" does not.
    // Three characters before the match suffice to spot a drive as in "C:/Users", which is left
    // out.
    if ((second || ROOTS.has(first)) && !DRIVE_BEFORE.test(text.slice(Math.max(0, index - 3), index))) add(index, path)
  }
  for (const { index, 0: path } of scan(HOME, text)) add(index, path)
}

const UNIT = '(?:[KMGTPE]i?B?|B|%|ms|µs|us|ns|s|min|h|d|Hz|kHz|MHz|GHz|[kKMG]?bps|[kKMG]b/s| ?(?:bytes|[kKMGT]i?B))'
const WITH_UNIT = new RegExp(String.raw`(?<![\w.,:/+-])\d+(?:[.,]\d+)?${UNIT}(?![\w/-]|\.\d)`, 'g')
/**
 * Outside a table, a bare number needs two blanks before or after it, so that numbers in sentences
 * stay plain.
 */
const IN_COLUMN = /(?<= {2})\d+(?:[.,]\d+)*(?= |$)|^\d+(?:[.,]\d+)*(?= {2})/g

/** A row of a table, where only a single blank may be left before the longest numbers. */
const TABLE_ROW = /^(?:.*?\S {2,}(?=\S)){3}/
const IN_TABLE = /(?<=^| )-?\d+(?:[.,]\d+)*[kmgt]?(?=[ ,]|$)/g

export const numbers: RuleSet = (text, claims) => {
  claims.addMatches(WITH_UNIT, text, 'number')
  // Three gaps of at least two blanks make a line a table row. There a single blank around a
  // number is enough, and "-20" or "512m" count too.
  claims.addMatches(TABLE_ROW.test(text) ? IN_TABLE : IN_COLUMN, text, 'number')
}
