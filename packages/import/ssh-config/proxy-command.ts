// The few kinds of ProxyCommand that a host can have as a jump host or a proxy of its own.
import { parseConnectInput, splitCommandWords } from '#core-model/connect/connect-input'
import { bracketAddress } from '#core-model/hosts/host-address'
import type { ProxySpec } from '#core-model/hosts/proxy'
import { parseUserHostPort } from '../addresses.ts'
import { isPlainName } from './lines.ts'

/** Without a member, the way is direct. */
export interface Way {
  proxyJump?: string
  proxy?: ProxySpec
}

const NC_VERSIONS = { socks5: '5', socks4: '4', http: 'connect' } as const satisfies Record<ProxySpec['type'], string>
const TYPES = new Map<string, ProxySpec['type']>(
  Object.entries(NC_VERSIONS).map(([type, version]) => [version, type as ProxySpec['type']]),
)
const DEFAULT_PORTS = { socks5: 1080, socks4: 1080, http: 3128 } as const

/** Options of ssh that change nothing about where its connection leads. */
const HARMLESS =
  /^-(?:[46aACkKnNqTvxy]|i .*|o (?:StrictHostKeyChecking|UserKnownHostsFile|LogLevel|ConnectTimeout|ServerAlive\w+)\b.*)$/i
const FORWARDED = /^(?:-W \[?%h\]?:%p|(?:\S*\/)?(?:nc|netcat)(?: -w ?\d+| -q ?\d+)* %h %p)$/

/** Undefined for any other command: nobody can tell where it leads. */
export function wayOf(command: string): Way | undefined {
  const plain = command
    .trim()
    .replace(/^exec\s+/, '')
    .replace(/\s*2>\s*\/dev\/null$/, '')
  if (/[;&|<>$`()\n]/.test(plain)) return undefined
  const words = splitCommandWords(plain) ?? []
  const program = words[0]?.split('/').at(-1)
  if (program === 'ssh') return throughSsh(plain.replace(/^\S+/, 'ssh'))
  return program === 'nc' || program === 'netcat' ? throughNc(words.slice(1)) : undefined
}

function throughSsh(command: string): Way | undefined {
  const read = parseConnectInput(command)
  if (!read.ok || read.link.protocol !== 'ssh') return undefined
  const { jump, unsupported, ...target } = read.link
  const others = unsupported.filter((option) => !FORWARDED.test(option))
  if (others.length !== unsupported.length - 1 || !others.every((option) => HARMLESS.test(option))) return undefined
  return { proxyJump: [...jump, target].map(hopText).join() }
}

function hopText({ username, address, port }: { username: string | null; address: string; port: number | null }) {
  return `${username ? `${username}@` : ''}${bracketAddress(address)}${port === null ? '' : `:${port}`}`
}

function throughNc(words: string[]): Way | undefined {
  let type: ProxySpec['type'] | undefined = 'socks5'
  let proxy: string | undefined
  let username: string | undefined
  while (words[0]?.startsWith('-')) {
    const [option, value = ''] = words.splice(0, 2)
    if (option === '-X') type = TYPES.get(value)
    else if (option === '-x') proxy = value
    else if (option === '-P') username = value
    else return undefined
  }
  if (!type || words.join(' ') !== '%h %p') return undefined
  if (!proxy) return {}
  const { host, port = DEFAULT_PORTS[type] } = parseUserHostPort(proxy.replaceAll('%%', '%'))
  return { proxy: { type, host, port, ...(username && { username }) } }
}

/** Undefined if the proxy's name cannot stand in a command. Its password cannot either: nc asks for it. */
export function proxyCommandFor({ type, host, port, username }: ProxySpec): string | undefined {
  if (!isPlainName(host.replace(/[:%]/g, '.')) || (username && !isPlainName(username))) return undefined
  const login = type === 'http' && username ? ` -P ${username}` : ''
  return `nc -X ${NC_VERSIONS[type]} -x ${bracketAddress(host).replaceAll('%', '%%')}:${port}${login} %h %p`
}
