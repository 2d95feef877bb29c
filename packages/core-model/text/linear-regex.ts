import {
  NL,
  ParseError,
  parsePattern,
  type CodePointTest,
  type LinearRegexProblem,
  type PatternNode,
} from './linear-regex-syntax.ts'

export const LINEAR_REGEX_MAX_PATTERN = 256
/** The maximum number of instructions, without the final `match`. */
const LINEAR_REGEX_MAX_PROGRAM = 512

/** The number of steps that a matcher may take before the first character, and how many each character adds. */
const STEP_BUDGET_BASE = 2 ** 22
const STEP_BUDGET_PER_CHAR = 48

/** Values for the next character if there is none: the text has ended, or the next chunk has not arrived. */
const END = -1
const UNKNOWN = -2

type Instruction =
  | { op: 'char'; accepts: CodePointTest }
  | { op: 'bol' | 'eol' | 'match' }
  | { op: 'split'; a: number; b: number }
  | { op: 'jmp'; to: number }

export interface LinearRegex {
  readonly source: string
  /** Starts a new search. */
  matcher(): PikeMatcher
}
export type LinearRegexResult = { ok: true; regex: LinearRegex } | { ok: false; problem: LinearRegexProblem }

/** Compiles a pattern whose search always takes linear time. */
export function compileLinearRegex(source: string, { ignoreCase = false } = {}): LinearRegexResult {
  if (source === '') return { ok: false, problem: 'empty' }
  if (source.length > LINEAR_REGEX_MAX_PATTERN) return { ok: false, problem: 'too-long' }
  const program: Instruction[] = []
  try {
    emit(parsePattern(source, ignoreCase), program)
  } catch (error) {
    if (error instanceof ParseError) return { ok: false, problem: error.problem }
    throw error
  }
  program.push({ op: 'match' })
  if (new PikeMatcher(program).feed('') === 0) return { ok: false, problem: 'empty' }
  return { ok: true, regex: { source, matcher: () => new PikeMatcher(program) } }
}

export function literalRegex(text: string, options?: { ignoreCase?: boolean }): LinearRegexResult {
  return compileLinearRegex(text.replace(/[\\^$.*+?()[\]{}|/]/g, String.raw`\$&`), options)
}

/**
 * Searches text in chunks, and follows all possible matches at once. The end of a chunk counts as the end of a line, so
 * that a pattern with "$" matches the last prompt of a host.
 */
class PikeMatcher {
  readonly #program: readonly Instruction[]
  /** The ASCII characters that a match can begin with. */
  #firstCharacters: boolean[] | undefined
  /** The instructions that wait for the next character. */
  #threads: number[] = []
  /** The generation in which each instruction was last reached. Each is followed only once per generation. */
  readonly #reached: number[]
  #generation = 0
  #previous = NL
  #steps = 0
  #budget = STEP_BUDGET_BASE
  #isDone = false
  #isTooComplex = false

  constructor(program: readonly Instruction[]) {
    this.#program = program
    this.#reached = program.map(() => 0)
  }

  /** Whether the search took too many steps and was stopped. */
  get tooComplex(): boolean {
    return this.#isTooComplex
  }

