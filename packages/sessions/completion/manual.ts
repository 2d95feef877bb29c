export interface ManualPage {
  /** A one-line description of the program. */
  description: string
  usage: string
  options: ManualOption[]
}

interface ManualOption {
  names: string[]
  /** The option as the page writes it, with its value. */
  usage: string
  description: string
  arg?: string
}

const EMPTY: ManualPage = { description: '', usage: '', options: [] }
/** More than any manual page has. */
const MAX_OPTIONS = 2000
/** At the start, or after a comma, a bar or a bracket, but not inside a word. */
const NAMES = /(?<![^\s,|/[])--?[A-Za-z0-9][\w-]*/g

/** Parses a page as `man` prints it: headings at the left margin, with everything below them indented equally. */
export function readManualPage(text: string): ManualPage | null {
  const lines = withoutOverstrikes(text).split('\n')
  const [description, indent] = firstLineOf(lines, 'NAME')
  if (indent === 0) return null
  return {
    ...EMPTY,
    description: description.replace(/^.*? --? /, ''),
    usage: firstLineOf(lines, 'SYNOPSIS')[0],
    options: readOptions(lines, indent),
  }
}

function readOptions(lines: readonly string[], indent: number): ManualOption[] {
  const options: ManualOption[] = []
  for (let at = 1; at < lines.length && options.length < MAX_OPTIONS; at++) {
    const line = lines[at]!
    // Examples and sentences can begin with an option too, but they are indented further, or continue a paragraph.
    if (indentOf(line) !== indent || line[indent] !== '-' || indentOf(lines[at - 1]!) === indent) continue
    const [head = '', ...sameLine] = line.trim().split(/ {2,}/)
    const paragraph = sameLine
    // Several spellings may be listed before a common description.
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

/** The first line of a section, and its indentation. */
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

/** Removes bold and underlined text, which is either overprinted or coloured. */
function withoutOverstrikes(text: string): string {
  return text.replace(/[^\n]\x08/g, '').replace(/\x1b\[[\d;]*m/g, '')
}
