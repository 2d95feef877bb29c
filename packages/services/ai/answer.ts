import { cutText } from '#core-model/text/cut-text'
import { stripControlChars } from '#core-model/text/unsafe-text'

/** The maximum length of a snippet's name. */
const MAX_NAME = 256
const FENCE = /^\s*(`{3,}|~{3,})/
/** If typed with its backticks, a shell would run the command and then its output. */
const INLINE_CODE = /^\s*(`+)([^`\n]+)\1\s*$/
const NAME_LINE = /^#[ \t]*name:(.*)(?:\n|$)/i

/**
 * Removes the thoughts that a reasoning model writes before its answer. If there is only thinking and no answer,
 * nothing is left.
 */
export function withoutThoughts(text: string): string {
  const start = text.trimStart()
  if (!start.startsWith('<think>')) return text.trim()
  const end = start.indexOf('</think>')
  return end < 0 ? '' : start.slice(end + '</think>'.length).trim()
}

/** Extracts the command or script from an answer, safe to be typed, and its name if the answer contains one. */
export function scriptOf(answer: string): { text: string; name?: string } {
  const written = stripControlChars(firstFence(answer.replace(/\r\n?/g, '\n')), { keepTabs: true, keepNewlines: true })
  const [line = '', name = ''] = NAME_LINE.exec(written) ?? []
  const text = written.slice(line.length).trim()
  return { text, ...(name.trim() && { name: cutText(name.trim(), MAX_NAME) }) }
}

/** The content of the first code block, or the whole text if there is none. */
function firstFence(text: string): string {
  const inline = INLINE_CODE.exec(text)?.[2]
  if (inline) return inline.trim()
  const lines = text.split('\n')
  const start = lines.findIndex((line) => FENCE.test(line))
  const marks = FENCE.exec(lines[start] ?? '')?.[1]
  if (!marks) return text.trim()
  const end = lines.findIndex((line, at) => at > start && line.trim() === marks)
  return lines
    .slice(start + 1, end < 0 ? undefined : end)
    .join('\n')
    .trim()
}
