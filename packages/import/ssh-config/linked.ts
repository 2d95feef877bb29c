// The person's own ssh_config for the link: each alias with all settings that ssh would use for it.
import type { SshConfigLinkNote, SshConfigLinkState } from '#contract/ipc/views/ssh-config'
import { canonicalJson } from '#core-model/canonical-json'
import { mapInSlices } from '#store/time-slice'
import { type ForwardSpec, parseUserHostPort } from '../addresses.ts'
import { partsOf, wholeNumber } from '../text.ts'
import { aliasesOf, BlockIndex, type ConfigDirective, expandFile, type Header } from './blocks.ts'
import { type ConfigFile, globRoot, hasGlobChars, resolveIncludePath } from './includes.ts'
import {
  dependsOnAlias,
  expandHostName,
  expandProxyJump,
  isForward,
  isPlainName,
  MISSING_HOP,
  parseForward,
  unlessNone,
  yesOrNo,
} from './lines.ts'

export interface ConfigReader {
  /** Null only if the file does not exist. A file that cannot be read must not be treated as empty. */
  read(path: string): Promise<string | null>
  glob(pattern: string): Promise<string[]>
}

export interface ParsedConfig {
  hosts: LinkedHost[]
  /** Names that only a ProxyJump mentions, with the settings of the patterns that match them. */
  jumpHosts: LinkedHost[]
  missingIncludes: SshConfigLinkState['missingIncludes']
  /** Folders in which a new file could be included: the paths of Include lines, up to the first wildcard. */
  includeRoots: Set<string>
}

export interface LinkedHost extends HostValues {
  alias: string
  /** The position where the alias is first named. */
  file: string
  line: number
  /** Only the main file can be changed. */
  readOnly: boolean
  /** Whether the address stays the same if the alias changes. */
  hasFixedAddress: boolean
  notes: SshConfigLinkNote[]
  /** Changes with the values. */
  version: string
}

interface HostValues {
  address: string
  user?: string
  port?: number
  identityFiles: string[]
  certificateFiles: string[]
  identitiesOnly?: boolean
  /** A socket, "none", or a variable that names a socket. */
  identityAgent?: string
  /** An algorithm is allowed that only old servers need. */
  legacyAlgorithms?: boolean
  proxyJump?: string
  proxyCommand?: string
  forwardAgent?: boolean
  serverAliveInterval?: number
  serverAliveCountMax?: number
  forwards: ForwardSpec[]
}

type Reason = SshConfigLinkNote['reason']

const PROXY_KEYWORDS = new Set(['proxyjump', 'proxycommand'])

const SHARING_KEYWORDS = new Set(['controlmaster', 'controlpath', 'controlpersist'])
const HOST_KEY_KEYWORDS = new Set([
  'stricthostkeychecking',
  'userknownhostsfile',
  'globalknownhostsfile',
  'hostkeyalias',
  'hostkeyalgorithms',
  'updatehostkeys',
  'verifyhostkeydns',
  'hashknownhosts',
  'checkhostip',
])

const ALGORITHM_KEYWORDS = /^(?:kexalgorithms|hostkeyalgorithms|pubkeyaccepted(?:algorithms|keytypes)|ciphers|macs)$/
/** In a list that does not remove them. */
const OLD_ALGORITHM = /^(?!-).*(?:ssh-rsa|ssh-dss|sha1|md5|-cbc)(?![\w-])/

/** The keywords for which only the first line applies. Returns the values, or the reason why the line is not used. */
const SINGLE = new Map<string, (directive: ConfigDirective, alias: string) => Partial<HostValues> | Reason>([
  ['hostname', ({ args }, alias) => ({ address: expandHostName(args[0] || '%h', alias) })],
  ['user', ({ args }) => ({ user: args[0] || undefined })],
  ['port', (line) => valid('port', intArg(line, 1, 65535))],
  ['identitiesonly', ({ args }) => valid('identitiesOnly', yesOrNo(args[0]))],
  ['identityagent', ({ args }) => ({ identityAgent: args[0] || undefined })],
  ['proxyjump', ({ args }) => ({ proxyJump: unlessNone(args[0]) })],
  ['proxycommand', ({ rest }, alias) => ({ proxyCommand: unlessNone(withAlias(rest, alias)) })],
  ['forwardagent', ({ args }) => valid('forwardAgent', yesOrNo(args[0]), 'forward-agent-path')],
  ['serveraliveinterval', (line) => valid('serverAliveInterval', intArg(line, 0, 3600))],
  ['serveralivecountmax', (line) => valid('serverAliveCountMax', intArg(line, 1, 100))],
])

