import { isSecretName } from './secret-names.ts'
import { isNoVariable, SECRET_PATTERNS, VALUE, type SecretKind } from './secret-patterns.ts'

/** `start` is inclusive and `end` exclusive, in UTF-16 code units. */
export interface SecretRange {
  start: number
  end: number
  kind: SecretKind
}

/** Replaces a secret in text for an AI provider. */
export const AI_REDACTED = '[REDACTED]'
/** Stored secrets below this length are ignored. */
const AI_MIN_SECRET_LENGTH = 4
/** The shortest line of a stored key that is searched for separately. */
const MIN_SECRET_LINE = 16

/** The stored secrets to search for. There may be thousands. */
export interface SecretMatcher {
  readonly longest: number
  readonly needles: ReadonlySet<string>
}

/** Finds all text that looks like a secret. The ranges are unsorted and may overlap. */
export function patternMatches(text: string): SecretRange[] {
  const found = SECRET_PATTERNS.flatMap(({ kind, expression, accepts }) =>
    Array.from(text.matchAll(expression), ({ 0: match, groups, indices }) => {
      const secret = groups?.v ?? match
      if (accepts && !accepts(secret)) return []
      const [start, end] = indices!.groups?.v ?? indices![0]!
      return rangeOf(text, start, end, kind)
    }).flat(),
  )
  return [...found, ...assignedSecrets(text)]
}

/** Finds all stored secrets in the text, also across line breaks. The ranges are unsorted and may overlap. */
export function valueMatches(text: string, matcher: SecretMatcher): SecretRange[] {
  // A program may have wrapped its lines, in the middle of a secret.
  const kept = Array.from(text.matchAll(/[^\r\n]/g), ({ index }) => index)
  const wrapped = kept.length < text.length ? matchesIn(text.replace(/[\r\n]/g, ''), matcher) : []
  const across = wrapped.map((range) => ({ ...range, start: kept[range.start]!, end: kept[range.end - 1]! + 1 }))
  return [...matchesIn(text, matcher), ...across.filter(({ start, end }) => /[\r\n]/.test(text.slice(start, end)))]
}

/** The index is built for the text, because that is small compared to a large library. */
function matchesIn(text: string, { needles }: SecretMatcher): SecretRange[] {
  /** Positions in the text, by the characters that are there. */
  const places = new Map<string, number[]>()
  for (let at = 0; at <= text.length - AI_MIN_SECRET_LENGTH; at++) {
    const start = text.slice(at, at + AI_MIN_SECRET_LENGTH)
    const alike = places.get(start)
    if (alike) alike.push(at)
    else places.set(start, [at])
  }
  const found: SecretRange[] = []
  for (const needle of needles)
    for (const start of places.get(needle.slice(0, AI_MIN_SECRET_LENGTH)) ?? [])
      if (text.startsWith(needle, start)) found.push({ start, end: start + needle.length, kind: 'vault-secret' })
  return found
}

export function aiSecretMatcher(values: readonly unknown[]): SecretMatcher {
  const needles = new Set<string>()
  let longest = 0
  for (const value of values) {
    if (typeof value !== 'string') continue
    for (const needle of formsOf(value)) {
      // A part of the placeholder would match in every redacted text.
      if (needle.length < AI_MIN_SECRET_LENGTH || AI_REDACTED.includes(needle)) continue
      needles.add(needle)
      longest = Math.max(longest, needle.length)
    }
  }
  return { longest, needles }
}

/** The forms in which a secret may be pasted: trimmed, with other line breaks, or as single lines of a key. */
function formsOf(secret: string): string[] {
  // Fast path: most secrets are passwords, and there may be thousands.
  if (!secret.includes('\n')) return [secret, secret.trim()]
  const unix = secret.replaceAll('\r\n', '\n')
  const trimmed = unix.trim()
  const lines = trimmed.includes('\n') ? trimmed.split('\n').map((line) => line.trim()) : []
  const keyLines = lines.filter((line) => line.length >= MIN_SECRET_LINE && !line.startsWith('-----'))
  return [secret, secret.trim(), unix, trimmed, trimmed.replaceAll('\n', '\r\n'), ...keyLines]
}

const ASSIGNMENT = /(['"]?)(?<![\w.-])-*(?<name>[A-Za-z_][\w.-]*)\1[ \t]*(?:=>|:=|=|:)[ \t]*/g
const ASSIGNED = new RegExp(VALUE, 'y')
/** Authentication schemes, which are followed by the secret. */
const SCHEME_WORD = /^(?:bearer|basic|token|digest|negotiate|apikey|sso-key)$/i

/** Finds values that are assigned to names of secrets, in environments, configuration files and connection strings. */
function assignedSecrets(text: string): SecretRange[] {
  const found: SecretRange[] = []
  let bareEnd = 0
  for (const { 0: match, index, groups } of text.matchAll(ASSIGNMENT)) {
    const name = groups!.name!
    // In a connection string, "pwd" is the password and not the working folder.
    const isPassword = name.toLowerCase() === 'pwd' && text[index - 1] === ';'
    if (!isPassword && !isSecretName(name)) continue
    const start = index + match.length
    // Another name within an unquoted value has the same end, so that long values are scanned only once.
    const value = start < bareEnd ? text.slice(start, bareEnd) : valueAt(text, start)
    if (value === '' || !isNoVariable(value) || SCHEME_WORD.test(value)) continue
    if (!/^['"]/.test(value)) bareEnd = start + value.length
    found.push(...rangeOf(text, start, start + value.length, 'env-secret'))
  }
  return found
}

function valueAt(text: string, start: number): string {
  ASSIGNED.lastIndex = start
  return ASSIGNED.exec(text)?.[0] ?? ''
}

/** The range without surrounding quotes and trailing spaces. */
function rangeOf(text: string, start: number, end: number, kind: SecretKind): SecretRange[] {
  const isQuoted = end - start > 1 && text[start] === text[end - 1] && /['"]/.test(text[start]!)
  const from = isQuoted ? start + 1 : start
  const length = text.slice(from, isQuoted ? end - 1 : end).trimEnd().length
  return length > 0 ? [{ start: from, end: from + length, kind }] : []
}
