// Changes one host in the text of the person's file, and keeps every other line unchanged.
import { isDeepStrictEqual } from 'node:util'
import { type AnyError, errorWithText } from '#core-model/error-text'
import { isVelmarchError } from '#core-model/errors'
import { bracketAddress } from '#core-model/hosts/host-address'
import { isPattern } from '#core-model/hosts/ssh-config'
import { type ForwardSpec, LOOPBACK, parseUserHostPort } from '../addresses.ts'
import { isHostLineFor } from './blocks.ts'
import type { Connection } from './linked.ts'
import {
  escapeHostName,
  FORWARD_KEYWORDS,
  isPlainName,
  isWritable,
  parseForward,
  quoteArg,
  splitArgs,
  tokenizeLine,
} from './lines.ts'

/** Omitted settings are not changed; null removes one. */
export interface HostEdit {
  alias?: string
  hostName?: string | null
  user?: string | null
  port?: number | null
  proxyJump?: string | null
  forwardAgent?: boolean | null
  serverAliveInterval?: number | null
  newIdentityFiles?: string[]
  /** All forwards that the host should have. */
  forwards?: ForwardSpec[]
}

/** The code of an error that says why the file cannot hold an edit. */
export const REFUSED = 'SSH_CONFIG'

/** A Host line with the following lines, up to the next Host or Match line. */
type Block = [hostLine: string, ...lines: string[]]

const DEFAULT_INDENT = '    '
const NO_HOST = '!*'

/** A change that the person made to the linked hosts. */
export type Change =
  | { kind: 'edit' | 'add'; alias: string; edit: HostEdit }
  | { kind: 'remove'; alias: string }
  /** The file cannot represent it, so it is undone when the file is read again. */
  | { kind: 'undo'; refusal?: AnyError }

/** Returns how `ssh` would connect to a host if the file had this text. */
type ReadHost = (text: string, alias: string) => Promise<Connection>

/**
 * A change that is refused does not block the others. `refusal` is the first reason. With thousands of hosts, each change
 * takes a while: the application calls it in a worker thread.
 */
export async function applyChanges(original: string, changes: readonly Change[], readHost: ReadHost) {
  let text = original
  let refusal: AnyError | undefined
  for (const change of changes) {
    try {
      if (change.kind === 'undo') refusal ??= change.refusal
      else if (change.kind === 'remove') text = removeHostFromConfig(text, change.alias)
      else if (change.kind === 'add') text = addHostToConfig(text, change.alias, change.edit)
      else text = await editAndRename(text, change.alias, change.edit, readHost)
    } catch (error) {
      if (!isVelmarchError(error, REFUSED)) throw error
      refusal ??= error.toJSON()
    }
  }
  return { text, refusal }
}

async function editAndRename(text: string, alias: string, { alias: newAlias, ...edit }: HostEdit, readHost: ReadHost) {
  const edited = editHostInConfig(text, alias, edit)
  if (newAlias === undefined) return edited
  const before = await readHost(edited, alias)
  const renamed = editHostInConfig(edited, alias, { alias: newAlias })
  const after = await readHost(renamed, newAlias)
  if (isDeepStrictEqual(after, before)) return renamed
  // An included file or a Match line depends on the name, too, and cannot be changed here.
  const restored = editHostInConfig(renamed, newAlias, differenceOf(before, after))
  if (isDeepStrictEqual(await readHost(restored, newAlias), before)) return restored
  throw errorWithText('SSH_CONFIG_renamed', { alias: newAlias })
}

/** What the host's own block has to say, so that it connects as before. */
function differenceOf(before: Connection, after: Connection): HostEdit {
  const { address, user, port, proxyJump, identityFiles } = before
  return {
    ...(address !== after.address && { hostName: address }),
    ...(user !== after.user && { user: user ?? null }),
    ...(port !== after.port && { port: port ?? null }),
    ...(proxyJump !== after.proxyJump && { proxyJump: proxyJump ?? 'none' }),
    newIdentityFiles: identityFiles.filter((path) => !after.identityFiles.includes(path)),
  }
}

