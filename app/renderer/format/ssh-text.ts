import type { ConnectLink } from '#core-model/connect/connect-input'
import { bracketAddress } from '#core-model/hosts/host-address'
import { shellWord } from '#core-model/text/shell-quoting'
import { readableAddress } from '#core-model/text/shown-name'
import type { RuleFields } from '../validation/forward-rule.ts'

export interface SshTarget {
  address: string
  username?: string | null
  port?: number | null
}

type LinkTarget = SshTarget & Pick<ConnectLink, 'protocol'>

const SSH_PORT = 22
const TELNET_PORT = 23
export const FORWARD_FLAGS = { local: '-L', remote: '-R', dynamic: '-D' }

export const hostSshCommand = (host: SshTarget, jump?: readonly SshTarget[]): string => sshCommand([], host, jump)

export function ruleToSshCommand(
  rule: Omit<RuleFields, 'label' | 'hostId' | 'autoStart'>,
  host: SshTarget,
  jump?: readonly SshTarget[],
): string {
  const bind = rule.bindAddress ? `${bracketAddress(rule.bindAddress)}:${rule.bindPort}` : `${rule.bindPort}`
  const spec = rule.kind === 'dynamic' ? bind : `${bind}:${bracketAddress(rule.destHost ?? '')}:${rule.destPort}`
  return sshCommand(['-N', FORWARD_FLAGS[rule.kind], spec], host, jump)
}

export function hostSshUrl(host: SshTarget): string {
  const user = encodeURIComponent(host.username?.toWellFormed() ?? '')
  return `ssh://${userPart(user)}${bracketAddress(host.address)}${portPart(host)}`
}

export function linkPort(link: LinkTarget): number {
  return link.port ?? (link.protocol === 'telnet' ? TELNET_PORT : SSH_PORT)
}

export function linkTargetLabel(link: LinkTarget): string {
  return `${userPart(link.username)}${bracketAddress(readableAddress(link.address))}:${linkPort(link)}`
}

/** Whether the label already contains the user name, so that a prompt need not repeat it. */
export function labelNamesUser(label: string, username: string | null | undefined): boolean {
  return Boolean(username) && label.startsWith(`${username}@`)
}

function sshCommand(options: string[], host: SshTarget, jump: readonly SshTarget[] = []): string {
  // ssh refuses an IPv6 jump host without brackets, even if there is no port.
  const hops = jump.map((hop) => userPart(hop.username) + bracketAddress(hop.address) + portPart(hop))
  const route = [...portOption(host), ...(hops.length > 0 ? ['-J', hops.join(',')] : [])]
  const target = userPart(host.username) + host.address
  // A teammate may have written the record: a user name such as "-oProxyCommand=…" must not become an option.
  return ['ssh', ...options, ...route, ...(target.startsWith('-') ? ['--'] : []), target].map(quoted).join(' ')
}

/**
 * Quotes a word for the shell if needed, such as an address in brackets, which zsh takes for a pattern, or a name that
 * begins with "=", which it takes for a command.
 */
const quoted = (word: string): string => (/^(?!=)[\w@%+=:,./-]+$/.test(word) ? word : shellWord(word))

const userPart = (username: SshTarget['username']): string => (username ? `${username}@` : '')
const portPart = ({ port }: SshTarget): string => (port && port !== SSH_PORT ? `:${port}` : '')
const portOption = ({ port }: SshTarget): string[] => (port && port !== SSH_PORT ? ['-p', `${port}`] : [])
