// Changes one host in the person's own text, and leaves every other line as it was.
import { bracketAddress } from '#core-model/hosts/host-address'
import { type ForwardSpec, LOOPBACK, parseUserHostPort } from '../addresses.ts'
import {
  escapeHostName,
  FORWARD_KEYWORDS,
  isPattern,
  isPlainName,
  isWritable,
  parseForward,
  quoteArg,
  splitArgs,
  tokenizeLine,
} from './lines.ts'

/** What is absent stays as it is; null removes the setting. */
export interface HostEdit {
  alias?: string
  hostName?: string | null
  user?: string | null
  port?: number | null
  proxyJump?: string | null
  forwardAgent?: boolean | null
  serverAliveInterval?: number | null
  /** All that the block is to hold. */
  forwards?: ForwardSpec[]
}

export class SshConfigEditError extends Error {
  readonly code: 'not-found' | 'exists' | 'invalid'

  constructor(code: SshConfigEditError['code'], message: string) {
    super(message)
    this.name = 'SshConfigEditError'
    this.code = code
  }
}

/** A Host line, and the lines after it up to the next Host or Match line. */
type Block = [hostLine: string, ...lines: string[]]

const DEFAULT_INDENT = '    '
const NO_HOST = '!*'

export function editHostInConfig(text: string, alias: string, edit: HostEdit): string {
  const lines = parseDoc(text)
  const { before, block, after } = ownBlock(lines, alias)
  const { alias: newAlias = alias } = edit
  const edited = applyEdit(block, edit)
  if (newAlias === alias) return render([...before, ...edited, ...after], text)

  checkNewAlias(lines, newAlias)
  edited[0] = withArgs(edited[0], (patterns) => patterns.map((name) => (name === alias ? newAlias : name)))
  const renamed = [...before, ...edited, ...after].map((line) => renameInProxyJump(line, alias, newAlias))
  return render(renamed, text)
}

/** Above "Host *" with its comments, since ssh takes the first value it meets. */
export function addHostToConfig(text: string, alias: string, edit: HostEdit): string {
  const lines = parseDoc(text)
  checkNewAlias(lines, alias)
  if (lines.at(-1) === '') lines.pop()
  const forAll = lines.findIndex((line) => patternsOf(line).join(' ') === '*')
  const above = withoutLast(lines.slice(0, Math.max(forAll, 0)), isComment)
  const [before, after] = forAll < 0 ? [lines, []] : [above, ['', ...lines.slice(above.length)]]
  const gap = before.at(-1)?.trim() ? [''] : []
  return render([...before, ...gap, ...applyEdit([`Host ${quoteArg(alias)}`], edit), ...after, ''], text)
}

export function removeHostFromConfig(text: string, alias: string): string {
  const { before, block, after } = ownBlock(parseDoc(text), alias)
  const [hostLine, ...body] = block
  if (patternsOf(hostLine).some((name) => name !== alias)) {
    const shared = withArgs(hostLine, (patterns) => patterns.filter((name) => name !== alias))
    return render([...before, shared, ...body, ...after], text)
  }

  const above = withoutLast(before, isComment)
  let below = [...block.slice(insertionPoint(block)), ...after]
  // An Include brings hosts of its own. Without a Host line above it, its other lines would join the block before.
  const includes = body.filter((line) => keywordOf(line) === 'include')
  if (includes.length > 0) below = [withArgs(hostLine, () => [NO_HOST]), ...includes, ...below]
  else if (isBlank(above.at(-1) ?? '')) below = below.slice(below.findIndex((line) => !isBlank(line)))
  const lines = [...above, ...below]
  return render(lines.at(-1) === '' ? [...withoutLast(lines, isBlank), ''] : lines, text)
}

/** Equal for forwards that are written the same. */
export function forwardKey({ kind, bindAddress, bindPort, destHost = '', destPort }: ForwardSpec): string {
  const destination = kind === 'dynamic' ? [] : [destHost, destPort]
  return [kind, isDefaultBind(bindAddress) ? LOOPBACK : bindAddress, bindPort, ...destination].join('|')
}

export function aliasTaken(alias: string): SshConfigEditError {
  return new SshConfigEditError('exists', `A Host block already names ${alias}`)
}

export function unwritable(what: string, value: string): SshConfigEditError {
  return new SshConfigEditError('invalid', `${JSON.stringify(value)} cannot be written to ssh_config as ${what}`)
}

function parseDoc(text: string): string[] {
  return text.split(/\r?\n/)
}

function render(lines: string[], original: string): string {
  return lines.join(original.includes('\r\n') ? '\r\n' : '\n')
}

function ownBlock(lines: string[], alias: string): { before: string[]; block: Block; after: string[] } {
  const start = lines.findIndex((line) => namesAlias(line, alias))
  const hostLine = lines[start]
  if (hostLine === undefined) throw new SshConfigEditError('not-found', `No Host block names ${alias}`)
  const next = lines.findIndex((line, at) => at > start && ['host', 'match'].includes(keywordOf(line) ?? ''))
  const end = next < 0 ? lines.length : next
  return { before: lines.slice(0, start), block: [hostLine, ...lines.slice(start + 1, end)], after: lines.slice(end) }
}

/** A pattern would send the connections to other hosts to this one. */
function checkNewAlias(lines: string[], alias: string): void {
  if (isPattern(alias) || !isWritable(alias)) throw unwritable('the name of a host', alias)
  if (lines.some((line) => namesAlias(line, alias))) throw aliasTaken(alias)
}