/** A host may be named in several Host lines, alone or with others, which keep their settings. */
export function editHostInConfig(text: string, alias: string, edit: HostEdit): string {
  let lines = parseDoc(text)
  const { alias: newAlias = alias } = edit
  const blocks = ownBlocks(lines, alias)
  if (newAlias !== alias) checkNewAlias(lines, newAlias)

  const edited = applyEdit([...blocks.values()], edit)
  for (const [start, block] of [...blocks].reverse()) {
    const changed = edited.pop()!
    if (isDeepStrictEqual(changed, block)) continue
    if (isShared(block)) {
      const own: Block = [hostLineOf(alias), ...changed.slice(1).filter(keywordOf)]
      lines = withBlockAbove(withoutAlias(lines, start, alias), start, own)
    } else lines = lines.toSpliced(start, block.length, ...changed)
  }
  return render(newAlias === alias ? lines : lines.map((line) => renameInLine(line, alias, newAlias)), text)
}

/** Inserts the host before "Host *", because ssh uses the first value that it finds. */
export function addHostToConfig(text: string, alias: string, edit: HostEdit): string {
  const lines = parseDoc(text)
  checkNewAlias(lines, alias)
  if (lines.at(-1) !== '') lines.push('')
  const [block = []] = applyEdit([[hostLineOf(alias)]], edit)
  const forAll = lines.findIndex((line) => line.includes('*') && patternsOf(line).join(' ') === '*')
  if (forAll >= 0) return render(withBlockAbove(lines, forAll, block), text)
  return render(withBlock(lines.slice(0, -1), block), text)
}

/** Removes the host from all Host lines. Otherwise it would reappear with the settings of the remaining blocks. */
export function removeHostFromConfig(text: string, alias: string): string {
  let lines = parseDoc(text)
  for (const start of [...ownBlocks(lines, alias).keys()].reverse()) lines = withoutAlias(lines, start, alias)
  return render(lines, text)
}

/** Equal for forwards that are written in the same way. */
export function forwardKey({ kind, bindAddress, bindPort, destHost = '', destPort }: ForwardSpec): string {
  const destination = kind === 'dynamic' ? [] : [destHost, destPort]
  return [kind, isDefaultBind(bindAddress) ? LOOPBACK : bindAddress, bindPort, ...destination].join('|')
}

function parseDoc(text: string): string[] {
  return text.split(/\r?\n/)
}

function render(lines: string[], original: string): string {
  return lines.join(original.includes('\r\n') ? '\r\n' : '\n')
}

/** The blocks of the host, by the index of their Host lines. */
function ownBlocks(lines: string[], alias: string): Map<number, Block> {
  const blocks = new Map<number, Block>()
  lines.forEach((line, start) => namesAlias(line, alias) && blocks.set(start, blockAt(lines, start)))
  if (blocks.size === 0) throw errorWithText('SSH_CONFIG_gone', { alias })
  return blocks
}

function blockAt(lines: string[], start: number): Block {
  const next = lines.findIndex((line, at) => at > start && ['host', 'match'].includes(keywordOf(line) ?? ''))
  const [hostLine = '', ...body] = lines.slice(start, next < 0 ? undefined : next)
  return [hostLine, ...body]
}

/** The block in which a value takes effect, if possible one that only applies to this host. */
function blockFor(blocks: Block[], keyword: string): Block | undefined {
  return blocks.find((block) => !isShared(block) || block.some(hasKeyword(keyword))) ?? blocks[0]
}

function isShared([hostLine]: Block): boolean {
  return new Set(patternsOf(hostLine)).size > 1
}

const hostLineOf = (alias: string): string => `Host ${quoteArg(alias)}`

/** The comments directly above a Host line stay with it. */
function withBlockAbove(lines: string[], start: number, block: string[]): string[] {
  const above = withoutLast(lines.slice(0, start), isComment)
  return withBlock(above, block).concat(lines.slice(above.length))
}

