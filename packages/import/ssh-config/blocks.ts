// The directives of a configuration in the order in which ssh reads them, with the hosts that each applies to.
import { errorWithText } from '#core-model/error-text'
import { globMatches } from '#core-model/text/glob'
import { isPattern } from '#core-model/hosts/ssh-config'
import { MAX_IMPORT_BYTES } from '../draft.ts'
import { linesOf, splitOnce } from '../text.ts'
import type { ConfigFile } from './includes.ts'
import { expandHostName, type TokenLine, tokenizeLine } from './lines.ts'

export const MAX_INCLUDE_DEPTH = 16
/** Limiting the depth is not enough: a file that includes itself three times would be read 43 million times. */
const MAX_INCLUDED_FILES = 10_000
/** Matching takes quadratic time in the length of a name, and no host can be saved with a longer one. */
const MAX_NAME_LENGTH = 256

interface Patterns {
  patterns: string[]
  negations: string[]
}

/** A Host or Match line, or the beginning of the main file. */
export interface Header extends Patterns {
  /**
   * The conditions of a Match line besides the name that ssh was given, to which the patterns apply. `isKnown` is false if
   * only ssh can check them; `isAboutPlace` is then true if they say where this computer is.
   */
  match?: { address?: Patterns; isKnown: boolean; isAboutPlace: boolean }
  file: string
  line: number
  /** The block that included the file. Undefined if that block applies to all hosts. */
  enclosing?: Header
}

export interface ConfigDirective extends TokenLine {
  file: string
  line: number
  /** For a Host or Match line, the block that it starts. */
  header: Header
}

export interface IncludeContext {
  /** If only these names are looked up, the lines of blocks for other hosts are left out. */
  names?: readonly string[] | undefined
  /** The files that match an argument of an Include line. */
  filesOf(pattern: string, include: ConfigDirective): Promise<ConfigFile[]>
  onTooDeep?(include: ConfigDirective): void
}

/** Everything else can be left out with its block. */
const STRUCTURE = /^\s*(?:host|match|include)\b/i

/** Replaces Include lines by the included directives. The enclosing block continues after them. */
export function expandFile(main: ConfigFile, context: IncludeContext): AsyncGenerator<ConfigDirective> {
  const included = { files: 0, characters: 0 }

  async function* expand(
    { path: file, text }: ConfigFile,
    outer: Header,
    depth: number,
  ): ReturnType<typeof expandFile> {
    const enclosing = isGlobal(outer) ? undefined : outer
    let header = outer
    let isWanted = true
    for await (const [source, line] of linesOf(text)) {
      if (!isWanted && !STRUCTURE.test(source)) continue
      const tokens = tokenizeLine(source)
      if (!tokens) continue
      const { keyword, name, args, rest } = tokens
      if (keyword === 'host') header = { ...patternsOf(args), file, line, enclosing }
      if (keyword === 'match') header = { ...conditionsOf(args), file, line, enclosing }
      const { patterns, match } = header
      isWanted = !context.names || !!match || context.names.some((wanted) => matchesAny(patterns, wanted))
      const directive = { keyword, name, args, rest, file, line, header }
      if (keyword !== 'include') yield directive
      else if (depth >= MAX_INCLUDE_DEPTH) context.onTooDeep?.(directive)
      else
        for (const pattern of args)
          for (const found of await context.filesOf(pattern, directive)) yield* expand(count(found), header, depth + 1)
    }
  }

  function count(file: ConfigFile): ConfigFile {
    included.characters += file.text.length
    if (++included.files <= MAX_INCLUDED_FILES && included.characters <= MAX_IMPORT_BYTES) return file
    throw errorWithText('VALIDATION_importComplex')
  }

  return expand(main, { ...patternsOf(['*']), file: main.path, line: 0 }, 0)
}

/** Whether the block applies to all hosts: the lines before the first Host line, or after "Host *" or "Match all". */
export function isGlobal({ patterns, negations, enclosing, match }: Header): boolean {
  return patterns.length === 1 && patterns[0] === '*' && negations.length === 0 && !enclosing && !match
}

function matchHostPattern(pattern: string, name: string): boolean {
  return globMatches(pattern, name.slice(0, MAX_NAME_LENGTH))
}

/** Whether ssh reads the block's file when it connects to this name. */
export function isReachedBy(name: string, { enclosing }: Header): boolean {
  if (!enclosing) return true
  return !enclosing.match && matches(enclosing, name) && isReachedBy(name, enclosing)
}

