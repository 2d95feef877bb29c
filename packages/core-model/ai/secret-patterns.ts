export const SECRET_KINDS = [
  'private-key',
  'token',
  'authorization',
  'url-credentials',
  'password',
  'env-secret',
  'vault-secret',
] as const
export type SecretKind = (typeof SECRET_KINDS)[number]

/**
 * The group `v` is the secret, and the rest its context. Without that group, the whole match is the secret. The text
 * may come from a malicious host, so the patterns must run in linear time.
 */
export interface SecretPattern {
  kind: SecretKind
  expression: RegExp
  accepts?: (secret: string) => boolean
}

/** A value in the syntax of shells and configuration files. Its closing quote may be missing. */
export const VALUE = String.raw`"[^"\\\n]*(?:\\[^\n][^"\\\n]*)*"?|'[^'\n]*'?|[^\s"'\x60;&|]+`

const PEM_LABEL = '(?:[A-Z0-9]+ )*PRIVATE KEY(?: BLOCK)?'
const SSH2_LABEL = 'SSH2 (?:ENCRYPTED )?PRIVATE KEY'
const SCHEME = '(?:(?:bearer|basic|token|digest|negotiate|apikey|sso-key)[ \\t]+)?'
const AUTHORIZATION_HEADER = String.raw`\b(?:proxy-)?authorization[ \t]*:[ \t]*${SCHEME}`
const KEY_HEADER = String.raw`\b(?:x-api-key|api-key|x-auth-token|private-token|x-vault-token|cookie)[ \t]*:[ \t]*`
/** The text between a command and one of its options. */
const REST_OF_COMMAND = String.raw`\b[^\n]{0,1024}?`

export const SECRET_PATTERNS: readonly SecretPattern[] = [
  ...secrets('private-key', [
    String.raw`-----BEGIN ${PEM_LABEL}-----[^]*?(?:-----END ${PEM_LABEL}-----|$)`,
    String.raw`---- BEGIN ${SSH2_LABEL} ----[^]*?(?:---- END ${SSH2_LABEL} ----|$)`,
    // PuTTY's key file.
    String.raw`Private-Lines:[ \t]*\d+\r?\n(?<v>(?:[A-Za-z0-9+/=]+(?:\r?\n|$))+)`,
    String.raw`Private-MAC:[ \t]*(?<v>[0-9A-Fa-f]{16,})`,
  ]),
  ...secrets('token', [
    // Anthropic and OpenAI.
    String.raw`\bsk-[\w-]{20,}`,
    // GitHub, GitLab, Slack.
    String.raw`\bgh[pousr]_[A-Za-z0-9]{30,}`,
    String.raw`\bgithub_pat_\w{40,}`,
    String.raw`\bglpat-[\w-]{20,}`,
    String.raw`\bxox[abprse]-[A-Za-z0-9-]{10,}`,
    String.raw`\bhooks\.slack\.com/(?:services|workflows|triggers)/(?<v>[\w/-]{8,})`,
    // AWS, Google.
    String.raw`\b(?:AKIA|ASIA|AGPA|AIDA|AROA|AIPA|ANPA|ANVA)[A-Z0-9]{16}\b`,
    String.raw`\bAIza[\w-]{35}`,
    String.raw`\bya29\.[\w-]{20,}`,
    // JSON Web Tokens. The lookahead checks for the dots once per word, so that the search stays linear.
    String.raw`(?<![\w-])(?=[\w-]+\.[\w-]{8,}\.[\w-]{8})[\w-]*?\b(?<v>eyJ[\w-]{8,}\.[\w-]+\.[\w-]+)`,
    // npm, Hugging Face, Stripe, webhooks, SendGrid, DigitalOcean, Grafana, Vault.
    String.raw`\bnpm_[A-Za-z0-9]{36}\b`,
    String.raw`\bhf_[A-Za-z0-9]{30,}\b`,
    String.raw`\b[sr]k_(?:live|test)_[A-Za-z0-9]{16,}\b`,
    String.raw`\bwhsec_[A-Za-z0-9+/=]{16,}`,
    String.raw`\bSG\.[\w-]{16,}\.[\w-]{16,}`,
    String.raw`\bdop_v1_[0-9a-f]{64}\b`,
    String.raw`\bglsa_\w{32,}`,
    String.raw`\bhvs\.[\w-]{20,}`,
  ]),
  ...[AUTHORIZATION_HEADER, KEY_HEADER].flatMap((header) =>
    secrets('authorization', [`(['"])${header}(?<v>(?:(?!\\1)[^\\n])+)`, `(?<!['"])${header}(?<v>[^\\n]+)`], 'i'),
  ),
  ...secrets('authorization', [String.raw`\b(?:bearer|basic)[ \t]+(?<v>[\w.~+/-]{8,}=*)`], 'i', isTokenLike),
  ...secrets('url-credentials', [String.raw`\w://[^\s/:@'"]*:(?<v>[^\s/'"]+)@(?=[^\s/@?#'"]+(?:[\s/?#'"]|$))`]),
  ...secrets(
    'url-credentials',
    [
      String.raw`[?&](?:access_token|refresh_token|id_token|token|api_key|apikey|key|secret|client_secret|password|passwd|pwd|auth|sig|signature|code)=(?<v>[^&#\s'"]+)`,
    ],
    'i',
  ),
  ...secrets(
    'password',
    [
      String.raw`(?<![\w-])--(?:password|passwd|pass|passphrase|token|api-key|apikey|secret|client-secret|auth-token|access-token)(?:=|[ \t]+)(?<v>${VALUE})`,
    ],
    'i',
    isNoVariable,
  ),
  ...secrets(
    'password',
    [
      String.raw`\b(?:sshpass|(?:docker|podman)[ \t]+login)${REST_OF_COMMAND}[ \t]-p[ \t]*(?<v>${VALUE})`,
      String.raw`\bredis-cli${REST_OF_COMMAND}[ \t]-a[ \t]+(?<v>${VALUE})`,
      String.raw`\b(?:mysql|mysqldump|mysqladmin|mariadb|mariadb-dump)${REST_OF_COMMAND}[ \t]-p(?<v>${VALUE})`,
    ],
    '',
    isNoVariable,
  ),
  ...secrets('password', [
    String.raw`\bcurl${REST_OF_COMMAND}[ \t](?:-u|--user)[ \t]+['"]?[^\s:'"]+:(?<v>[^\s'"]+)`,
    // A .netrc file, with its entries on one line or on several.
    String.raw`\b(?:machine|login|default)${REST_OF_COMMAND}\bpassword[ \t]+(?<v>[^\s'"]+)`,
    String.raw`(?<![^\n])[ \t]*password[ \t]+(?<v>[^\s'"]+)[ \t\r]*(?![^\n])`,
  ]),
]

export function isNoVariable(value: string): boolean {
  return !/^(?:['"]?\$|(['"])\1?$)/.test(value)
}

/** Distinguishes a credential from the words of a sentence. */
function isTokenLike(value: string): boolean {
  return /[\d+/=_.~-]/.test(value) || /^.[^A-Z]*[A-Z][^A-Z]*[A-Z]/.test(value)
}

function secrets(
  kind: SecretKind,
  sources: readonly string[],
  flags = '',
  accepts?: (secret: string) => boolean,
): SecretPattern[] {
  return sources.map((source) => ({ kind, expression: new RegExp(source, `dg${flags}`), accepts }))
}
