// Parses and writes a single line of ssh_config, by the same rules as ssh.
import { bracketAddress } from '#core-model/hosts/host-address'
import { type ForwardSpec, forwardOf, type Target } from '../addresses.ts'
import { loginName } from './login-name.ts'

export interface TokenLine {
  /** In lower case. */
  keyword: string
  /** The keyword as it is written. */
  name: string
  args: string[]
  /** Everything after the keyword and its separator, with quotes and comments. */
  rest: string
}

export const FORWARD_KEYWORDS = { local: 'LocalForward', remote: 'RemoteForward', dynamic: 'DynamicForward' } as const
const FORWARD_KINDS = new Map<string, ForwardSpec['kind']>([
  ['localforward', 'local'],
  ['remoteforward', 'remote'],
  ['dynamicforward', 'dynamic'],
])

/** Undefined for a line without a directive. */
export function tokenizeLine(text: string): TokenLine | undefined {
  const [, name, rest = ''] = /^([A-Za-z\d]+)\s*=?\s*(.*)/s.exec(text.trim()) ?? []
  return name ? { keyword: name.toLowerCase(), name, args: splitArgs(rest).args, rest } : undefined
}

/**
 * Splits arguments like ssh. Single and double quotes can contain spaces; a backslash escapes a quote, a space or
 * itself; a "#" at the start of an argument begins a comment. An unclosed quote extends to the end of the line.
 */
export function splitArgs(text: string): { args: string[]; comment: string } {
  const args = []
  let arg: string | undefined
  let quote = ''
  for (const { 0: token, index } of text.matchAll(/\\["'\\ ]|\s+|[^\s"'\\]+|./gs)) {
    if (!quote && /^\s/.test(token)) {
      if (arg !== undefined) args.push(arg)
      arg = undefined
      continue
    }
    if (arg === undefined && token.startsWith('#')) return { args, comment: text.slice(index) }
    arg ??= ''
    if (token === quote) quote = ''
    else if (!quote && (token === '"' || token === "'")) quote = token
    else arg += (quote ? /^\\["'\\]/ : /^\\./).test(token) ? token.slice(1) : token
  }
  return { args: arg === undefined ? args : [...args, arg], comment: '' }
}

/**
 * Quotes a value so that `splitArgs` returns it as one argument. Quotes do not make line breaks safe: see `isWritable`.
 */
export function quoteArg(value: string): string {
  return /^$|^[#=]|[\s"']|\\(?:\\|$)/.test(value) ? `"${value.replace(/["\\]/g, '\\$&')}"` : value
}

/** The text after a line break would be a directive of its own, such as ProxyCommand. */
export function isWritable(value: string): boolean {
  return !/\p{Cc}/u.test(value)
}

/** ssh passes a jump host to the shell without quotes, so only these characters are allowed. */
export function isPlainName(name: string): boolean {
  return /^(?!-)[\p{L}\p{M}\p{N}_.+-]+$/u.test(name)
}

/** Stands for a jump host that no longer exists. Without a name in its place, ssh would connect directly. */
export const MISSING_HOP = 'missing-jump-host.invalid'

/** Formats a host for ProxyJump. Undefined if its user name is not allowed there. */
export function jumpHop({ user, host, port = 22 }: Target): string | undefined {
  if (user && !user.split('@').every(isPlainName)) return undefined
  return `${user ? `${user}@` : ''}${bracketAddress(host)}${port === 22 ? '' : `:${port}`}`
}

/** Without a user, the jump host's own one applies. */
export function expandProxyJump(proxyJump: string, alias: string, target: Target): string {
  return expandTokens(proxyJump, alias, target).replace(/(?<=^|,)\s*@/g, '')
}

/** For the file of a key or certificate, and the socket of an agent. Whoever opens it expands the "~". */
export function expandPath(path: string, alias: string, { user = loginName(), ...place }: Target): string {
  const own = { '%d': '~', '%i': String(process.getuid?.()), '%u': loginName() }
  const named = path.replace(/\$\{(\w+)\}/g, (variable, name: string) => process.env[name] ?? variable)
  return expandTokens(named, alias, { user, ...place }, own)
}

function expandTokens(text: string, alias: string, { user = '', host, port = 22 }: Target, own = {}): string {
  const tokens: Record<string, string> = { '%%': '%', '%h': host, '%n': alias, '%p': String(port), '%r': user, ...own }
  return text.replace(/%[%\w]/g, (token) => tokens[token] ?? token)
}

export function expandHostName(hostName: string, name: string): string {
  return hostName.replace(/%[h%]/g, (token) => (token === '%h' ? name : '%'))
}

/** Without a HostName, the alias is the address. */
export function dependsOnAlias(hostName = '%h'): boolean {
  return expandHostName(hostName, '') !== expandHostName(hostName, 'alias')
}

/** Escapes the "%" before the zone of an IPv6 address, which would be read as a token. */
export function escapeHostName(address: string): string {
  return address.replaceAll('%', '%%')
}

export function isForward({ keyword }: TokenLine): boolean {
  return FORWARD_KINDS.has(keyword)
}

/**
 * Also undefined for forwards that ssh supports and a rule cannot represent: sockets, port 0, and a remote SOCKS proxy.
 */
export function parseForward({ keyword, args }: TokenLine): ForwardSpec | undefined {
  const kind = FORWARD_KINDS.get(keyword)
  return kind && forwardOf(kind, args[0], args[1])
}

export function yesOrNo(arg = ''): boolean | undefined {
  return /^(?:yes|no)$/i.test(arg) ? arg.toLowerCase() === 'yes' : undefined
}

/** Undefined if the argument is empty or "none". */
export function unlessNone(arg = ''): string | undefined {
  return /^(?:none)?$/i.test(arg) ? undefined : arg
}
