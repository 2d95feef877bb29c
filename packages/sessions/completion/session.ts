import { setImmediate } from 'node:timers/promises'
import type { CompletionResultView } from '#contract/ipc/views/sessions'
import { isSafeCwd } from '#core-model/records/workspace-limits'
import { shellWord } from '#core-model/text/shell-quoting'
import type { ShownLine } from '../session/shell-line.ts'
import { lineAfterTab } from './after-tab.ts'
import { findTarget, firstCommand, type OptionQuery, PAGE_NAME, type Target } from './analysis.ts'
import { FolderTracker, type Foreground, resolvePath } from './folder.ts'
import { type HostHistory, linesFrom, weightIn } from './history.ts'
import { type Inventory, SHELL_COMMANDS } from './inventory.ts'
import {
  answerWith,
  bestMatches,
  type CompletionItem,
  fileWord,
  isTypeable,
  itemOf,
  noCompletions,
  optionWord,
  type Suggestion,
} from './items.ts'
import type { CachedValue } from './cached-value.ts'
import { type CommandLine, readCommandLine } from './lexer.ts'
import type { Lookups } from './lookups.ts'
import * as probes from './probes.ts'
import { type ReadySnippet, snippetsFor } from './snippets.ts'
import { COMMANDS } from './specs/commands.ts'
import type { OptionSpec, Source, Takes } from './specs/spec.ts'

/** The window sends no further request while it waits. */
const MAX_WAIT_MS = 1000
/** No file system allows longer names. */
const MAX_NAME_CHARS = 255
/** In bash, zsh and fish. */
const SETS_KEYS = /^\s*(?:set -o |bindkey -|fish_)(vi|emacs|v|e|default)(?:_key_bindings)?\b/
const MAX_SNIPPETS = 3
const MAX_HISTORY_LINES = 5
/** With fewer words it may be a mistyped command, and a single key accepts the first item. */
const MIN_REQUEST_WORDS = 3

export interface CompletionPorts {
  history: CachedValue<HostHistory>
  snippets: CachedValue<ReadySnippet[]>
  /** Null if lookups on the host are not allowed. */
  lookups: Lookups | null
  inventory: Inventory
  foreground: probes.Probe<Foreground>
  /** What the prompt says, for hosts that do not tell what is in the foreground. */
  shellLine: Pick<ShownLine, 'isOwnPrompt' | 'isForProgram'>
  charset: string
  /** The initial folder of the shell. */
  folder: string
}

export interface CompletionRequest {
  line: string
  /** The folder that the terminal has reported. */
  cwd: string | null
  /** Whether the AI assistant may be offered. */
  ai: boolean
  /** Whether to wait for answers of the host. */
  wait: boolean
}

/** Completes the lines of one terminal. */
export class CompletionSession {
  readonly #ports: CompletionPorts
  readonly #tracker: FolderTracker
  /** Undefined until the person has chosen the shell's keys in this session. */
  #hasViKeys: boolean | undefined
  readonly #end = Promise.withResolvers<void>()

  constructor(ports: CompletionPorts) {
    this.#ports = ports
    this.#tracker = new FolderTracker(ports.folder)
  }

  /** Loads the data on this device in advance, so that the first key press does not have to wait for it. */
  async warm(): Promise<void> {
    const { history, snippets, inventory } = this.#ports
    await Promise.all([history.refresh(), snippets.refresh(), inventory.load()])
  }

  dispose(): void {
    this.#ports.lookups?.dispose()
    this.#end.resolve()
  }

  /** Null for a line that could not be read completely. The line may be a password, and is not stored. */
  noteRan(line: string | null): void {
    this.#tracker.noteRan(line)
    const [, keys] = SETS_KEYS.exec(line ?? '') ?? []
    if (keys) this.#hasViKeys = keys.includes('v')
    this.#ports.lookups?.forgetShort()
  }

