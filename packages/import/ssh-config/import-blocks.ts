// Extracts what an import can use from the blocks of a configuration. Everything else becomes a warning.
import { EnvName } from '#core-model/base'
import { errorWithText } from '#core-model/error-text'
import type { VelmarchError } from '#core-model/errors'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import { splitKnownHost } from '#core-model/hosts/known-hosts'
import type { ImportWarning } from '#core-model/records/import-records'
import { cutText } from '#core-model/text/cut-text'
import type { ImportInput, ReadFile } from '#services/context'
import { isPattern } from '#core-model/hosts/ssh-config'
import type { ForwardSpec } from '../addresses.ts'
import type { DraftBuilder, Place } from '../draft.ts'
import { portOf, splitOnce, wholeNumber } from '../text.ts'
import { BlockIndex, type ConfigDirective, expandFile, isReachedBy, MAX_INCLUDE_DEPTH } from './blocks.ts'
import { type ConfigFile, hasGlobChars, matchesPathGlob, resolveIncludePath } from './includes.ts'
import { isForward, parseForward, unlessNone, yesOrNo } from './lines.ts'

/** The settings that a host can inherit from the import's group. */
export const GROUP_KEYS = [
  'username',
  'sshPort',
  'keepaliveIntervalSec',
  'keepaliveCountMax',
  'agentForwarding',
] as const satisfies (keyof ConfigOverrides)[]
/**
 * The type is derived from the list, so a key added to GROUP_KEYS becomes part of this type and of
 * the loop in settingsOf, which walks the same list.
 */
export type GroupSettings = Pick<ConfigOverrides, (typeof GROUP_KEYS)[number]>

/** What decides to which machine a host leads. */
const ROUTE_KEYWORDS = new Set(['hostname', 'port', 'proxyjump', 'proxycommand'])

/** For each setting, the first value applies. */
interface ImportBlock {
  hostName?: string
  /**
   * Three states matter here: no value means that the block says nothing about the route, a filled
   * jump or command is a route, and an object holding undefined records an explicit "none", which
   * still takes precedence over a later ProxyJump.
   */
  way?: { jump: string | undefined } | { command: string | undefined }
  settings: GroupSettings
  env: Map<string, string>
  /**
   * Unlike the single settings, files add up across repeated directives, in the order written.
   */
  identityFiles: string[]
  certificateFiles: string[]
  forwards: ForwardSpec[]
}

export interface ImportedConfig {
  /**
   * Blocks hold the settings; which of them apply to a name is decided later, when import.ts
   * resolves that name.
   */
  blocks: BlockIndex<ImportBlock>
  /** The aliases with the position where each is first named, in that order. */
  aliases: Map<string, Place>
}

/**
 * Walks the directives as one stream, with included files expanded in place, and sorts each into
 * an alias, a block's content or a warning. Order matters throughout, because the first value of a
 * setting applies.
 */