function withBlock(above: string[], block: string[]): string[] {
  const gap = isBlank(above.at(-1) ?? '') ? [] : ['']
  return above.concat(gap, block, '')
}

function withoutAlias(lines: string[], start: number, alias: string): string[] {
  const block = blockAt(lines, start)
  const [hostLine] = block
  if (isShared(block))
    return lines.with(
      start,
      withArgs(hostLine, (patterns) => patterns.filter((name) => name !== alias)),
    )

  const above = withoutLast(lines.slice(0, start), isComment)
  let below = lines.slice(start + insertionPoint(block))
  // An Include line adds further hosts. Without a Host line before it, its other lines would belong to the previous
  // block.
  const includes = block.filter(hasKeyword('Include'))
  if (includes.length > 0) below = [withArgs(hostLine, () => [NO_HOST]), ...includes, ...below]
  else if (isBlank(above.at(-1) ?? '')) below = below.slice(below.findIndex((line) => !isBlank(line)))
  const rest = above.concat(below)
  return rest.at(-1) === '' ? [...withoutLast(rest, isBlank), ''] : rest
}

/** A pattern would redirect the connections of other hosts to this one. */
function checkNewAlias(lines: string[], alias: string): void {
  if (isPattern(alias) || !isWritable(alias)) throw errorWithText('SSH_CONFIG_value', { value: alias })
  if (lines.some((line) => namesAlias(line, alias))) throw errorWithText('SSH_CONFIG_taken', { alias })
}

function applyEdit(original: Block[], edit: HostEdit): Block[] {
  const scalars = {
    HostName: edit.hostName && escapeHostName(edit.hostName),
    User: edit.user,
    Port: edit.port,
    ProxyJump: edit.proxyJump,
    ForwardAgent: typeof edit.forwardAgent === 'boolean' ? (edit.forwardAgent ? 'yes' : 'no') : edit.forwardAgent,
    ServerAliveInterval: edit.serverAliveInterval,
  }
  let blocks = original
  for (const [keyword, value] of Object.entries(scalars)) {
    if (value === undefined) continue
    const home = blockFor(blocks, keyword)
    blocks = blocks.map((block) => {
      if (value === null) return block === home || !isShared(block) ? withoutKeyword(block, keyword) : block
      return block === home ? setScalar(block, keyword, String(value)) : block
    })
  }
  const keys = edit.newIdentityFiles?.map((path) => `IdentityFile ${quoteArg(path)}`) ?? []
  if (keys.length > 0) blocks = withOwnDirectives(blocks, keys)
  return edit.forwards ? setForwards(blocks, edit.forwards) : blocks
}

function withoutKeyword([hostLine, ...body]: Block, keyword: string): Block {
  return [hostLine, ...body.filter((line) => !hasKeyword(keyword)(line))]
}

function setScalar(block: Block, keyword: string, value: string): Block {
  const [hostLine, ...body] = block
  if (!isWritable(value)) throw errorWithText('SSH_CONFIG_value', { value })
  const first = body.findIndex(hasKeyword(keyword))
  if (first < 0) return withDirectives(block, [`${keyword} ${quoteArg(value)}`])
  return [hostLine, ...body.map((line, at) => (at === first ? withArgs(line, () => [value]) : line))]
}

/** Keeps forwards that a rule cannot represent, such as those of sockets. */
function setForwards(blocks: Block[], forwards: ForwardSpec[]): Block[] {
  const missing = new Map(forwards.map((forward) => [forwardKey(forward), forward]))
  const wanted = new Set(missing.keys())
  const isKept = (line: string) => {
    const tokens = tokenizeLine(line)
    const forward = tokens && parseForward(tokens)
    if (forward) missing.delete(forwardKey(forward))
    return !forward || wanted.has(forwardKey(forward))
  }
  const kept = blocks.map(([hostLine, ...body]): Block => [hostLine, ...body.filter(isKept)])
  const added = [...missing.values()].map((forward) => `${FORWARD_KEYWORDS[forward.kind]} ${forwardArgs(forward)}`)
  return withOwnDirectives(kept, added)
}

