export interface ManualPage {
  /** What the program is, in one line. */
  description: string
  usage: string
  options: ManualOption[]
}

interface ManualOption {
  names: string[]
  /** As the page writes it, with its value. */
  usage: string
  description: string
  arg?: string
}

const EMPTY: ManualPage = { description: '', usage: '', options: [] }
/** More than any page has. */
const MAX_OPTIONS = 2000
/** At the beginning, or after a comma, a bar or a bracket: not within a word. */
const NAMES = /(?<![^\s,|/[])--?[A-Za-z0-9][\w-]*/g

/** Reads a page as `man` prints it: headings at the edge, then one indentation for all that stands under them. */
export function readManualPage(text: string): ManualPage | null {
  const lines = withoutOverstrikes(text).split('\n')
  const [description, indent] = firstLineOf(lines, 'NAME')
  if (indent === 0) return null
  const page = { ...EMPTY, description: description.replace(/^.*? --? /, ''), usage: firstLineOf(lines, 'SYNOPSIS')[0] }
  return { ...page, options: readOptions(lines, indent) }
}

function readOptions(lines: readonly string[], indent: number): ManualOption[] {
  const options: ManualOption[] = []
  for (let at = 1; at < lines.length && options.length < MAX_OPTIONS; at++) {
    const line = lines[at]!
    // An example or a sentence can begin with an option too, but deeper or within its paragraph.
    if (indentOf(line) !== indent || line[indent] !== '-' || indentOf(lines[at - 1]!) === indent) continue
    const [head = '', ...sameLine] = line.trim().split(/ {2,}/)
    const paragraph = sameLine
    // Several spellings may stand under each other before their description.
    const heads = [head]
    while (at + 1 < lines.length && indentOf(lines[at + 1]!) === indent && lines[at + 1]![indent] === '-')
      heads.push(lines[++at]!.trim())
    while (at + 1 < lines.length && indentOf(lines[at + 1]!) > indent) paragraph.push(lines[++at]!.trim())
    const usage = heads.join(', ')
    const names = [...usage.matchAll(NAMES)]
    const last = names.at(-1)
    if (!last) continue
    const arg = /^[\s=[<]+([\w-]+)/.exec(usage.slice(last.index + last[0].length))?.[1]
    const description = firstSentence(paragraph.join(' '))
    options.push({ names: names.map(([name]) => name), usage, description, ...(arg && { arg }) })
  }
  return options
}

/** With its indentation. */
function firstLineOf(lines: readonly string[], heading: string): [text: string, indent: number] {
  const line = lines[lines.indexOf(heading) + 1] ?? ''
  return lines.includes(heading) ? [line.trim(), indentOf(line)] : ['', 0]
}

/** Zero for a blank line. */
function indentOf(line: string): number {
  let indent = 0
  while (line[indent] === ' ') indent++
  return indent === line.length ? 0 : indent
}

function firstSentence(text: string): string {
  const plain = text.replace(/ +/g, ' ').trim()
  const end = plain.search(/[.;] (?=[A-Z(])/)
  return (end < 0 ? plain : plain.slice(0, end)).replace(/(?<=\w)\.$/, '')
}

/** Bold and underlined letters are printed over themselves or a line, or set in colour. */
function withoutOverstrikes(text: string): string {
  return text.replace(/[^\n]\x08/g, '').replace(/\x1b\[[\d;]*m/g, '')
}