export async function readImportBlocks(
  draft: DraftBuilder,
  input: ImportInput,
  readFile: ReadFile,
): Promise<ImportedConfig> {
  // The factory builds new containers on each call, so that blocks don't write into each other's
  // arrays and maps.
  const blocks = new BlockIndex<ImportBlock>(() => ({
    settings: {},
    env: new Map(),
    identityFiles: [],
    certificateFiles: [],
    forwards: [],
  }))
  const aliases = new Map<string, Place>()
  // Keeps the warning objects that the draft hands back, because their final text depends on a
  // count that is known only after the whole input is read.
  const matchWarnings: ImportWarning[] = []
  /** The directives that no record can hold, as first written. */
  const unused = new Map<string, string>()
  const directives = expandFile(
    { path: input.path ?? '<ssh_config>', text: input.content },
    {
      async filesOf(pattern, include) {
        // An Include that yields no readable file gets a warning and contributes nothing; reading
        // goes on with the next directive.
        const files = await resolveIncludeMatches(pattern, include.file, input, readFile)
        if (files.length === 0) draft.warn(errorWithText('IMPORT_include', { pattern }), placeOf(include, 'Include'))
        return files
      },
      onTooDeep: (include) =>
        draft.warn(errorWithText('IMPORT_includeDepth', { depth: MAX_INCLUDE_DEPTH }), placeOf(include, 'Include')),
    },
  )
  for await (const directive of directives) {
    if (directive.keyword === 'host') nameAliases(draft, directive, aliases)
    else if (directive.keyword !== 'match') {
      // Below a Match line that can't be evaluated, only the route keywords are stored. They are
      // needed to detect that the condition could lead to another machine, while a User line there
      // is left out. Without a Match line the optional chain gives undefined, which passes the
      // test.
      if (directive.header.match?.isKnown !== false || ROUTE_KEYWORDS.has(directive.keyword))
        applyDirective(draft, blocks.contentOf(directive), directive, unused)
    } else if (directive.header.match?.isKnown === false)
      matchWarnings.push(draft.warn(errorWithText('IMPORT_match'), placeOf(directive, 'Match')))
  }
  // One warning covers all unused directives, with the joined names cut to 500. Without any alias
  // it is left out, since no host would be affected.
  if (aliases.size > 0 && unused.size > 0)
    draft.warn(errorWithText('IMPORT_settings', { names: cutText([...unused.values()].join(', '), 500) }))

  // Each stored warning is rewritten in place. With one Match block it keeps the singular text;
  // with three, all three say that there are 3 blocks.
  const { length: count } = matchWarnings
  const ignored = count === 1 ? errorWithText('IMPORT_match') : errorWithText('IMPORT_matches', { blocks: count })
  for (const warning of matchWarnings) Object.assign(warning, ignored.toJSON())
  return { blocks, aliases }
}

/**
 * Files handed over with the input take precedence over the file system, which is asked only for
 * what they don't cover.
 */
async function resolveIncludeMatches(
  pattern: string,
  baseFile: string,
  { files = {}, glob }: ImportInput,
  readFile: ReadFile,
): Promise<ConfigFile[]> {
  const resolved = resolveIncludePath(pattern, baseFile)
  // Checking own properties keeps a path such as "constructor" from being found on the object's
  // prototype.
  const isGiven = (path: string) => Object.hasOwn(files, path)
  // Without wildcards there is exactly one candidate: the resolved path if it was given, else the
  // pattern as written if that was given, else the resolved path again, which is then read from
  // outside.
  let paths = [[resolved, pattern].find(isGiven) ?? resolved]
  if (hasGlobChars(pattern)) {
    // Given files may be named by their resolved path or relative to the pattern, so both forms
    // are tried. As soon as one matches, glob isn't called; without a glob function the result is
    // empty.
    const given = Object.keys(files).filter((path) => matchesPathGlob(resolved, path) || matchesPathGlob(pattern, path))
    paths = given.length > 0 ? given.sort() : ((await glob?.(resolved)) ?? [])
  }
  const found = []
  for (const path of paths) {
    // Anything but a string is dropped, so one unreadable file among several goes unnoticed, and
    // the caller warns only if none is left. An empty file still counts as found.
    const text = isGiven(path) ? files[path] : await readFile(path)
    if (typeof text === 'string') found.push({ path, text })
  }
  return found
}

function nameAliases(draft: DraftBuilder, directive: ConfigDirective, aliases: Map<string, Place>): void {
  const { header, file, line } = directive
  const place = placeOf(directive, 'Host')
  // "Host *" names no machine, so it is passed over without a message; its settings still reach
  // hosts through the blocks. Other wildcard patterns are reported as skipped.
  for (const pattern of header.patterns.filter((name) => name && name !== '*')) {
    if (isPattern(pattern)) {
      draft.skip(errorWithText('IMPORT_wildcards', { pattern }), place)
      continue
    }
    // The first position stays when an alias comes up again. The second Host line only adds a
    // warning here, and its directives are still stored in their block.
    if (!aliases.has(pattern)) aliases.set(pattern, { file, line })
    else draft.warn(errorWithText('IMPORT_duplicate', { host: pattern }), place)
    // The alias stays in the map even when this warning is given.
    if (!isReachedBy(pattern, header)) draft.warn(errorWithText('IMPORT_included', { host: pattern }), place)
  }
}

