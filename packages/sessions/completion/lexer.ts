export interface Word {
  /** The word's position in the line. */
  start: number
  /** The value after the shell has removed the quotes. */
  value: string
  /** The shell would expand the word, so its value is unknown. */
  isExpanded: boolean
  /** Whether the word begins with the home folder's "~". */
  isHome: boolean
}

/** The last simple command of a line. */
export interface CommandLine {
  words: Word[]
  /** The word that is being typed; empty after a space. */
  last: Word
  /** Whether the last word is the file of a redirection. */
  isRedirected: boolean
  /** The position of the "$" if a variable's name is being typed. */
  variableStart: number | null
  /** The text of the comment that is being typed, or null. */
  comment: string | null
}

type Quote = '' | "'" | '"'

/** The state of the outer command, while a command substitution inside it is read. */
interface Frame {
  words: Word[]
  word: Word | null
  quote: Quote
  isRedirected: boolean
}

const newFrame = (): Frame => ({ words: [], word: null, quote: '', isRedirected: false })
const newWord = (start: number): Word => ({ start, value: '', isExpanded: false, isHome: false })

/** Parses a line that is still being typed: a quote or a bracket may be open. */
export function readCommandLine(line: string): CommandLine {
  const outer: Frame[] = []
  let frame = newFrame()
  let dollar = -1
  let comment: string | null = null

  const add = (at: number, text: string): Word => {
    const word = (frame.word ??= newWord(at))
    word.value += text
    return word
  }
  const endWord = (): void => {
    if (!frame.word) return
    if (!frame.isRedirected) frame.words.push(frame.word)
    frame.isRedirected = false
    frame.word = null
  }
  const enter = (): void => {
    outer.push(frame)
    frame = newFrame()
  }

  for (let at = 0; at < line.length; at++) {
    const character = line[at]!
    const next = line[at + 1] ?? ''
    const { quote } = frame
    if (quote === "'") {
      if (character === "'") frame.quote = ''
      else add(at, character)
    } else if (character === '\\') {
      // Between double quotes, a backslash before most characters is a normal character.
      add(at, quote === '"' && !/["$`\\]/.test(next) ? `\\${next}` : next)
      at++
    } else if (character === '$') {
      dollar = at
      const word = add(at, '$')
      word.isExpanded ||= /[\w({'"?$!#@*-]/.test(next)
      if (next === '(') {
        enter()
        at++
      }
    } else if (character === '`') add(at, '`').isExpanded = true
    else if (character === '"') {
      frame.quote = quote ? '' : '"'
      add(at, '')
    } else if (character === '!' && /\S/.test(next)) add(at, '!').isExpanded = true
    else if (quote) add(at, character)
    else if (character === "'") {
      frame.quote = "'"
      add(at, '')
    } else if (character === ' ' || character === '\t') endWord()
    else if (character === '<' || character === '>') {
      // The digit before a redirection is a file descriptor.
      if (frame.word && /^\d$/.test(frame.word.value)) frame.word = null
      endWord()
      if (next === '(') {
        enter()
        at++
      } else {
        if (/[<>&|]/.test(next)) at++
        frame.isRedirected = true
      }
    } else if (character === '&' && next === '>') endWord()
    else if (character === '(') enter()
    else if (/[;|&\n)]/.test(character)) {
      frame = (character === ')' && outer.pop()) || newFrame()
    } else if (character === '#' && !frame.word) {
      const end = line.indexOf('\n', at)
      if (end < 0) {
        comment = line.slice(at + 1)
        break
      }
      at = end - 1
    } else if (character === '~' && !frame.word) {
      const word = add(at, '~')
      word.isHome = /^[\s/;&|)]?$/.test(next)
      word.isExpanded = !word.isHome
    } else add(at, character).isExpanded ||= /[*?[{]/.test(character)
  }

  const { words, word, quote, isRedirected } = frame
  const isVariable = dollar >= 0 && quote !== "'" && /^(?:[A-Za-z_]\w*)?$/.test(line.slice(dollar + 1))
  return {
    words,
    last: word ?? newWord(line.length),
    isRedirected,
    variableStart: isVariable ? dollar : null,
    comment,
  }
}
