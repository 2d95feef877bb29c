import { ShellQuoteState } from '../text/shell-quoting.ts'

/**
 * Words stand as they are written, with their quotes. A command in brackets or before a pipe has a number: "$(3)" is its
 * output, which other commands have in a word or as an input.
 */
export interface Command {
  /** Empty if it only sets variables, or ends a block. */
  program: string
  args: string[]
  /** Also those among the arguments, as for "export", and functions, with their brackets. */
  assignments: { name: string; text: string }[]
  inputs: string[]
  outputs: string[]
}

const BEFORE_PROGRAM =
  /^(?:\w+\+?=.*|\$\(\d+\)|-.*|.*\(\)|[!{}]|if|then|else|elif|fi|while|until|do|done|esac|end|begin|time|sudo|nohup|exec|command|builtin|)$/s

/**
 * The commands of a script, also those within others, and the rest of the script from the first command in which shells
 * might read the quotes differently.
 */
export function commandsOf(script: string, isFish: boolean): { commands: Command[]; unread: string } {
  const text = script
    // Not at the end of a comment.
    .replaceAll(/\\\n(?<!#.*\\\n)/g, '')
    // One form for each: "name()", "> file", and a pipe in the middle of a line. A test holds no other commands.
    .replaceAll(/\bfunction\s+([\w-]+)(?:\s*\(\))?|(?<![\w-])([\w-]+)\s+\(\)/g, '$1$2()')
    .replaceAll(/\d?>&\d|[\d&]?>+\s*\/dev\/null/g, ' ')
    .replaceAll(/(?:\s\d|&)?>[>&|]?/g, ' >')
    .replaceAll(/\|&?\s*(?:#.*)?\n/g, '|')
    .replaceAll(/\[\[[^\]\n]*/g, (test) => test.replaceAll(/[;&|<>]/g, ','))
  const state = new ShellQuoteState(isFish)
  // In zsh, "(#" may also begin a flag of a pattern.
  const hasFlags = text.includes('(#')
  const commands: string[][] = [['']]
  /** The last command in each open bracket, and where the output of that bracket goes. */
  const groups = [{ words: commands[0]!, depth: 0, output: '' }]
  const begin = (...words: string[]) => commands[commands.push([...words, '']) - 1]!
  let start = 0
  let isEscaped = false
  for (let at = 0; at < text.length; at++) {
    const character = text[at]!
    const { depth } = state
    if (hasFlags || !state.isComment || character === '\n') state.step(character)
    if (!hasFlags && state.isComment) continue
    const wasEscaped: boolean = isEscaped
    isEscaped = character === '\\' && !wasEscaped
    if (!state.isCertain) return { commands: commands.map(partsOf), unread: text.slice(start) }

    const group = groups.at(-1)!
    const { words } = group
    const word = words.at(-1)!
    const isText = depth !== group.depth || wasEscaped
    const output = `$(${commands.length})`
    if (state.depth < group.depth) {
      if (group.output) words.push(`>${group.output}`)
      groups.pop()
    } else if (state.depth > depth && isGroup(text[at - 1], character, text[at + 1])) {
      words[words.length - 1] += text[at - 1] === '$' ? output.slice(1) : output
      groups.push({ words: begin(), depth: state.depth, output })
    } else if (isText || !/[\s;&|<>]/.test(character)) words[words.length - 1] += character
    else if (/[<>]/.test(character)) words.push(character)
    else if (/[ \t]/.test(character)) {
      if (!/^[<>]?$/.test(word)) words.push('')
    } else {
      const isPipe = character === '|' && text[at + 1] !== '|' && text[at - 1] !== '|'
      const target = isPipe ? output : group.output
      if (target) words.push(`>${target}`)
      group.words = isPipe ? begin(`<${output}`) : begin()
      if (groups.length === 1) start = at + 1
    }
  }
  return { commands: commands.map(partsOf), unread: '' }
}

/** Not an array, arithmetic or the end of a function's name. */
const isGroup = (previous = '', bracket: string, next = ''): boolean =>
  bracket === '`' || (bracket === '(' && !/[=(]/.test(previous) && !/[()]/.test(next))

function partsOf(words: string[]): Command {
  const own = words.filter((word) => word !== '' && !/^[<>]/.test(word))
  const found = own.findIndex((word, at) => !BEFORE_PROGRAM.test(word) && !/^-\w*u$/.test(own[at - 1] ?? ''))
  const at = found < 0 ? own.length : found
  const after = (sign: string) => words.filter((word) => word.startsWith(sign)).map((word) => word.slice(1))
  return {
    program: own[at] === '.' ? 'source' : (own[at] ?? ''),
    args: own.slice(at + 1),
    assignments: own.flatMap((word) => {
      const [, name, text = ''] = /^(\w+(?=\+?=)|[\w-]+\(\)$)\+?=?(.*)/s.exec(word) ?? []
      return name ? { name, text } : []
    }),
    inputs: after('<'),
    outputs: after('>'),
  }
}