/**
 * Resolves the hosts that the configuration names, which may take minutes: the application calls `readLinkedConfig`. Or
 * resolves only these names, whether the configuration has them or not.
 */
export async function parseLinkedConfig(
  mainPath: string,
  reader: ConfigReader,
  names?: readonly string[],
): Promise<ParsedConfig> {
  const missingIncludes: ParsedConfig['missingIncludes'] = []
  const includeRoots = new Set<string>()
  const readAll = async (paths: string[]) => {
    const found: ConfigFile[] = []
    for (const path of paths) {
      const text = await reader.read(path)
      if (text === null) continue
      found.push({ path, text })
    }
    return found
  }
  const filesOf = async (pattern: string, { file, line }: ConfigDirective) => {
    const path = resolveIncludePath(pattern, mainPath)
    includeRoots.add(globRoot(path))
    const found = await readAll(hasGlobChars(pattern) ? await reader.glob(path) : [path])
    if (found.length === 0) missingIncludes.push({ file, line, pattern })
    return found
  }

  const [main = { path: mainPath, text: '' }] = await readAll([mainPath])
  const blocks = new BlockIndex<ConfigDirective[]>(() => [])
  const naming = new Map<string, Header>()
  for await (const directive of expandFile(main, { filesOf, names })) {
    const { keyword, header } = directive
    if (keyword === 'host') for (const alias of aliasesOf(header)) naming.set(alias, naming.get(alias) ?? header)
    else if (keyword !== 'match') blocks.contentOf(directive).push(directive)
  }
  const resolve = (alias: string) => resolveHost(alias, naming.get(alias), blocks, mainPath)
  const hosts = await mapInSlices(names ?? naming.keys(), resolve)
  const jumps = new Set(
    hosts.flatMap(({ proxyJump = '' }) => partsOf(proxyJump, ',').map((hop) => parseUserHostPort(hop).host)),
  )
  const jumpHosts = await mapInSlices(jumps.difference(naming), resolve)
  return { hosts, jumpHosts, missingIncludes, includeRoots }
}

/** To which machine a host leads, in which way and with which login. */
export type Connection = Omit<HostValues, 'forwards' | 'serverAliveInterval' | 'serverAliveCountMax'>

export function connectionOf(host: LinkedHost): Connection {
  const { address, port, proxyJump, proxyCommand, forwardAgent } = host
  const { user, identityFiles, certificateFiles, identitiesOnly } = host
  return {
    address,
    port,
    proxyJump,
    proxyCommand,
    forwardAgent,
    user,
    // Each is tried, in whichever order.
    identityFiles: identityFiles.toSorted(),
    certificateFiles: certificateFiles.toSorted(),
    identitiesOnly,
  }
}

/** The FNV-1a hash, which is only used to detect changes. */
function fingerprint(text: string): string {
  let value = 0x811c9dc5
  for (let at = 0; at < text.length; at++) value = Math.imul(value ^ text.charCodeAt(at), 0x1000193)
  return (value >>> 0).toString(16).padStart(8, '0')
}

