import { type Command, commandsOf } from './shell-commands.ts'
import {
  evaluates,
  isReader,
  PLAIN_EXPANSION,
  READ_FILE,
  READ_VARIABLE,
  readerIn,
  readsValue,
  RUNS_DATA,
  SCRIPT_RUNNER,
  TEXT_PROGRAM,
} from './value-readers.ts'

// Characters that no script contains. They stand for values that only a quoted word can hold.
const VALUE = '\ufdd0'
/** Begins like an option. For vim, those with "+" are commands. */
const OPTION = '\ufdd1'
/** Has an option after a blank, which counts where a shell splits a variable. */
const LATE_OPTION = '\ufdd2'
/** Names a path on another host for rsync and scp. The shell there reads it. */
const REMOTE = '\ufdd3'
const MARK = /[\ufdd0-\ufdd3]/

/** What stands for the value in the script that `readerOfValue` gets. */
export function markOf(value: string): string {
  if (/^-(?!\d*$)|^\+(?!\d[\w ]*$)/.test(value)) return OPTION
  if (/\s-\S/.test(value)) return LATE_OPTION
  return /^[^/]*:/.test(value) ? REMOTE : VALUE
}

const VARIABLE_WRITER = /^(?:for|select|set|read|mapfile|readarray)$/
const FILE_WRITER = /^(?:tee|cp|mv|ln|install)$/

