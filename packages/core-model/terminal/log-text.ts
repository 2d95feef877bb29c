/*
 * Turns the events of a session log into plain text. One decoder runs through the output events in
 * order, and the decoded pieces are joined and handed to `terminalText` together with the places
 * at which the width changed.
 */
import { fromB64 } from '../bytes.ts'
import { createDecoder, type TextStreamDecoder } from './charsets.ts'
import type { LogEvent } from './session-log.ts'
import { terminalText, type WidthChange } from './terminal-text.ts'

/** Decodes the output of a log. An unknown charset is treated as UTF-8. */
export function* decodeLogEvents(events: Iterable<LogEvent>, charset: string): Generator<LogEvent, void, void> {
  const decoder = decoderFor(charset)
  let latest = 0
  for (const [time, kind, data] of events) {
    const text = kind === 'o' ? decoder.write(fromB64(data)) : data
    latest = time
    // An event that holds only the start of a character gives no text; the character comes out
    // with a later event, at its time.
    if (text !== '') yield [time, kind, text]
  }
  const rest = decoder.end()
  if (rest !== '') yield [latest, 'o', rest]
}

/** The lines that the session's terminal displayed. */
export function logToText(events: Iterable<LogEvent>, charset: string, fullScreenNote?: string): string {
  const outputs: string[] = []
  const widths: WidthChange[] = []
  // Counts UTF-16 units of decoded text, not bytes, so that each position fits the joined string.
  let length = 0
  for (const [, kind, text] of decodeLogEvents(events, charset)) {
    if (kind === 'o') {
      outputs.push(text)
      length += text.length
    } else {
      // "80x24" gives 80. Text without a leading number gives NaN, which fails the comparison
      // below.
      const cols = Number.parseInt(text, 10)
      if (cols > 0 && cols !== widths.at(-1)?.cols) widths.push({ at: length, cols })
    }
  }
  return terminalText(outputs.join(''), { c1: /^utf-?8$/i.test(charset), fullScreenNote, widths })
}

function decoderFor(charset: string): TextStreamDecoder {
  try {
    return createDecoder(charset)
  } catch {
    return createDecoder('UTF-8')
  }
}