function applyEdit(original: Block, edit: HostEdit): Block {
  const scalars = {
    HostName: edit.hostName && escapeHostName(edit.hostName),
    User: edit.user,
    Port: edit.port,
    ProxyJump: edit.proxyJump,
    ForwardAgent: typeof edit.forwardAgent === 'boolean' ? (edit.forwardAgent ? 'yes' : 'no') : edit.forwardAgent,
    ServerAliveInterval: edit.serverAliveInterval,
  }
  let block = original
  for (const [keyword, value] of Object.entries(scalars))
    if (value !== undefined) block = setScalar(block, keyword, value === null ? null : String(value))
  return edit.forwards ? setForwards(block, edit.forwards) : block
}

function setScalar(block: Block, keyword: string, value: string | null): Block {
  const [hostLine, ...body] = block
  const isSame = (line: string) => keywordOf(line) === keyword.toLowerCase()
  if (value === null) return [hostLine, ...body.filter((line) => !isSame(line))]
  if (!isWritable(value)) throw unwritable(keyword, value)
  const first = body.findIndex(isSame)
  if (first < 0) return withDirectives(block, [`${keyword} ${quoteArg(value)}`])
  return [hostLine, ...body.map((line, at) => (at === first ? replaceArgs(line, quoteArg(value)) : line))]
}

/** A line that no rule can stand for, such as the forward of a socket, is not ours to remove. */
function setForwards([hostLine, ...body]: Block, forwards: ForwardSpec[]): Block {
  const missing = new Map(forwards.map((forward) => [forwardKey(forward), forward]))
  const kept = body.toReversed().filter((line) => {
    const tokens = tokenizeLine(line)
    const forward = tokens && parseForward(tokens)
    return !forward || missing.delete(forwardKey(forward))
  })
  const added = [...missing.values()].map((forward) => `${FORWARD_KEYWORDS[forward.kind]} ${forwardArgs(forward)}`)
  return withDirectives([hostLine, ...kept.reverse()], added)
}

function forwardArgs({ kind, bindAddress, bindPort, destHost = '', destPort = 0 }: ForwardSpec): string {
  const endpoint = (address: string, port: number) => {
    if (!/^[\p{L}\p{N}_.:*%-]+$/u.test(address)) throw unwritable('the address of a forward', address)
    return `${bracketAddress(address)}:${port}`
  }
  const bindSide = isDefaultBind(bindAddress) ? String(bindPort) : endpoint(bindAddress, bindPort)
  return kind === 'dynamic' ? bindSide : `${bindSide} ${endpoint(destHost, destPort)}`
}

function isDefaultBind(address: string): boolean {
  return ['', LOOPBACK, 'localhost'].includes(address)
}

function withDirectives(block: Block, directives: string[]): Block {
  const [hostLine, ...body] = block
  const indent = body.find(keywordOf)?.match(/^\s*/)?.[0] ?? DEFAULT_INDENT
  return [hostLine, ...body.toSpliced(insertionPoint(block) - 1, 0, ...directives.map((line) => indent + line))]
}

/** After the last directive: the comments and blank lines below it introduce the next block. */
function insertionPoint(block: Block): number {
  return block.findLastIndex(keywordOf) + 1
}

/** Keeps the indentation, the spelling of the keyword and its separator. */
function replaceArgs(line: string, args: string): string {
  const [, start = '', separator] = /^(\s*[A-Za-z\d]+)(\s*=?\s*)/.exec(line) ?? []
  return `${start}${separator || ' '}${args}`
}

function withArgs(line: string, change: (args: string[]) => string[]): string {
  const { args, comment } = splitArgs(tokenizeLine(line)?.rest ?? '')
  return replaceArgs(line, [...change(args).map(quoteArg), comment].join(' ').trimEnd())
}

/** Or the hosts behind a renamed jump host would look for it under its old name. */
function renameInProxyJump(line: string, alias: string, newAlias: string): string {
  const tokens = line.includes(alias) ? tokenizeLine(line) : undefined
  const [written] = tokens?.keyword === 'proxyjump' ? tokens.args : []
  const hops = written?.split(',') ?? []
  const isRenamed = (hop: string) => parseUserHostPort(hop).host === alias
  if (!hops.some(isRenamed)) return line
  if (!isPlainName(newAlias)) throw unwritable('the name of a jump host', newAlias)
  const renamed = hops.map((hop) => {
    if (!isRenamed(hop)) return hop
    const at = hop.indexOf(alias, hop.lastIndexOf('@') + 1)
    return hop.slice(0, at) + newAlias + hop.slice(at + alias.length)
  })
  return withArgs(line, ([, ...rest]) => [renamed.join(), ...rest])
}

function namesAlias(line: string, alias: string): boolean {
  return patternsOf(line).includes(alias)
}

/** Of a Host line; none for any other. */
function patternsOf(line: string): string[] {
  return (keywordOf(line) === 'host' && tokenizeLine(line)?.args) || []
}

function keywordOf(line: string): string | undefined {
  return /^\s*([A-Za-z\d]+)/.exec(line)?.[1]?.toLowerCase()
}

function withoutLast(lines: string[], isDropped: (line: string) => boolean): string[] {
  return lines.slice(0, lines.findLastIndex((line) => !isDropped(line)) + 1)
}

const isBlank = (line: string): boolean => line.trim() === ''
const isComment = (line: string): boolean => line.trimStart().startsWith('#')