function resolveHost(
  alias: string,
  naming: Header | undefined,
  blocks: BlockIndex<ConfigDirective[]>,
  main: string,
): LinkedHost {
  const values: HostValues = { address: alias, identityFiles: [], certificateFiles: [], forwards: [] }
  const seen = new Set<string>()
  let hasFixedAddress = false

  function apply(directive: ConfigDirective, isOwn: boolean): Reason | void {
    const { keyword, args } = directive
    if (keyword === 'identityfile') {
      const path = unlessNone(args[0])
      if (path) values.identityFiles.push(path)
    } else if (keyword === 'certificatefile') {
      const path = unlessNone(args[0])
      if (path) values.certificateFiles.push(path)
    } else if (ALGORITHM_KEYWORDS.test(keyword) && OLD_ALGORITHM.test(args[0] ?? '')) {
      values.legacyAlgorithms = true
    } else if (isForward(directive)) {
      if (!isOwn) return 'pattern-forward'
      const forward = parseForward(directive)
      if (!forward) return 'invalid'
      values.forwards.push(forward)
    } else {
      const read = SINGLE.get(keyword)
      if (!read) return whyUnused(keyword)
      if (seen.has(keyword)) return 'overridden'
      seen.add(keyword)
      // "ProxyJump none" leaves a later ProxyCommand in force, but not the other way round.
      const isOutdone = keyword === 'proxyjump' ? seen.has('proxycommand') : values.proxyJump !== undefined
      if (keyword.startsWith('proxy') && isOutdone) return 'proxy-conflict'
      const result = read(directive, alias)
      if (typeof result === 'string') return result
      Object.assign(values, result)
      if (keyword === 'hostname') hasFixedAddress = isOwn && directive.file === main && !dependsOnAlias(args[0])
    }
  }

  /** The lines that lead there from some places, unless an earlier one has settled the way. */
  const detours: ConfigDirective[] = []
  const unused = blocks.blocksFor(alias).flatMap(({ header, content, isOwn, applies }) =>
    content.flatMap((directive) => {
      const isWay = PROXY_KEYWORDS.has(directive.keyword) && unlessNone(directive.args[0])
      const isPossible = applies === undefined && header.match?.isAboutPlace && seen.isDisjointFrom(PROXY_KEYWORDS)
      if (isPossible && isWay) detours.push(directive)
      const reason = applies ? apply(directive, isOwn) : applies === undefined ? 'match-block' : undefined
      return reason ? { directive, reason } : []
    }),
  )
  // Through the jump host, the address is the right machine's in every network. Directly, it may be another one's.
  const [detour] = values.proxyJump || values.proxyCommand ? [] : detours
  if (detour) {
    const isOnlyOne = detours.every(({ keyword, rest }) => keyword === detour.keyword && rest === detour.rest)
    Object.assign(values, isOnlyOne ? SINGLE.get(detour.keyword)!(detour, alias) : { proxyJump: MISSING_HOP })
  }
  const notes = unused.flatMap(({ directive, reason }) => {
    const { name, file, line } = directive
    return directive === detour ? [] : { directive: name, file, line, reason }
  })
  // Its tokens stand for values that may come from later lines.
  const { user, address: host, port, proxyJump } = values
  values.proxyJump = proxyJump && expandProxyJump(proxyJump, alias, { user, host, port })
  const { file, line } = naming ?? { file: main, line: 0 }
  const readOnly = file !== main
  const version = fingerprint(canonicalJson([alias, readOnly, values]))
  return { ...values, alias, file, line, readOnly, hasFixedAddress, notes, version }
}

/** Whoever runs the command knows only the address. A name that a shell would misread stays out of it. */
function withAlias(command: string, alias: string): string {
  return command.replace(/%[%n]/g, (token) => (token === '%n' && isPlainName(alias) ? alias : token))
}

function whyUnused(keyword: string): Reason {
  if (HOST_KEY_KEYWORDS.has(keyword)) return 'host-keys'
  return SHARING_KEYWORDS.has(keyword) ? 'connection-sharing' : 'not-used'
}

function valid<Key extends keyof HostValues>(key: Key, value: HostValues[Key], reason: Reason = 'invalid') {
  return value === undefined ? reason : { [key]: value }
}

function intArg({ args: [arg = ''] }: ConfigDirective, lowest: number, highest: number): number | undefined {
  return /^\d+$/.test(arg) ? wholeNumber(arg, lowest, highest) : undefined
}