/**
 * An index of the blocks of a configuration, with the content that a parser keeps for each, so that a name can be
 * looked up without checking all of them.
 */
export class BlockIndex<Content> {
  readonly #newContent: () => Content
  readonly #byAlias = new Map<string, Block<Content>[]>()
  /** Blocks with wildcards, and those of Match lines. */
  readonly #general: Block<Content>[] = []
  #last: Block<Content> | undefined

  constructor(newContent: () => Content) {
    this.#newContent = newContent
  }

  /** The content for this directive. After an Include, an enclosing block continues as a separate one. */
  contentOf({ header, keyword, args }: ConfigDirective): Content {
    const block = this.#last?.header === header ? this.#last : this.#begin(header)
    if (keyword === 'hostname') block.hostName ??= args[0]
    return block.content
  }

  #begin(header: Header): Block<Content> {
    const block = { header, content: this.#newContent(), order: (this.#last?.order ?? 0) + 1 }
    this.#last = block
    if (header.match || header.patterns.some(isPattern)) this.#general.push(block)
    for (const alias of new Set(aliasesOf(header))) {
      const blocks = this.#byAlias.get(alias) ?? []
      blocks.push(block)
      this.#byAlias.set(alias, blocks)
    }
    return block
  }

  /**
   * The blocks for a name, in the order of the file. Includes all Match blocks, with whether they apply: undefined if
   * only ssh can tell, as it would have to run a command. `isOwn` means that the block lists the name itself. Such a
   * block is included even if its Include line is in another host's block, which is a common mistake.
   */
  blocksFor(name: string): (Block<Content> & { isOwn: boolean; applies: boolean | undefined })[] {
    const own = new Set(this.#byAlias.get(name))
    const general = this.#general.filter(
      ({ header }) => header.match || (matchesAny(header.patterns, name) && isReachedBy(name, header)),
    )
    const candidates = [...new Set([...own, ...general])]
      .filter(({ header }) => header.match || !matchesAny(header.negations, name))
      .sort((a, b) => a.order - b.order)
    let hostName: string | undefined
    return candidates.map((block) => {
      const applies = !block.header.match || applyingTo(name, expandHostName(hostName ?? '%h', name), block.header)
      if (applies) hostName ??= block.hostName
      return { ...block, isOwn: own.has(block), applies }
    })
  }
}

function applyingTo(name: string, address: string, header: Header): boolean | undefined {
  const { address: wanted, isKnown } = header.match!
  const isMeant = matches(header, name) && isReachedBy(name, header) && (!wanted || matches(wanted, address))
  return isMeant && (isKnown || undefined)
}

export function aliasesOf({ patterns }: Header): string[] {
  return patterns.filter((pattern) => pattern && !isPattern(pattern))
}

interface Block<Content> {
  header: Header
  content: Content
  order: number
  hostName?: string | undefined
}

/** Conditions on anything but names need a look at the machine or the network, or a command that ssh runs. */
function conditionsOf(args: string[]): Pick<Header, 'patterns' | 'negations' | 'match'> {
  let name = patternsOf(['*'])
  let address: Patterns | undefined
  let isKnown = true
  let isAboutPlace = true
  for (let at = 0; at < args.length; at++) {
    const [criterion = '', list] = splitOnce(args[at]!, '=') ?? [args[at]]
    const patterns = () => patternsOf((list ?? args[++at] ?? '').split(','))
    switch (criterion.toLowerCase()) {
      case 'all':
        break
      case 'originalhost':
        name = patterns()
        break
      case 'host':
        address = patterns()
        break
      default:
        isKnown = false
        isAboutPlace &&= /^!?(?:exec|localnetwork)$/i.test(criterion)
        if (!/^!?(?:canonical|final)$/i.test(criterion)) patterns()
    }
  }
  return { ...name, ...((address || !isKnown) && { match: { ...(address && { address }), isKnown, isAboutPlace } }) }
}

function patternsOf(args: string[]): Patterns {
  const { negated = [], plain = [] } = Object.groupBy(args, (arg) => (arg.startsWith('!') ? 'negated' : 'plain'))
  return { patterns: plain, negations: negated.map((arg) => arg.slice(1)) }
}

/** Whether a Host line with these arguments applies to a name. */
export const isHostLineFor = (args: string[], name: string): boolean => matches(patternsOf(args), name)

const matches = ({ patterns, negations }: Patterns, name: string): boolean =>
  matchesAny(patterns, name) && !matchesAny(negations, name)

function matchesAny(patterns: string[], name: string): boolean {
  return patterns.some((pattern) => matchHostPattern(pattern, name))
}
