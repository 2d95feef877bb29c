import { cutText } from '#core-model/text/cut-text'
import { stripControlChars } from '#core-model/text/unsafe-text'

/** As a snippet's record allows. */
const MAX_NAME = 256
const FENCE = /^\s*(`{3,}|~{3,})/
/** A shell would run it, and then what it prints. */
const INLINE_CODE = /^\s*(`+)([^`\n]+)\1\s*$/
const NAME_LINE = /^#[ \t]*name:(.*)(?:\n|$)/i

/** What a reasoning model thinks aloud before its answer; all of it when the answer never came. */
export function withoutThoughts(text: string): string {
  const start = text.trimStart()
  if (!start.startsWith('<think>')) return text.trim()
  const end = start.indexOf('</think>')
  return end < 0 ? '' : start.slice(end + '</think>'.length).trim()
}

/** The command or script of an answer, fit to be typed, and the name that came with it. */
export function scriptOf(answer: string): { text: string; name?: string } {
  const written = stripControlChars(firstFence(answer.replace(/\r\n?/g, '\n')), { keepTabs: true, keepNewlines: true })
  const [line = '', name = ''] = NAME_LINE.exec(written) ?? []
  const text = written.slice(line.length).trim()
  return { text, ...(name.trim() && { name: cutText(name.trim(), MAX_NAME) }) }
}

/** What stands between the first marks of a code block, or the whole text without one. */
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
