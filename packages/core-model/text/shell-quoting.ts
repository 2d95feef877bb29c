const PLAIN = /^[A-Za-z0-9_@%+=:,./-]+$/
/** The characters after which "#" starts a comment. The empty string is the start of the script. */
const WORD_START = new Set(['', ' ', '\t', '\n', ';', '&', '|', '(', ')', '<', '>'])

type Context =
  | 'root'
  | 'paren'
  | 'single'
  | 'ansi'
  | 'double'
  | 'backtick'
  | 'brace'
  | 'arith'
  | 'arithgroup'
  | 'arithbracket'

const ARITH: readonly Context[] = ['arith', 'arithgroup', 'arithbracket']
/** Contexts whose text is parsed twice, or by rules that differ between shells. */
const UNQUOTABLE: readonly Context[] = ['backtick', 'brace', ...ARITH]
const OPENED_BY_DOLLAR = new Map<string, Context>([
  ['(', 'paren'],
  ['{', 'brace'],
  ['[', 'arithbracket'],
])

/**
 * Whether every shell treats the unquoted value as plain data. A leading "-" would be an option, and a leading "=" a
 * command in zsh.
 */
export function isSafeUnquoted(value: string): boolean {
  return PLAIN.test(value) && !/^[-=]/.test(value)
}

/**
 * Quotes a value as a single word. Within single quotes, fish treats a backslash as an escape and csh treats "!" as a
 * history event, so both are escaped outside the quotes.
 */
export function shellWord(value: string): string {
  return isSafeUnquoted(value) ? value : `'${value.replace(/['\\!]/g, "'\\$&'")}'`
}

/** A comment, or an event of the history. In the latter, "!" comes before a word or a quote. */
const READ_DIFFERENTLY = /(?:^|[\s;&|()<>])#|!(?![\s=(]|$)/m

/**
 * For an interactive zsh, to which "#" is a word like any other, and "!" a part of its history. `eval` reads a text like a
 * script, and leaves nothing behind.
 */
export function forInteractiveZsh(script: string): string {
  return READ_DIFFERENTLY.test(script) ? `eval '${script.replaceAll("'", "'\\''")}'` : script
}

/**
 * Parses a script like a shell, to determine which quotes are open at the position where a value is inserted. If shells
 * differ, it gives up for the rest of the script: a refusal is harmless, but a wrong guess would run the value.
 */
export class ShellQuoteState {
  readonly #fish: boolean
  readonly #stack: Context[] = ['root']
  #escaped = false
  /** The number of consecutive "$" before this position. */
  #dollars = 0
  #comment = false
  #heredoc = false
  #uncertain = false
  #prev = ''
  #beforeEscape = ''
  #word = ''

  constructor(fish: boolean) {
    this.#fish = fish
  }

  feed(text: string): void {
    for (const character of text) this.step(character)
  }

