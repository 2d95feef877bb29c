import { ShellQuoteState, withoutComments } from '../text/shell-quoting.ts'

export interface Command {
  /** As they are written, with all that stands in quotes and brackets. A redirection begins with its sign. */
  words: string[]
  /** Only a `command` has more than one word. */
  kind: 'command' | 'arithmetic' | 'expansion' | 'array'
  /** The command that it stands in. */
  parent?: Command | undefined
  /** The command whose output it reads. */
  source?: Command | undefined
}

/** Nobody writes more brackets in brackets. Each character is read once for every one around it. */
const MAX_DEPTH = 8

/**
 * The commands of a script, also those within others, and the rest of the script from the first command in which shells
 * might read the quotes differently.
 */
export function commandsOf(script: string, isFish: boolean): { commands: Command[]; unread: string } {
  const text = withoutComments(script).replaceAll('\\\n', '')
  const state = new ShellQuoteState(isFish)
  const commands: Command[] = [{ words: [''], kind: 'command' }]
  /** The command in each open bracket, and how many quotes and brackets are open before it. */
  const open = [{ command: commands[0]!, depth: 0 }]
  let start = 0
  let isEscaped = false
  for (let at = 0; at < text.length; at++) {
    const character = text[at]!
    const { depth } = state
    state.step(character)
    const wasEscaped: boolean = isEscaped
    isEscaped = character === '\\' && !wasEscaped
    if (!state.isCertain || open.length > MAX_DEPTH) return { commands, unread: text.slice(start) }

    if (state.depth < open.at(-1)!.depth) open.pop()
    const inner = open.at(-1)!
    const isWithinWord = depth !== inner.depth || wasEscaped || inner.command.kind !== 'command'
    const isSeparator = !isWithinWord && /[\s;&|<>]/.test(character)
    for (const { command } of isSeparator ? open.slice(0, -1) : open) addTo(command, character)
    if (isSeparator) {
      const next = separate(inner.command, character, text[at - 1], text[at + 1])
      if (!next) continue
      inner.command = next
      commands.push(next)
      if (open.length === 1) start = at + 1
    } else if (state.depth > depth && /[({[`]/.test(character)) {
      const kind = kindOf(text.slice(Math.max(0, at - 1), at + 1), inner.command.kind)
      const command: Command = { words: [''], kind, parent: inner.command }
      commands.push(command)
      open.push({ command, depth: state.depth })
    }
  }
  return { commands, unread: '' }
}

function kindOf(bracket: string, around: Command['kind']): Command['kind'] {
  if (bracket.endsWith('{')) return 'expansion'
  if (/\(\(|\[$/.test(bracket) || (around === 'arithmetic' && bracket !== '$(')) return 'arithmetic'
  return bracket === '=(' ? 'array' : 'command'
}

function addTo({ words }: Command, text: string): void {
  words[words.length - 1] += text
}

/** Returns the next command if the character ends this one. */
function separate(command: Command, character: string, previous = '', next = ''): Command | undefined {
  const { words, parent } = command
  const word = words.at(-1)!
  if (/[ \t]/.test(character)) {
    if (!/^[<>]*$/.test(word)) words.push('')
  } else if ((words.includes('[[') && !words.includes(']]')) || previous + character === '>&') addTo(command, character)
  else if (/[<>]/.test(character)) {
    if (/^(?:\d*|[<>]+)$/.test(word)) words[words.length - 1] = word.replace(/\d+/, '') + character
    else words.push(character)
  } else {
    // A line may end in a pipe, and in "&>", "|&" and ">|" the signs belong together.
    const goesOn = character === '\n' ? words.join('') === '' : /^(?:.&>|\|&.|>\|.)$/s.test(previous + character + next)
    const isPipe = character === '|' && previous !== '|' && next !== '|'
    return goesOn ? undefined : { words: [''], kind: 'command', parent, source: isPipe ? command : undefined }
  }
  return undefined
}