  /** Returns the position in `text` where the first match ends. -1 if there is none yet, and after the first one. */
  feed(text: string): number {
    if (this.#isDone) return -1
    for (let at = this.#skip(text, 0); at < text.length; at = this.#skip(text, at)) {
      const codePoint = text.codePointAt(at)!
      const after = at + (codePoint > 0xffff ? 2 : 1)
      this.#budget += STEP_BUDGET_PER_CHAR
      if (this.#steps > this.#budget) {
        this.#isDone = this.#isTooComplex = true
        return -1
      }
      // Only the next character shows whether a "$" at the end of the previous chunk matches.
      const current: number[] = []
      if (this.#followAll(codePoint, current)) return this.#finish(at)
      if (this.#consume(codePoint, text.codePointAt(after) ?? UNKNOWN, current)) return this.#finish(after)
      at = after
    }
    return this.#followAll(END, []) ? this.#finish(text.length) : -1
  }

  /** Skips characters that no match can begin with, which is most of a program's output. */
  #skip(text: string, from: number): number {
    if (this.#threads.length > 0 || from === text.length) return from
    const firstCharacters = (this.#firstCharacters ??= firstCharactersOf(this.#program))
    let at = from
    while (firstCharacters[text.charCodeAt(at)] === false) at++
    if (at > from) this.#previous = text.charCodeAt(at - 1)
    this.#budget += STEP_BUDGET_PER_CHAR * (at - from)
    return at
  }

  #finish(at: number): number {
    this.#isDone = true
    return at
  }

  /** Follows the current threads, and a new one that begins here. */
  #followAll(next: number, into: number[]): boolean {
    this.#generation++
    return this.#threads.some((thread) => this.#follow(thread, next, into)) || this.#follow(0, next, into)
  }

  #consume(codePoint: number, next: number, threads: readonly number[]): boolean {
    this.#generation++
    this.#previous = codePoint
    this.#steps += threads.length
    this.#threads = []
    return threads.some((thread) => {
      const instruction = this.#program[thread]!
      return (
        instruction.op === 'char' && instruction.accepts(codePoint) && this.#follow(thread + 1, next, this.#threads)
      )
    })
  }

  /** Follows an instruction up to those that need a character. Returns true if a match is complete. */
  #follow(from: number, next: number, into: number[]): boolean {
    const open = [from]
    for (let at = open.pop(); at !== undefined; at = open.pop()) {
      this.#steps++
      if (this.#reached[at] === this.#generation) continue
      this.#reached[at] = this.#generation
      const instruction = this.#program[at]!
      switch (instruction.op) {
        case 'match':
          return true
        case 'jmp':
          open.push(instruction.to)
          break
        case 'split':
          open.push(instruction.b, instruction.a)
          break
        case 'bol':
          if (this.#previous === NL) open.push(at + 1)
          break
        case 'eol':
          if (next === UNKNOWN) into.push(at)
          else if (next === NL || next === END) open.push(at + 1)
          break
        case 'char':
          into.push(at)
      }
    }
    return false
  }
}

/** The ASCII characters that a match can begin with, assuming that "^" and "$" always match. */
function firstCharactersOf(program: readonly Instruction[]): boolean[] {
  const tests: CodePointTest[] = []
  // The loop also visits the entries that it adds.
  const reached = new Set([0])
  for (const at of reached) {
    const instruction = program[at]!
    if (instruction.op === 'char') tests.push(instruction.accepts)
    else if (instruction.op === 'jmp') reached.add(instruction.to)
    else if (instruction.op === 'split') reached.add(instruction.a).add(instruction.b)
    else if (instruction.op !== 'match') reached.add(at + 1)
  }
  return Array.from({ length: 128 }, (_, codePoint) => tests.some((accepts) => accepts(codePoint)))
}

function emit(node: PatternNode, program: Instruction[]): void {
  switch (node.kind) {
    case 'empty':
      return
    case 'char':
      return add({ op: 'char', accepts: node.accepts }, program)
    case 'bol':
    case 'eol':
      return add({ op: node.kind }, program)
    case 'cat':
      for (const item of node.items) emit(item, program)
      return
    case 'alt':
      return emitAlternatives(node.items, program)
    case 'rep':
      return emitRepetition(node, program)
  }
}

function emitAlternatives(items: readonly PatternNode[], program: Instruction[]): void {
  const jumps: { op: 'jmp'; to: number }[] = []
  for (const item of items.slice(0, -1)) {
    const split = { op: 'split' as const, a: program.length + 1, b: 0 }
    const jump = { op: 'jmp' as const, to: 0 }
    add(split, program)
    emit(item, program)
    add(jump, program)
    split.b = program.length
    jumps.push(jump)
  }
  emit(items.at(-1)!, program)
  for (const jump of jumps) jump.to = program.length
}

function emitRepetition({ node, min, max }: Extract<PatternNode, { kind: 'rep' }>, program: Instruction[]): void {
  const start = program.length
  for (let count = 0; count < min; count++) {
    emit(node, program)
    // Nested repetitions of an empty pattern would otherwise be processed one by one.
    if (program.length === start) return
  }
  const splits: { op: 'split'; a: number; b: number }[] = []
  const addSplit = (): void => {
    const split = { op: 'split' as const, a: program.length + 1, b: 0 }
    add(split, program)
    splits.push(split)
  }
  if (max === Infinity) {
    const loop = program.length
    addSplit()
    emit(node, program)
    add({ op: 'jmp', to: loop }, program)
  }
  for (let count = min; count < max && max !== Infinity; count++) {
    addSplit()
    emit(node, program)
  }
  for (const split of splits) split.b = program.length
}

function add(instruction: Instruction, program: Instruction[]): void {
  if (program.length >= LINEAR_REGEX_MAX_PROGRAM) throw new ParseError('too-complex')
  program.push(instruction)
}
