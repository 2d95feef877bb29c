import { fromB64 } from '#core-model/bytes'
import { createDecoder } from '#core-model/terminal/charsets'
import type { LogEvent } from '#core-model/terminal/session-log'
import { terminalText } from '#core-model/terminal/terminal-text'

/** Counted one by one, and marked in the text. */
export const MAX_MARKS = 1000

/** The lines that the session's terminal showed. A charset that this version does not know is read as UTF-8. */
export function decodeLogText(events: readonly LogEvent[], charset: string, fullScreenNote: string): string {
  const decoder = decoderFor(charset)
  const outputs = events.filter(([, kind]) => kind === 'o').map(([, , data]) => decoder.write(fromB64(data)))
  return terminalText(outputs.join('') + decoder.end(), { c1: /^utf-?8$/i.test(charset), fullScreenNote })
}

/** The text as a search compares it: without case, and with each character where it was. */
export function foldCase(text: string): string {
  // The one letter that becomes two in lower case.
  return text.replaceAll('İ', 'i').toLowerCase()
}

/** Where the query stands in a folded text, from the start and without overlaps; one more than `MAX_MARKS` at most. */
export function findMatches(folded: string, query: string): number[] {
  const wanted = foldCase(query)
  const matches: number[] = []
  if (wanted === '') return matches
  let at = folded.indexOf(wanted)
  while (at >= 0 && matches.length <= MAX_MARKS) {
    matches.push(at)
    at = folded.indexOf(wanted, at + wanted.length)
  }
  return matches
}

function decoderFor(charset: string) {
  try {
    return createDecoder(charset)
  } catch {
    return createDecoder('UTF-8')
  }
}
