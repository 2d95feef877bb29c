import { type Command, commandsOf } from './shell-commands.ts'
import * as programs from './value-readers.ts'

/** Stands for a value that only a quoted word can hold. No script contains it. */
export const VALUE = '\ufdd0'

/** Nobody passes a value on more often against the order of the lines. */
const MAX_ROUNDS = 8

/**
 * The command that might run a part of a marked value, or take it for an option, although the shell gets each as one word.
 * Values are followed into variables, files and pipes.
 */
export function readerOfValue(script: string, values: string[], isFish = false): string | undefined {
  return new ValueGuard(script, values, isFish).reader()?.replaceAll(VALUE, '…').trim()
}

class ValueGuard {
  readonly #script: string
  readonly #values: string[]
  readonly #read: ReturnType<typeof commandsOf>
  /** What variables were last set to. Functions are named "name()". */
  readonly #texts = new Map<string, string>()
  /** What holds a value: variables ("$name"), files ("/name") and the output of commands ("/$(3)"). */
  readonly #held = new Set<string>()
  /** Whether some command gets a value as its input. */
  #isAnyFed = false

  constructor(script: string, values: string[], isFish: boolean) {
    this.#script = script
    this.#values = values
    this.#read = commandsOf(script, isFish)
    const { commands } = this.#read
    // The list grows by the scripts within the script.
    for (const command of commands) {
      for (const inner of scriptsIn(command)) commands.push(...commandsOf(inner, isFish).commands)
      for (const { name, text } of command.assignments) this.#texts.set(name, text)
    }
  }

