/** The longest text in UTF-8 bytes that a program in a terminal can copy to the clipboard. */
export const OSC52_MAX_BYTES = 65_536
const MAX_PAYLOAD = Math.ceil(OSC52_MAX_BYTES / 3) * 4

/** The selections that are copied to the clipboard. tmux leaves the name empty, which means the clipboard too. */
const SELECTIONS = ['', 'c', 'p']

const decoder = new TextDecoder()
const encoder = new TextEncoder()

export type ClipboardWrite = { text: string } | { problem: string; length?: number } | undefined

/** Parses an OSC 52 sequence after its number. Programs can never read the clipboard. */
export function parseClipboardWrite(sequence: string): ClipboardWrite {
  const at = sequence.indexOf(';')
  const selection = sequence.slice(0, at)
  const payload = sequence.slice(at + 1)
  if (at < 0 || !SELECTIONS.includes(selection) || payload === '?') return undefined
  const tooLong = { problem: 'Discarding an OSC 52 payload over the size limit', length: payload.length }
  if (payload.length > MAX_PAYLOAD) return tooLong
  let text: string
  try {
    text = decoder.decode(Uint8Array.from(atob(payload), (byte) => byte.charCodeAt(0)))
  } catch {
    return { problem: 'Discarding malformed OSC 52 payload' }
  }
  // A unit takes three bytes at most. Encoding each of a flood of short texts would cost more than all the rest.
  const mayBeTooLong = 3 * text.length > OSC52_MAX_BYTES
  return mayBeTooLong && encoder.encode(text).length > OSC52_MAX_BYTES ? tooLong : { text }
}