function applyDirective(
  draft: DraftBuilder,
  block: ImportBlock,
  directive: ConfigDirective,
  unused: Map<string, string>,
): void {
  const { settings } = block
  const { keyword, args, name, rest, header } = directive
  // An empty argument becomes undefined, so that the ??= assignments below leave the setting open
  // for a later directive.
  const arg = args[0] || undefined
  const warn = (spelling: string, problem: VelmarchError) => void draft.warn(problem, placeOf(directive, spelling))
  // The map is keyed by keyword and keeps the first spelling, so a directive used ten times is
  // listed once.
  const markUnused = () => void unused.set(keyword, unused.get(keyword) ?? name)
  if (isForward(directive)) {
    const forward = parseForward(directive)
    // A forward that parses is stored even if the next check warns about it; one that doesn't
    // parse leaves only a warning.
    if (forward) block.forwards.push(forward)
    // Each of the hosts that the patterns match would listen on the same port.
    if (forward && (header.match || header.patterns.some(isPattern)))
      warn(name, errorWithText('IMPORT_patternForward', { name, value: args.join(' ') }))
    else if (!forward) warn(name, errorWithText('IMPORT_unsupported', { name, value: args.join(' ') }))
    return
  }
  switch (keyword) {
    case 'hostname':
      block.hostName ??= arg
      return
    case 'user':
      settings.username ??= arg
      return
    case 'port':
      settings.sshPort ??= portOf(arg)
      return
    case 'serveraliveinterval':
      // The lower bounds differ on purpose: in ssh an interval of 0 turns keepalives off, whereas
      // the count below starts at 1.
      settings.keepaliveIntervalSec ??= wholeNumber(arg, 0, 3600)
      return
    case 'serveralivecountmax':
      settings.keepaliveCountMax ??= wholeNumber(arg, 1, 100)
      return
    case 'identityfile':
      if (arg) block.identityFiles.push(arg)
      return
    case 'certificatefile':
      if (arg) block.certificateFiles.push(arg)
      return
    // A host without a key of its own logs in as the person's own file says at that time.
    case 'identitiesonly':
    case 'identityagent':
      return
    case 'proxyjump':
      // "ProxyJump none" is stored as a way whose jump is undefined. A second ProxyJump in the
      // block then can't replace it, but a ProxyCommand can.
      block.way ??= { jump: unlessNone(arg) }
      return
    case 'proxycommand':
      // "ProxyJump none" leaves a later ProxyCommand in force.
      if (!block.way || ('jump' in block.way && !block.way.jump)) block.way = { command: unlessNone(rest) }
      return
    case 'forwardagent': {
      // Yes becomes 'auth-key' and no becomes 'off'. ssh also accepts a socket path or variable
      // here, which has no counterpart and is reported; a missing argument is ignored.
      const isOn = yesOrNo(arg)
      if (isOn !== undefined) settings.agentForwarding ??= isOn ? 'auth-key' : 'off'
      else if (arg) warn('ForwardAgent', errorWithText('IMPORT_unsupported', { name: 'ForwardAgent', value: arg }))
      return
    }
    case 'sendenv':
      // It contains names of variables without their values, and an empty LANG would break UTF-8 in the session.
      return warn('SendEnv', errorWithText('IMPORT_ignored', { name: 'SendEnv' }))
    case 'setenv':
      // One line can set several variables. Entries for which splitOnce gives no pair are dropped
      // silently, and a rejected name is reported without its value.
      for (const [variable, value] of args.map((text) => splitOnce(text, '=')).filter((pair) => pair !== undefined))
        if (EnvName.safeParse(variable).success) block.env.set(variable, value)
        else warn('SetEnv', errorWithText('IMPORT_unsupported', { name: 'SetEnv', value: variable }))
      return
    // Our export writes these for machines with the same address, which are told apart here anyway.
    case 'controlpath':
      if (unlessNone(arg)) markUnused()
      return
    case 'hostkeyalias':
      // An alias counts as unused only if splitKnownHost finds no way in it; a missing one is
      // checked as empty text.
      if (splitKnownHost(arg ?? '').way.length === 0) markUnused()
      return
    default:
      markUnused()
  }
}

function placeOf({ file, line }: ConfigDirective, directive: string): Place {
  return { file, line, directive }
}
