/*
 * Finds what belongs to network traffic: requests in access logs, links and mail addresses, and IP
 * and MAC addresses. The rule sets are independent of each other; each uses cheap text checks to
 * avoid some of its patterns, and filters out lookalikes by what surrounds a match.
 */
import { type RuleSet, scan } from '../claims.ts'
import type { Role } from '../roles.ts'

const HTTP_REQUEST = /"(GET|POST|PUT|DELETE|PATCH|HEAD|OPTIONS|CONNECT|TRACE) \S+ HTTP\/\d(?:\.\d)?" (\d)\d\d(?!\d)/g
const STATUS_ROLE: Record<string, Role> = { 2: 'ok', 3: 'info', 4: 'warn', 5: 'error' }

/** The request and the status in an access log. */
export const http: RuleSet = (text, claims) => {
  if (!text.includes(' HTTP/')) return
  for (const { index, 0: request, 1: method = '', 2: kind = '' } of scan(HTTP_REQUEST, text)) {
    claims.add(index + 1, method.length, 'strong')
    // The match ends with the three digits of the status, so they are counted from its end. A 1xx
    // status has no entry and becomes dim.
    claims.add(index + request.length - 3, 3, STATUS_ROLE[kind] ?? 'dim')
  }
}

const URL = /(?<![\w.+-])(?:https?|s?ftp|ssh|wss?|git|file):\/\/[^\s<>"'`]+/g
const EMAIL = /(?<![\w.+-])[\w.+-]+@[A-Za-z0-9-]+(?:\.[A-Za-z0-9-]+)+(?![\w:@-])/g
const OPENING: Record<string, string> = { ')': '(', ']': '[', '}': '{' }

export const links: RuleSet = (text, claims) => {
  if (text.includes('://'))
    for (const { index, 0: url } of scan(URL, text)) claims.add(index, trimUrl(url).length, 'link')
  if (text.includes('@')) claims.addMatches(EMAIL, text, 'link')
}

/** Removes the punctuation of the surrounding sentence. */
function trimUrl(url: string): string {
  const isPunctuation = (last: string) => '.,;:!?'.includes(last) || (last in OPENING && !url.includes(OPENING[last]!))
  let end = url.length
  while (isPunctuation(url.charAt(end - 1))) end--
  return url.slice(0, end)
}

const OCTET = String.raw`(?:25[0-5]|2[0-4]\d|1\d\d|[1-9]?\d)`
const IPV4 = new RegExp(
  String.raw`(?<![\w.-])${OCTET}(?:\.${OCTET}){3}(?:/\d{1,2})?(?::\d{1,5})?(?![\w+]|\.\d|-\w)`,
  'g',
)
const VERSION_BEFORE = /(?:\bv(?:er(?:sion)?)?\.?|\brelease|\bbuild|\d:)\s*[:=]?\s*$/i
const MAC = /(?<![\w:-])[0-9A-Fa-f]{2}(?:[:-][0-9A-Fa-f]{2}){5}(?![\w:-])/g
const H16 = '[0-9A-Fa-f]{1,4}'
const GROUPS = `(?:${H16}(?::${H16}){0,6})?`
const IPV6 = new RegExp(
  String.raw`(?<![\w:.])(${H16}(?::${H16}){7}|${GROUPS}::${GROUPS})(?:%\w+)?(?:/\d{1,3})?(?![\w:.])`,
  'g',
)
/** Two words in source code, such as a class and its member, and no IPv6 address. */
const WORD_PAIR = /^[a-f]+::[a-f]+$/i

export const addresses: RuleSet = (text, claims) => {
  // Four numbers after "version " or "v" are a version, not an address. Sixteen characters before
  // the match are enough context for this test.
  for (const { index, 0: found } of scan(IPV4, text))
    if (!VERSION_BEFORE.test(text.slice(Math.max(0, index - 16), index))) claims.add(index, found.length, 'address')
  claims.addMatches(MAC, text, 'address')
  if (!text.includes(':')) return
  // `address` lacks the zone and the prefix length, so "::/0" is skipped just like "::".
  // "dead::beef" is skipped as a word pair, while "fe80::1" has digits and stays.
  for (const { index, 0: found, 1: address = '' } of scan(IPV6, text))
    if (address !== '::' && !WORD_PAIR.test(found)) claims.add(index, found.length, 'address')
}