const SUBSTITUTION = /\$\([^()]*\)/g
/** Prints a number, whatever the value is. */
const COUNT = /\$\((?:[^()]*\|\s*wc\s+-\w|\s*du\s[^()|]*\|\s*cut\s+-f\s?1|\s*stat\s+-c\s+["']?%s\s?[^()|]*)\s*\)/g
/** Quotes within a longer text belong to another language. */
const QUOTED_AGAIN = /^["'].*(["'])(?=[^"']*[\ufdd0-\ufdd3$])[^"']*\1./s
const REMOTE_PATH = /^["']*(?:\ufdd3|[^/]*:)/
const LITERAL = /^'[^']*'$/

const OPENS = /^(?:if|while|until|for|\{|begin|function|switch)$/
const CLOSES = /^(?:fi|done|\}|end)$/
/** Variables and files. */
const NAME = /\$[{#!=~^]*[\w@*]+|[\w.-]+/g
const POSITIONAL = Array.from('0123456789@*', (name) => `$${name}`).concat('$argv')

/** Nobody writes more scripts in scripts, or passes a value on more often against the order of the lines. */
const MAX_ROUNDS = 8

/**
 * The command that might read one of the marked values as more than data, although the shell gets each as one quoted
 * word. Follows every value through variables, pipes and files.
 */
export function readerOfValue(script: string, isFish = false): string | undefined {
  return new ValueFlow(script, isFish).readerIn(script)?.replaceAll(/[\ufdd0-\ufdd3]/g, '…')
}

class ValueFlow {
  readonly #isFish: boolean
  readonly #hasOption: boolean
  readonly #hasLateOption: boolean
  /** The variables, with "$", and the files that hold a value. */
  readonly #names = new Set<string>()
  /** The commands that get a value as input, and the ends of loops and groups with a value in them. */
  readonly #fed = new Set<Command>()

  constructor(script: string, isFish: boolean) {
    this.#isFish = isFish
    this.#hasOption = script.includes(OPTION)
    this.#hasLateOption = script.includes(LATE_OPTION)
  }

  readerIn(script: string, level = 0): string | undefined {
    const { commands, unread } = commandsOf(script, this.#isFish)
    for (let round = level, known = -1; known < this.#names.size; round++) {
      if (round > MAX_ROUNDS) return script
      known = this.#names.size
      this.#follow(commands, /\(\)|\bfunction\s/.test(script))
    }
    for (const command of commands) {
      const reader = this.#readerAt(command, level)
      if (reader) return reader
    }
    return this.#holds(unread) ? readerIn(unread) : undefined
  }

  /** Notes where the commands leave a value. */
  #follow(commands: Command[], hasFunctions: boolean): void {
    const hasInput = ({ words }: Command) =>
      words.some((word) => /^<(?!&)/.test(word) && this.#holds(word.replace(/^<["']*[\ufdd0-\ufdd3]/, '')))
    // What a loop or a group reads, any command in it may read. It is not followed to its end.
    let feedsAll = commands.some((command) => CLOSES.test(command.words[0]!) && hasInput(command))
    let hasValue = false
    for (const command of commands) {
      const { words, source, parent } = command
      const { program, args } = partsOf(command)
      const isFed = source ? this.#reaches(source) : feedsAll || (parent && this.#fed.has(parent))
      if (isFed || hasInput(command) || (hasValue && CLOSES.test(words[0]!))) this.#fed.add(command)
      feedsAll ||= this.#fed.has(command) && OPENS.test(words[0]!)
      for (const word of words) {
        const [variable, text = ''] = /^(\w+)\+?=(.*)/s.exec(word)?.slice(1) ?? []
        // Arithmetic follows the name of a variable, too.
        if (variable && this.#holds(text, /^\w+$/.test(text))) this.#names.add(`$${variable}`)
        // A value was written to the file that the variable names.
        else if (this.#names.has(`$${variable}`) && /^["']?[\w./-]*[a-z]["']?$/i.test(text))
          this.#names.add(fileIn(text))
      }
      if (!this.#reaches(command)) continue
      hasValue = true
      const files = words.filter((word) => /^>(?!&|\/dev\/)/.test(word)).concat(FILE_WRITER.test(program) ? args : [])
      const names = files.map(fileIn)
      if (VARIABLE_WRITER.test(program)) names.push(...args.map((name) => `$${name}`))
      if (hasFunctions || program === 'set') names.push(...POSITIONAL)
      for (const name of names) this.#names.add(name.replace('{', ''))
    }
  }

  #readerAt(command: Command, level: number): string | undefined {
    const { kind, words } = command
    if (kind === 'arithmetic' || (kind === 'expansion' && !PLAIN_EXPANSION.test(words[0]!)))
      return this.#holds(words[0]!, true) ? words[0] : undefined
    const evaluated = words.find((word) => {
      const index = /(?:^|\$)\w+\[([^\]]+)/.exec(word)?.[1]
      return (index && this.#holds(index, true)) || (READ_VARIABLE.test(word) && this.#holds(word))
    })
    if (evaluated) return evaluated

    const { program, args } = partsOf(command)
    const isReached = this.#reaches(command)
    const all = [program, ...args]
    const names = all.map((word) => word.replaceAll(/["'\\]/g, '').replace(/^.*\//s, ''))
    const at = TEXT_PROGRAM.test(program) ? -1 : names.findIndex(isReader)
    const reader = names[at] ?? ''
    const rest = all.slice(at + 1)
    const scripts = rest.filter((word) => LITERAL.test(word))
    if (SCRIPT_RUNNER.test(reader)) {
      if (isReached) for (const name of POSITIONAL) this.#names.add(name)
      for (const script of scripts) {
        const inner = this.readerIn(script.slice(1, -1), level + 1)
        if (inner) return inner
      }
    }
    if (!isReached) return undefined
    if (reader === 'xargs') return this.#readerAfterXargs(rest, level)

    const isRead =
      (reader === 'ssh' ? !this.#isOnlySent(rest) : readsValue(reader, this.#shapeOf(command, rest))) ||
      (reader && scripts.some((word) => (SCRIPT_RUNNER.test(reader) ? /\{\}/ : RUNS_DATA).test(word))) ||
      (/^(?:rsync|scp)$/.test(reader) && rest.some((word) => this.#holds(word) && REMOTE_PATH.test(word)))
    if (isRead) return reader
    const isRun =
      // The program is in a variable, or in a file that the script has written.
      /^"?\$(?:\w+|[@*]|\{[^}]*\})"?$/.test(program) ||
      this.#names.has(names[0]!) ||
      evaluates(program, this.#shapeOf(command, args)) ||
      (program === 'printf' && this.#printsNumber(args)) ||
      (!TEXT_PROGRAM.test(program) &&
        args.some((word) => this.#holds(word) && QUOTED_AGAIN.test(word.replaceAll(SUBSTITUTION, '')))) ||
      this.#mayHaveOption(program, args)
    if (isRun) return program
    return words.find((word) => (word.startsWith('>') || program === 'tee') && READ_FILE.test(word))
  }

  /** With -0, it splits no value. */
  #readerAfterXargs(args: string[], level: number): string | undefined {
    const text = args.join(' ')
    // It also fills in a script.
    if (/(?:^| )-I/.test(text)) return readerIn(text) ?? (this.#hasOption ? 'xargs' : undefined)
    this.#names.add('$_')
    return this.readerIn(`${text} ${/^-\w*0/.test(text) ? '"$_"' : '$_'}`, level + 1)
  }

  /** Whether ssh runs a command that stands in the script, and only passes it the value as input. */
  #isOnlySent(args: string[]): boolean {
    return /^["'].*\s/s.test(args.at(-1) ?? '') && !args.some((word) => this.#holds(word) || readerIn(word))
  }

  #printsNumber([format = '', ...args]: string[]): boolean {
    const kinds = [...format.replaceAll('%%', '').matchAll(/%[-+ #0\d.]*(.)/g)].map(([, kind]) => kind!)
    const isText = (at: number) => /[sbqc]/.test(kinds[at % kinds.length] ?? 's') && !kinds.includes('*')
    return args.some((word, at) => this.#holds(word) && (format === '-v' || this.#holds(format) || !isText(at)))
  }

  /** Whether a value, or a word of it, may be an option: some run a command. */
  #mayHaveOption(program: string, args: string[]): boolean {
    if (/^(?:echo|for|case|select|set|test|\[\[?)$/.test(program)) return false
    const end = program === 'printf' ? 1 : args.indexOf('--')
    return args.slice(0, end < 0 ? args.length : end).some((word) => {
      if (/^["']*\ufdd1/.test(word)) return true
      const isSplit = word.replaceAll(/"[^"]*"/g, '').includes('$')
      const isRisky = (isSplit && this.#hasLateOption) || (/^["']*\$/.test(word) && this.#hasOption)
      return isRisky && this.#holds(word)
    })
  }

  #shapeOf(command: Command, args: string[]): string {
    const isArithmetic = isArithmeticIn(command)
    const shapes = args.map((word) => {
      if (!this.#holds(word, isArithmetic) && word !== '{}') return /^-|^''$/.test(word) ? word : '_'
      const before = /^["']*(\+|--?[\w-]+=?|\w+=)?/.exec(word)![1] ?? ''
      return `${/^\w/.test(before) ? '=' : before}V`
    })
    return [...shapes, ...(this.#fed.has(command) ? ['<V'] : []), ''].join(' ')
  }

  /** Whether the command gets a value as an argument or as input. */
  #reaches(command: Command): boolean {
    const { program, args, groups } = partsOf(command)
    const isArithmetic = isArithmeticIn(command)
    return this.#fed.has(command) || [...groups, program, ...args].some((word) => this.#holds(word, isArithmetic))
  }

  /** In arithmetic, variables stand without "$". */
  #holds(word: string, isArithmetic = false): boolean {
    const text = word.replaceAll(COUNT, '')
    if (MARK.test(text)) return true
    if (this.#names.size === 0) return false
    return (text.match(NAME) ?? []).some((name) => {
      const isVariable = name.startsWith('$') || (isArithmetic && /^[a-z_]/i.test(name))
      if (!isVariable) return this.#names.has(name)
      return !LITERAL.test(text) && this.#names.has(`$${name.replace(/^\$[{#!=~^]*/, '')}`)
    })
  }
}

/** The name without its folder, or the first part of it that does not vary. */
const fileIn = (path: string): string => path.replace(/^.*\/(?=.)/s, '').match(NAME)?.[0] ?? path

function isArithmeticIn(command: Command): boolean {
  const { program, args } = partsOf(command)
  return /^(?:let|\[\[|integer|(?:declare|typeset|local) -\w*i) /.test(`${program} ${args[0]} `)
}

const BEFORE_PROGRAM =
  /^(?:\w+\+?=.*|[<>(].*|.*\(\)|-.*|[!{}]|if|then|else|elif|fi|while|until|do|done|esac|end|time|sudo|nohup|exec|command|builtin|)$/s

function partsOf({ words }: Command): { groups: string[]; program: string; args: string[] } {
  const found = words.findIndex((word) => !BEFORE_PROGRAM.test(word))
  const at = found < 0 ? words.length : found
  const args = words.slice(at + 1).filter((word) => word !== '' && !/^[<>](?!\()/.test(word))
  return { groups: words.slice(0, at).filter((word) => word.startsWith('(')), program: words[at] ?? '', args }
}
