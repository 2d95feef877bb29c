// A small subset of Markdown for the application's own documents. Unknown syntax becomes paragraph text.

export type Block =
  | { kind: 'heading'; level: number; text: string }
  | { kind: 'paragraph' | 'bullet' | 'code'; text: string }
  | { kind: 'row'; title: string; fields: { label: string; value: string }[] }

/**
 * These patterns each test a single line. A line holding only a comment counts as blank, so it
 * ends a paragraph. A heading must start in the first column and have a space after its marks,
 * while the others allow indentation.
 */
const FENCE = /^\s*```/
const BLANK = /^\s*(?:<!--.*-->\s*)?$/
const HEADING = /^(#{1,6})\s+(.*)/
const TABLE_LINE = /^\s*\|/
const TABLE_DELIMITER = /^\s*\|[\s:|-]+\|\s*$/
const BULLET = /^\s*[-*]\s+(.*)/

/**
 * Consumes the lines from the front. Text lines gather in paragraph until another block, a blank
 * line or the end flushes them as one block, joined with spaces.
 */
export function parseMarkdownLite(text: string): Block[] {
  const lines = text.split(/\r\n?|\n/)
  const blocks: Block[] = []
  const paragraph: string[] = []

  /** Adds blocks, and ends the current paragraph. */
  function emit(...next: Block[]): void {
    // The splice empties the array while reading it, so the same lines cannot be emitted twice.
    // The paragraph goes in before the new blocks to keep the order of the text.
    if (paragraph.length > 0) blocks.push({ kind: 'paragraph', text: inlineText(paragraph.splice(0).join(' ')) })
    blocks.push(...next)
  }

  // Removes and returns the lines before the first match, leaving the match in place. Without a
  // match it takes everything that is left.
  function takeUntil(isEnd: (line: string) => boolean): string[] {
    const end = lines.findIndex(isEnd)
    return lines.splice(0, end < 0 ? lines.length : end)
  }

  // Compared with undefined because an empty line is a falsy string and would otherwise stop the
  // loop.
  for (let line = lines.shift(); line !== undefined; line = lines.shift()) {
    const [, marks, heading = ''] = HEADING.exec(line) ?? []
    const [, bullet] = BULLET.exec(line) ?? []
    if (FENCE.test(line)) {
      emit({ kind: 'code', text: takeUntil((next) => FENCE.test(next)).join('\n') })
      // Drops the closing fence, which would otherwise open a new code block. After an unclosed
      // fence no lines are left and this does nothing.
      lines.shift()
    } else if (BLANK.test(line)) emit()
    else if (marks) emit({ kind: 'heading', level: marks.length, text: inlineText(heading) })
    else if (TABLE_LINE.test(line) && TABLE_DELIMITER.test(lines[0] ?? '')) {
      const labels = cells(line)
      // The first line taken is the delimiter, so it is thrown away and the rest are data rows.
      const [_delimiter, ...rows] = takeUntil((next) => !TABLE_LINE.test(next))
      emit(...rows.map((row) => tableRow(labels, cells(row))))
    } else if (bullet !== undefined) emit({ kind: 'bullet', text: inlineText(bullet) })
    else paragraph.push(line.trim())
  }
  emit()
  return blocks
}

/**
 * The order matters: double asterisks go before single ones. A single asterisk next to a word
 * character is kept, so '2*3*4' stays as it is.
 */
export const inlineText = (text: string): string =>
  text
    .replace(/<!--.*?-->/g, '')
    .replace(/\[([^\]]*)\]\(([^)\s]*)\)/g, (_, label: string, address: string) => linkText(label, address))
    .replace(/<(https?:\/\/[^>\s]*)>/g, '$1')
    .replace(/\*\*([^*]+)\*\*/g, '$1')
    .replace(/(^|[^*\w])\*([^*\s][^*]*)\*(?!\w)/g, '$1$2')
    .replace(/`([^`]+)`/g, '$1')
    .trim()

function linkText(label: string, address: string): string {
  // Relative targets mean nothing in plain text, so only the label survives.
  if (!/^https?:\/\//.test(address)) return label
  return ['', 'link', address].includes(label) ? address : `${label} (${address})`
}

/**
 * Splits only at pipes without a backslash, then unescapes the rest: '| a\|b | OFL |' gives 'a|b'
 * and 'OFL'.
 */
const cells = (line: string): string[] =>
  line
    .trim()
    .replace(/^\||\|$/g, '')
    .split(/(?<!\\)\|/)
    .map((cell) => inlineText(cell.replaceAll('\\|', '|')))

/**
 * The first label is skipped because the first cell is the title. Empty cells are filtered out
 * after pairing, so the remaining values keep the right labels.
 */
function tableRow([, ...labels]: string[], [title = '', ...values]: string[]): Block {
  const fields = values.map((value, column) => ({ label: labels[column] ?? '', value }))
  return { kind: 'row', title, fields: fields.filter(({ value }) => value !== '') }
}