  reader(): string | undefined {
    const { commands } = this.#read
    for (let round = 0, known = -1; known < this.#held.size; round++) {
      if (round > MAX_ROUNDS) return [...this.#held].at(-1)
      known = this.#held.size
      this.#isAnyFed = commands.some(({ inputs }) => this.#isFrom(inputs))
      for (const command of commands) this.#follow(command)
    }
    const readers = commands.map((command) => this.#readerAt(command))
    return readers.find(Boolean) ?? this.#unreadReader() ?? this.#evaluation()
  }

  /** Notes where a command leaves a value. */
  #follow(command: Command): void {
    const { program, args, assignments, inputs } = command
    for (const { name, text } of assignments) if (this.#holds(text)) this.#held.add(variable(name))
    const hasValue = args.some((word) => this.#holds(word))
    const isCalled = this.#texts.has(`${program}()`) || scriptsIn(command).length > 0
    if (hasValue && (isCalled || program === 'set')) this.#held.add('$@')
    const isSet = (hasValue && program === 'for') || (this.#isAnyFed && /^(?:read|mapfile|readarray)$/.test(program))
    if (isSet) for (const name of args) this.#held.add(variable(name))

    const isPrinted =
      // The end of a block, in which a value may have been printed.
      program === '' ||
      this.#isFrom([...inputs, ...args]) ||
      (hasValue && (isCalled || /^(?:echo|printf?|basename|dirname|readlink|realpath)$/.test(program)))
    if (isPrinted) for (const file of filesOf(command)) this.#held.add(this.#file(file))
  }

  #readerAt(command: Command): string | undefined {
    const words = [...this.#expand(command.program).split(/\s+/), ...command.args]
    const [program = '', ...args] = words
    // An interpreter without a script reads what the brackets or the function around it get.
    const isBare = programs.INTERPRETER.test(program) && args.every((word) => word.startsWith('-'))
    const isFed = this.#isFrom(command.inputs) || (isBare && this.#isAnyFed)
    // Whatever stands before a program may start it: nobody knows all that do.
    const started = programs.STARTS_NONE.test(program) ? [program] : words
    const reader = started.find((word, at) => {
      const isFile = at > 0 && /(?<!bin)\/[^/]*$/.test(word)
      return !isFile && this.#isRun(nameOf(word), words.slice(at + 1), isFed, program)
    })
    if (reader) return nameOf(reader)

    const isRun =
      this.#isFrom([program]) ||
      (/^\$[\w@*{]/.test(command.program) && this.#holds(command.program)) ||
      (program === 'xargs' && isFed && this.#values.some(hasOption)) ||
      (/^(?:rsync|scp)$/.test(program) && args.some((word) => this.#isRemote(this.#expand(word)))) ||
      this.#mayBeOption(program, args)
    if (isRun) return command.program
    const variables = command.assignments.filter(({ text }) => this.#holds(text)).map(({ name }) => name)
    const files = filesOf(command).filter((file) => this.#isFrom([file]))
    return [...variables, ...files].find((name) => programs.RUN_LATER.test(this.#expand(name).replaceAll(/["']/g, '')))
  }

  /** Whether a value is in a text among the arguments, in a file or in the input that the program runs. */
  #isRun(name: string, args: string[], isFed: boolean, starter: string): boolean {
    if (!programs.isReader(name)) return false
    // Not the suffix after "-i", the separator after "-F" or a variable of awk.
    const first = args.find((word, at) => !/^-|^["']*$/.test(word) && !/^-[Fv]$/.test(args[at - 1] ?? ''))
    const hasScript = programs.INTERPRETER.test(name) && first === args[0]
    const isText = (word: string, at: number) =>
      // Among the words of another program, "ssh" may only be the name of a service.
      (programs.RUN_ALL.test(name) && (word !== first || name !== 'ssh' || starter === name)) ||
      (name === 'sqlite3' && word !== first) ||
      (word === first && (programs.RUN_FIRST.test(name) || this.#isFrom([word]))) ||
      (!hasScript && [args[at - 1] ?? '', word].some((option) => programs.BEFORE_TEXT.test(option)))
    const isQuoted = (word: string) => programs.isQuotedIn(word, name, this.#values)
    const runsText = args.some((word, at) => this.#holds(word) && isText(word, at) && !isQuoted(word))
    const runsInput = name === 'ssh' ? !/^["'].*\s/s.test(args.at(-1) ?? '') : !first || programs.RUN_INPUT.test(name)
    const runsData = !name.endsWith('sh') && args.some((word) => LITERAL.test(word) && programs.RUNS_DATA.test(word))
    const getsValue = isFed || args.some((word) => this.#holds(word))
    return runsText || (isFed && (runsInput || starter === 'xargs')) || (runsData && getsValue)
  }

  /** Some options run a command. */
  #mayBeOption(program: string, args: string[]): boolean {
    if (!this.#values.some(hasOption) || /^(?:echo|printf|for|case|test|\[\[?)$/.test(program)) return false
    const isFirst = this.#values.some((value) => /^[-+]/.test(value))
    return args.slice(0, [...args, '--'].indexOf('--')).some((word) => {
      const isSplit = word.replaceAll(/"[^"]*"/g, '').includes('$')
      return this.#holds(word) && (isSplit || (isFirst && /^["']*[$\ufdd0]/.test(word)))
    })
  }

  /** On another host, a shell reads the path. */
  #isRemote(path: string): boolean {
    const isFirst = this.#values.some((value) => /^[^/]*:/.test(value))
    return this.#holds(path) && (/^["']*[^/\ufdd0$]+:/.test(path) || (isFirst && /^["']*[$\ufdd0]/.test(path)))
  }

  /** Where shells may read the quotes differently, the names of the programs decide. */
  #unreadReader(): string | undefined {
    if (!this.#holds(this.#read.unread)) return undefined
    const begins = this.#read.unread.matchAll(
      /(?:^|[\n;|&(){`]|\b(?:then|do|else|sudo)\b|(?=\w*sh\s+-))[ \t]*([\w./-]+)/g,
    )
    return Array.from(begins, ([, name]) => nameOf(name!)).find(programs.isReader)
  }

  /** Where a shell evaluates a number, only a value with a command in it does harm. */
  #evaluation(): string | undefined {
    if (!this.#values.some((value) => /\$\(|\$\{[\s|]|`.*`/.test(value))) return undefined
    const isHeld = (text: string) =>
      text.includes(VALUE) || text.match(/[a-z_]\w*|\$\{?[\d@*]/gi)?.some((name) => this.#held.has(variable(name)))
    const commands = this.#script.match(/(?:\(\([^()\n]*|[^;&|\n])+/g)
    return commands?.find((text) => programs.EVALUATES.test(text) && isHeld(text))
  }

  /** With its text in place of a variable, so that a program or a file is also found under that name. */
  #expand(word: string): string {
    return word.replace(/^["']?\$\{?(\w+)\}?/, (whole, name) => this.#texts.get(name) || whole)
  }

  #file(path: string): string {
    return `/${nameOf(this.#expand(path))}`
  }

  #isFrom(files: string[]): boolean {
    return files.some((file) => this.#held.has(this.#file(file)))
  }

  #holds(word: string): boolean {
    if (word.includes(VALUE) || this.#isFrom([word])) return true
    if (/^'[^']*'$/.test(word)) return false
    const names = word.match(/\$(?:\(\d+\)|[{#!=~^]*[\w@*]+)/g) ?? []
    return names.some((name) => this.#held.has(name[1] === '(' ? `/${name}` : variable(name)))
  }
}

const hasOption = (value: string): boolean => /(?:^|\s)[-+](?!\d[\w ]*$)\S/.test(value)

const nameOf = (word: string): string => word.replaceAll(/["'\\]/g, '').replace(/^.*\/(?=.)/s, '')

/** All arguments of functions and scripts have one name. */
const variable = (name: string): string => `$${name.replaceAll(/[${#!=~^]/g, '')}`.replace(/^\$(?:[\d*]+|argv)$/, '$@')

const filesOf = ({ program, args, outputs }: Command): string[] =>
  [program, ...args].some((word) => /^(?:tee|cp|mv|install)$/.test(word))
    ? [...outputs, ...args.filter((word) => !word.startsWith('-'))]
    : outputs

/** No variable in it is replaced before another shell gets it. */
const LITERAL = /^'[^']*'$|^"[^"$`\\]*"$/

/** The scripts that a command has for another shell, as in "sh -c '…'". */
function scriptsIn({ program, args }: Command): string[] {
  if (![program, ...args].some((word) => /^(?:\w*sh|eval|trap|watch|su)$/.test(nameOf(word)))) return []
  return args.filter((word) => LITERAL.test(word) && /[\s$]/.test(word)).map((word) => word.slice(1, -1))
}