  async complete(request: CompletionRequest): Promise<CompletionResultView> {
    await this.#ports.inventory.load()
    const command = readCommandLine(request.line)
    const look = () => new Gathering(this.#ports, this.#tracker, request, command, this.#hasViKeys)
    let gathering = look()
    if (request.wait && gathering.pending.length > 0) {
      let isOver = false
      const { promise: late, resolve } = Promise.withResolvers<void>()
      const timer = setTimeout(resolve, MAX_WAIT_MS)
      const over = Promise.race([late, this.#end.promise]).then(() => void (isOver = true))
      // An answer can require another lookup: first the folder, then its content.
      while (gathering.pending.length > 0 && !isOver) {
        await Promise.race([Promise.all(gathering.pending), over])
        await setImmediate()
        gathering = look()
      }
      clearTimeout(timer)
      resolve()
    }
    return gathering.result()
  }
}

/** Collects everything that is known for a line, and starts lookups for the rest. */
class Gathering {
  readonly pending: Promise<void>[] = []
  readonly #ports: CompletionPorts
  readonly #tracker: FolderTracker
  readonly #request: CompletionRequest
  readonly #command: CommandLine
  readonly #target: Target | null
  readonly #history: HostHistory
  readonly #snippets: readonly ReadySnippet[]
  readonly #completions: CompletionItem[]
  readonly #hasViKeys: boolean
  readonly #isForProgram: boolean

  constructor(
    ports: CompletionPorts,
    tracker: FolderTracker,
    request: CompletionRequest,
    command: CommandLine,
    hasViKeys: boolean | undefined,
  ) {
    this.#ports = ports
    this.#tracker = tracker
    this.#request = request
    this.#command = command
    this.#history = this.#read(ports.history)
    this.#snippets = this.#read(ports.snippets)
    this.#hasViKeys = hasViKeys ?? this.#lookUp(probes.viKeysProbe) ?? false
    this.#isForProgram = ports.shellLine.isForProgram && !this.#isOwnShell
    this.#target = this.#isForProgram ? null : findTarget(request.line, command)
    this.#completions = this.#target ? this.#complete(this.#target) : []
  }

  result(): CompletionResultView {
    const { line } = this.#request
    const { charset } = this.#ports
    if (this.#isForProgram) return noCompletions(line, this.pending.length > 0)
    const [only, ...more] = this.#completions
    // An option such as "-l" that is typed completely. "-L" is another one, and not meant.
    const isLonger = more.some((item) => item.line.startsWith(line))
    const isComplete = only?.kind === 'flag' && only.line === `${line} ` && !isLonger
    const lines = line.trim() === '' ? [] : linesFrom(this.#history, line, MAX_HISTORY_LINES)
    const snippets = snippetsFor(this.#snippets, line, MAX_SNIPPETS)
    const request = this.#request.ai ? this.#writingRequest() : null
    const others = [
      ...snippets.map((snippet) => itemOf('snippet', snippet, snippet.line)),
      ...lines.map((name) => itemOf('history', { name }, name)),
      ...(request === null ? [] : [itemOf('ai', { name: request }, request)]),
    ]
    const ghost = lines[0]?.slice(line.length)
    return {
      line,
      items: answerWith(line, isComplete ? [] : this.#completions, others, charset),
      ghost: ghost && isTypeable(ghost, charset) ? ghost : null,
      afterTab: this.#lineAfterTab(),
      hasViKeys: this.#hasViKeys,
      tokenStart: this.#target?.start ?? this.#command.last.start,
      pending: this.pending.length > 0,
    }
  }

  #lineAfterTab(): string | null {
    const { line } = this.#request
    const target = this.#target
    if (!target || this.#isGuess(target)) return null
    const next = lineAfterTab(line, target, this.#completions)
    return next !== null && isTypeable(next, this.#ports.charset) ? next : null
  }

  /**
   * Whether the shell may know others: its own functions and variables, or what fits an unknown program. Our tables have
   * only the common subcommands, options and words of a program, and a unit need not be a service. A manual page has all
   * options.
   */
  #isGuess({ takes, subcommands, options, program }: Target): boolean {
    if (options) return options.pages.length === 0 || !this.#ask(probes.manualProbe(options.pages))
    if (subcommands || Array.isArray(takes)) return true
    if (takes === 'file') return program !== '' && !COMMANDS.has(program)
    return takes === 'command' || takes === 'variable' || takes === 'service' || takes === 'branch'
  }

  /**
   * Text that the AI assistant could turn into a command: a comment, or several words that do not begin with a command.
   */
  #writingRequest(): string | null {
    const { comment, words, last } = this.#command
    if (comment !== null) return words.length === 0 && comment.trim() !== '' ? comment.trim() : null
    const { line } = this.#request
    const first = firstCommand([...words, last])?.value ?? ''
    const isSentence = line.trim().split(/\s+/).length >= MIN_REQUEST_WORDS && /^\p{L}[\p{L}\p{M}'’-]*$/u.test(first)
    return isSentence && this.#ports.inventory.lacks(first) ? line.trim() : null
  }

  #complete(target: Target): CompletionItem[] {
    const { subcommands, options, takes, typed } = target
    if (options) return this.#options(target, options)
    const found = subcommands
      ? this.#words(
          'subcommand',
          [...subcommands].map(([name, { description }]) => ({ name, description })),
          target,
        )
      : []
    if (takes === null) return found
    const isPath = takes === 'file' || takes === 'folder' || (takes === 'command' && typed.includes('/'))
    return [...found, ...(isPath ? this.#paths(target, takes === 'folder') : this.#values(target, takes))]
  }

  #values(target: Target, takes: Exclude<Takes, 'file' | 'folder'>): CompletionItem[] {
    if (typeof takes !== 'string') return this.#words('value', takes, target)
    switch (takes) {
      case 'command':
        return this.#words('command', this.#commands(), target).map((item) => this.#described(item))
      case 'variable': {
        const isNamed = this.#command.variableStart === null
        const names = this.#ask(probes.variableProbe) ?? []
        return bestMatches(names, target.typed, this.#weightFor(target))
          .map((name) => (isNamed ? name : `$${name}`))
          .map((name) => itemOf('variable', { name }, this.#lineWith(target, name)))
      }
      case 'branch': {
        const folder = this.#folder()
        return this.#words('branch', (folder && this.#ask(probes.branchProbe(folder))) || [], target)
      }
      default:
        return this.#words(takes === 'service' ? 'service' : 'value', this.#ask(probeOf(takes, target)) ?? [], target)
    }
  }

  #words(kind: CompletionItem['kind'], values: Iterable<Suggestion | string>, target: Target): CompletionItem[] {
    return bestMatches(values, target.typed, this.#weightFor(target)).map((value) => {
      const suggestion = typeof value === 'string' ? { name: value } : value
      const word = kind === 'flag' ? optionWord(suggestion.name) : shellWord(suggestion.name)
      return itemOf(kind, suggestion, this.#lineWith(target, `${word} `))
    })
  }

  #commands(): Iterable<string> {
    const { inventory, lookups } = this.#ports
    if (this.#isOwnShell === false) return SHELL_COMMANDS
    if (lookups && !inventory.names) {
      const names = this.#ask(probes.commandsProbe)
      if (names) inventory.set(names)
    }
    return inventory.names ?? SHELL_COMMANDS
  }

  /** Uses only cached manual pages: otherwise a list of commands would start a lookup for each. */
  #described(item: CompletionItem): CompletionItem {
    const page = PAGE_NAME.test(item.label) && this.#ports.lookups?.known(probes.manualProbe([item.label]))
    const description = COMMANDS.get(item.label)?.description ?? (page ? page.description : undefined)
    return {
      ...item,
      ...(description && { description }),
      ...(page && page.usage && { detail: { usage: page.usage } }),
    }
  }

  #options(target: Target, { known, pages }: OptionQuery): CompletionItem[] {
    const page = pages.length > 0 ? this.#ask(probes.manualProbe(pages)) : null
    const named = new Set(known.flatMap(({ names }) => names))
    const all = [...known.map(optionFromTable), ...(page?.options ?? []).filter(({ names }) => !named.has(names[0]!))]
    const fitting = all.map(({ names, description, usage, arg }) => ({
      // One item per option, in the spelling that is being typed.
      name: names.find((name) => name.startsWith(target.typed)) ?? names[0]!,
      description,
      detail: { usage, ...(arg && { arg }) },
    }))
    return this.#words('flag', fitting, target)
  }

  #paths(target: Target, onlyFolders: boolean): CompletionItem[] {
    const { typed, isHome } = target
    const cut = typed.lastIndexOf('/') + 1
    const [place, name] = [typed.slice(0, cut), typed.slice(cut)]
    if (typed === '~' && isHome) return []
    const folder = isHome || place.startsWith('/') ? place : this.#folder()
    if (folder === null) return []
    const entries = this.#entries(folder === place ? place : `${folder.replace(/\/$/, '')}/${place}`, name)
    const fitting = entries.filter(
      (entry) => (entry.isFolder || !onlyFolders) && (name.startsWith('.') || !entry.name.startsWith('.')),
    )
    const weightOf = this.#weightFor(target)
    return bestMatches(fitting, name, (entry) => weightOf(place + entry)).map((entry) => {
      const label = entry.name + (entry.isFolder ? '/' : '')
      const word = fileWord(place + label, isHome) + (entry.isFolder ? '' : ' ')
      return itemOf('path', { name: label }, this.#lineWith(target, word))
    })
  }

  #entries(path: string, prefix: string): probes.FolderEntry[] {
    const whole = this.#ask(probes.folderProbe(path))
    if (!whole?.isCut || prefix === '' || prefix.length > MAX_NAME_CHARS) return whole?.entries ?? []
    // The answer for a shorter prefix also contains the names for a longer one.
    for (let length = 1; length < prefix.length; length++) {
      const part = this.#ports.lookups?.known(probes.folderProbe(path, prefix.slice(0, length)))
      if (part && !part.isCut) return part.entries
    }
    return this.#ask(probes.folderProbe(path, prefix))?.entries ?? whole.entries
  }

  /** The folder in which the command runs. Null if unknown: wrong files would be worse than none. */
  #folder(): string | null {
    const { words } = this.#command
    const at = words.findIndex(({ value }, index) => value === '-C' && words[index - 1]?.value === 'git')
    const place = at < 0 ? undefined : words[at + 1]
    if (place?.isExpanded) return null
    return place ? resolvePath(this.#shellFolder(), place.value) : this.#shellFolder()
  }

  #shellFolder(): string | null {
    const { cwd } = this.#request
    const shell = this.#lookUp(this.#ports.foreground)
    if (shell === undefined) return null
    // The terminal may have reported its folder on another machine.
    if (shell?.folder) return shell.folder
    return cwd?.startsWith('/') && isSafeCwd(cwd, false) ? cwd : this.#tracker.folder
  }

  /**
   * Whether the line is typed in a shell of the machine and the account that lookups ask, and not after an `ssh` or `su`.
   * Undefined until that is known.
   */
  get #isOwnShell(): boolean | undefined {
    const shell = this.#lookUp(this.#ports.foreground)
    return shell === null ? this.#ports.shellLine.isOwnPrompt : shell?.isOwnShell
  }

  /** What the host of this line answers. Null if there is no answer, undefined if there is none yet. */
  #ask<Value>(probe: probes.Probe<Value>): Value | null | undefined {
    const answer = this.#lookUp(probe)
    const isOwnShell = this.#isOwnShell
    return isOwnShell ? answer : isOwnShell === false ? null : undefined
  }

  #lookUp<Value>(probe: probes.Probe<Value>): Value | null | undefined {
    const { lookups } = this.#ports
    if (!lookups) return null
    const known = lookups.known(probe)
    if (known === undefined) this.pending.push(lookups.ask(probe))
    return known
  }

  #read<Value>(cached: CachedValue<Value>): Value {
    const reading = cached.refresh()
    if (reading) this.pending.push(reading)
    return cached.value
  }

  #lineWith({ start }: Target, word: string): string {
    return this.#request.line.slice(0, start) + word
  }

  #weightFor({ owner }: Target): (word: string) => number {
    return (word) => weightIn(this.#history, owner, word)
  }
}

function optionFromTable({ names, description, takes }: OptionSpec) {
  return { names, description, usage: names.join(', '), arg: typeof takes === 'string' ? takes : undefined }
}

function probeOf(
  source: Exclude<Source, 'branch' | 'variable'>,
  { program }: Target,
): probes.Probe<(Suggestion | string)[]> {
  switch (source) {
    case 'service':
      return probes.serviceProbe
    case 'container':
      return probes.containerProbe(probes.containerProgram(program))
    case 'image':
      return probes.imageProbe(probes.containerProgram(program))
    case 'user':
      return probes.userProbe
    case 'group':
      return probes.groupProbe
  }
}
