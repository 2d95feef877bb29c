import { SECRET_NAMES } from './records/entity-secrets.ts'
import { cutText } from './text/cut-text.ts'

const REDACTED = '[REDACTED]'

const REDACT_KEY_RE = /pass(word|phrase)?|secret|private.?key|token|authKey|kek|vaultKey/i

const REDACT_KEY_NAMES: ReadonlySet<string> = new Set([
  'pin',
  'currentpin',
  'newpin',
  'masterkey',
  'ddk',
  'boxsk',
  'signsk',
  'recoverycode',
  'recoverycodes',
  'totp',
  'apikey',
  'authorization',
  'proxyauthorization',
  'proxy-authorization',
  'cookie',
  'set-cookie',
])

const CONTENT_KEYS: ReadonlySet<string> = new Set([
  'data',
  'input',
  'output',
  'text',
  'prompt',
  'question',
  'answer',
  'messages',
  'script',
  'command',
  'commands',
  'content',
  'body',
  'line',
  'lines',
  'stdin',
  'stdout',
  'stderr',
  'clipboard',
  'selection',
  'pem',
  'privatekey',
])

const MAX_STRING = 400
const MAX_ITEMS = 50
const MAX_DEPTH = 6

const SECRET_WORD = 'password|passphrase|passwd|secret|token|api[-_]?key'
const SEPARATOR = String.raw`['"]?\s*[=:]\s*`
const QUOTED = String.raw`"[^"\\]*(?:\\[^][^"\\]*)*"|'[^']*'`

/**
 * Patterns for secrets in text, applied in this order. Remote hosts control much of what is logged, so each pattern
 * must run in linear time.
 */
const IN_STRING: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [/-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----[^]*?(?:-----END [A-Z0-9 ]*PRIVATE KEY-----|$)/g, '[REDACTED private key]'],
  [/\b(Bearer|Basic)\s+[\w.~+/=-]{8,}/gi, `$1 ${REDACTED}`],
  // JSON Web Tokens. The lookahead checks for the dots once per word, so that the search stays linear.
  [/(?<![\w-])(?=[\w-]+\.[\w-]{8,}\.[\w-]{4})([\w-]*?)\beyJ[\w-]{8,}\.[\w-]+\.[\w-]+/g, `$1${REDACTED}`],
  [/\b(?:[spr]k|gh[pos]|glpat|xox[abprs])[-_][\w-]{16,}/g, REDACTED],
  // The password in a URL. People type an "@" in a password without escaping it, so the last one ends the password.
  [/(:\/\/(?<=[a-z][a-z\d+.-]*:\/\/)[^\s/:@]*:)[^\s/]+(?=@)/gi, `$1${REDACTED}`],
  [
    new RegExp(
      String.raw`\b((?:password|passphrase|pass|passwd|pwd|secret|token|api[-_ ]?key|authorization|pin)${SEPARATOR})(?:${QUOTED}|[^\s,;&}]+)`,
      'gi',
    ),
    `$1${REDACTED}`,
  ],
  // Longer names, such as DB_PASSWORD. A value that begins with a bracket is a placeholder or a list.
  [
    new RegExp(
      String.raw`((?:${SECRET_WORD})(?:(?!${SECRET_WORD})\w)*${SEPARATOR})(?:${QUOTED}|[^\s,;&}[][^\s,;&}]*)`,
      'gi',
    ),
    `$1${REDACTED}`,
  ],
  // A key, hash or token without a name.
  [/(?<![\w+])(\+*)(?=\w)(?=[\w+]*\d)(?=[\w+]*[a-z])[\w+]{40,}={0,2}/gi, `$1${REDACTED}`],
]

function isSecretKey(key: string): boolean {
  return REDACT_KEY_RE.test(key) || REDACT_KEY_NAMES.has(key.toLowerCase()) || SECRET_NAMES.has(key)
}

/** A deep copy without the values of secret keys. Preserves shared references and cycles. */
export function redact(value: unknown): unknown {
  const copies = new Map<object, unknown>()
  const copy = (from: unknown): unknown => {
    if (typeof from !== 'object' || from === null) return from
    if (ArrayBuffer.isView(from) || from instanceof ArrayBuffer) return `[${from.byteLength} bytes]`
    if (copies.has(from)) return copies.get(from)
    if (Array.isArray(from)) {
      const list: unknown[] = []
      copies.set(from, list)
      for (const item of from) list.push(copy(item))
      return list
    }
    const record: Record<string, unknown> = from instanceof Error ? { name: from.name, message: from.message } : {}
    copies.set(from, record)
    for (const [key, item] of from instanceof Map ? from : Object.entries(from)) {
      const name = String(key)
      // `defineProperty` is safe for keys such as "__proto__".
      const member = isSecretKey(name) ? REDACTED : copy(item)
      Object.defineProperty(record, name, { value: member, enumerable: true, writable: true, configurable: true })
    }
    return record
  }
  return copy(value)
}

export function redactSecretsInText(text: string): string {
  return IN_STRING.reduce((masked, [pattern, replacement]) => masked.replace(pattern, replacement), text)
}

export function sanitizeLogText(text: string): string {
  const masked = redactSecretsInText(text)
  const kept = cutText(masked, MAX_STRING)
  return kept === masked ? masked : `${kept}… [${masked.length - kept.length} more characters]`
}

/** A short copy without secrets. `content` also removes bulky values: terminal data, prompts and scripts. */
export function sanitizeValue(value: unknown, content: boolean, depth: number): unknown {
  if (typeof value === 'string') return sanitizeLogText(value)
  if (typeof value === 'function') return undefined
  if (typeof value !== 'object' || value === null) return value
  if (depth >= MAX_DEPTH) return '[…]'
  if (Array.isArray(value)) {
    const items = value.slice(0, MAX_ITEMS).map((item) => sanitizeValue(item, content, depth + 1) ?? null)
    return value.length > MAX_ITEMS ? [...items, `[${value.length - MAX_ITEMS} more]`] : items
  }
  const fields = Object.entries(value).map(([key, item]) => [key, sanitizeField(key, item, content, depth + 1)])
  return Object.fromEntries(fields.filter(([, item]) => item !== undefined))
}

export function sanitizeLogAttrs(attrs: unknown): unknown {
  return sanitizeValue(redact(attrs), true, 0)
}

function sanitizeField(key: string, value: unknown, content: boolean, depth: number): unknown {
  if (isSecretKey(key)) return REDACTED
  if (!content || !CONTENT_KEYS.has(key.toLowerCase())) return sanitizeValue(value, content, depth)
  return typeof value === 'string' ? `[${value.length} characters]` : '[omitted]'
}
