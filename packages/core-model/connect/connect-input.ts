import { bracketAddress, isValidHostAddress, normalizeHostAddress } from '../hosts/host-address.ts'

export interface QuickAddress {
  username: string | null
  address: string
  port: number | null
}

export interface ConnectLink extends QuickAddress {
  protocol: (typeof LINK_PROTOCOLS)[number]
  /** In the order in which they are dialled. */
  jump: QuickAddress[]
  /** Private keys to log in with. */
  keyFiles: string[]
  /** Requested options that are not supported, as they were written. */
  unsupported: string[]
}

export type ConnectInputError = 'empty' | 'invalid' | 'noHost' | 'badPort' | 'badJump' | 'otherWay' | 'shareLink'
export type ConnectInputResult = { ok: true; link: ConnectLink } | { ok: false; error: ConnectInputError }

/** Parses what a person types or pastes to connect, or a link from the system. */
export function parseConnectInput(input: string): ConnectInputResult {
  // A command over several lines, as documents print it.
  const text = input.replace(/\\\r?\n/g, ' ').trim()
  if (text === '') return refuse('empty')
  if (/[\u0000-\u0008\u000b-\u001f\u007f]/.test(text)) return refuse('invalid')
  if (linkProtocol(text)) return /\s/.test(text) ? refuse('invalid') : parseUrl(text)
  if (/^https?:\/\/[^\s#]+\/share\/[^\s#]+#/i.test(text)) return refuse('shareLink')
  if (/^ssh\s/i.test(text)) {
    const words = splitCommandWords(text)
    return words ? parseSshCommand(words) : refuse('invalid')
  }
  const quick = quickConnectParse(text)
  return quick ? accept({ protocol: 'ssh', ...quick, jump: [], keyFiles: [], unsupported: [] }) : refuse('invalid')
}

/** Parses `[user@]host[:port]`. */
function quickConnectParse(input: string): QuickAddress | null {
  const text = input.trim()
  const at = text.lastIndexOf('@')
  if (/\s/.test(text) || at === 0) return null
  const [host, portText] = splitPort(text.slice(at + 1))
  const address = validAddress(host)
  const port = portText === undefined ? null : validPort(portText)
  if (address === null || (portText !== undefined && port === null)) return null
  return { username: at < 0 ? null : text.slice(0, at), address, port }
}

function parseUrl(input: string): ConnectInputResult {
  const protocol = linkProtocol(input)
  const parts = /:\/\/([^/?#]*)([^?#]*)(\?[^#]*)?(#.*)?$/s.exec(input)
  if (!protocol || !parts) return refuse('invalid')
  const [, authority = '', path = '', query = '', fragment = ''] = parts
  const at = authority.lastIndexOf('@')
  const [userText = '', password] = authority.slice(0, Math.max(at, 0)).split(':', 2)
  const user = decodePercent(userText)
  if (user === null) return refuse('invalid')
  const [username, parameters = ''] = splitOnce(user, ';')

  const hostText = authority.slice(at + 1)
  if (hostText === '') return refuse('noHost')
  const [host, portText] = splitPort(hostText)
  const port = portText === undefined ? null : validPort(portText)
  if (portText !== undefined && port === null) return refuse('badPort')
  if (host.includes(':') && !host.startsWith('[')) return refuse('invalid')
  const address = validAddress(decodePercent(host) ?? '')
  if (address === null || /[\s\u0000-\u001f]/.test(username)) return refuse('invalid')

  return accept({
    protocol,
    username: username || null,
    address,
    port,
    jump: [],
    keyFiles: [],
    unsupported: [
      parameters,
      password === undefined ? '' : 'password',
      path === '/' ? '' : path,
      query,
      fragment,
    ].filter((part) => part !== ''),
  })
}

/** Splits a command line like a shell, without expanding anything. Null if a quote is not closed. */
export function splitCommandWords(line: string): string[] | null {
  const words: string[] = []
  let word: string | null = null
  let quote = ''
  for (let i = 0; i < line.length; i++) {
    const character = line[i]!
    const next = line[i + 1]
    if (character === quote) {
      quote = ''
    } else if (quote === '' && /\s/.test(character)) {
      if (word !== null) words.push(word)
      word = null
    } else if (quote === '' && (character === "'" || character === '"')) {
      quote = character
      word ??= ''
    } else if (
      character === '\\' &&
      next !== undefined &&
      (quote === '' || (quote === '"' && '"\\$`'.includes(next)))
    ) {
      word = (word ?? '') + next
      i++
    } else {
      word = (word ?? '') + character
    }
  }
  if (word !== null) words.push(word)
  return quote === '' ? words : null
}

/** The options of ssh that take an argument. */
const WITH_ARG: ReadonlySet<string> = new Set('BbcDEeFIiJLlmOoPpQRSWw')

/** Parses the words of an ssh command. The first one, the command's name, is ignored. */
function parseSshCommand(words: string[]): ConnectInputResult {
  const rest = words.slice(1)
  const options: SshOption[] = []
  const areOptionsOver = takeOptions(rest, options)
  const destination = rest.shift()
  if (!areOptionsOver) takeOptions(rest, options)

  const command: SshCommand = { username: null, port: null, jump: [], keyFiles: [], unsupported: [] }
  for (const option of options) {
    const error = applyOption(command, option)
    if (error) return refuse(error)
  }
  if (destination === undefined) return refuse('noHost')
  if (rest.length > 0) command.unsupported.push(rest.join(' '))

  if (linkProtocol(destination)) {
    const result = parseUrl(destination)
    if (!result.ok) return result
    const { link } = result
    return accept({
      ...link,
      username: link.username ?? command.username,
      port: link.port ?? command.port,
      jump: command.jump,
      keyFiles: command.keyFiles,
      unsupported: [...command.unsupported, ...link.unsupported],
    })
  }
  const quick = quickConnectParse(destination)
  if (!quick) return refuse('invalid')
  return accept({
    ...command,
    protocol: 'ssh',
    username: quick.username ?? command.username,
    address: quick.address,
    port: command.port ?? quick.port,
  })
}

function parseJumps(spec: string): QuickAddress[] | null {
  const hops = spec.split(',').map(parseJump)
  return hops.every((hop) => hop !== null) ? hops : null
}

function parseJump(spec: string): QuickAddress | null {
  if (!linkProtocol(spec)) return quickConnectParse(spec)
  const result = parseUrl(spec)
  if (!result.ok || result.link.protocol !== 'ssh' || result.link.unsupported.length > 0) return null
  const { username, address, port } = result.link
  return { username, address, port }
}

function validPort(text: string): number | null {
  const port = /^\d{1,5}$/.test(text) ? Number(text) : 0
  return port >= 1 && port <= 65535 ? port : null
}

function validAddress(raw: string): string | null {
  const text = raw.trim()
  return isValidHostAddress(text) ? normalizeHostAddress(text) : null
}

export function quickConnectLabel({ username, address, port }: QuickAddress): string {
  const user = username ? `${username}@` : ''
  if (port === null || port === 22) return user + address
  return `${user}${bracketAddress(address)}:${port}`
}

const LINK_PROTOCOLS = ['ssh', 'sftp', 'telnet'] as const

function linkProtocol(text: string): ConnectLink['protocol'] | undefined {
  return LINK_PROTOCOLS.find((protocol) => text.toLowerCase().startsWith(`${protocol}://`))
}

type SshOption = [letter: string, value?: string]
type SshCommand = Omit<ConnectLink, 'protocol' | 'address'>

const accept = (link: ConnectLink): ConnectInputResult => ({ ok: true, link })
const refuse = (error: ConnectInputError): ConnectInputResult => ({ ok: false, error })

/** An address with several colons and no brackets is an IPv6 address without a port. */
function splitPort(text: string): [host: string, port?: string] {
  const [, host, port] = /^(\[[^\]]*\]|[^:]*)(?::([^:]*))?$/.exec(text) ?? [text, text]
  return port === undefined ? [host!] : [host!, port]
}

function splitOnce(text: string, separator: string): [string, string?] {
  const at = text.indexOf(separator)
  return at < 0 ? [text] : [text.slice(0, at), text.slice(at + 1)]
}

function decodePercent(text: string): string | null {
  try {
    return decodeURIComponent(text)
  } catch {
    return null
  }
}

/** Moves the leading options of `words` to `options`. Returns true if "--" ended them. */
function takeOptions(words: string[], options: SshOption[]): boolean {
  while (words[0]?.startsWith('-') && words[0] !== '-') {
    const word = words.shift()!
    if (word === '--') return true
    for (let i = 1; i < word.length; i++) {
      const letter = word[i]!
      if (WITH_ARG.has(letter)) {
        options.push([letter, word.slice(i + 1) || words.shift()])
        break
      }
      options.push([letter])
    }
  }
  return false
}

const CONFIG_OPTIONS = new Map([
  ['port', 'p'],
  ['user', 'l'],
  ['proxyjump', 'J'],
  ['identityfile', 'i'],
])

/** Without them, a command leads to another machine. */
const ROUTE_OPTIONS: ReadonlySet<string> = new Set(['proxycommand', 'hostname'])

function applyOption(command: SshCommand, [letter, value]: SshOption): ConnectInputError | null {
  if (!WITH_ARG.has(letter)) {
    command.unsupported.push(`-${letter}`)
  } else if (value === undefined) {
    return 'invalid'
  } else if (letter === 'p') {
    command.port = validPort(value)
    if (command.port === null) return 'badPort'
  } else if (letter === 'l') {
    command.username = value
  } else if (letter === 'i') {
    command.keyFiles.push(value)
  } else if (letter === 'J') {
    const hops = value.toLowerCase() === 'none' ? [] : parseJumps(value)
    if (!hops) return 'badJump'
    command.jump = hops
  } else {
    const [, key = '', setting = ''] = /^([A-Za-z]+)(?:\s*=\s*|\s+)(.*)$/s.exec(value.trim()) ?? []
    const same = letter === 'o' ? CONFIG_OPTIONS.get(key.toLowerCase()) : undefined
    if (same) return applyOption(command, [same, setting])
    const isRoute = ROUTE_OPTIONS.has(key.toLowerCase()) && setting.toLowerCase() !== 'none'
    if (letter === 'F' || (letter === 'o' && isRoute)) return 'otherWay'
    command.unsupported.push(`-${letter} ${value}`)
  }
  return null
}