/** In a block that only applies to this host, if there is one. */
function withOwnDirectives(blocks: Block[], added: string[]): Block[] {
  const home = blocks.find((block) => !isShared(block)) ?? blocks[0]
  return blocks.map((block) => (block === home ? withDirectives(block, added) : block))
}

function forwardArgs({ kind, bindAddress, bindPort, destHost = '', destPort = 0 }: ForwardSpec): string {
  const endpoint = (address: string, port: number) => {
    if (!/^[\p{L}\p{N}_.:*%-]+$/u.test(address)) throw errorWithText('SSH_CONFIG_value', { value: address })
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

/** After the last directive, because the comments and blank lines that follow introduce the next block. */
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

/**
 * A Host line goes on to apply to the same hosts, also by its patterns and negated names: the renamed host may have its
 * jump host, user and key from there, and would otherwise get those of others.
 */
function renameInLine(line: string, alias: string, newAlias: string): string {
  if (keywordOf(line) !== 'host') return renameInProxyJump(line, alias, newAlias)
  // Checked first, because splitting every line of a large file would take most of the time.
  if (!line.includes(alias) && !/[*?"'\\]/.test(line)) return line
  const patterns = patternsOf(line)
  const newNames = new Map<string, string>().set(alias, newAlias).set(`!${alias}`, `!${newAlias}`)
  const renamed = patterns.map((name) => newNames.get(name) ?? name)
  const isMeant = isHostLineFor(patterns, alias)
  if (isMeant !== isHostLineFor(renamed, newAlias)) renamed.push(isMeant ? newAlias : `!${newAlias}`)
  return isDeepStrictEqual(renamed, patterns) ? line : withArgs(line, () => renamed)
}

/** Otherwise the hosts behind a renamed jump host would still refer to its old name. */
function renameInProxyJump(line: string, alias: string, newAlias: string): string {
  const tokens = line.includes(alias) ? tokenizeLine(line) : undefined
  const [written] = tokens?.keyword === 'proxyjump' ? tokens.args : []
  const hops = written?.split(',') ?? []
  const isRenamed = (hop: string) => parseUserHostPort(hop).host === alias
  if (!hops.some(isRenamed)) return line
  if (!isPlainName(newAlias)) throw errorWithText('SSH_CONFIG_value', { value: newAlias })
  const renamed = hops.map((hop) => {
    if (!isRenamed(hop)) return hop
    const at = hop.indexOf(alias, hop.lastIndexOf('@') + 1)
    return hop.slice(0, at) + newAlias + hop.slice(at + alias.length)
  })
  return withArgs(line, ([, ...rest]) => [renamed.join(), ...rest])
}

function namesAlias(line: string, alias: string): boolean {
  // Checked first, because splitting every line of a large file would take most of the time.
  return (line.includes(alias) || /["'\\]/.test(line)) && patternsOf(line).includes(alias)
}

/** The patterns of a Host line. Empty for any other line. */
function patternsOf(line: string): string[] {
  return (keywordOf(line) === 'host' && tokenizeLine(line)?.args) || []
}

function hasKeyword(keyword: string): (line: string) => boolean {
  return (line) => keywordOf(line) === keyword.toLowerCase()
}

function keywordOf(line: string): string | undefined {
  return /^\s*([A-Za-z\d]+)/.exec(line)?.[1]?.toLowerCase()
}

function withoutLast(lines: string[], isDropped: (line: string) => boolean): string[] {
  return lines.slice(0, lines.findLastIndex((line) => !isDropped(line)) + 1)
}

const isBlank = (line: string): boolean => line.trim() === ''
const isComment = (line: string): boolean => line.trimStart().startsWith('#')