  step(character: string): void {
    this.#followWord(character)
    const previous = this.#prev
    this.#prev = character

    if (this.#escaped) this.#readEscaped(character)
    else if (this.#comment) this.#readComment(character, previous)
    else if (!this.#opensAfterDollar(character)) this.#read(character, previous)
  }

  /** Whether the last character certainly belongs to a comment. */
  get isComment(): boolean {
    return this.#comment && !this.#heredoc && !this.#uncertain
  }

  /** How many quotes and brackets are open. */
  get depth(): number {
    return this.#stack.length - 1
  }

  /** Whether every shell has read the quotes so far like this. */
  get isCertain(): boolean {
    return !this.#uncertain && !this.#heredoc
  }

  inserted(): void {
    this.#escaped = false
    this.#dollars = 0
    this.#prev = 'x'
  }

  /** The text that inserts a quoted word at this position. Null if that is not safely possible. */
  place(word: string): string | null {
    if (this.#escaped || this.#heredoc || this.#uncertain || this.#comment || this.#word === 'case') return null
    if (this.#stack.some((context) => UNQUOTABLE.includes(context))) return null
    switch (this.#top) {
      case 'single':
        return `'${word}'`
      case 'ansi':
        return `'${word}$'`
      case 'double':
        return `"${word}"`
      default:
        return word
    }
  }

  get #top(): Context {
    return this.#stack.at(-1) ?? 'root'
  }

  get #isUnquoted(): boolean {
    return this.#top === 'root' || this.#top === 'paren'
  }

  /** Within `case`, the ")" of a pattern cannot be distinguished from a closing one. */
  #followWord(character: string): void {
    if (this.#isUnquoted && !this.#escaped && !this.#comment && /[A-Za-z_]/.test(character)) this.#word += character
    else {
      this.#uncertain ||= this.#word === 'case'
      this.#word = ''
    }
  }

  #readEscaped(character: string): void {
    this.#escaped = false
    // A line continuation disappears: a "#" after it may still start a comment, and a "$" before it applies to what
    // follows.
    this.#prev = character === '\n' ? this.#beforeEscape : 'x'
    this.#uncertain ||= character === '\n' && this.#beforeEscape === '$'
    // dash does not support $'…', so this quote ends its string.
    this.#uncertain ||= this.#top === 'ansi' && character === "'"
  }

  /** An interactive zsh has no comments, and would treat quotes and brackets here as opened. */
  #readComment(character: string, previous: string): void {
    this.#comment = character !== '\n'
    this.#uncertain ||= /['"`\\]/.test(character) || /^(?:<<|\$[({[])$/.test(previous + character)
  }

  #opensAfterDollar(character: string): boolean {
    const dollars = this.#dollars
    if (dollars === 0 || character === '$') return false
    this.#dollars = 0
    const isAnsi = character === "'" && this.#top !== 'double' && !ARITH.includes(this.#top)
    const opened = isAnsi ? 'ansi' : OPENED_BY_DOLLAR.get(character)
    if (!opened) return false
    // "$$" is the shell's process id, and opens nothing.
    this.#uncertain ||= dollars > 1
    this.#stack.push(opened)
    return true
  }

  #read(character: string, previous: string): void {
    const top = this.#top
    // In some shells a backquote ends its command even inside quotes.
    this.#uncertain ||= character === '`' && top !== 'backtick' && this.#stack.includes('backtick')
    if (top === 'single') {
      if (character === "'") this.#stack.pop()
      this.#uncertain ||= character === '\\' && this.#fish
    } else if (ARITH.includes(top)) this.#readArithmetic(character)
    else if (character === '\\') {
      this.#escaped = true
      this.#beforeEscape = previous
    } else if (top === 'ansi') {
      if (character === "'") this.#stack.pop()
    } else if (character === '$') this.#dollars++
    else if (character === '"') this.#toggle('double')
    else if (character === '`') this.#toggle('backtick')
    else if (top !== 'double') this.#readCommand(character, previous)
  }

  #readArithmetic(character: string): void {
    if (/['"`\\]/.test(character)) this.#uncertain = true
    else if (character === '$') this.#dollars++
    else if (character === '(') this.#stack.push('arithgroup')
    else if (character === (this.#top === 'arithbracket' ? ']' : ')')) this.#stack.pop()
  }

  #readCommand(character: string, previous: string): void {
    const top = this.#top
    const opensComment = character === '#' && WORD_START.has(previous)
    if (character === "'") {
      this.#uncertain ||= top === 'brace' && this.#stack.at(-2) === 'double'
      this.#stack.push('single')
    } else if (top === 'brace') {
      if (character === '}') this.#stack.pop()
    } else if (top === 'backtick') this.#uncertain ||= opensComment || (character === '#' && previous === '`')
    else if (character === '(') this.#stack.push(top === 'paren' && previous === '(' ? 'arith' : 'paren')
    else if (character === ')' && top === 'paren') this.#stack.pop()
    else if (opensComment) this.#comment = true
    else this.#heredoc ||= character === '<' && previous === '<'
  }

  #toggle(context: Context): void {
    if (this.#top === context) this.#stack.pop()
    else this.#stack.push(context)
  }
}
